#include "base/text.h"
#include "base/url.h"
#include "providers/call.h"
#include "providers/image_protocols.h"

namespace {

/// The address under which the provider finds the picture.
std::string upload(const FormFilePart& picture, const UpstreamRoute& route)
{
    const Json reply = post_upstream_form(join_api_url(route.base, "/v1/uploads/images"),
        {make_file_field("file", picture)}, route,
        upstream_rejected_error("APIMart 参考图上传失败，尚未提交生图任务"));
    return require_str_field(reply, "url");
}

}

Json order_apimart(Submission& submission)
{
    const auto& [files, state, route, journal, settings] = submission;
    const bool is_gpt_image = route.upstream_model_id.starts_with("gpt-image-");
    Json body{{"model", route.upstream_model_id}, {"prompt", settings.prompt},
        {"resolution", settings.resolution}, {"n", 1}, {"nsfw_check", false}};
    if (is_gpt_image || settings.aspect_ratio != "auto") body["size"] = settings.aspect_ratio;
    if (is_gpt_image) {
        body["resolution"] = ascii_lower(settings.resolution);
        body["quality"] = settings.image_quality;
    }
    for (const FormFilePart& reference : files.references) {
        body["image_urls"].push_back(before_order([&] { return upload(reference, route); }));
    }
    return post_upstream_json(join_api_url(route.base, "/v1/images/generations"), std::move(body), route);
}

Json ask_apimart(const AppState&, const UpstreamRoute& route, const Json& task)
{
    const std::string id = form_encode(get_json_str(task, "taskId"));
    return get_upstream_json(join_api_url(route.base, "/v1/tasks/" + id + "?language=zh"), route);
}
