#pragma once

#include <cstddef>
#include <string>
#include <string_view>
#include <vector>

#include "base/json.h"

/// Texts that other people on other machines will read.

/// In characters.
inline constexpr std::size_t longest_author_name = 40;
inline constexpr std::size_t longest_title = 120;
inline constexpr std::size_t longest_tag = 32;
inline constexpr std::size_t max_tags = 12;

/// Of models and voices, as services and settings give them. The user cannot reword one, so one that may not
/// be shared is left out.
inline constexpr std::size_t longest_given_id = 200;

/// The text without white space around it, a view into `text`. Throws ApiError 400 when nothing is left of
/// it, when it is too long, or when it seems to hold a key, an address or a local path.
std::string_view check_share_text(std::string_view text, std::size_t max_characters);

/// Whether check_share_text lets it pass.
bool can_share_text(std::string_view text, std::size_t max_characters);

/// `title` and the first tags of `tags`, checked. Throws ApiError 400.
struct TitleAndTags {
    std::string title;
    std::vector<std::string> tags;
};
TitleAndTags read_share_title_and_tags(const Json& body);
