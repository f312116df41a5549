#include "providers/output_size.h"

#include <algorithm>
#include <cmath>
#include <limits>
#include <optional>

#include "base/number.h"
#include "providers/call.h"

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

std::string size_text(const OutputSize& size, char between)
{
    return std::to_string(size.width) + between + std::to_string(size.height);
}

double ratio_of(const OutputSize& size)
{
    return double(size.width) / size.height;
}

/// For a model that nobody knows. What is no ratio counts as 1:1.
std::string scale_to_resolution(const std::string& aspect_ratio, const std::string& resolution)
{
    if (read_size(resolution)) return resolution;
    if (aspect_ratio == "auto") return "auto";
    const Ratio ratio = read_ratio(aspect_ratio);
    const double scale = square_side(resolution) / std::sqrt(ratio.width * ratio.height);
    const auto side = [&](double part) {
        return std::to_string(std::max<std::uint64_t>(to_side(std::round(part * scale / 16)), 16));
    };
    return side(ratio.width) + "x" + side(ratio.height);
}

/// The size that comes nearest to the shape and has hardly fewer pixels than wanted, and none more.
OutputSize find_in_range(const SizeRange& range, double ratio, double pixels)
{
    ratio = std::clamp(ratio, 1 / range.longest_shape, range.longest_shape);
    // Near its smallest size a family needs some room to meet a shape.
    pixels = std::clamp(pixels, double(range.least_pixels) * 1.1, double(range.max_pixels));
    const auto is_made = [&](double width, double height) {
        const auto [shorter, longer] = std::minmax(width, height);
        return shorter >= range.shortest_side && longer <= range.longest_side
            && longer <= shorter * range.longest_shape && width * height >= double(range.least_pixels)
            && width * height <= pixels;
    };
    OutputSize best{};
    double least_error = std::numeric_limits<double>::infinity();
    for (std::uint32_t height = range.multiple; height <= range.longest_side; height += range.multiple) {
        const double width = std::round(height * ratio / range.multiple) * range.multiple;
        if (!is_made(width, height)) continue;
        const double error
            = shape_distance(width / height, ratio) + shape_distance(width * height, pixels) / 10;
        if (error >= least_error) continue;
        least_error = error;
        best = {std::uint32_t(width), height};
    }
    return best;
}

OutputSize find_nearest(std::span<const OutputSize> sizes, double ratio)
{
    return *std::ranges::min_element(
        sizes, {}, [&](const OutputSize& size) { return shape_distance(ratio_of(size), ratio); });
}

/// The shape and the number of pixels that are wanted, whatever the family makes.
struct Wish {
    double ratio = 0; // 0: the model chooses
    double pixels = 0;
};

Wish read_wish(const Json& journal, const std::string& aspect_ratio, const std::string& resolution)
{
    const std::string* const native = find_json_text(journal, {"/nativeOutputSize"});
    auto exact = read_size(resolution);
    if (native) exact = parse_output_size(*native, resolution);
    const double side = square_side(resolution);
    Wish wish{0, exact ? double(exact->width) * exact->height : side * side};
    if (exact) {
        wish.ratio = ratio_of(*exact);
    } else if (aspect_ratio != "auto") {
        const Ratio ratio = read_ratio(aspect_ratio);
        wish.ratio = ratio.width / ratio.height;
    }
    const Json& frame = get_json_member(journal, "sentFrame");
    if (frame.is_object())
        wish.ratio = double(require_u32_field(frame, "width")) / require_u32_field(frame, "height");
    if (!std::isfinite(wish.ratio) || wish.ratio < 0) wish.ratio = 1;
    return wish;
}

}

double OrderedSize::ratio() const
{
    if (const auto size = read_size(pixels)) return ratio_of(*size);
    const Ratio named = read_ratio(shape);
    return shape == "auto" ? 0 : named.width / named.height;
}

OrderedSize choose_ordered_size(const UpstreamRoute& route, const Json& journal)
{
    const std::string* const stored_ratio = find_json_text(journal, {"/aspectRatio"});
    const std::string aspect_ratio = stored_ratio ? *stored_ratio : "auto";
    const std::string& resolution = get_json_str(journal, "resolution");
    const ModelFamily& family = find_model_family(route);
    Wish wish = read_wish(journal, aspect_ratio, resolution);
    if (wish.ratio == 0 && !family.may_choose_shape(resolution)) wish.ratio = 1;

    if (!family.shapes.empty()) {
        if (wish.ratio == 0) return {"auto", "auto"};
        return {"auto", size_text(find_nearest(family.shapes, wish.ratio), ':')};
    }
    if (!family.sizes.empty() || family.range.max_pixels > 0) {
        if (wish.ratio == 0) return {"auto", "auto"};
        const OutputSize size = family.sizes.empty() ? find_in_range(family.range, wish.ratio, wish.pixels)
                                                     : find_nearest(family.sizes, wish.ratio);
        return {size_text(size, 'x'), aspect_ratio};
    }
    const std::string* const native = find_json_text(journal, {"/nativeOutputSize"});
    return {native ? *native : scale_to_resolution(aspect_ratio, resolution), aspect_ratio};
}

OutputSize parse_output_size(std::string_view text, std::string_view resolution)
{
    if (text == "auto") return {square_side(resolution), square_side(resolution)};
    const auto size = read_size(text);
    if (!size) throw upstream_rejected_error("图片尺寸无效");
    return *size;
}

double shape_distance(double ratio, double other)
{
    return std::abs(std::log(ratio / other));
}
