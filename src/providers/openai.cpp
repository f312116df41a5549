#include "base/text.h"
#include "providers/call.h"
#include "providers/families.h"
#include "providers/image_protocols.h"
#include "providers/protocols.h"
#include "records/media_types.h"

namespace {

/// The fields for the size: pixels, or a shape for families that know nothing else.
std::vector<std::pair<std::string, std::string>> name_size(const Submission& submission)
{
    const SubmissionSettings& settings = submission.settings;
    const ModelFamily& family = find_model_family(submission.route);
    if (family.shapes.empty()) return {{"size", settings.size_text}};
    std::vector<std::pair<std::string, std::string>> fields;
    if (family.is_told_size) fields.push_back({"size", settings.resolution});
    if (settings.aspect_ratio == "auto") return fields;
    if (!family.is_told_size) fields.push_back({"size", settings.aspect_ratio});
    if (family.has_shape_field) fields.push_back({"aspect_ratio", settings.aspect_ratio});
    return fields;
}

Json edit_images(const Submission& submission)
{
    const auto& [files, state, route, journal, settings] = submission;
    std::vector<http::FormField> fields{
        {"model", route.upstream_model_id}, {"prompt", settings.prompt}, {"n", "1"}};
    for (const auto& [name, text] : name_size(submission)) fields.push_back({name, text});
    fields.push_back({"quality", settings.image_quality});
    if (settings.transparent_background) {
        fields.push_back({"background", "transparent"});
        fields.push_back({"output_format", "png"});
    }
    for (std::size_t i = 0; i < files.references.size(); ++i) {
        FormFilePart reference = files.references[i];
        reference.file_name = "reference-" + std::to_string(i) + ".";
        reference.file_name += edit_asset_extension_for_mime(reference.content_type);
        fields.push_back(make_file_field(files.references.size() == 1 ? "image" : "image[]", reference));
    }
    if (files.mask) fields.push_back({"mask", files.mask->bytes, "mask.png", "image/png"});

    const std::string path
        = replace_all(route_upstream_path_or(route, "/v1/images/edits"), "/generations", "/edits");
    return post_upstream_form(join_api_url(route.base, path), std::move(fields), route,
        upstream_uncertain_error("图像编辑连接中断，请恢复原任务"));
}

std::string require_responses_model_id(const UpstreamRoute& route)
{
    const std::string& model_id = get_json_str(route.extra, "responsesModelId");
    if (model_id.empty()) throw upstream_rejected_error("请先配置 Responses 主模型 ID");
    return model_id;
}

}

Json order_openai_images(Submission& submission)
{
    const ModelFamily& family = find_model_family(submission.route);
    const auto order = find_provider_protocol(family.maker_protocol()).order_by_relay;
    return order ? order(submission) : order_usual_openai_images(submission);
}

Json order_usual_openai_images(Submission& submission)
{
    if (!submission.files.references.empty()) return edit_images(submission);

    const auto& [files, state, route, journal, settings] = submission;
    Json body{{"model", route.upstream_model_id}, {"prompt", settings.prompt},
        {"quality", settings.image_quality}, {"n", 1}};
    for (const auto& [name, text] : name_size(submission)) body[name] = text;
    if (ascii_lower(route.upstream_model_id).find("gpt-image") == std::string::npos)
        body["response_format"] = "b64_json"; // these always answer so, and refuse the field
    if (settings.transparent_background) {
        body["background"] = "transparent";
        body["output_format"] = "png";
    }
    return post_upstream_json(route_url(route, "/v1/images/generations"), std::move(body), route);
}

Json order_openai_chat_image(Submission& submission)
{
    const auto& [files, state, route, journal, settings] = submission;
    JsonBody body;
    Json content = Json::array({{{"type", "text"}, {"text", settings.prompt}}});
    for (const FormFilePart& reference : files.references) {
        content.push_back({{"type", "image_url"}, {"image_url", {{"url", body.data_url(reference)}}}});
    }
    body.value = {{"model", route.upstream_model_id}, {"stream", false},
        {"messages", Json::array({{{"role", "user"}, {"content", std::move(content)}}})}};
    return post_upstream_json(route_url(route, "/v1/chat/completions"), std::move(body), route);
}

Json order_openai_responses_image(Submission& submission)
{
    const auto& [files, state, route, journal, settings] = submission;
    const std::string main_model = require_responses_model_id(route);
    JsonBody body;
    Json content = Json::array({{{"type", "input_text"}, {"text", settings.prompt}}});
    for (const FormFilePart& reference : files.references) {
        content.push_back({{"type", "input_image"}, {"image_url", body.data_url(reference)}});
    }
    const Json tool{{"type", "image_generation"}, {"model", route.upstream_model_id},
        {"size", settings.size_text}, {"quality", settings.image_quality},
        {"action", files.references.empty() ? "generate" : "edit"}, {"output_format", "png"}};
    body.value = {{"model", main_model},
        {"input", Json::array({{{"role", "user"}, {"content", std::move(content)}}})},
        {"tools", Json::array({tool})}, {"tool_choice", {{"type", "image_generation"}}}, {"store", false},
        {"stream", false}};
    return post_upstream_json(route_url(route, "/v1/responses"), std::move(body), route);
}
