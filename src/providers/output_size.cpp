#include "providers/output_size.h"

#include <algorithm>
#include <cmath>
#include <optional>

#include "base/number.h"
#include "providers/call.h"
#include "providers/protocols.h"

namespace {

std::optional<OutputSize> read_size(std::string_view text)
{
    const std::size_t middle = text.find('x');
    if (middle == std::string_view::npos) return std::nullopt;
    const auto width = parse_u32_text(text.substr(0, middle));
    const auto height = parse_u32_text(text.substr(middle + 1));
    if (!width || !height) return std::nullopt;
    return OutputSize{*width, *height};
}

struct Ratio {
    double width = 1;
    double height = 1;
};

Ratio read_ratio(std::string_view text)
{
    const std::size_t middle = text.find(':');
    if (middle == std::string_view::npos) return {};
    const auto width = parse_decimal(text.substr(0, middle));
    const auto height = parse_decimal(text.substr(middle + 1));
    if (!width || !height) return {};
    return {*width, *height};
}

/// A ratio such as "0:1" gives infinity and no number at all, which no cast may see.
std::uint64_t to_side(double sixteenths)
{
    if (std::isnan(sixteenths)) return 0;
    return static_cast<std::uint64_t>(std::clamp(sixteenths, 0.0, double(UINT32_MAX))) * 16;
}

std::uint32_t square_side(std::string_view resolution)
{
    return resolution == "4K" ? 4096 : resolution == "2K" ? 2048 : 1024;
}

std::string scaled_size(const Ratio& ratio, std::string_view resolution, std::string_view protocol)
{
    const double scale = square_side(resolution) / std::sqrt(ratio.width * ratio.height);
    const bool cut_down = find_provider_protocol(protocol).cuts_sizes_down;
    const auto side = [&](double part) {
        const double sixteenths = part * scale / 16;
        return std::to_string(
            cut_down ? to_side(sixteenths) : std::max<std::uint64_t>(to_side(std::round(sixteenths)), 16));
    };
    return side(ratio.width) + "x" + side(ratio.height);
}

}

std::string output_size_text(
    const std::string& aspect_ratio, const std::string& resolution, const UpstreamRoute& route)
{
    if (read_size(resolution)) return resolution;
    if (aspect_ratio == "auto") return "auto";

    const Ratio ratio = read_ratio(aspect_ratio);
    if (!route.upstream_model_id.starts_with("gpt-image-1")) {
        return scaled_size(ratio, resolution, route.protocol);
    }
    if (std::abs(ratio.width - ratio.height) < 0.00001) return "1024x1024";
    return ratio.width > ratio.height ? "1536x1024" : "1024x1536";
}

OutputSize parse_output_size(std::string_view text, std::string_view resolution)
{
    if (text == "auto") return {square_side(resolution), square_side(resolution)};
    const auto size = read_size(text);
    if (!size) throw upstream_rejected_error("图片尺寸无效");
    return *size;
}
