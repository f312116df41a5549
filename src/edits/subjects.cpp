#include "edits/subjects.h"

#include <algorithm>
#include <array>

#include "base/error.h"
#include "base/ids.h"
#include "edits/canvas_picture.h"
#include "edits/subject_service.h"
#include "image/decode.h"
#include "image/picture_slot.h"
#include "providers/fetch.h"
#include "providers/marked_content.h"
#include "retouch/subject_replies.h"

namespace {

constexpr std::uint32_t smallest_side = 16;
constexpr std::uint64_t max_mask_bytes = 64 * 1024 * 1024;

/// Which of the two routes was asked: they tell the service about a click in different words and read its
/// mask differently.
enum class Route { subjects, sam2 };

void check_request(const Json& body, const Image& image)
{
    constexpr std::array actions{"box", "point", "detect", "subject", "describe"};
    const std::string& action = require_str_field(body, "action");
    const Json& mode = get_json_member(body, "mode");
    if (std::ranges::count(actions, action) == 0 || (mode.is_string() && mode != "add" && mode != "subtract")
        || !parse_uuid(require_str_field(body, "requestId"))) {
        throw ApiError(400, "主体选区参数无效");
    }
    if (std::min(image.width(), image.height()) < smallest_side) {
        throw ApiError(400, "图片尺寸超出范围");
    }
}

/// The element of the item's list whose `id` the body names; null when there is none.
const Json* find_listed(const CanvasPicture& picture, const char* list, const Json& id)
{
    for (const Json& element : get_json_array(picture.item(), list)) {
        if (json_equal(get_json_member(element, "id"), id)) return &element;
    }
    return nullptr;
}

Json describe_region(AppState& state, const CanvasPicture& picture, const Json& body)
{
    const Json* region = find_listed(picture, "editRegions", get_json_member(body, "regionId"));
    if (!region) throw ApiError(404, "修改内容已移除");
    MarkedPicture marked{picture.read(picture.item(), "assetId"), picture.read(*region, "maskAssetId")};
    return label_marked_content(state, picture.canvas(), std::move(marked),
        "请识别修改对象，区域坐标：" + json_value_to_string(get_json_member(*region, "box")));
}

Click read_click(const Json& body, const ImageSize& size)
{
    const Click click{require_u32_field(body, "x"), require_u32_field(body, "y")};
    if (click.x >= size.width || click.y >= size.height) throw ApiError(400, "点选坐标超出范围");
    return click;
}

/// Asks for the mask of one object.
SubjectOrder order_mask(AppState& state, const Json& body, Route route, Image image, const Json* subject)
{
    const ImageSize size{image.width(), image.height()};
    const std::string& action = get_json_str(body, "action");
    SubjectOrder order(state, "fal-ai-segmentation", std::move(image));
    if (action == "point") {
        const Click click = read_click(body, size);
        if (route == Route::sam2)
            order.point_at(click, "prompts", "1");
        else
            order.point_at(click, "point_prompts", 1);
    } else {
        const Json& box = get_json_member(action == "box" ? body : *subject, "box");
        order.frame(parse_selection_rect(box, size.width, size.height));
    }
    order.set({{"apply_mask", false}, {"sync_mode", true}, {"output_format", "png"}});
    if (route == Route::subjects) {
        order.set({{"prompt", ""}, {"return_multiple_masks", false}, {"max_masks", 1}});
    }
    return order;
}

SelectionMask fetch_mask(const Json& answer, const ImageSize& size, std::optional<Click> click)
{
    const std::optional<std::string> url = find_mask_url(answer);
    if (!url) throw ApiError(502, "主体服务未返回蒙版");
    return interpret_sam_mask(fetch_only_result(*url, max_mask_bytes), size.width, size.height, click);
}

/// An edit region of its own, apart from the picture's selection.
Json answer_region(const CanvasPicture& picture, const SelectionMask& mask)
{
    const std::optional<SelectionRect> box = mask_bounding_box(mask);
    if (!box) throw ApiError(400, "未识别到有效对象，请换一点重试");
    return {{"needsLabel", true},
        {"region",
            {{"id", new_uuid()}, {"label", "未识别内容"}, {"instruction", ""},
                {"maskAssetId", picture.save(encode_mask_png(mask))["id"]}, {"box", box->json()}}}};
}

void combine(SelectionMask& selection, const SelectionMask& mask, bool subtract)
{
    std::ranges::transform(selection.values, mask.values, selection.values.begin(),
        [subtract](std::uint8_t current, std::uint8_t added) {
            return subtract ? std::uint8_t(current - std::min(current, added)) : std::max(current, added);
        });
}

/// A checked request with its picture, which is let go as soon as a service is asked.
struct Question {
    AppState& state;
    const http::Request& request;
    const Json& body;
    Route route;
    CanvasPicture picture{state, request.path("id"), body};
    std::optional<PictureSlot> slot{};
    Image image{};
    ImageSize size{};

