#include "base/text.h"
#include "base/url.h"
#include "providers/call.h"
#include "providers/families.h"
#include "providers/image_protocols.h"

namespace {

std::string interactions_url(const UpstreamRoute& route)
{
    return route_url(route, "/v1beta/interactions");
}

}

Json order_google_generate_content(Submission& submission)
{
    const auto& [files, state, route, journal, settings] = submission;
    JsonBody body;
    Json parts = Json::array({{{"text", settings.prompt}}});
    for (const FormFilePart& reference : files.references) {
        parts.push_back(
            {{"inlineData", {{"mimeType", reference.content_type}, {"data", body.base64(reference)}}}});
    }
    Json image_config = Json::object();
    if (find_model_family(route).is_told_size) image_config["imageSize"] = settings.resolution;
    if (settings.aspect_ratio != "auto") image_config["aspectRatio"] = settings.aspect_ratio;
    body.value = {{"contents", Json::array({{{"role", "user"}, {"parts", std::move(parts)}}})},
        {"generationConfig",
            {{"responseModalities", {"TEXT", "IMAGE"}}, {"imageConfig", std::move(image_config)}}}};

    const std::string url = route_url(route, "/v1beta/models/{model}:generateContent");
    return post_upstream_json(
        replace_all(url, "{model}", form_encode(route.upstream_model_id)), std::move(body), route);
}

Json order_google_interactions(Submission& submission)
{
    const auto& [files, state, route, journal, settings] = submission;
    JsonBody body;
    Json input = Json::array({{{"type", "text"}, {"text", settings.prompt}}});
    for (const FormFilePart& reference : files.references) {
        input.push_back(
            {{"type", "image"}, {"data", body.base64(reference)}, {"mime_type", reference.content_type}});
    }
    Json format{{"type", "image"}, {"delivery", "inline"}};
    if (find_model_family(route).is_told_size) format["image_size"] = settings.resolution;
    if (settings.aspect_ratio != "auto") format["aspect_ratio"] = settings.aspect_ratio;
    body.value = {{"model", route.upstream_model_id}, {"input", std::move(input)},
        {"response_format", std::move(format)}};
    return post_upstream_json(interactions_url(route), std::move(body), route);
}

Json ask_google_interactions(const AppState&, const UpstreamRoute& route, const Json& task)
{
    const std::string url = interactions_url(route);
    return get_upstream_json(
        std::string(trim_end(url, '/')) + "/" + form_encode(get_json_str(task, "taskId")), route);
}

bool has_google_interaction_ended(std::string_view status, const Json&)
{
    return status != "in_progress" && status != "queued";
}
