#include "retouch/subject_replies.h"

#include <algorithm>
#include <array>
#include <cmath>
#include <vector>

#include "base/error.h"
#include "base/ids.h"
#include "base/text.h"
#include "image/decode.h"
#include "image/picture_slot.h"
#include "image/resample.h"

namespace {

constexpr std::size_t max_subjects = 32;
constexpr std::size_t longest_caption = 500;
constexpr std::size_t longest_label = 48;

/// The first row with a word of the caption gives the label.
struct Label {
    std::string_view words; // each between blanks
    const char* text;
};
constexpr Label labels[] = {
    {" tree trees ", "树木"},
    {" bush bushes shrub shrubs ", "灌木"},
    {" person people man woman pedestrian ", "行人"},
    {" car cars vehicle truck bus ", "车辆"},
    {" building buildings architecture ", "建筑"},
    {" dome ", "穹顶"},
    {" sky ", "天空"},
    {" ground pavement floor walkway ", "地面铺装"},
    {" grass lawn ", "草地"},
    {" water pond lake ", "水面"},
};

std::vector<std::string> words_of(std::string_view caption)
{
    std::vector<std::string> words(1);
    for (const char c : ascii_lower(caption)) {
        if ((c >= 'a' && c <= 'z') || (c >= '0' && c <= '9')) {
            words.back() += c;
        } else if (!words.back().empty()) {
            words.emplace_back();
        }
    }
    if (words.back().empty()) words.pop_back();
    return words;
}

std::string label_of(std::string_view caption)
{
    const std::vector<std::string> words = words_of(caption);
    for (const auto& [known, text] : labels) {
        for (const std::string& word : words) {
            if (known.find(" " + word + " ") != std::string_view::npos) return text;
        }
    }
    return std::string(first_code_points(caption, longest_label));
}

/// A box as the service gives it: x, y, width and height.
using Box = std::array<double, 4>;

std::optional<Box> read_box(const Json& value)
{
    constexpr const char* keys[] = {"x", "y", "w", "h"};
    Box box;
    for (std::size_t i = 0; i < box.size(); ++i) {
        const Json& number
            = value.is_array() && value.size() == box.size() ? value[i] : get_json_member(value, keys[i]);
        if (!number.is_number()) return std::nullopt;
        box[i] = number.get<double>();
    }
    if (value.is_array()) box = {box[0], box[1], box[2] - box[0], box[3] - box[1]}; // two corners
    const bool is_finite
        = std::all_of(box.begin(), box.end(), [](double number) { return std::isfinite(number); });
    return is_finite && box[2] > 0 && box[3] > 0 ? std::optional(box) : std::nullopt;
}

/// One side of a box in pixels of the source: begin and size.
std::pair<std::uint32_t, std::uint32_t> scale(
    double begin, double length, std::uint32_t sent, std::uint32_t size)
{
    const double first = std::clamp(std::floor(begin * size / sent), 0.0, size - 1.0);
    const double last = std::clamp(std::ceil((begin + length) * size / sent), 0.0, double(size));
    return {std::uint32_t(first), std::uint32_t(std::max(last - first, 0.0))};
}

/// The list lies in the answer itself or one level deeper. Null when there is none.
const Json& find_list(const Json& results, const char* key)
{
    static const Json none;
    for (const Json* place : {&results, &get_json_member(results, "dense_region_caption")}) {
        const Json& list = get_json_member(*place, key);
        if (list.is_array()) return list;
    }
    return none;
}

int brightness_sum(const std::uint8_t* pixel)
{
    return pixel[0] + pixel[1] + pixel[2];
}

/// Whether the mask lies in the alpha channel rather than in the brightness.
bool is_alpha_mask(const Image& image, bool must_be_clear)
{
    std::size_t clear = 0, solid = 0, see_through = 0, black_or_white = 0;
    const std::uint8_t* pixel = image.bytes().data();
    for (std::size_t i = 0; i < image.pixel_count(); ++i, pixel += 4) {
        clear += pixel[3] < 16;
        solid += pixel[3] >= 240;
        see_through += pixel[3] < 128;
        const int brightness = (brightness_sum(pixel) + 1) / 3; // rounded
        black_or_white += brightness < 32 || brightness > 223;
    }
    if (!must_be_clear) return see_through > 0;
    const auto share = [&](std::size_t count) { return double(count) / double(image.pixel_count()); };
    if (share(clear) > 0.01 && share(solid) > 0.01) return true;
    if (share(black_or_white) < 0.75) throw InternalError("SAM 2 未返回可识别的选区蒙版");
    return false;
}

}

