#pragma once

#include <cstdint>
#include <string>
#include <string_view>

#include "providers/route.h"

struct OutputSize {
    std::uint32_t width;
    std::uint32_t height;
};

/// The output size for an aspect ratio ("16:9" or "auto") at a resolution ("2K", or a size of its own):
/// "2736x1536", or "auto". What is no ratio counts as 1:1.
std::string output_size_text(
    const std::string& aspect_ratio, const std::string& resolution, const UpstreamRoute& route);

/// "auto" is a square as large as the resolution says. Throws the refusal "图片尺寸无效".
OutputSize parse_output_size(std::string_view text, std::string_view resolution);
