#include "retouch/colour_match.h"

#include <algorithm>
#include <cmath>
#include <map>
#include <optional>
#include <span>
#include <vector>

#include "base/parallel.h"
#include "image/draw.h"

namespace {

constexpr std::uint64_t max_samples = 4096;
constexpr double red_share = 0.2126, green_share = 0.7152, blue_share = 0.0722;

double brightness_of(const std::uint8_t* pixel)
{
    return red_share * pixel[0] + green_share * pixel[1] + blue_share * pixel[2];
}

/// How bright a colour is, how far red and blue stand out from that, and how strong it is altogether.
struct Colour {
    double brightness, red, blue, strength;
};
using Sample = std::vector<Colour>;

/// Looks at pixels that lie evenly in all the rectangles together. Transparent ones give nothing.
Sample sample_color_points(const Image& image, std::span<const EditRect> rectangles)
{
    std::uint64_t total = 0;
    for (const EditRect& rect : rectangles) total += std::uint64_t(rect.width) * rect.height;
    const std::uint64_t count = std::min(total, max_samples);
    Sample sample;
    sample.reserve(count);
    auto rect = rectangles.begin();
    std::uint64_t before = 0; // pixels in the rectangles that are behind us
    for (std::uint64_t i = 0; i < count; ++i) {
        const auto position = std::uint64_t((i + 0.5) * total / count);
        while (position - before >= std::uint64_t(rect->width) * rect->height) {
            before += std::uint64_t(rect->width) * rect->height;
            ++rect;
        }
        const std::int64_t x = rect->x + std::int64_t((position - before) % rect->width);
        const std::int64_t y = rect->y + std::int64_t((position - before) / rect->width);
        if (x < 0 || y < 0 || x >= image.width() || y >= image.height()) continue;
        const std::uint8_t* pixel = image.at(std::uint32_t(x), std::uint32_t(y));
        if (pixel[3] < 128) continue;
        const double brightness = brightness_of(pixel);
        const double red = pixel[0] - brightness, blue = pixel[2] - brightness;
        sample.push_back({brightness, red, blue, std::hypot(red, blue)});
    }
    return sample;
}

/// The mean without the lowest and the highest tenth.
double trimmed_mean(const Sample& sample, double Colour::* part)
{
    std::vector<double> values;
    values.reserve(sample.size());
    for (const Colour& colour : sample) values.push_back(colour.*part);
    std::sort(values.begin(), values.end());
    const std::size_t dropped = values.size() / 10;
    double sum = 0;
    for (std::size_t i = dropped; i < values.size() - dropped; ++i) sum += values[i];
    return sum / double(values.size() - 2 * dropped);
}

Colour color_stats_of(const Sample& sample)
{
    return {trimmed_mean(sample, &Colour::brightness), trimmed_mean(sample, &Colour::red),
        trimmed_mean(sample, &Colour::blue), trimmed_mean(sample, &Colour::strength)};
}

/// A band around the area, clipped to the source.
std::vector<EditRect> surroundings(const Image& source, const EditRect& area)
{
    const auto band
        = std::int64_t(std::clamp(std::round(0.08 * std::min(area.width, area.height)), 2.0, 48.0));
    const std::int64_t left = std::max<std::int64_t>(area.x - band, 0);
    const std::int64_t right = std::min<std::int64_t>(source.width(), area.right() + band);
    const std::int64_t top = std::max<std::int64_t>(area.y - band, 0);
    const std::int64_t bottom = std::min<std::int64_t>(source.height(), area.bottom() + band);
    const auto between = [](std::int64_t x0, std::int64_t y0, std::int64_t x1, std::int64_t y1) {
        return EditRect{x0, y0, std::uint32_t(std::max<std::int64_t>(x1 - x0, 0)),
            std::uint32_t(std::max<std::int64_t>(y1 - y0, 0))};
    };
    return {between(left, top, right, area.y), between(left, area.bottom(), right, bottom),
        between(left, area.y, area.x, area.bottom()), between(area.right(), area.y, right, area.bottom())};
}

/// Surroundings may hold several things. Takes the group of similar colours that is nearest to the patch and
/// not just a speck.
std::optional<Colour> nearest_group(const Sample& sample, const Colour& patch)
{
    std::map<std::pair<int, int>, Sample> groups;
    const auto group = [](double value) { return int(std::floor((value + 256) / 32)); };
    for (const Colour& colour : sample) groups[{group(colour.red), group(colour.blue)}].push_back(colour);

    const double smallest = std::max(0.025 * double(sample.size()), 1.0);
    std::optional<Colour> best;
    double best_score = 0;
    for (const auto& [key, members] : groups) {
        if (double(members.size()) < smallest) continue;
        const Colour colour = color_stats_of(members);
        const double score = std::hypot(colour.red - patch.red, colour.blue - patch.blue)
            + 0.12 * std::abs(colour.brightness - patch.brightness);
        if (best && score >= best_score) continue;
        best = colour;
        best_score = score;
    }
    return best;
}

std::optional<Colour> find_reference(
    const Image& source, const EditRect& area, const Json& settings, const Colour& patch)
{
    const Json& reference = settings["reference"];
    if (reference.is_null()) {
        return nearest_group(sample_color_points(source, surroundings(source, area)), patch);
    }
    const EditRect rect = parse_edit_rect(reference);
    const Sample sample = sample_color_points(source, {&rect, 1});
    return sample.empty() ? std::nullopt : std::optional(color_stats_of(sample));
}

}

void match_patch_colours(Image& patch, const Image& source, const EditRect& area, const Json& settings)
{
    const EditRect whole{0, 0, patch.width(), patch.height()};
    const Sample own = sample_color_points(patch, {&whole, 1});
    if (own.empty()) return;
    const Colour is = color_stats_of(own);
    const std::optional<Colour> wanted = find_reference(source, area, settings, is);
    if (!wanted) return;

    const bool natural = settings["mode"] == "natural";
    const double weight = settings["strength"].get<double>() / 100 * (natural ? 0.72 : 1);
    const auto shift = [&](const char* setting, double difference, double limit) {
        return settings[setting].get<bool>() ? std::clamp(difference, -limit, limit) * weight : 0;
    };
    const double brighter = shift("matchBrightness", wanted->brightness - is.brightness, natural ? 40 : 64);
    const double redder = shift("matchTemperature", wanted->red - is.red, natural ? 16 : 28);
    const double bluer = shift("matchTemperature", wanted->blue - is.blue, natural ? 16 : 28);
    const double stronger = is.strength > 4
        ? 1 + shift("matchSaturation", wanted->strength / is.strength - 1, natural ? 0.22 : 0.4)
        : 1;
    // Green makes up for the other two, so that the brightness stays.
    const double offsets[3] = {redder, -(red_share * redder + blue_share * bluer) / green_share, bluer};

    run_in_parallel(patch.pixel_count(), 1 << 16, [&](std::size_t begin, std::size_t end) {
        std::uint8_t* last = patch.bytes().data() + end * 4;
        for (std::uint8_t* pixel = patch.bytes().data() + begin * 4; pixel < last; pixel += 4) {
            if (pixel[3] == 0) continue;
            const double brightness = brightness_of(pixel);
            for (int i = 0; i < 3; ++i) {
                pixel[i] = to_byte(brighter + brightness + (pixel[i] - brightness) * stronger + offsets[i]);
            }
        }
    });
}
