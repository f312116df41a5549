/*
 * Turns the loosely typed JSON of an edit into complete settings within their ranges, or refuses
 * it with an InternalError. Two tables drive `normalize`, which starts from the usual values and
 * lays the given ones over them, while the colour match is assembled by hand because its fields
 * differ in kind. Rectangles go through parse_edit_rect, whose limits keep later sums of position
 * and size far from overflow. Results are built anew, so unknown keys in the input do not survive.
 */
#include "retouch/patch_settings.h"

#include <cmath>
#include <span>

#include "base/error.h"
#include "image/decode.h"

namespace {

struct Setting {
    const char* key;
    int usual;
    double lowest, highest;
};
constexpr Setting color_adjustments[] = {{"brightness", 0, -100, 100}, {"contrast", 0, -100, 100},
    {"saturation", 0, -100, 100}, {"hue", 0, -180, 180}};
constexpr Setting alignment[] = {{"scale", 1, 0.25, 4}, {"offsetX", 0, -100, 100}, {"offsetY", 0, -100, 100}};
constexpr const char* match_switches[]
    = {"enabled", "matchBrightness", "matchTemperature", "matchSaturation"};

// Anything that is not a number becomes NAN. The comparison is negated because NAN fails every
// comparison and is refused that way too.
double number_between(const Json& value, double lowest, double highest, const char* refusal)
{
    const double number = value.is_number() ? value.get<double>() : NAN;
    if (!(number >= lowest && number <= highest)) throw InternalError(refusal);
    return number;
}

// A value that is no object gives the defaults without complaint. A key that is present must hold
// a number, so an explicit null is refused.
Json normalize(const Json& value, std::span<const Setting> settings, const char* refusal)
{
    Json result = Json::object();
    for (const auto& [key, usual, lowest, highest] : settings) {
        result[key] = usual;
        if (value.is_object() && value.contains(key)) {
            result[key] = number_between(value[key], lowest, highest, refusal);
        }
    }
    return result;
}

std::int64_t require_coordinate(const Json& value, const char* key)
{
    const Json& number = get_json_member(value, key);
    if (!number.is_number_integer()) throw InternalError("选区坐标无效");
    // An unsigned value above INT64_MAX would turn negative in the conversion. It is pinned to the
    // maximum instead, which parse_edit_rect then refuses as out of range.
    const bool fits = !number.is_number_unsigned() || number.get<std::uint64_t>() <= INT64_MAX;
    return fits ? number.get<std::int64_t>() : INT64_MAX;
}

}

Json EditRect::json() const
{
    return {{"x", x}, {"y", y}, {"width", width}, {"height", height}};
}

EditRect parse_edit_rect(const Json& value)
{
    constexpr auto limit = std::int64_t(large_pixel_cap);
    EditRect rect;
    rect.x = require_coordinate(value, "x");
    rect.y = require_coordinate(value, "y");
    rect.width = require_u32_field(value, "width");
    rect.height = require_u32_field(value, "height");
    // Multiplied in 64 bits: 65536 x 65536 would wrap to 0 in 32.
    const std::uint64_t area = std::uint64_t(rect.width) * rect.height;
    if (area == 0 || area > large_pixel_cap || rect.x < -limit || rect.x > limit || rect.y < -limit
        || rect.y > limit) {
        throw InternalError("局部编辑范围无效或过大");
    }
    return rect;
}

Json normalize_color_adjustments(const Json& value)
{
    return normalize(value, color_adjustments, "亮度、对比度、饱和度或色相范围无效");
}

Json normalize_patch_alignment(const Json& value)
{
    return normalize(value, alignment, "回贴对齐参数无效");
}

Json normalize_patch_settings(const Json& entry)
{
    const double feather
        = number_between(get_json_member(entry, "featherPercent"), 0, 25, "柔化比例必须介于 0 和 25");
    return {{"featherPercent", feather},
        {"colorAdjustments", normalize_color_adjustments(get_json_member(entry, "colorAdjustments"))},
        {"alignment", normalize_patch_alignment(get_json_member(entry, "alignment"))}};
}

Json normalize_color_match(
    const Json& value, std::uint32_t width, std::uint32_t height, bool enabled_by_default)
{
    if (!value.is_object() && !value.is_null()) throw InternalError("配色设置无效");
    Json settings
        = {{"enabled", enabled_by_default}, {"mode", "natural"}, {"strength", 72}, {"matchBrightness", true},
            {"matchTemperature", true}, {"matchSaturation", true}, {"reference", nullptr}};
    if (value.is_null()) return settings;

    // An absent switch keeps its default, but one that is present as null is refused.
    for (const char* key : match_switches) {
        if (!value.contains(key)) continue;
        if (!value[key].is_boolean()) throw InternalError("配色开关必须是布尔值");
        settings[key] = value[key];
    }
    if (value.contains("mode")) {
        if (value["mode"] != "natural" && value["mode"] != "strong") throw InternalError("配色模式无效");
        settings["mode"] = value["mode"];
    }
    if (value.contains("strength")) {
        settings["strength"] = number_between(value["strength"], 0, 100, "配色强度必须介于 0 和 100");
    }
    const Json& reference = get_json_member(value, "reference");
    if (reference.is_object()) {
        const EditRect rect = parse_edit_rect(reference);
        // The reference must lie wholly inside, unlike other rectangles. In a source 100 wide, x
        // 60 with width 40 ends at 100 and passes; width 41 does not.
        if (rect.x < 0 || rect.y < 0 || rect.right() > width || rect.bottom() > height) {
            throw InternalError("配色参考区域必须位于原图内");
        }
        settings["reference"] = rect.json();
    }
    return settings;
}
