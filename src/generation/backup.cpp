#include "generation/backup.h"

#include <algorithm>

#include "base/number.h"
#include "providers/families.h"
#include "providers/output_size.h"
#include "providers/protocols.h"
#include "providers/video.h"

namespace {

constexpr double largest_difference = 0.06; // between the shapes that two makers have for the same word

/// Whether the service gets the mask beside the picture, or only words about it.
bool sends_mask(const GenerationOrder& order)
{
    return order.files.mask && find_provider_protocol(order.route.protocol).takes_mask;
}

/// Wishes that only some services know.
bool has_special_wishes(const FittedOrder& ordered)
{
    const Json& options = get_json_member(ordered.journal, "nativeOptions");
    return get_json_str(options, "imageOperation") == "layers"
        || get_json_str(options, "imageBackground") == "transparent"
        || std::ranges::any_of(ordered.order.files.form_files,
            [](const FormFilePart& file) { return !file.content_type.starts_with("image/"); });
}

bool makes_same_picture(const FittedOrder& chosen, const FittedOrder& backup)
{
    const auto resolution_of = [](const FittedOrder& ordered) {
        return find_model_family(ordered.order.route)
            .nearest_resolution(get_json_str(ordered.journal, "resolution"));
    };
    const double shape = choose_ordered_size(chosen.order.route, chosen.journal).ratio();
    const double other = choose_ordered_size(backup.order.route, backup.journal).ratio();
    return resolution_of(chosen) == resolution_of(backup)
        && (shape == 0 || other == 0 || shape_distance(shape, other) <= largest_difference);
}

/// A film follows its first frame, else the shape that was chosen.
bool makes_same_film(const FittedOrder& chosen, const FittedOrder& backup)
{
    const double wanted
        = OrderedSize{.pixels = "", .shape = get_json_str(chosen.journal, "aspectRatio")}.ratio();
    const auto has_shape = [&](const FittedOrder& ordered) {
        return std::ranges::any_of(list_film_shapes(ordered.order.route), [&](const OutputSize& shape) {
            return shape_distance(double(shape.width) / shape.height, wanted) <= largest_difference;
        });
    };
    return wanted == 0 || !chosen.order.files.references.empty() || !has_shape(chosen) || has_shape(backup);
}

}

bool makes_the_same(const FittedOrder& chosen, const FittedOrder& backup)
{
    const UpstreamRoute& first = chosen.order.route;
    const UpstreamRoute& next = backup.order.route;
    const Json& made = get_json_array(next.extra, "routeResolutions");
    const Json& resolution = get_json_member(chosen.journal, "resolution");
    if (resolution != "" && !made.empty() && !is_json_value_in_list(resolution, made)) return false;
    // The pictures of an edit were made for the first service.
    if (sends_mask(chosen.order) != sends_mask(backup.order)
        || find_provider_protocol(first.protocol).adds_margins
            != find_provider_protocol(next.protocol).adds_margins) {
        return false;
    }
    if (has_special_wishes(chosen)
        && (first.protocol != next.protocol || first.upstream_model_id != next.upstream_model_id)) {
        return false;
    }
    const bool is_film = get_json_str(next.extra, "mediaKind") == "video";
    return is_film ? makes_same_film(chosen, backup) : makes_same_picture(chosen, backup);
}

std::string explain_dearer(const Json& price, const Json& agreed)
{
    if (!agreed.is_number()) return {};
    if (!price.is_number()) return "备用 API 没有填写单价，没有自动改用";
    if (price.get<double>() <= agreed.get<double>()) return {};
    return "备用 API 的单价更高（¥" + decimal_text(price.get<double>()) + "），没有自动改用";
}
