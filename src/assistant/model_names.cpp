#include "assistant/model_names.h"

#include <algorithm>
#include <array>
#include <functional>

#include "base/text.h"
#include "models/records.h"

// All names are in lower case when they are looked at.

namespace {

constexpr std::string_view separators[] = {"\t", "\n", "\v", "\f", "\r", " ", "-", "_", "\u00A0", "\u1680",
    "\u2000", "\u2001", "\u2002", "\u2003", "\u2004", "\u2005", "\u2006", "\u2007", "\u2008", "\u2009",
    "\u200A", "\u2028", "\u2029", "\u202F", "\u205F", "\u3000", "\uFEFF"};

std::string_view skip_assistant_name_separators(std::string_view text)
{
    for (;;) {
        const auto found = std::ranges::find_if(
            separators, [&](std::string_view separator) { return text.starts_with(separator); });
        if (found == std::end(separators)) return text;
        text.remove_prefix(found->size());
    }
}

/// True when `fits` accepts what stands around one of the term's occurrences.
bool has_occurrence(std::string_view text, std::string_view term,
    const std::function<bool(std::string_view before, std::string_view after)>& fits)
{
    for (auto at = text.find(term); at != std::string_view::npos; at = text.find(term, at + 1)) {
        if (fits(text.substr(0, at), text.substr(at + term.size()))) return true;
    }
    return false;
}

bool is_word_character(char c)
{
    return is_alphanumeric(c) || c == '_';
}

bool is_word_start(std::string_view before)
{
    return before.empty() || !is_word_character(before.back());
}

bool is_word_end(std::string_view after)
{
    return after.empty() || !is_word_character(after.front());
}

bool has_term_followed_by(std::string_view text, std::string_view term, std::string_view next)
{
    return has_occurrence(text, term, [next](std::string_view, std::string_view after) {
        return skip_assistant_name_separators(after).starts_with(next);
    });
}

/// "mj7" and "mjv6".
bool has_midjourney_version(std::string_view text)
{
    return has_occurrence(text, "mj", [](std::string_view before, std::string_view after) {
        if (after.starts_with('v')) after.remove_prefix(1);
        return is_word_start(before) && !after.empty() && after.front() >= '0' && after.front() <= '9';
    });
}

bool is_hailuo_name(std::string_view text)
{
    return contains_any(text, {"minimax", "hailuo", "海螺"})
        || has_occurrence(text, "h3", [](std::string_view before, std::string_view after) {
               return is_word_start(before) && is_word_end(after);
           });
}

/// "ad-edit", with any one character in the middle.
bool is_ad_edit_name(std::string_view text)
{
    return has_occurrence(text, "ad", [](std::string_view before, std::string_view after) {
        if (!is_word_start(before) || after.empty()) return false;
        const char between = after.front();
        const bool fits = (between >= ' ' && between <= '_') || (between >= 'a' && between <= 'z');
        after.remove_prefix(1);
        return fits && after.starts_with("edit") && is_word_end(after.substr(4));
    });
}

bool has_image_super_resolution(std::string_view text)
{
    return has_occurrence(text, "image", [](std::string_view, std::string_view after) {
        after = skip_assistant_name_separators(after);
        return after.starts_with("super")
            && skip_assistant_name_separators(after.substr(5)).starts_with("resolution");
    });
}

/// "image-2" and "image1".
bool has_image_number_suffix(std::string_view text)
{
    return has_occurrence(text, "image", [](std::string_view, std::string_view after) {
        if (!after.empty() && contains_any("-_ ", {after.substr(0, 1)})) after.remove_prefix(1);
        return after.starts_with('1') || after.starts_with('2');
    });
}

std::string lower_protocol(const Json& model)
{
    const Json& own = get_json_member(model, "providerProtocol");
    return unicode_lower(
        own.is_string() ? own.get_ref<const std::string&>() : get_json_str(model, "protocol"));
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
    return unicode_lower(names);
}

std::string_view series_of_protocol(std::string_view protocol, std::string_view upstream_id)
{
    constexpr std::array<std::pair<std::string_view, std::string_view>, 5> series{
        {{"bfl-flux2-image", "flux"}, {"minimax-h3-image", "minimax"}, {"google-v1beta-image", "nano-banana"},
            {"google-interactions-image", "nano-banana"}, {"volcengine-seedream-image", "seedream"}}};
    for (const auto& [known, name] : series) {
        if (protocol == known) return name;
    }
    if (protocol != "dashscope-native-image") return {};
    return upstream_id.starts_with("wan") ? "wan" : "qwen";
}

bool names_image_tool(std::string_view names)
{
    return contains_any(names,
               {"dashscope", "wanx", "adai", "fal-ai", "florence", "sam-3", "扩图", "超清", "超分", "抠图",
                   "图像编辑"})
        || has_term_followed_by(names, "qwen", "image") || has_term_followed_by(names, "image", "outpaint")
        || has_term_followed_by(names, "image", "inpaint") || has_image_super_resolution(names);
}

}

std::string_view detect_workflow_image_series(const Json& model)
{
    const std::string protocol = lower_protocol(model);
    const std::string upstream_id = ascii_lower(get_json_str(model, "upstreamModelId"));
    if (const auto series = series_of_protocol(protocol, upstream_id); !series.empty()) return series;

    const std::string ids
        = upstream_id + ' ' + ascii_lower(get_json_str(model, "id") + ' ' + get_json_str(model, "label"));
    if (const auto series = detect_image_series_from_name(ids); !series.empty()) return series;
    if (is_ad_edit_name(ids)) return "adai";
    if (has_term_followed_by(ids, "qwen", "image")) return "qwen";
    for (const char* start : {"dashscope-image-", "fal-ai-", "adai-"}) {
        if (protocol.starts_with(start)) return "image-tools";
    }

    const std::string names = join_names(model);
    if (has_term_followed_by(names, "mid", "journey") || has_midjourney_version(names)) return "midjourney";
    if (contains_any(names, {"banana", "香蕉", "gemini", "google-v1beta"})) return "nano-banana";
    if (contains_any(names, {"seedream", "即梦"})) return "seedream";
    if (is_hailuo_name(names)) return "minimax";
    if (names_image_tool(names)) return "image-tools";
    if (has_term_followed_by(names, "gpt", "image") || contains_any(names, {"openai"})
        || has_image_number_suffix(names) || (upstream_id.empty() && protocol.starts_with("openai-v1-"))) {
        return "openai";
    }
    return "other";
}

std::vector<std::string> detect_workflow_video_series(const Json& model)
{
    const std::string names = unicode_lower(get_json_str(model, "id") + ' ' + get_json_str(model, "label")
        + ' ' + get_json_str(model, "upstreamModelId"));
    std::vector<std::string> series;
    if (is_hailuo_name(names)) series.push_back("minimax");
    if (contains_any(names, {"seedance", "jimeng", "dreamina", "即梦", "豆包"})) series.push_back("dreamina");
    return series;
}
