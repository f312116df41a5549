/*
 * Decides from protocol and naming whether an older image configuration is kept. It is kept if it
 * looks like an editing tool or if its upstream name is in the catalog. The tool check lower-cases
 * the texts and goes through its tests in a fixed order, where the first that applies settles the
 * answer. The helpers above it search for whole words, or for phrases whose parts may be joined by
 * spaces, hyphens or underscores.
 */
#include "models/legacy_images.h"

#include <algorithm>
#include <initializer_list>
#include <string>
#include <string_view>

#include "base/text.h"
#include "models/catalog.h"
#include "models/legacy_import.h"

namespace {

using Words = std::initializer_list<std::string_view>;

// Compared with the whole protocol, whereas the entries of `tool_protocols` are only beginnings.
const Words generator_protocols = {"google-v1beta-image", "volcengine-seedream-image", "minimax-h3-image"};
const Words tool_protocols = {"dashscope-image-", "fal-ai-", "adai-"};
const Words ad_edit_names = {"ad-edit", "ad_edit", "ad edit"};
const Words generator_names
    = {"banana", "香蕉", "gemini", "google-v1beta", "seedream", "即梦", "minimax", "hailuo", "海螺"};
const Words tool_names = {
    "dashscope", "wanx", "adai", "fal-ai", "florence", "sam-3", "扩图", "超清", "超分", "抠图", "图像编辑"};

bool is_word_character(char c)
{
    return is_alphanumeric(c) || c == '_';
}

/// Calls `matches(before, after)` for the text on both sides of each occurrence, until one is true.
template <class Test>
bool any_occurrence(std::string_view text, std::string_view part, Test matches)
{
    // Moves on by one character, not by the length of `part`, so that overlapping occurrences are
    // tried as well.
    for (std::size_t at = text.find(part); at != std::string_view::npos; at = text.find(part, at + 1)) {
        if (matches(text.substr(0, at), text.substr(at + part.size()))) return true;
    }
    return false;
}

// The underscore belongs to a word: "h3" is found in "x-h3" but not in "x_h3" or "h30".
bool contains_word(std::string_view text, std::string_view word)
{
    return any_occurrence(text, word, [](std::string_view before, std::string_view after) {
        return (before.empty() || !is_word_character(before.back()))
            && (after.empty() || !is_word_character(after.front()));
    });
}

std::string_view skip_model_name_separators(std::string_view text)
{
    constexpr std::string_view byte_order_mark = "\uFEFF";
    // Loops because separators can be mixed: "- _image" takes several rounds until "image" is
    // left.
    for (;;) {
        text = trim(text);
        if (text.starts_with('-') || text.starts_with('_'))
            text.remove_prefix(1);
        else if (text.starts_with(byte_order_mark))
            text.remove_prefix(byte_order_mark.size());
        else
            return text;
    }
}

/// The words one after the other, with nothing but separators between them.
bool contains_phrase(std::string_view text, std::string_view first, Words others)
{
    return any_occurrence(text, first, [&](std::string_view, std::string_view rest) {
        // `rest` shrinks from word to word, so the order of `others` matters. For
        // "image-super_resolution" it is "-super_resolution", then "_resolution", then empty.
        // Parts written together match too.
        return std::ranges::all_of(others, [&](std::string_view word) {
            rest = skip_model_name_separators(rest);
            if (!rest.starts_with(word)) return false;
            rest.remove_prefix(word.size());
            return true;
        });
    });
}

/// "mj-v7", "mj 6"
bool names_midjourney_version(std::string_view text)
{
    // For "mj-v7" the rest goes from "-v7" to "v7" to "7", which starts with a digit. The "v" is
    // optional, but no separator may follow it.
    return any_occurrence(text, "mj", [](std::string_view before, std::string_view after) {
        after = skip_model_name_separators(after);
        if (after.starts_with('v')) after.remove_prefix(1);
        return (before.empty() || !is_word_character(before.back())) && !after.empty() && after.front() >= '0'
            && after.front() <= '9';
    });
}

/// The order counts: a name can hold words of both sorts.
bool is_image_tool(const Json& config)
{
    const std::string& id = get_json_str(config, "id");
    // Settles the matter before any other test, and with the id as written, not lower-cased.
    if (id.starts_with("image-")) return true;

    std::string protocol = ascii_lower(get_trimmed_str(config, "providerProtocol"));
    if (protocol.empty()) protocol = ascii_lower(get_json_str(config, "protocol"));
    // The spaces keep the end of one member from merging with the start of the next into a false
    // word.
    std::string name = ascii_lower(
        get_json_str(config, "upstreamModelId") + ' ' + id + ' ' + get_json_str(config, "label"));

    // Asked before the tool protocols, so a "qwen-image" model is no tool even if its protocol
    // starts with "dashscope-image-".
    if (std::ranges::count(generator_protocols, protocol)
        || std::ranges::any_of(
            ad_edit_names, [&](std::string_view word) { return contains_word(name, word); })
        || contains_phrase(name, "qwen", {"image"}))
        return false;
    if (std::ranges::any_of(
            tool_protocols, [&](std::string_view start) { return protocol.starts_with(start); }))
        return true;

    // Added only now: the template may influence the tests below, but not the ones above.
    name += ' ' + ascii_lower(get_json_str(config, "templateId"));
    // Generator names beat tool names: a label with both "banana" and "超分" ends here as no tool.
    if (contains_phrase(name, "mid", {"journey"}) || names_midjourney_version(name)
        || contains_any(name, generator_names) || contains_word(name, "h3"))
        return false;
    return contains_any(name, tool_names) || contains_phrase(name, "image", {"outpaint"})
        || contains_phrase(name, "image", {"inpaint"})
        || contains_phrase(name, "image", {"super", "resolution"});
}

bool is_in_catalog(const Json& config)
{
    const std::string upstream = legacy_upstream_id(config);
    for (const char* versions : {"imageVersions", "legacyImageVersions"}) {
        for (const Json& version : get_json_array(builtin_catalog(), versions)) {
            if (equal_ignoring_ascii_case(get_json_str(version, "upstreamModelId"), upstream)) return true;
        }
    }
    return false;
}

}

bool is_kept_legacy_image(const Json& config)
{
    // A generator that the first check turns down is still kept when the catalog lists it.
    return is_image_tool(config) || is_in_catalog(config);
}
