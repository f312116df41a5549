#include "assistant/plan_values.h"

#include <algorithm>
#include <cmath>
#include <optional>

#include "assistant/loose_json.h"
#include "assistant/plan_shape.h"
#include "base/number.h"
#include "base/text.h"

namespace {

constexpr double max_pictures = 4;

/// Width by height of "21:9", "21：9" and "1920x1080".
std::optional<double> read_shape(std::string text)
{
    for (const char* sign : {"：", "x", "X", "×", "*", "/"}) text = replace_all(std::move(text), sign, ":");
    const auto sides = split(text, ':');
    if (sides.size() != 2) return std::nullopt;
    const auto width = parse_decimal(trim(sides[0])), height = parse_decimal(trim(sides[1]));
    if (!width || !height || *width <= 0 || *height <= 0) return std::nullopt;
    return *width / *height;
}

double distance(double shape, const char* name)
{
    return std::abs(std::log(shape / *read_shape(name)));
}

/// The value to take in place of another; null for none, which leaves the choice to the card.
struct Fitted {
    Json value;
    bool is_other;
};

Fitted fit_shape(const Json& value)
{
    const std::string text = ascii_lower(get_trimmed_str(value));
    if (text == "auto") return {text, false};
    const auto shape = read_shape(text);
    if (!shape) return {nullptr, true};
    const char* const nearest = *std::ranges::min_element(
        plan_aspect_ratios, {}, [&](const char* name) { return distance(*shape, name); });
    return {nearest, distance(*shape, nearest) > 0.01};
}

Fitted fit_quantity(Json value)
{
    if (!make_number(value)) return {nullptr, true};
    const double wanted = value.get<double>();
    const double fitting = std::clamp(std::round(wanted), 1.0, max_pictures);
    return {int(fitting), fitting != wanted};
}

}

void fit_plan_values(Json& plan, const Json& dataflow)
{
    if (plan.is_object()) plan.erase("adjusted"); // nobody else may write it
    if (get_json_array(plan, "nodes").empty()) return;
    for (Json& node : plan["nodes"]) {
        const bool is_there = find_by_id(get_json_array(dataflow, "nodes"), get_json_str(node, "id"));
        const auto fit = [&](const char* key, Fitted (*fitted_to)(Json)) {
            if (get_json_member(node, key).is_null()) return;
            auto [value, is_other] = fitted_to(node[key]);
            if (is_other) plan["adjusted"] = true;
            node[key] = is_other && is_there ? Json() : std::move(value);
        };
        fit("aspectRatio", [](Json value) { return fit_shape(value); });
        fit("quantity", fit_quantity);
    }
}
