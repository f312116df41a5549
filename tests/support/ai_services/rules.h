#pragma once

#include <optional>

#include "base/json.h"
#include "http/response.h"

/// What the real services refuse: fields that they don't know, values that they don't take, pictures that are
/// too large, a key in the wrong place. rules.json says it for each way to order:
///
///   order      the method and the path; "*" stands for anything. A model in the path counts as the field
///   "model" like       the order whose rules hold here, too, unless they are changed refusals   the form in
///   which the service refuses key        the header for the key; `at`: only at that host, as relays take any
///   headers    that must be there, or must not (null)
///   bytes      the most that the whole request may have
///   form       "always", or "too" where JSON is taken as well
///   fields     by their path: "a.b" is a member of an object, "a[]" an element of a list. Others are
///   refused,
///              unless the service `ignoresOthers`
///   needed     fields that must be there
///   cases      changes of `fields` and `needed` for orders whose fields look like `when`; null: isn't there
///
/// A field takes "text", a "flag", "any"thing, one of the texts of a list, or what all members of an object
/// allow: `of`, `like` (patterns), `characters`, `from`, `to`, `multiple` (numbers), `most` (how often it may
/// be there); a size has `names`, `pixels`, `sides`, `multiple`, `longest`, `shape` (the most that one side
/// may be of the other); a picture is a `file`, an `address` or data URL, `base64`, `inline` or an
/// `upload` (a file in forms, else an address) and has
/// `types`, `bytes`, `dataUrl`, `pixels`, `sides`, `shape`, `alpha`, `transparent`, `sameSizeAs`.

/// The answer of the real service when it does not take the request, which describe_request gives; nothing
/// when it does, or when no rule tells.
std::optional<http::Response> refuse(const Json& request);

/// Whether there are rules for such a request.
bool has_rules(const Json& request);
