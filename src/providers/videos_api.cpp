#include <algorithm>

#include "base/text.h"
#include "base/url.h"
#include "image/decode.h"
#include "providers/answers.h"
#include "providers/call.h"
#include "providers/film_families.h"
#include "providers/output_size.h"
#include "providers/outputs.h"
#include "providers/video.h"
#include "providers/video_order.h"

namespace {

constexpr std::string_view reserved_fields[] = {"model", "prompt", "seconds", "size", "input_reference",
    "images", "image_tail", "start_frame", "end_frame"};

struct VideoSize {
    std::string_view quality;
    const char* landscape;
    const char* portrait;
};

constexpr VideoSize sizes[] = {{"2K", "2560x1440", "1440x2560"}, {"480P", "848x480", "480x848"}};

/// Of the width to the height: what was chosen, else that of the first frame. 0 where anything may do.
double wanted_shape(const VideoOrder& order)
{
    const double chosen = OrderedSize{.pixels = "", .shape = order.aspect_ratio}.ratio();
    if (chosen > 0 || order.images.empty()) return chosen;
    const ImageSize frame = read_image_size(*order.images[0].bytes);
    return double(frame.width) / frame.height;
}

/// For a maker whose sizes nobody knows.
const char* guess_size(const VideoOrder& order)
{
    const double shape = wanted_shape(order);
    const bool portrait = shape > 0 && shape < 1;
    for (const VideoSize& size : sizes) {
        if (size.quality == order.quality) return portrait ? size.portrait : size.landscape;
    }
    return portrait ? "720x1280" : "1280x720";
}

const char* choose_size(std::span<const FilmSize> sizes, double shape)
{
    if (shape == 0) return sizes.front().word;
    return std::ranges::min_element(sizes, {}, [&](const FilmSize& size) {
        return shape_distance(double(size.shape.width) / size.shape.height, shape);
    })->word;
}

const PicturePlaces& places_of(const FilmFamily& family, std::size_t picture)
{
    return picture == 0 ? family.first_frame : picture == 1 ? family.last_frame : family.references;
}

void put_picture(JsonBody& body, const FilmFamily& family, const FormFilePart& image, const char* place)
{
    if (!place) return;
    body.value[Json::json_pointer(place)]
        = family.takes_plain_base64 ? body.base64(image) : body.data_url(image);
}

std::string name_size(const VideoOrder& order, const FilmFamily& family)
{
    if (family.sizes.empty()) return guess_size(order);
    if (family.is_told_quality && !order.quality.empty()) return order.quality;
    return choose_size(family.sizes, wanted_shape(order));
}

/// The card has offered the shapes of the model's maker, but a relay takes his place and is told none: the
/// film would be paid, and landscape.
bool loses_shape(const VideoOrder& order, const FilmFamily& family)
{
    const bool is_replaced = !get_json_str(order.route.extra, "makerProtocol").empty();
    const bool is_dropped = family.sizes.size() == 1 && family.ratios.empty();
    const bool is_usual = order.aspect_ratio == "auto" || order.aspect_ratio == "16:9";
    return is_replaced && is_dropped && !is_usual && order.images.empty();
}

/// All that an order says besides its pictures.
Json describe_film(const VideoOrder& order, const FilmFamily& family)
{
    Json fields{{"model", order.route.upstream_model_id}, {"prompt", order.prompt},
        {"size", name_size(order, family)}};
    if (const std::uint32_t seconds = order.seconds.value_or(family.usual_seconds)) {
        fields["seconds"] = std::to_string(seconds);
        if (family.reads_duration) fields["duration"] = seconds;
    }
    if (order.images.size() > 1 && family.mode_with_last_frame) fields["mode"] = family.mode_with_last_frame;
    return fields;
}

/// The video that the new one is to follow, where the model has a field for it.
const FormFilePart* find_video_reference(const VideoOrder& order, const std::string& field)
{
    const auto& files = order.files.form_files;
    const auto found = std::ranges::find(files, "videoReference", &FormFilePart::field_name);
    return field.empty() || found == files.end() ? nullptr : &*found;
}

Json send_json(const VideoOrder& order, const FilmFamily& family, const std::string& reference_field)
{
    JsonBody body(describe_film(order, family));
    // Without a shape the maker follows the first frame.
    if (!family.ratios.empty() && order.aspect_ratio != "auto")
        body.value["metadata"]["ratio"] = choose_size(family.ratios, wanted_shape(order));
    for (std::size_t i = 0; i < order.images.size(); ++i) {
        const PicturePlaces& places = places_of(family, i);
        put_picture(body, family, order.images[i], places.first);
        put_picture(body, family, order.images[i], places.second);
    }
    if (const FormFilePart* video = find_video_reference(order, reference_field)) {
        body.value[reference_field] = {{"video_url", body.data_url(*video)}};
    }
    add_extra_fields(body.value, order.route, reserved_fields);
    return post_upstream_json(order.url, std::move(body), order.route);
}

Json send_form(const VideoOrder& order, const FilmFamily& family, const std::string& reference_field)
{
    const Json description = describe_film(order, family);
    std::vector<http::FormField> fields;
    for (const auto& [name, value] : description.items())
        fields.push_back({name, value.is_string() ? value.get<std::string>() : value.dump()});
    JsonBody references;
    for (std::size_t i = 0; i < order.images.size(); ++i) {
        const char* const place = places_of(family, i).first;
        if (i < 2)
            fields.push_back(make_file_field(std::string(split(place, '/')[1]), order.images[i]));
        else
            put_picture(references, family, order.images[i], place);
    }
    if (!references.value.is_null()) {
        const std::string name = references.value.begin().key();
        references.value = Json(references.value.begin().value());
        fields.push_back({name, references.text()});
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

/// An address of the same form as this relay's own. It may be the relay by another name, or the one behind
/// it: only where the film was ordered is the key right.
bool is_behind_key(std::string_view address)
{
    return address.find("/v1/videos/") != std::string_view::npos && address.ends_with("/content");
}

}

Json send_videos_api(const VideoOrder& order)
{
    const FilmFamily& family = find_film_family(order.route);
    // Relays would take them for the first and the last frame, or drop them.
    const bool takes_references
        = family.least_references > 0 && order.images.size() >= family.least_references;
    const bool has_files = !order.images.empty() || !order.files.form_files.empty();
    if (order.input_mode == "references" && has_files && !takes_references)
        throw upstream_rejected_error("该中转站只接受首帧和尾帧，此次未发送收费请求；请将输入方式改为首尾帧");
    if (loses_shape(order, family)) {
        throw upstream_rejected_error(
            "该中转站不能指定这个模型的视频比例，此次未发送收费请求；请将比例改为自动，或接入同样比例的首帧");
    }
    const bool is_form = family.body == FilmFamily::Body::as_set
        ? get_json_flag(order.route.extra, "videoV1Multipart")
        : family.body == FilmFamily::Body::form;
    const std::string& reference_field = get_json_str(order.route.extra, "videoV1VideoReferenceField");
    return is_form ? send_form(order, family, reference_field) : send_json(order, family, reference_field);
}

Json ask_videos_api(const AppState&, const UpstreamRoute& route, const Json& task)
{
    std::string stored_path = route_upstream_path_or(route, "/v1/videos");
    if (contains_any(stored_path, {"chat/completions"})) stored_path = "/v1/videos"; // no task is there
    const std::string_view path = trim_end(stored_path, '/');
    const auto url_below = [&, id = form_encode(get_json_str(task, "taskId"))](std::string_view folder) {
        return join_api_url(route.base, std::string(folder) + "/" + id);
    };
    Json reply = get_upstream_json(url_below(path), route);
    const bool is_film = get_json_str(route.extra, "mediaKind") == "video";
    if (!is_film || !is_upstream_task_done(reply)) return reply;

    const std::string* const told = find_film_address(reply);
    std::vector<std::string> addresses
        = told ? std::vector{*told} : extract_output_refs(reply, "video", route.base);
    // Tasks may be asked for elsewhere, as at "/v1/video/generations". The films lie here.
    const std::string content = url_below(path.ends_with("videos") ? path : "/v1/videos") + "/content";
    if (addresses.empty()) addresses = {content};
    Json film{{"status", "completed"}, {"_billing", get_json_member(reply, "_billing")}};
    for (std::string& address : addresses) {
        if (is_behind_key(address)) address = content;
        film["data"].push_back({{"url", std::move(address)}});
    }
    return film;
}
