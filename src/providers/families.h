#pragma once

#include <cstdint>
#include <span>
#include <string_view>

#include "image/decode.h"
#include "providers/route.h"

struct OutputSize {
    std::uint32_t width;
    std::uint32_t height;
};

/// The sizes of a family that makes any within limits.
struct SizeRange {
    std::uint32_t multiple = 16; // of both sides
    std::uint64_t least_pixels = 1;
    std::uint64_t max_pixels = 0; // 0: the family has no such sizes
    std::uint32_t shortest_side = 1;
    std::uint32_t longest_side = 16'384;
    double longest_shape = 16; // the most that one side may be of the other
};

/// The pictures that a family takes.
struct PictureLimits {
    std::uint64_t bytes = 50'000'000; // of one file
    std::uint64_t bytes_together = 96'000'000; // of all files of an order: relays take 128 MB, as Base64
    std::uint32_t shortest_side = 1;
    std::uint32_t longest_side = UINT32_MAX;
    std::uint64_t pixels = large_pixel_cap;
    double longest_shape = 1000;
    std::string_view types = {}; // "png|jpeg"; empty where any may do
    std::string_view cutout_types = {}; // of a single one that is to lose its background, where they differ
};

/// Models of one protocol that make the same sizes and take the same pictures, as their service describes it:
/// a row of the table in families.cpp.
struct ModelFamily {
    std::string_view protocols; // "one|another", that of the models' maker first
    std::string_view names; // what the names of its models contain, likewise; empty for all others

    /// Of "1K", "2K" and "4K" those that it makes from words, likewise.
    std::string_view resolutions = "1K|2K|4K";
    bool edits_at_4k = true; // false where 4K is for words alone
    // Their pixels, in one of these three forms; in none where nobody knows.
    std::span<const OutputSize> shapes = {}; // known by their names, "3:2"
    std::span<const OutputSize> sizes = {}; // the same for every resolution
    SizeRange range = {};

    bool chooses_shape = true; // when it is told none
    bool keeps_resolution = true; // then, too
    bool is_told_size = true; // false where the order has no place for it, besides that of the shape
    std::uint32_t least_pictures = 0;
    std::uint32_t most_pictures = 14; // 0, too, where relays take them and lose them on the way
    PictureLimits pictures = {};
    bool has_shape_field = false; // in OpenAI's form: `aspect_ratio`, beside `size`

    std::string_view maker_protocol() const { return protocols.substr(0, protocols.find('|')); }
    bool makes(std::string_view resolution) const;
    /// That resolution, else the next smaller one that it makes, else its smallest. Other words than those
    /// three stay as they are.
    std::string_view nearest_resolution(std::string_view wanted) const;
    /// Whether an order of that resolution may leave the shape to it.
    bool may_choose_shape(std::string_view resolution) const
    {
        return chooses_shape && (keeps_resolution || (resolution != "2K" && resolution != "4K"));
    }
};

/// The family of the route's model. A model that nobody knows has no sizes.
const ModelFamily& find_model_family(const UpstreamRoute& route);