    const std::string& action() const { return get_json_str(body, "action"); }

    Json send(const SubjectOrder& order)
    {
        slot.reset();
        return order.send(request.path("id"), get_json_str(body, "requestId"), action());
    }
};

void open_picture(Question& question)
{
    const auto& [state, request, body, route, picture, slot, image, size] = question;
    constexpr const char* changed = "画布已更新，请刷新后再选取";
    picture.check_version(body, changed);
    if (route == Route::subjects && question.action() != "describe"
        && !json_equal(get_json_member(picture.canvas(), "revision"), get_json_member(body, "revision"))) {
        throw ApiError(409, changed);
    }
    const std::string file = picture.read(picture.item(), "assetId");
    question.slot.emplace(std::initializer_list<std::string_view>{file});
    question.image = decode_image_limited(file);
    question.size = {image.width(), image.height()};
    check_request(body, image);
    if (request.client_gone()) throw ApiError(400, "请求已取消");
}

Json detect_subjects(Question& question)
{
    const SubjectOrder order(question.state, "fal-ai-detection", std::move(question.image));
    return {{"subjects",
        parse_detected_subjects(question.send(order), sent_picture_side, sent_picture_side,
            question.size.width, question.size.height)}};
}

/// The mask of one object: of a listed subject that has one already, else the service's. The id is null
/// without a listed subject.
struct FoundMask {
    SelectionMask mask;
    Json asset_id;
};

FoundMask find_mask(Question& question, const Json* subject)
{
    const auto& [state, request, body, route, picture, slot, image, size] = question;
    if (question.action() == "subject" && get_json_member(*subject, "maskAssetId").is_string()) {
        return {decode_mask_to_size(
                    picture.read(*subject, "maskAssetId"), large_pixel_cap, size.width, size.height),
            get_json_member(*subject, "maskAssetId")};
    }
    const SubjectOrder order = order_mask(state, body, route, std::move(question.image), subject);
    std::optional<Click> click;
    if (route == Route::sam2) click = read_click(body, size);
    FoundMask found{fetch_mask(question.send(order), size, click), {}};
    if (subject) found.asset_id = picture.save(encode_mask_png(found.mask))["id"];
    return found;
}

Json select_subjects(AppState& state, const http::Request& request, const Json& body, Route route)
{
    Question question{state, request, body, route};
    open_picture(question);
    const CanvasPicture& picture = question.picture;
    if (question.action() == "describe") {
        question.image = Image();
        question.slot.reset();
        return describe_region(state, picture, body);
    }
    const Json* subject = find_listed(picture, "subjects", get_json_member(body, "subjectId"));
    if (question.action() == "subject" && !subject) throw ApiError(409, "主体列表已变化，请重新选择");
    if (question.action() == "detect") return detect_subjects(question);

    if (get_json_flag(body, "independent")) return answer_region(picture, find_mask(question, subject).mask);
    // Read before the service is paid: a selection that cannot be read would waste its answer.
    SelectionMask selection = picture.current_selection(question.size.width, question.size.height);
    FoundMask found = find_mask(question, subject);
    combine(selection, found.mask, get_json_str(body, "mode") == "subtract");
    Json answer = picture.save_selection(selection);
    answer["subjectMaskAssetId"] = std::move(found.asset_id);
    return answer;
}

}

http::Response handle_subjects(AppState& state, const http::Request& request)
{
    return http::json(200, select_subjects(state, request, request.json(), Route::subjects));
}

http::Response handle_sam2(AppState& state, const http::Request& request)
{
    Json body = request.json();
    if (!body.is_object()) body = Json::object();
    body["action"] = "point";
    return http::json(200, select_subjects(state, request, body, Route::sam2));
}
