// DashScope's tools: changing the marked part of a picture, and enlarging one that was uploaded before.

#include "base/ids.h"
#include "file_store.h"
#include "image/decode.h"
#include "image/draw.h"
#include "pictures.h"
#include "protocols.h"
#include "store/files.h"
#include "touch_up.h"

namespace {

// The picture is finished and stored before the task begins, since the task's id is made from the
// file's name. After that the caller only waits for two steps of time to pass.
http::Response start(AppState& state, const Image& picture)
{
    const std::string url = store_result(state, "png", encode_picture(picture));
    return http::json(
        200, {{"output", {{"task_id", start_task(state, url, 2)}, {"task_status", "PENDING"}}}});
}

/// The mask is white where the picture may change; the other services want it clear there.
std::string clear_white(std::string_view mask)
{
    Image area = decode_image_limited(mask);
    const auto bytes = area.bytes();
    // Four bytes make a pixel. The first one decides and the fourth, the opacity, becomes its
    // reverse: white 255 gives 0, black 0 gives 255, a grey of 100 gives 155.
    for (std::size_t i = 0; i < bytes.size(); i += 4) bytes[i + 3] = 255 - bytes[i];
    return encode_picture(area);
}

http::Response edit(AppState& state, const http::Request& request)
{
    const Json order = request.json();
    const Json& input = order.at("input");
    // Declared outside the condition because edit_picture gets a pointer to it; without a mask it
    // gets null.
    std::optional<std::string> mask;
    if (input.contains("mask_image_url"))
        mask = clear_white(read_data_url(get_json_str(input, "mask_image_url")));
    return start(state,
        edit_picture(get_json_str(input, "prompt"), read_data_url(get_json_str(input, "base_image_url")),
            mask ? &*mask : nullptr, {}));
}

// Folders in the key are dropped, so uploads/x.png and a longer address ending in /x.png both lead
// to x.png in this folder. That is how enlarge finds by address what take_upload stored by key.
std::filesystem::path upload_path(const AppState& state, const std::string& key)
{
    return state.data_root / "uploads" / std::filesystem::path(key).filename();
}

http::Response tell_policy(AppState&, const http::Request& request)
{
    // The upload is directed back to the host that was asked, where /storage is the route of
    // take_upload.
    const std::string host(request.headers().get("host").value_or(""));
    return http::json(200,
        {{"data",
            {{"upload_host", "https://" + host + "/storage"}, {"upload_dir", "uploads/"},
                {"oss_access_key_id", "id"}, {"signature", "signature"}, {"policy", "policy"},
                {"x_oss_object_acl", "private"}, {"x_oss_forbid_overwrite", "true"}}}});
}

// The file is written as soon as its part is met, so the key has to come before it in the form.
// Other parts are read and dropped.
http::Response take_upload(AppState& state, const http::Request& request)
{
    std::string key;
    const auto form = request.form();
    while (auto* const part = form->next()) {
        std::string content = part->read(UINT64_MAX).value();
        if (part->name == "key")
            key = std::move(content);
        else if (part->name == "file")
            write_file_atomically(upload_path(state, key), content);
    }
    return http::text(200, "");
}

http::Response enlarge(AppState& state, const http::Request& request)
{
    const Json order = request.json();
    const Image source
        = decode_image_limited(read_file(upload_path(state, order.at("/input/image_url"_json_pointer))));
    const Json& parameters = order.at("parameters");
    const auto margin = [&](const char* key) { return require_u32_field(parameters, key); };
    const Place place{margin("left_offset"), margin("top_offset"), source.width(), source.height()};
    // A source 100 wide with offsets of 20 on the left and 30 on the right gives a frame 150 wide,
    // in which the source starts at 20.
    Image frame(place.x + place.width + margin("right_offset"),
        place.y + place.height + margin("bottom_offset"), 0xFFFFFFFF);
    // Has to come before fill_around, which is given the frame and the place but not the source.
    draw_over(frame, source, place.x, place.y);
    fill_around(frame, place);
    return start(state, frame);
}

}

std::vector<http::Route> dashscope_edits()
{
    return {
        {"POST", "/api/v1/services/aigc/image2image/image-synthesis", edit},
        {"GET", "/api/v1/uploads", tell_policy},
        {"POST", "/storage", take_upload},
        {"POST", "/api/v1/services/aigc/image2image/out-painting", enlarge},
    };
}
