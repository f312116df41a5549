#include "providers/film_families.h"

#include <algorithm>

#include "base/text.h"

namespace {

using enum FilmFamily::Body;

constexpr FilmSize usual_sizes[] = {{{16, 9}, "1280x720"}, {{9, 16}, "720x1280"}};
constexpr FilmSize kling_sizes[] = {{{16, 9}, "1280x720"}, {{9, 16}, "720x1280"}, {{1, 1}, "1024x1024"}};
constexpr FilmSize wan_sizes[] = {{{16, 9}, "1280*720"}, {{9, 16}, "720*1280"}};
// The shape is that of the first frame, or relays drop it.
constexpr FilmSize wan_frame_sizes[] = {{{16, 9}, "720P"}};
constexpr FilmSize hailuo_sizes[] = {{{16, 9}, "768P"}};
constexpr FilmSize vidu_sizes[] = {{{16, 9}, "720p"}};
constexpr FilmSize seedance_ratios[] = {{{16, 9}, "16:9"}, {{9, 16}, "9:16"}, {{1, 1}, "1:1"},
    {{4, 3}, "4:3"}, {{3, 4}, "3:4"}, {{21, 9}, "21:9"}};

constexpr PicturePlaces in_list{"/images/-"};

// The first row that fits counts.
constexpr FilmFamily families[] = {
    {.frame_mode = "sora-start-end",
        .first_frame = {"/start_frame/image_url"},
        .last_frame = {"/end_frame/image_url"}},

    {.names = "sora-2",
        .sizes = usual_sizes,
        .usual_seconds = 4,
        .max_pictures = 1,
        .first_frame = {"/input_reference"}},
    {.names = "veo-3.1", .sizes = usual_sizes, .reads_duration = true},
    {.names = "veo3.1|veo_3_1",
        .body = form,
        .sizes = usual_sizes,
        .usual_seconds = 8,
        .max_pictures = 2,
        .last_frame = {"/input_reference"}},
    {.names = "kling-",
        .body = json,
        .sizes = kling_sizes,
        .usual_seconds = 0,
        .reads_duration = true,
        .max_pictures = 2,
        .first_frame = {"/input_reference", "/image"},
        .last_frame = {"/image_tail", "/metadata/image_tail"},
        .takes_plain_base64 = true,
        .mode_with_last_frame = "pro"},
    {.names = "vidu",
        .body = json,
        .sizes = vidu_sizes,
        .usual_seconds = 0,
        .reads_duration = true,
        .least_references = 3,
        .references = in_list},
    {.names = "hailuo|minimax-h3",
        .body = json,
        .sizes = hailuo_sizes,
        .usual_seconds = 0,
        .reads_duration = true,
        .max_pictures = 2,
        .first_frame = {"/input_reference", "/metadata/first_frame_image"},
        .last_frame = {"/input_reference_end", "/metadata/last_frame_image"},
        .is_told_quality = true},
    {.names = "seedance",
        .body = json,
        .sizes = usual_sizes,
        .ratios = seedance_ratios,
        .references = in_list},
    {.names = "wan*t2v",
        .body = json,
        .sizes = wan_sizes,
        .usual_seconds = 0,
        .reads_duration = true,
        .max_pictures = 0},
    {.names = "wan*i2v",
        .body = json,
        .sizes = wan_frame_sizes,
        .usual_seconds = 0,
        .reads_duration = true,
        .least_pictures = 1,
        .max_pictures = 1},

    // Resellers with names of their own for Kling have their own fields, too.
    {.names = "kling",
        .frame_mode = "kling-image-tail",
        .last_frame = {"/image_tail", "/images/-"},
        .references = {"/image_list/-/image"},
        .takes_plain_base64 = true,
        .mode_with_last_frame = "pro"},
};

/// "wan*i2v" fits where both parts are there, one behind the other.
bool fits(std::string_view pattern, std::string_view model)
{
    std::size_t at = 0;
    for (const std::string_view part : split(pattern, '*')) {
        at = model.find(part, at);
        if (at == model.npos) return false;
        at += part.size();
    }
    return true;
}

}

const FilmFamily& find_film_family(const UpstreamRoute& route)
{
    static constexpr FilmFamily unknown{};
    const std::string& mode = get_json_str(route.extra, "videoV1FrameFieldMode");
    const std::string model = unicode_lower(route.upstream_model_id);
    const auto family = std::ranges::find_if(families, [&](const FilmFamily& row) {
        if (!mode.empty() && mode == row.frame_mode) return true;
        const std::vector<std::string_view> names = split(row.names, '|');
        return !row.names.empty()
            && std::ranges::any_of(names, [&](std::string_view name) { return fits(name, model); });
    });
    return family == std::end(families) ? unknown : *family;
}
