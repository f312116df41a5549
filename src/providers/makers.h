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
    std::string_view pictures = {}; // the protocol of his pictures, where he makes none in OpenAI's form
    std::string_view films = {}; // the protocol that his films have here; empty where there is none
};

/// Null for every other address, such as that of a relay.
const Maker* find_maker(std::string_view address);

/// The address of one of our protocols' paths there; nothing at other addresses than these.
std::optional<std::string> find_url_at_maker(std::string_view base, std::string_view path);
