#pragma once

#include <string>
#include <string_view>

/// A PNG in soft colours that the prompt decides. `size` is "1024x768", "1024*768" or anything else for a
/// square.
std::string paint_picture(std::string_view prompt, std::string_view size);

/// The same picture mirrored, as PNG: an edit that everyone sees.
std::string mirror_picture(std::string_view bytes);
