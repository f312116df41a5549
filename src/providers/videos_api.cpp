#include <algorithm>
#include <array>

#include "base/text.h"
#include "base/url.h"
#include "providers/call.h"
#include "providers/outputs.h"
#include "providers/task_reply.h"
#include "providers/video.h"
#include "providers/video_order.h"

namespace {

constexpr std::string_view reserved_fields[] = {"model", "prompt", "seconds", "size", "input_reference",
    "images", "image_tail", "start_frame", "end_frame"};

constexpr std::string_view reference_name = "input_reference";

struct VideoSize {
    std::string_view quality;
    const char* landscape;
    const char* portrait;
};

constexpr VideoSize sizes[] = {{"2K", "2560x1440", "1440x2560"}, {"480P", "848x480", "480x848"}};

const char* output_size(const VideoOrder& order)
{
    const bool portrait = order.aspect_ratio == "9:16";
    for (const VideoSize& size : sizes) {
        if (size.quality == order.quality) return portrait ? size.portrait : size.landscape;
    }
    return portrait ? "720x1280" : "1280x720";
}

/// The pictures of an order: the first two frame the video, up to four further ones stand in a list.
struct Frames {
    std::span<const FormFilePart> frames;
    std::span<const FormFilePart> further;
    std::array<const char*, 2> names{"input_reference", "input_reference_end"};
    bool has_tail = false; // Kling's way: plain Base64, a list of its own, and "mode"
    const char* list_name = "image_urls";
};

Frames arrange_frames(const VideoOrder& order)
{
    Frames result;
    result.frames = order.images.first(std::min<std::size_t>(order.images.size(), 2));
    result.further = order.images.subspan(result.frames.size());
    result.further = result.further.first(std::min<std::size_t>(result.further.size(), 4));

    const std::string& mode = get_json_str(order.route.extra, "videoV1FrameFieldMode");
    if (mode == "kling-image-tail"
        || unicode_lower(order.route.upstream_model_id).find("kling") != std::string::npos) {
        result.has_tail = true;
        result.names[1] = "image_tail";
        result.list_name = "image_list";
    }
    if (mode == "sora-start-end") result.names = {"start_frame", "end_frame"};
    return result;
}

Json list_further_images(const Frames& frames, JsonBody& body)
{
    Json list = Json::array();
    for (const FormFilePart& image : frames.further) {
        list.push_back(frames.has_tail ? Json{{"image", body.base64(image)}}
                                       : Json{{"image_url", body.data_url(image)}});
    }
    return list;
}

/// The video that the new one is to follow, where the model has a field for it.
const FormFilePart* find_video_reference(const VideoOrder& order, const std::string& field)
{
    const auto& files = order.files.form_files;
    const auto found = std::ranges::find(files, "videoReference", &FormFilePart::field_name);
    return field.empty() || found == files.end() ? nullptr : &*found;
}

Json send_json(const VideoOrder& order, const Frames& frames, const std::string& reference_field)
{
    JsonBody body;
    body.value = {{"model", order.route.upstream_model_id}, {"prompt", order.prompt},
        {"seconds", std::to_string(order.seconds)}, {"size", output_size(order)}};
    const bool names_reference = frames.names[0] == reference_name;
    for (std::size_t i = 0; i < frames.frames.size(); ++i) {
        const FormFilePart& image = frames.frames[i];
        const Json text = frames.has_tail ? body.base64(image) : body.data_url(image);
        body.value[frames.names[i]] = names_reference ? text : Json{{"image_url", text}};
        // Relays hand the one to OpenAI's form, the other to makers with a form of their own.
        if (names_reference) body.value["images"].push_back(text);
    }
    if (frames.has_tail && frames.frames.size() == 2) body.value["mode"] = "pro";
    if (!frames.further.empty()) body.value[frames.list_name] = list_further_images(frames, body);
    if (const FormFilePart* video = find_video_reference(order, reference_field)) {
        body.value[reference_field] = {{"video_url", body.data_url(*video)}};
    }
    add_extra_fields(body.value, order.route, reserved_fields);
    return post_upstream_json(order.url, std::move(body), order.route);
}

Json send_form(const VideoOrder& order, const Frames& frames, const std::string& reference_field)
{
    std::vector<http::FormField> fields{{"model", order.route.upstream_model_id}, {"prompt", order.prompt},
        {"seconds", std::to_string(order.seconds)}, {"size", output_size(order)}};
    for (std::size_t i = 0; i < frames.frames.size(); ++i) {
        fields.push_back(make_file_field(frames.names[i], frames.frames[i]));
    }
    if (frames.has_tail && frames.frames.size() == 2) fields.push_back({"mode", "pro"});
    if (!frames.further.empty()) {
        JsonBody list;
        list.value = list_further_images(frames, list);
        fields.push_back({frames.list_name, list.text()});
    }
    if (const FormFilePart* video = find_video_reference(order, reference_field)) {
        fields.push_back(make_file_field(reference_field, *video));
    }
    for (const Json& extra : get_json_array(order.route.extra, "videoV1ExtraFormFields")) {
        if (!get_json_flag(extra, "enabled")) continue;
        const std::string& key = require_str_field(extra, "key");
        if (std::ranges::find(reserved_fields, key) != std::end(reserved_fields)) continue;
        fields.push_back({key, get_json_str(extra, "value")});
    }
    return post_upstream_form(order.url, std::move(fields), order.route,
        upstream_uncertain_error("视频提交连接中断，请恢复原任务"));
}

/// Where a relay puts the address of a finished film, beside the maker's own answer. One address is none of
/// these: a finished task of an older relay has it in the place of the reason for a failure.
const std::string* find_film_address(const Json& reply)
{
    for (const char* place : {"/metadata/url", "/meta_data/url", "/data/result_url", "/data/metadata/url",
             "/data/url", "/data/fail_reason", "/fail_reason"}) {
        const std::string* const text = find_json_text(reply, {place});
        const bool is_address = text
            && (text->starts_with("http://") || text->starts_with("https://") || text->starts_with("data:")
                || text->starts_with('/'));
        if (is_address) return text;
    }
    return nullptr;
}

}

Json send_videos_api(const VideoOrder& order)
{
    const Frames frames = arrange_frames(order);
    const std::string& reference_field = get_json_str(order.route.extra, "videoV1VideoReferenceField");
    return get_json_flag(order.route.extra, "videoV1Multipart") ? send_form(order, frames, reference_field)
                                                                : send_json(order, frames, reference_field);
}

Json ask_videos_api(const AppState&, const UpstreamRoute& route, const Json& task)
{
    const std::string path = route_upstream_path_or(route, "/v1/videos");
    const std::string url = join_api_url(
        route.base, std::string(trim_end(path, '/')) + "/" + form_encode(get_json_str(task, "taskId")));
    Json reply = get_upstream_json(url, route);
    const bool is_film = get_json_str(route.extra, "mediaKind") == "video";
    if (!is_film || !is_upstream_task_done(reply)) return reply;

    Json film{{"status", "completed"}, {"_billing", get_json_member(reply, "_billing")}};
    if (const std::string* const address = find_film_address(reply)) {
        film["video_url"] = *address;
    } else if (auto refs = extract_output_refs(reply, "video", route.base); !refs.empty()) {
        for (std::string& ref : refs) film["data"].push_back({{"url", std::move(ref)}});
    } else {
        film["video_url"] = url + "/content";
    }
    return film;
}
