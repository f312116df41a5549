#include "providers/families.h"

#include <algorithm>

#include "base/text.h"

namespace {

// The maker's own comes first. Relays sell the models of many makers in OpenAI's form.
constexpr std::string_view openai = "openai-v1-images-generations|openai-v1-responses-image";
constexpr std::string_view openai_images = "openai-v1-images-generations";
constexpr std::string_view google = "google-v1beta-image|google-interactions-image";
constexpr std::string_view dashscope = "dashscope-native-image|openai-v1-images-generations";
constexpr std::string_view wanx_edits
    = "dashscope-image-edit|dashscope-image-inpaint|dashscope-image-super-resolution";
constexpr std::string_view seedream = "volcengine-seedream-image|openai-v1-images-generations";
constexpr std::string_view flux = "bfl-flux2-image|openai-v1-images-generations";
constexpr std::string_view apimart = "apimart-v1-async-image";
constexpr std::string_view relay_films = "seedance2-openai-video-stream|openai-chat-completions-video-stream";

constexpr OutputSize openai_sizes[] = {{1024, 1024}, {1536, 1024}, {1024, 1536}};
constexpr OutputSize dall_e_sizes[] = {{1024, 1024}, {1792, 1024}, {1024, 1792}};
constexpr OutputSize qwen_sizes[] = {{1328, 1328}, {1664, 928}, {1472, 1104}, {1104, 1472}, {928, 1664}};

constexpr OutputSize gemini_flash_shapes[] = {{1, 1}, {2, 3}, {3, 2}, {3, 4}, {4, 3}, {4, 5}, {5, 4}, {9, 16},
    {16, 9}, {21, 9}, {1, 4}, {4, 1}, {1, 8}, {8, 1}};
constexpr auto gemini_shapes = std::span(gemini_flash_shapes).first<10>();
constexpr OutputSize imagen_shapes[] = {{1, 1}, {3, 4}, {4, 3}, {9, 16}, {16, 9}};
constexpr OutputSize apimart_shapes[] = {{1, 1}, {3, 2}, {2, 3}, {4, 3}, {3, 4}, {16, 9}, {9, 16}, {21, 9},
    {5, 4}, {4, 5}, {2, 1}, {1, 2}, {3, 1}, {1, 3}, {9, 21}};
constexpr auto apimart_oldest_shapes = std::span(apimart_shapes).first<3>();
constexpr auto apimart_usual_shapes = std::span(apimart_shapes).first<8>();

// Where a request has a limit of its own, its files have three quarters of that: they travel as Base64.
constexpr std::string_view usual_types = "png|jpeg|webp";
constexpr PictureLimits openai_pictures{.bytes = 49'900'000, .types = usual_types};
constexpr PictureLimits google_pictures{
    .bytes = 14'900'000, .bytes_together = 14'900'000, .types = usual_types};
constexpr std::uint64_t dashscope_bytes = 7'800'000; // a data URL has at most 10 MiB
constexpr PictureLimits qwen_pictures{
    .bytes = dashscope_bytes, .shortest_side = 384, .longest_side = 3072, .types = usual_types};
constexpr PictureLimits wan_pictures{.bytes = dashscope_bytes,
    .shortest_side = 240,
    .longest_side = 8000,
    .longest_shape = 8,
    .types = "jpeg"}; // it takes PNG without a channel for transparency, which none of ours lacks
constexpr PictureLimits older_wan_pictures{.bytes = dashscope_bytes,
    .shortest_side = 384,
    .longest_side = 5000,
    .longest_shape = 8,
    .types = "jpeg"};
constexpr PictureLimits seedream_pictures{.bytes = 10'000'000,
    .shortest_side = 15,
    .pixels = 36'000'000,
    .longest_shape = 16,
    .types = usual_types,
    .cutout_types = "png"};
constexpr PictureLimits flux_pictures{.bytes = 19'900'000, .types = "png|jpeg"};
constexpr PictureLimits apimart_pictures{.bytes = 19'900'000, .types = usual_types};

// The first row that fits counts.
constexpr ModelFamily families[] = {
    {.protocols = openai,
        .names = "gpt-image-1|chatgpt-image",
        .resolutions = "1K",
        .sizes = openai_sizes,
        .most_pictures = 16,
        .pictures = openai_pictures},
    {.protocols = openai,
        .names = "gpt-image",
        .range = {.least_pixels = 655'360, .max_pixels = 8'294'400, .longest_side = 3840, .longest_shape = 3},
        .keeps_resolution = false,
        .most_pictures = 16,
        .pictures = openai_pictures},
    {.protocols = openai_images,
        .names = "dall-e-3",
        .resolutions = "1K",
        .sizes = dall_e_sizes,
        .chooses_shape = false,
        .most_pictures = 0},
    {.protocols = openai_images,
        .names = "imagen",
        .resolutions = "1K",
        .shapes = imagen_shapes,
        .chooses_shape = false,
        .is_told_size = false,
        .most_pictures = 0},
    {.protocols = openai_images,
        .names = "grok",
        .resolutions = "1K",
        .is_told_size = false,
        .most_pictures = 0},
    {.protocols = openai_images,
        .names = "nano-banana",
        .shapes = gemini_shapes,
        .pictures = google_pictures,
        .has_shape_field = true},
    // A chat tells neither size nor shape.
    {.protocols = "openai-v1-chat-image", .names = "", .resolutions = "1K", .is_told_size = false},

    {.protocols = google,
        .names = "gemini-3.1-flash-image",
        .shapes = gemini_flash_shapes,
        .pictures = google_pictures},
    {.protocols = google,
        .names = "gemini-2.5-flash-image",
        .resolutions = "1K",
        .shapes = gemini_shapes,
        .is_told_size = false,
        .most_pictures = 3,
        .pictures = google_pictures},
    {.protocols = google, .names = "", .shapes = gemini_shapes, .pictures = google_pictures},

    {.protocols = dashscope,
        .names = "qwen-image-edit-plus|qwen-image-edit-max",
        .resolutions = "1K|2K",
        .range = {.max_pixels = 4'194'304, .shortest_side = 512, .longest_side = 2048},
        .chooses_shape = false,
        .least_pictures = 1,
        .most_pictures = 3,
        .pictures = qwen_pictures},
    {.protocols = dashscope,
        .names = "qwen-image-edit",
        .resolutions = "1K",
        .is_told_size = false,
        .least_pictures = 1,
        .most_pictures = 3,
        .pictures = qwen_pictures},
    {.protocols = dashscope,
        .names = "qwen-image-2.1-pro",
        .resolutions = "1K|2K",
        .range = {.least_pixels = 262'144, .max_pixels = 4'194'304},
        .chooses_shape = false,
        .most_pictures = 10,
        .pictures = qwen_pictures},
    {.protocols = dashscope,
        .names = "qwen-image-2.|qwen-image-2-|qwen-image-3",
        .resolutions = "1K|2K",
        .range = {.least_pixels = 262'144, .max_pixels = 4'194'304},
        .chooses_shape = false,
        .most_pictures = 3,
        .pictures = qwen_pictures},
    {.protocols = dashscope,
        .names = "qwen-image",
        .resolutions = "1K",
        .sizes = qwen_sizes,
        .chooses_shape = false,
        .most_pictures = 0},
    {.protocols = dashscope,
        .names = "z-image",
        .resolutions = "1K|2K",
        .range = {.least_pixels = 262'144, .max_pixels = 4'194'304},
        .chooses_shape = false,
        .most_pictures = 0},
    {.protocols = dashscope,
        .names = "wan2.7-image-pro",
        .edits_at_4k = false,
        .range = {.least_pixels = 589'824, .max_pixels = 16'777'216, .longest_shape = 8},
        .most_pictures = 9,
        .pictures = wan_pictures},
    {.protocols = dashscope,
        .names = "wan2.7-image",
        .resolutions = "1K|2K",
        .range = {.least_pixels = 589'824, .max_pixels = 4'194'304, .longest_shape = 8},
        .most_pictures = 9,
        .pictures = wan_pictures},
    {.protocols = dashscope,
        .names = "wan2.6-t2i|wan2.5-t2i",
        .resolutions = "1K",
        .range = {.least_pixels = 1'638'400, .max_pixels = 2'073'600, .longest_shape = 4},
        .chooses_shape = false,
        .most_pictures = 0},
    {.protocols = dashscope,
        .names = "wan2.6-image",
        .resolutions = "1K|2K",
        .range = {.least_pixels = 589'824, .max_pixels = 4'194'304, .longest_shape = 4},
        .least_pictures = 1,
        .most_pictures = 4,
        .pictures = older_wan_pictures},
    {.protocols = dashscope,
        .names = "wan2.5|wan2.2|wan2.1|wanx",
        .resolutions = "1K|2K",
        .range = {.max_pixels = 4'194'304},
        .most_pictures = 0},
    {.protocols = dashscope,
        .names = "wan2",
        .resolutions = "1K|2K",
        .range = {.max_pixels = 4'194'304},
        .most_pictures = 9,
        .pictures = wan_pictures},
    {.protocols = "dashscope-native-image",
        .names = "",
        .resolutions = "1K|2K",
        .range = {.max_pixels = 4'194'304},
        .most_pictures = 9,
        .pictures = wan_pictures},
    {.protocols = wanx_edits,
        .names = "",
        .least_pictures = 1,
        .most_pictures = 1,
        .pictures
        = {.bytes = dashscope_bytes, .shortest_side = 512, .longest_side = 4096, .types = usual_types}},

    {.protocols = seedream,
        .names = "seedream-5-0-lite|seedream-5.0-lite|seedream-5-0-260128",
        .resolutions = "2K",
        .range = {.least_pixels = 3'686'400, .max_pixels = 10'404'496},
        .pictures = seedream_pictures},
    {.protocols = seedream,
        .names = "seedream-4-5|seedream-4.5",
        .resolutions = "2K|4K",
        .range = {.least_pixels = 3'686'400, .max_pixels = 16'777'216},
        .pictures = seedream_pictures},
    {.protocols = seedream,
        .names = "seedream-4",
        .range = {.least_pixels = 921'600, .max_pixels = 16'777'216},
        .pictures = seedream_pictures},
    {.protocols = seedream,
        .names = "seedream",
        .resolutions = "1K|2K",
        .range = {.least_pixels = 921'600, .max_pixels = 4'624'220},
        .most_pictures = 10,
        .pictures = seedream_pictures},
    {.protocols = "volcengine-seedream-image",
        .names = "",
        .resolutions = "1K|2K",
        .range = {.least_pixels = 921'600, .max_pixels = 4'624'220},
        .most_pictures = 10,
        .pictures = seedream_pictures},

    {.protocols = flux,
        .names = "flux-kontext",
        .resolutions = "1K",
        .shapes = gemini_shapes,
        .is_told_size = false,
        .most_pictures = 8,
        .pictures = flux_pictures,
        .has_shape_field = true},
    {.protocols = flux,
        .names = "flux-2-klein",
        .resolutions = "1K|2K",
        .range = {.max_pixels = 4'194'304, .shortest_side = 64},
        .chooses_shape = false,
        .most_pictures = 4,
        .pictures = flux_pictures},
    {.protocols = flux,
        .names = "flux-2|flux.2|flux-1|flux.1",
        .resolutions = "1K|2K",
        .range = {.max_pixels = 4'194'304, .shortest_side = 64},
        .chooses_shape = false,
        .most_pictures = 8,
        .pictures = flux_pictures},
    {.protocols = "bfl-flux2-image",
        .names = "",
        .resolutions = "1K|2K",
        .range = {.max_pixels = 4'194'304, .shortest_side = 64},
        .chooses_shape = false,
        .most_pictures = 8,
        .pictures = flux_pictures},
    {.protocols = "minimax-h3-image",
        .names = "",
        .range = {.multiple = 32, .least_pixels = 655'360, .max_pixels = 20'000'000, .longest_shape = 3},
        .most_pictures = 16,
        .pictures = {.bytes_together = 48'000'000,
            .shortest_side = 128,
            .longest_side = 8192,
            .longest_shape = 4,
            .types = usual_types}},

    {.protocols = apimart,
        .names = "gpt-image-1",
        .shapes = apimart_oldest_shapes,
        .chooses_shape = false,
        .most_pictures = 16,
        .pictures = apimart_pictures},
    {.protocols = apimart,
        .names = "gpt-image",
        .shapes = apimart_shapes,
        .most_pictures = 16,
        .pictures = apimart_pictures},
    {.protocols = apimart,
        .names = "gemini|nano-banana",
        .shapes = gemini_shapes,
        .chooses_shape = false,
        .pictures = apimart_pictures},
    {.protocols = apimart,
        .names = "",
        .shapes = apimart_usual_shapes,
        .chooses_shape = false,
        .pictures = apimart_pictures},

    {.protocols = "adai-v3-async-image",
        .names = "",
        .least_pictures = 1,
        .most_pictures = 3,
        .pictures = {.types = usual_types}},

    {.protocols = "minimax-v2-video-generation",
        .names = "",
        .pictures
        = {.bytes = 29'900'000, .bytes_together = 48'000'000, .shortest_side = 256, .types = usual_types}},
    {.protocols = relay_films,
        .names = "wan",
        .pictures = {.bytes = dashscope_bytes, .shortest_side = 360, .longest_side = 2000, .types = "jpeg"}},
    // No film is larger than 4K, and most makers take up to 10 MB. The whole order may have 128 MB, and some
    // of them carry each picture twice.
    {.protocols = relay_films,
        .names = "",
        .pictures = {.bytes = dashscope_bytes,
            .bytes_together = 45'000'000,
            .longest_side = 3840,
            .types = "png|jpeg"}},
};

/// Whether one part of "one|another" fits.
template <class Fits>
constexpr bool any_part(std::string_view list, const Fits& fits)
{
    const std::size_t end = list.find('|');
    return fits(list.substr(0, end)) || (end != list.npos && any_part(list.substr(end + 1), fits));
}

constexpr bool is_in(const ModelFamily& family, std::string_view protocol, std::string_view model)
{
    if (!any_part(family.protocols, [&](std::string_view part) { return part == protocol; })) return false;
    if (family.names.empty()) return model.empty();
    return any_part(family.names, [&](std::string_view part) { return model.find(part) != model.npos; });
}

constexpr const ModelFamily* find_row(std::string_view protocol, std::string_view model)
{
    return std::ranges::find_if(
        families, [&](const ModelFamily& row) { return is_in(row, protocol, model); });
}

/// Whether a row is passed over since one above it takes a name of its own.
constexpr bool is_shadowed(const ModelFamily& row)
{
    return any_part(row.protocols, [&](std::string_view protocol) {
        return any_part(row.names, [&](std::string_view name) { return find_row(protocol, name) != &row; });
    });
}

static_assert(std::ranges::none_of(families, is_shadowed), "names that contain another one stand above it");

}

bool ModelFamily::makes(std::string_view resolution) const
{
    return any_part(resolutions, [&](std::string_view made) { return made == resolution; });
}

std::string_view ModelFamily::nearest_resolution(std::string_view wanted) const
{
    if (!ModelFamily{}.makes(wanted)) return wanted;
    const std::vector<std::string_view> made = split(resolutions, '|');
    const auto larger = std::ranges::upper_bound(made, wanted);
    return larger == made.begin() ? made.front() : *std::prev(larger);
}

const ModelFamily& find_model_family(const UpstreamRoute& route)
{
    static constexpr ModelFamily unknown{};
    const std::pair<std::string, std::string> wanted[] = {
        {route.protocol, route.upstream_model_id},
        {route.protocol, get_json_str(route.extra, "id")}, // some services know a model by a number only
        {route.protocol, ""}, {get_json_str(route.extra, "makerProtocol"), ""}, // relays may give it any name
    };
    for (const auto& [protocol, name] : wanted) {
        const std::string model = name.empty() ? "" : ascii_lower(name) + "-";
        const ModelFamily* const family = find_row(protocol, model);
        if (family != std::end(families)) return *family;
    }
    return unknown;
}
