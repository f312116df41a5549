#include <algorithm>
#include <cmath>

#include "base/text.h"
#include "base/url.h"
#include "providers/call.h"
#include "providers/dashscope_outpaint.h"
#include "providers/image_protocols.h"
#include "providers/output_size.h"

namespace {

/// The size as the provider writes it. A wan model chooses the proportions itself when asked for "auto".
std::string native_size(const SubmissionSettings& settings, bool is_wan)
{
    if (is_wan && settings.size_text == "auto") return settings.resolution;
    const OutputSize size = parse_output_size(settings.size_text, settings.resolution);
    return std::to_string(size.width) + "*" + std::to_string(size.height);
}

/// wan2.5 and older have a path of their own, and no messages.
bool has_only_words(std::string_view model)
{
    return contains_any(model, {"wan2.5", "wan2.2", "wan2.1", "wanx"});
}

Json make_parameters(const Submission& submission)
{
    Json parameters{{"n", 1}, {"watermark", false}};
    const bool is_wan = ascii_lower(submission.route.upstream_model_id).starts_with("wan");
    if (find_model_family(submission.route).is_told_size)
        parameters["size"] = native_size(submission.settings, is_wan);
    return parameters;
}

/// The one message with the pictures and the words.
Json make_input(const Submission& submission, JsonBody& body)
{
    Json content = Json::array();
    for (const FormFilePart& reference : submission.files.references)
        content.push_back({{"image", body.data_url(reference)}});
    content.push_back({{"text", submission.settings.prompt}});
    return {{"messages", Json::array({{{"role", "user"}, {"content", std::move(content)}}})}};
}

/// What the model is to do with its one picture.
Json send_edit(const Submission& submission, const char* function, const Json& parameters = Json::object())
{
    const auto& [files, state, route, journal, settings] = submission;
    if (files.references.size() != 1 || count_code_points(settings.prompt) > 800) {
        throw upstream_rejected_error("万相编辑需要一张底图，修改要求最多 800 字符");
    }
    JsonBody body;
    Json input{{"function", function}, {"prompt", settings.prompt},
        {"base_image_url", body.data_url(files.references.front())}};
    if (files.mask) input["mask_image_url"] = body.data_url(*files.mask);
    body.value = {{"model", route.upstream_model_id}, {"input", std::move(input)},
        {"parameters", {{"n", 1}, {"watermark", false}}}};
    body.value["parameters"].update(parameters);
    return post_upstream_json(join_api_url(route.base, "/api/v1/services/aigc/image2image/image-synthesis"),
        std::move(body), route, true);
}

/// How much the picture is to grow, for its longer side to reach the resolution: from 2 to 4.
std::uint32_t choose_upscale_factor(const FormFilePart& picture, const SubmissionSettings& settings)
{
    const ImageSize size = read_image_size(*picture.bytes);
    const double wanted = parse_output_size("auto", settings.resolution).width;
    return std::uint32_t(std::clamp(std::ceil(wanted / std::max(size.width, size.height)), 2.0, 4.0));
}

}

Json order_dashscope_native(Submission& submission)
{
    const auto& [files, state, route, journal, settings] = submission;
    const std::string model = ascii_lower(route.upstream_model_id);
    JsonBody body;
    body.value = {{"model", route.upstream_model_id}, {"parameters", make_parameters(submission)}};
    if (has_only_words(model)) {
        body.value["input"] = {{"prompt", settings.prompt}};
        return post_upstream_json(route_url(route, "/api/v1/services/aigc/text2image/image-synthesis"),
            std::move(body), route, true);
    }
    body.value["input"] = make_input(submission, body);
    const bool is_wan = model.starts_with("wan");
    const std::string url = route_url(route,
        is_wan ? "/api/v1/services/aigc/image-generation/generation"
               : "/api/v1/services/aigc/multimodal-generation/generation");
    return post_upstream_json(url, std::move(body), route, is_wan);
}

Json order_dashscope_by_relay(Submission& submission)
{
    const auto& [files, state, route, journal, settings] = submission;
    const Json parameters = make_parameters(submission);
    JsonBody body;
    body.value = {{"model", route.upstream_model_id}, {"prompt", settings.prompt}, {"n", 1}};
    if (parameters.contains("size"))
        body.value["size"] = replace_all(get_json_str(parameters, "size"), "*", "x");
    if (!files.references.empty()) {
        // A form would lose the size, and OpenAI's JSON the pictures: the maker's own fields bring him both.
        body.value["input"] = make_input(submission, body);
        body.value["parameters"] = parameters;
    }
    return post_upstream_json(route_url(route, "/v1/images/generations"), std::move(body), route);
}

Json order_dashscope_edit(Submission& submission)
{
    return send_edit(submission, submission.files.mask ? "description_edit_with_mask" : "description_edit");
}

Json order_dashscope_super_resolution(Submission& submission)
{
    Json parameters = Json::object();
    if (!submission.files.references.empty())
        parameters["upscale_factor"]
            = choose_upscale_factor(submission.files.references[0], submission.settings);
    return send_edit(submission, "super_resolution", parameters);
}

Json order_dashscope_outpaint(Submission& submission)
{
    const auto& [files, state, route, journal, settings] = submission;
    if (files.references.size() != 1) throw upstream_rejected_error("扩图需要一张底图与扩展范围");
    if (!get_json_member(journal, "aiCanvasId").is_string()) {
        throw upstream_rejected_error("请使用画布扩图操作");
    }
    const std::string task_id = submit_dashscope_outpaint(
        *files.references.front().bytes, route, get_json_member(journal, "outpaint"));
    return {{"output", {{"task_id", task_id}}}};
}

Json ask_dashscope(const AppState&, const UpstreamRoute& route, const Json& task)
{
    return get_upstream_json(
        join_api_url(route.base, "/api/v1/tasks/" + form_encode(get_json_str(task, "taskId"))), route);
}

bool has_dashscope_ended(std::string_view status, const Json& reply)
{
    // A task whose result is gone is "unknown".
    return status == "unknown" || status == "succeeded" || get_json_member(reply, "code").is_string();
}
