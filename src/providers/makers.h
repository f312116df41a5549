#pragma once

#include <optional>
#include <string>
#include <string_view>

/// How a maker of models lays out his own addresses. Users type that of his services, that for clients of
/// OpenAI, or his host alone: each leads to all of them.
struct Maker {
    std::string_view domains; // "a.com|b.com"; hosts below them count, too
    std::string_view own; // below it lie his own services
    std::string_view openai; // and here those in OpenAI's form, in the place of "/v1"
    std::string_view pictures = {}; // the protocol of all his pictures, where it is his alone
    std::string_view films = {}; // the only protocol by which films are ordered from him; empty without any
    std::string_view unlisted = {}; // "a|b": models that his list, which is of those that talk, leaves out

    /// The protocol by which he makes pictures. The wanted one comes from lists and the catalog, which go by
    /// the names of models and know nothing of the address, or was chosen by hand.
    std::string_view picture_protocol(std::string_view wanted) const;
};

/// Null for every other address, such as that of a relay.
const Maker* find_maker(std::string_view address);

/// The address of one of our protocols' paths there; nothing at other addresses than these.
std::optional<std::string> find_url_at_maker(std::string_view base, std::string_view path);
