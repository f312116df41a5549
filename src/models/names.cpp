/*
 * Works out, from protocol, ids, labels and template names, which series a model belongs to or
 * whether it is a picture tool. The small matchers at the top all rest on `has_occurrence`, which
 * offers the text around each occurrence of a term to a test. The detectors below try exact
 * protocols first where they use them, then unmistakable product names, then looser words, and the
 * first match wins. Moving a check therefore changes results. The rule sets differ on purpose in
 * what they accept, so a change to a shared matcher reaches several of them.
 */
#include "models/names.h"

#include <algorithm>
#include <functional>
#include <initializer_list>

#include "base/text.h"

// All names are in lower case when they are looked at.

namespace {

using Words = std::initializer_list<std::string_view>;

// Matched anywhere in a name. The short name "h3" is not among them because it counts only as a
// whole word, see `is_hailuo_name`.
const Words hailuo_names = {"minimax", "hailuo", "海螺"};
const Words tool_names = {
    "dashscope", "wanx", "adai", "fal-ai", "florence", "sam-3", "扩图", "超清", "超分", "抠图", "图像编辑"};
// Beginnings of protocol names. "dashscope-native-image" does not start with any of them, so it
// stays a protocol of the generators "qwen" and "wan".
const Words tool_protocols = {"dashscope-image-", "fal-ai-", "adai-"};

/// True when `fits` accepts what stands around one of the term's occurrences.
bool has_occurrence(std::string_view text, std::string_view term,
    const std::function<bool(std::string_view before, std::string_view after)>& fits)
{
    // The search goes on one byte behind the last hit, not behind the whole term, so overlapping
    // occurrences are tried too. One rejected hit does not end the search.
    for (auto at = text.find(term); at != std::string_view::npos; at = text.find(term, at + 1)) {
        if (fits(text.substr(0, at), text.substr(at + term.size()))) return true;
    }
    return false;
}

bool is_word_character(char c)
{
    // The underscore belongs to the word, the hyphen does not: "h3-pro" holds the word "h3",
    // "h3_pro" does not.
    return is_alphanumeric(c) || c == '_';
}

bool is_word_start(std::string_view before)
{
    // The start of the text counts as a boundary; the empty check must come first because `back()`
    // needs a character.
    return before.empty() || !is_word_character(before.back());
}

bool is_word_end(std::string_view after)
{
    return after.empty() || !is_word_character(after.front());
}

bool has_word(std::string_view text, std::string_view word)
{
    return has_occurrence(text, word, [](std::string_view before, std::string_view after) {
        return is_word_start(before) && is_word_end(after);
    });
}

std::string_view skip_separators(std::string_view text)
{
    constexpr std::string_view byte_order_mark = "\uFEFF";
    // Separators may be mixed, as in " - _", so trimming starts again after each one that was
    // removed.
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
bool has_phrase(std::string_view text, std::string_view first, Words others)
{
    // `rest` is a parameter of the test, so each occurrence of the first word starts with its own
    // remainder. Separators are optional and word boundaries are not checked: "qwen-image", "qwen
    // image" and "qwenimage" match "qwen" + "image", but "qwen2-image" does not.
    return has_occurrence(text, first, [&](std::string_view, std::string_view rest) {
        return std::ranges::all_of(others, [&](std::string_view word) {
            rest = skip_separators(rest);
            if (!rest.starts_with(word)) return false;
            rest.remove_prefix(word.size());
            return true;
        });
    });
}

/// "mj7" and "mjv6"; "mj-v7" and "mj 6" where separators may stand behind the name.
bool has_midjourney_version(std::string_view text, bool with_separators)
{
    return has_occurrence(text, "mj", [&](std::string_view before, std::string_view after) {
        if (with_separators) after = skip_separators(after);
        // Separators are skipped before the "v" only, so "mj-v7" can match but "mj v 7" cannot.
        // The digit is required, which keeps a bare "mj" out.
        if (after.starts_with('v')) after.remove_prefix(1);
        return is_word_start(before) && !after.empty() && after.front() >= '0' && after.front() <= '9';
    });
}

bool is_hailuo_name(std::string_view text)
{
    return contains_any(text, hailuo_names) || has_word(text, "h3");
}

/// "ad-edit", with any one character in the middle.
bool is_ad_edit_name(std::string_view text)
{
    return has_occurrence(text, "ad", [](std::string_view before, std::string_view after) {
        if (!is_word_start(before) || after.empty()) return false;
        const char between = after.front();
        // On lower-case ASCII text this takes blanks, digits, punctuation up to the underscore,
        // and letters; bytes of other scripts fall outside both ranges.
        const bool fits = (between >= ' ' && between <= '_') || (between >= 'a' && between <= 'z');
        after.remove_prefix(1);
        // One character has to stand between: in "adedit" the first "e" is used up for it and
        // "dit" is left, so it fails. "ad-editor" fails at the word end.
        return fits && after.starts_with("edit") && is_word_end(after.substr(4));
    });
}

/// "image-2" and "image1".
bool has_image_number_suffix(std::string_view text)
{
    return has_occurrence(text, "image", [](std::string_view, std::string_view after) {
        // At most one separator is skipped, so "image--2" does not match. The empty check guards
        // `remove_prefix`.
        if (!after.empty() && contains_any("-_ ", {after.substr(0, 1)})) after.remove_prefix(1);
        return after.starts_with('1') || after.starts_with('2');
    });
}

bool names_image_tool(std::string_view text)
{
    return contains_any(text, tool_names) || has_phrase(text, "image", {"outpaint"})
        || has_phrase(text, "image", {"inpaint"}) || has_phrase(text, "image", {"super", "resolution"});
}

bool is_tool_protocol(std::string_view protocol)
{
    return std::ranges::any_of(
        tool_protocols, [&](std::string_view start) { return protocol.starts_with(start); });
}

/// Empty for protocols that models of several series have.
std::string_view series_of_protocol(std::string_view protocol, std::string_view upstream_id)
{
    // Compared as a whole, so the caller passes the protocol in lower case. The names are
    // literals, so the returned views outlive this function.
    constexpr std::pair<std::string_view, std::string_view> series[] = {{"bfl-flux2-image", "flux"},
        {"minimax-h3-image", "minimax"}, {"google-v1beta-image", "nano-banana"},
        {"google-interactions-image", "nano-banana"}, {"volcengine-seedream-image", "seedream"}};
    for (const auto& [known, name] : series) {
        if (protocol == known) return name;
    }
    if (protocol != "dashscope-native-image") return {};
    // This protocol serves two series, and the upstream id decides. An empty id gives "qwen".
    return upstream_id.starts_with("wan") ? "wan" : "qwen";
}

/// Series whose product names are unmistakable.
std::string_view series_of_product(std::string_view text)
{
    // Without separators "Kling-Image", "kling image" and "kling_image" all become "klingimage"
    // once in lower case, so one spelling is enough for the search.
    std::string squashed(text);
    std::erase_if(squashed, [](char c) { return c == ' ' || c == '-' || c == '_'; });
    if (contains_any(squashed, {"lumauni"})) return "luma";
    // Looked for in the unsquashed text, because the hyphen and the start of the word are part of
    // the test.
    for (const std::string_view word : split_words(text)) {
        if (word.starts_with("uni-1")) return "luma";
    }
    if (contains_any(squashed, {"klingimage"})) return "kling";
    for (const std::string_view name : {"flux", "ideogram", "recraft"}) {
        if (contains_any(text, {name})) return name;
    }
    return {};
}

/// The upstream id, the id and the label.
std::string join_ids(const Json& model)
{
    // The blanks keep the end of one field from forming a word with the start of the next. Phrases
    // can still run across them, since a blank is a separator.
    return ascii_lower(get_json_str(model, "upstreamModelId") + ' ' + get_json_str(model, "id") + ' '
        + get_json_str(model, "label"));
}

/// The names that are there, with a blank between them.
std::string join_names(const Json& model)
{
    std::string names;
    for (const char* key : {"id", "label", "upstreamModelId", "templateId"}) {
        const std::string& name = get_json_str(model, key);
        if (name.empty()) continue;
        if (!names.empty()) names += ' ';
        names += name;
    }
    // Lowers letters beyond ASCII as well, unlike `join_ids`.
    return unicode_lower(names);
}

}

// The protocol decides before the names do, and "openai" comes last because its words are the
// broadest: "gemini-3-image-2k" contains "image-2" but has already become "nano-banana".
std::string_view detect_image_series(const Json& config)
{
    const std::string protocol
        = ascii_lower(get_trimmed_str(config, "protocol", get_trimmed_str(config, "providerProtocol")));
    const std::string upstream_id = ascii_lower(get_json_str(config, "upstreamModelId"));
    if (const auto series = series_of_protocol(protocol, upstream_id); !series.empty()) return series;

    const std::string names = join_ids(config);
    if (const auto series = series_of_product(names); !series.empty()) return series;
    if (contains_any(names, {"ad-edit", "ad_edit", "ad edit"}) || protocol.starts_with("adai-"))
        return "adai";
    // The two words may stand anywhere and in either order, which is looser than the phrase that
    // the assistant's rules ask for.
    if (contains_any(names, {"qwen"}) && contains_any(names, {"image"})) return "qwen";
    if (contains_any(names, {"midjourney", "mj-v", "mjv"})) return "midjourney";
    if (contains_any(names, {"banana", "gemini", "香蕉"})) return "nano-banana";
    if (contains_any(names, {"seedream", "即梦"})) return "seedream";
    if (contains_any(names, hailuo_names)) return "minimax";
    if (contains_any(names, {"gpt", "image-2", "image 2", "openai"}) || protocol.starts_with("openai-v1-")) {
        return "openai";
    }
    return "other";
}

// Looks at the beginning of the id only, in any ASCII letter case: "GPT-4" gives "gpt", while
// "my-gpt-4" gives "chat-other".
std::string_view detect_chat_series(std::string_view id)
{
    const std::string lower = ascii_lower(id);
    for (const std::string_view start : {"gpt-", "o1", "o3", "o4"}) {
        if (lower.starts_with(start)) return "gpt";
    }
    return lower.starts_with("deepseek") ? "deepseek" : "chat-other";
}

std::string_view detect_workflow_image_series(const Json& model)
{
    const Json& own = get_json_member(model, "providerProtocol");
    // Here `providerProtocol` goes before `protocol`, the reverse of `detect_image_series`. An
    // empty string in it still counts and hides `protocol`.
    const std::string protocol
        = ascii_lower(own.is_string() ? own.get_ref<const std::string&>() : get_json_str(model, "protocol"));
    const std::string upstream_id = ascii_lower(get_json_str(model, "upstreamModelId"));
    if (const auto series = series_of_protocol(protocol, upstream_id); !series.empty()) return series;

    const std::string ids = join_ids(model);
    if (const auto series = series_of_product(ids); !series.empty()) return series;
    if (is_ad_edit_name(ids)) return "adai";
    if (has_phrase(ids, "qwen", {"image"})) return "qwen";
    // Stands before the wider name checks, so a model with a tool protocol is a tool even when its
    // name mentions, say, Gemini.
    if (is_tool_protocol(protocol)) return "image-tools";

    // From here on `templateId` is looked at too, so a template can settle the series when the ids
    // did not.
    const std::string names = join_names(model);
    if (has_phrase(names, "mid", {"journey"}) || has_midjourney_version(names, false)) return "midjourney";
    if (contains_any(names, {"banana", "香蕉", "gemini", "google-v1beta"})) return "nano-banana";
    if (contains_any(names, {"seedream", "即梦"})) return "seedream";
    if (is_hailuo_name(names)) return "minimax";
    // A Qwen image phrase in the ids has returned "qwen" above. One that appears only with the
    // template name leads to "image-tools".
    if (has_phrase(names, "qwen", {"image"}) || names_image_tool(names)) return "image-tools";
    // The OpenAI protocol is evidence only when there is no upstream id, since otherwise the id's
    // own words are to decide.
    if (has_phrase(names, "gpt", {"image"}) || contains_any(names, {"openai"})
        || has_image_number_suffix(names) || (upstream_id.empty() && protocol.starts_with("openai-v1-"))) {
        return "openai";
    }
    return "other";
}

// The checks are independent, so one model can get both series, with "minimax" first. An empty
// list means that no name matched.
std::vector<std::string> detect_workflow_video_series(const Json& model)
{
    const std::string names = unicode_lower(get_json_str(model, "id") + ' ' + get_json_str(model, "label")
        + ' ' + get_json_str(model, "upstreamModelId"));
    std::vector<std::string> series;
    if (is_hailuo_name(names)) series.push_back("minimax");
    if (contains_any(names, {"seedance", "jimeng", "dreamina", "即梦", "豆包"})) series.push_back("dreamina");
    return series;
}

bool is_legacy_image_tool(const Json& config)
{
    // This prefix settles it before the protocol or other names are read, and it is
    // case-sensitive.
    if (get_json_str(config, "id").starts_with("image-")) return true;
    std::string protocol = ascii_lower(get_trimmed_str(config, "providerProtocol"));
    if (protocol.empty()) protocol = ascii_lower(get_json_str(config, "protocol"));

    // The order counts: a name can hold words of both sorts.
    std::string names = join_ids(config);
    // These protocols belong to generators, so a tool word in the name cannot turn such a
    // configuration into a tool.
    for (const char* generator : {"google-v1beta-image", "volcengine-seedream-image", "minimax-h3-image"}) {
        if (protocol == generator) return false;
    }
    for (const char* name : {"ad-edit", "ad_edit", "ad edit"}) {
        if (has_word(names, name)) return false;
    }
    // Comes before the protocol and tool words: "qwen-image-inpaint" holds the phrase "image
    // inpaint" but is still no tool.
    if (has_phrase(names, "qwen", {"image"})) return false;
    if (is_tool_protocol(protocol)) return true;

    // The template joins only now, so it has no say in the checks above.
    names += ' ' + ascii_lower(get_json_str(config, "templateId"));
    if (has_phrase(names, "mid", {"journey"}) || has_midjourney_version(names, true)
        || contains_any(names, {"banana", "香蕉", "gemini", "google-v1beta", "seedream", "即梦"})
        || is_hailuo_name(names))
        return false;
    // Reached when no generator was recognised; without a tool word the answer is false.
    return names_image_tool(names);
}