Json parse_detected_subjects(const Json& answer, std::uint32_t sent_width, std::uint32_t sent_height,
    std::uint32_t width, std::uint32_t height)
{
    const Json& results = answer.is_object() && answer.contains("results") ? answer["results"] : answer;
    const Json& boxes = find_list(results, "bboxes");
    const Json& captions = find_list(results, "labels");
    const Json nothing;
    if (!boxes.is_array()) throw ApiError(502, "主体服务未返回有效列表");

    Json subjects = Json::array();
    for (std::size_t i = 0; i < boxes.size() && subjects.size() < max_subjects; ++i) {
        const Json& element = boxes[i];
        const bool has_own_label = !element.is_array();
        const Json& text = has_own_label ? get_json_member(element, "label")
            : i < captions.size()        ? captions[i]
                                         : nothing;
        const std::string caption(first_code_points(get_trimmed_str(text), longest_caption));
        const std::optional<Box> box = read_box(element);
        if (!box || caption.empty()) continue;
        const auto [x, box_width] = scale((*box)[0], (*box)[2], sent_width, width);
        const auto [y, box_height] = scale((*box)[1], (*box)[3], sent_height, height);
        if (box_width == 0 || box_height == 0) continue;
        subjects.push_back({{"id", new_uuid()}, {"label", label_of(caption)}, {"caption", caption},
            {"box", SelectionRect{x, y, box_width, box_height}.json()}});
    }
    return subjects;
}

std::optional<std::string> find_mask_url(const Json& answer)
{
    const Json& masks = get_json_array(answer, "masks");
    const Json none;
    const Json* places[] = {&get_json_member(answer, "image"), &get_json_member(answer, "mask"),
        masks.empty() ? &none : &masks[0]};
    for (const Json* place : places) {
        const Json& url = get_json_member(*place, "url");
        if (url.is_string()) return url.get<std::string>();
    }
    return std::nullopt;
}

SelectionMask interpret_sam_mask(
    std::string_view bytes, std::uint32_t width, std::uint32_t height, std::optional<Click> click)
{
    const PictureSlot slot({bytes});
    const Image image = decode_image_limited(bytes);
    const bool by_alpha = is_alpha_mask(image, click.has_value());
    const auto is_light = [&](const std::uint8_t* pixel) {
        return by_alpha ? pixel[3] >= 128 : brightness_sum(pixel) >= 3 * 128;
    };
    bool wanted = true;
    if (click) {
        const auto place = [](std::uint32_t position, std::uint32_t from, std::uint32_t to) {
            return std::uint32_t(std::min<std::uint64_t>(std::uint64_t(position) * to / from, to - 1));
        };
        wanted = is_light(
            image.at(place(click->x, width, image.width()), place(click->y, height, image.height())));
        if (by_alpha && !wanted) throw InternalError("SAM 2 未选中点击位置，请换一点重试");
    }

    SelectionMask mask(image.width(), image.height());
    const std::uint8_t* pixel = image.bytes().data();
    std::size_t selected = 0;
    for (std::uint8_t& value : mask.values) {
        if (is_light(pixel) == wanted) {
            value = 255;
            ++selected;
        }
        pixel += 4;
    }
    if (selected == 0 || selected == mask.values.size()) {
        throw InternalError("未识别出主体边界，请换一点或使用手动选区");
    }
    return resample_nearest(mask, width, height);
}
