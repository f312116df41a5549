#pragma once

#include <optional>

#include "base/json.h"
#include "http/response.h"

/// What the real services refuse: fields that they don't know, values that they don't take, pictures that are
/// too large, a key in the wrong place. rules.json says it for each way to order:
///
///   order      the method and the path; "*" stands for anything. A model in the path counts as a field
///   like       the order whose rules hold here, too, unless they are changed
///   refusals   the form in which the service refuses
///   key        the header for the key; `at`: only at that host, as relays take any
///   headers    that must be there, or must not (null)
///   bytes      the most that the whole request may have
///   form       "always", or "too" where JSON is taken as well
///   fields     by their path: "a.b" is a member of an object, "a[]" an element of a list. Others are refused
///              unless the service `ignoresOthers`
///   needed     fields that must be there
///   cases      changes of `fields` and `needed` for orders whose fields look like `when`; null: isn't there
///
/// A field takes "text", a "flag", "any"thing, one of the values of a list, or what all members of an object
/// allow:
///
///   texts      `of` (a list), `like` (patterns), `contains`, `characters` (the most)
///   numbers    `from`, `to`, `multiple`
///   sizes      `names`, `pixels` and `sides` (from, to), `multiple`, `longest`, `between` (the two numbers),
///              `shape` (how many times as long one side may be as the other)
///   pictures   `picture`: a "file", an "address" or data URL, "base64", "inline", a "text" (an address or
///              Base64) or an "upload" (a file in forms, else a text); `types`, `bytes`, `dataUrl` (its
///              characters), `pixels`, `sides`, `shape`, `alpha`, `transparent`, `sameSizeAs`
///   all        `most`: how often it may be there

/// The answer of the real service when it does not take the request, which describe_request gives; nothing
/// when it does, or when no rule tells.
std::optional<http::Response> refuse(const Json& request);

/// Whether there are rules for such a request.
bool has_rules(const Json& request);
