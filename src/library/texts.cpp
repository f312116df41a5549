#include "library/texts.h"

#include <algorithm>

#include "base/error.h"
#include "base/text.h"

namespace {

/// What the keys of AI services begin with. Within a word, as in "task-list", it means nothing.
constexpr std::string_view key_prefix = "sk-";

bool holds_key(std::string_view text)
{
    for (std::size_t at = text.find(key_prefix); at != std::string_view::npos;
        at = text.find(key_prefix, at + 1)) {
        if (at == 0 || !is_alphanumeric(text[at - 1])) return true;
    }
    return false;
}

bool has_fit_length(std::string_view trimmed, std::size_t max_characters)
{
    return !trimmed.empty() && count_code_points(trimmed) <= max_characters;
}

bool seems_private(std::string_view text)
{
    const std::string lower = ascii_lower(text);
    return holds_key(lower)
        || contains_any(lower,
            {"bearer ", "api_key", "apikey", "api-key", "authorization:", "token=", ":\\", ":/", "\\\\",
                "/users/", "/home/", "/tmp/", "file:"});
}

}

std::string_view check_share_text(std::string_view text, std::size_t max_characters)
{
    const std::string_view trimmed = trim(text);
    if (!has_fit_length(trimmed, max_characters)) throw bad_request_error("请检查名称或内容长度");
    if (seems_private(trimmed)) {
        throw bad_request_error("内容可能包含密钥、网址或本机路径，请移除后再发布");
    }
    return trimmed;
}

bool can_share_text(std::string_view text, std::size_t max_characters)
{
    const std::string_view trimmed = trim(text);
    return has_fit_length(trimmed, max_characters) && !seems_private(trimmed);
}

TitleAndTags read_share_title_and_tags(const Json& body)
{
    TitleAndTags texts{std::string(check_share_text(get_json_str(body, "title"), longest_title)), {}};
    const Json& tags = get_json_array(body, "tags");
    for (std::size_t i = 0; i < std::min(tags.size(), max_tags); ++i) {
        texts.tags.emplace_back(check_share_text(get_trimmed_str(tags[i]), longest_tag));
    }
    return texts;
}
