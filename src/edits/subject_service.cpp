#include "edits/subject_service.h"

#include <algorithm>
#include <cmath>

#include "base/error.h"
#include "base/text.h"
#include "base/time.h"
#include "image/encode.h"
#include "image/resample.h"
#include "providers/call.h"
#include "records/canvases.h"
#include "store/data_folder.h"
#include "store/files.h"
#include "store/unwritten.h"

namespace {

/// The model's name is the path of its service.
void check_service_path(std::string_view path)
{
    const auto parts = split(path, '/');
    const bool sound = parts.size() > 1 && std::ranges::all_of(parts, [](std::string_view part) {
        return !part.empty() && part != "." && part != ".." && std::ranges::all_of(part, [](char c) {
            return is_alphanumeric(c) || c == '-' || c == '.' || c == '_';
        });
    });
    if (!sound) throw ApiError(400, "fal 模型名称无效，请检查后台配置");
}

void record_subject_call(
    AppState& state, const std::string& canvas_id, const std::string& request_id, const std::string& action)
{
    const DataLock lock(state);
    const SharedJson canvas = load_edit_canvas(lock, canvas_id);
    const auto path = data_path(state, data_names::of_canvas(canvas_id, "subject-calls", request_id));
    // Only a certain "not found" counts: else the work would be ordered a second time.
    if (identify_file(path)) throw ApiError(409, "该识别请求已提交，请勿重复调用");
    write_surely(state, path,
        {{"requestId", request_id}, {"ownerId", get_json_member(*canvas, "ownerId")}, {"action", action},
            {"submittedAt", format_now_rfc3339()}});
}

}

SubjectOrder::SubjectOrder(AppState& state, std::string_view protocol, Image picture)
    : state_(state)
    , route_(resolve_route_for_protocol(state, protocol))
    , scale_x_(double(sent_picture_side) / picture.width())
    , scale_y_(double(sent_picture_side) / picture.height())
{
    const Image sent = resample(picture, sent_picture_side, sent_picture_side, Filter::area);
    const auto png = std::make_shared<const std::string>(encode_png(sent));
    body_.value = {{"image_url", body_.data_url({.content_type = "image/png", .bytes = png})}};
}

void SubjectOrder::point_at(const Click& click, const char* key, Json label)
{
    body_.value[key] = Json::array({{{"x", std::floor(click.x * scale_x_)},
        {"y", std::floor(click.y * scale_y_)}, {"label", std::move(label)}}});
}

void SubjectOrder::frame(const SelectionRect& box)
{
    const auto place = [](std::uint32_t position, double scale) {
        return std::min(std::floor(position * scale), double(sent_picture_side - 1));
    };
    body_.value["box_prompts"]
        = Json::array({{{"x_min", place(box.x, scale_x_)}, {"y_min", place(box.y, scale_y_)},
            {"x_max", place(box.x + box.width, scale_x_)}, {"y_max", place(box.y + box.height, scale_y_)}}});
}

Json SubjectOrder::send(
    std::string_view canvas_id, const std::string& request_id, const std::string& action) const
{
    check_service_path(route_.upstream_model_id);
    record_subject_call(state_, std::string(canvas_id), request_id, action);
    return post_upstream_json(join_api_url(route_.base, "/" + route_.upstream_model_id), body_, route_);
}
