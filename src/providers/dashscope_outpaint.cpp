#include "providers/dashscope_outpaint.h"

#include <memory>

#include "base/ids.h"
#include "base/text.h"
#include "base/url.h"
#include "base/url_host.h"
#include "image/decode.h"
#include "image/picture_slot.h"
#include "image/resample.h"
#include "providers/answers.h"
#include "providers/call.h"
#include "providers/hosts.h"
#include "providers/shrink.h"
#include "retouch/outpaint_frame.h"

namespace {

constexpr std::uint64_t max_sent_bytes = 10'000'000;

/// The picture in the size that the service works in.
FormFilePart make_file(std::string_view picture, const Json& geometry)
{
    const PictureSlot slot({picture});
    Image sent = resample(decode_image_limited(picture), require_u32_field(geometry, "sourceWidth"),
        require_u32_field(geometry, "sourceHeight"), Filter::lanczos3);
    const FileRules rules{.bytes = max_sent_bytes, .types = "png|jpeg", .least_pixels = sent.pixel_count()};
    return encode_reference({.file_name = new_uuid()}, std::move(sent), rules);
}

/// Relays serve the policy under their own address.
std::string policy_url(const UpstreamRoute& route)
{
    const auto base = parse_http_url(route.base);
    const bool is_provider = base && is_host_below(base->host, provider_host("dashscopeDomain"));
    return join_api_url(is_provider ? provider_host("dashscope") : route.base,
        "/api/v1/uploads?action=getPolicy&model=image-out-painting");
}

/// Returns the address by which the service knows the file.
std::string upload(const FormFilePart& picture, const UpstreamRoute& route)
{
    const Json reply = get_upstream_json(policy_url(route), route);
    const Json& policy = get_json_member(reply, "data");
    const auto target = parse_http_url(require_str_field(policy, "upload_host"));
    // The picture goes to the provider's storage and nowhere else, so no redirect is followed either.
    if (!target || target->scheme != "https" || !target->host.ends_with(provider_host("dashscopeStorage")))
        throw ApiError(502, "上传地址无效");

    const std::string key
        = std::string(trim_end(require_str_field(policy, "upload_dir"), '/')) + "/" + picture.file_name;
    http::Call call{.method = "POST", .url = target->text(), .follow_redirects = false};
    call.body = std::vector<http::FormField>{
        {"OSSAccessKeyId", require_str_field(policy, "oss_access_key_id")},
        {"Signature", require_str_field(policy, "signature")},
        {"policy", require_str_field(policy, "policy")},
        {"x-oss-object-acl", require_str_field(policy, "x_oss_object_acl")},
        {"x-oss-forbid-overwrite", require_str_field(policy, "x_oss_forbid_overwrite")},
        {"key", key},
        {"success_action_status", "200"},
        make_file_field("file", picture),
    };
    const ApiError failed(502, "上传扩图原图失败");
    const int status = send_upstream(std::move(call), failed).status;
    if (status < 200 || status > 299) throw failed;
    return "oss://" + key;
}

/// What is ready to be ordered.
struct Prepared {
    std::string address; // of the picture
    Json margins; // in the size that the service works in
};

/// All that comes before the order. Whatever fails here is a refusal, since nothing was ordered yet; its
/// status and its text stay.
Prepared prepare(std::string_view picture, const UpstreamRoute& route, const Json& offsets)
{
    try {
        const ImageSize size = read_image_size(picture);
        const Json geometry = build_outpaint_geometry(size.width, size.height, offsets);
        return {upload(make_file(picture, geometry), route), geometry["offsets"]};
    } catch (const ApiError& error) {
        throw ApiError(error.status(), error.message(), error_code::upstream_rejected);
    } catch (const InternalError& error) {
        throw upstream_rejected_error(error.full_text());
    }
}

}

std::string submit_dashscope_outpaint(
    std::string_view picture, const UpstreamRoute& route, const Json& offsets)
{
    const auto [address, margins] = prepare(picture, route, offsets);
    http::Call call{.method = "POST",
        .url = join_api_url(route.base, "/api/v1/services/aigc/image2image/out-painting"),
        .paid = true};
    call.headers.add("Content-Type", "application/json");
    call.headers.add("X-DashScope-Async", "enable");
    call.headers.add("X-DashScope-OssResourceResolve", "enable");
    apply_route_headers(call, route);
    call.body = json_value_to_string({
        {"model", route.upstream_model_id},
        {"input", {{"image_url", address}}},
        {"parameters",
            {{"left_offset", margins["left"]}, {"right_offset", margins["right"]},
                {"top_offset", margins["top"]}, {"bottom_offset", margins["bottom"]},
                {"limit_image_size", true}, {"add_watermark", false}}},
    });
    const Json reply = read_upstream_response(
        send_upstream(std::move(call), upstream_uncertain_error(outpaint_uncertain)), route);
    std::string task_id = read_started_task(route, reply);
    if (task_id.empty()) throw ApiError(502, "扩图接口未返回任务 ID，请核对原请求");
    return task_id;
}
