#include "base/text.h"
#include "base/url.h"
#include "providers/adai/login.h"
#include "providers/adai/modes.h"
#include "providers/call.h"
#include "providers/image_protocols.h"

namespace {

/// Names a reference within the workflow.
std::string resource_key(std::uint32_t mode, std::size_t position)
{
    if (mode == 32) return "tupianfangdaditu";
    return position == 0 ? "ADeditchengditu" : "ADedittupian" + std::to_string(position + 1);
}

/// Where the provider wants the file.
std::string ask_for_upload_address(
    const FormFilePart& file, const std::string& key, const UpstreamRoute& route)
{
    http::Call call{.method = "POST",
        .url = join_api_url(route.base, "/v1/get_upload2cn_info"),
        .headers = {{"Content-Type", "application/x-www-form-urlencoded"}},
        .body = "fileName=" + form_encode(file.file_name) + "&businessCode=" + form_encode(key)
            + "&taiTypeCode=ada",
        .paid = true};
    apply_route_headers(call, route);
    const Json reply = read_upstream_response(
        send_upstream(std::move(call), upstream_rejected_error("ADAI 参考图上传授权失败，尚未提交生图任务")),
        route);
    if (!get_json_flag(reply, "success")) throw upstream_rejected_error(adai_error_message(reply, route));
    return require_str_field(reply, "data");
}

void upload(const FormFilePart& file, const std::string& address)
{
    const auto url = parse_http_url(address);
    if (!url || !url->username.empty() || !url->password.empty()) {
        throw upstream_rejected_error("ADAI 上传地址无效");
    }
    int status = 0;
    try {
        status = http::send({.method = "PUT",
                                .url = url->text(),
                                .headers = {{"Content-Type", file.content_type}},
                                .body = http::stream_text(file.bytes),
                                .paid = true})
                     .status;
    } catch (const http::CallError&) {
        // Nothing has been ordered yet: no answer is as good as a refusal.
    }
    if (status < 200 || status > 299) {
        throw upstream_rejected_error("ADAI 参考图上传失败，尚未提交生图任务");
    }
}

/// Uploads the references and gives their addresses by resource key.
Json upload_references(const Submission& submission, std::uint32_t mode, const UpstreamRoute& signed_in)
{
    Json addresses = Json::object();
    for (std::size_t i = 0; i < submission.files.references.size(); ++i) {
        const FormFilePart& file = submission.files.references[i];
        const std::string key = resource_key(mode, i);
        const std::string address = ask_for_upload_address(file, key, signed_in);
        upload(file, address);
        addresses[key] = address.substr(0, address.find('?'));
    }
    return addresses;
}

/// The id that the run has put into the journal, so that the task can be found even if its answer is lost.
std::string prepared_task_id(const Json& journal)
{
    const Json& tasks = get_json_array(journal, "tasks");
    const Json& id = tasks.empty() ? Json() : get_json_member(tasks.back(), "taskId");
    if (!id.is_string()) throw upstream_rejected_error("ADAI 任务恢复记录不存在");
    return id;
}

bool is_out_of_coins(const Json& reply, const UpstreamRoute& route)
{
    for (const char* key : {"code", "Code"}) {
        if (as_unsigned(get_json_member(reply, key)) == 450) return true;
    }
    // An order that was accepted is never placed again, whatever its message speaks of.
    if (is_adai_success(reply)) return false;
    const std::string message = adai_error_message(reply, route);
    return message.find("金币") != std::string::npos && message.find("不足") != std::string::npos;
}

Json place_order(const Submission& submission, const AdaiMode& mode, const UpstreamRoute& signed_in)
{
    const Json addresses
        = before_order([&] { return upload_references(submission, mode.number, signed_in); });
    const std::string task_id = prepared_task_id(submission.journal);
    Json body{{"taskId", task_id}, {"id_task", task_id}, {"busiTreeCodes", mode.busi_tree_codes},
        {"parameterJson", {{"input_prompt", trim(submission.settings.prompt)}}}};
    if (!addresses.empty()) body["resourceJson"] = addresses;

    const std::string url = join_api_url(signed_in.base, "/v3/generate_img");
    Json reply = post_upstream_json(url, body, signed_in);
    if (is_out_of_coins(reply, signed_in)) {
        // Refused for want of coins: the account's diamonds pay instead.
        body["attach"] = "useDiamond";
        reply = post_upstream_json(url, body, signed_in);
    }
    if (!is_adai_success(reply)) throw upstream_rejected_error(adai_error_message(reply, signed_in));

    const std::string* const own_id
        = find_json_text(reply, {"/data/taskId", "/data/id_task", "/data/idTask"});
    return {{"output", {{"task_id", own_id && !trim(*own_id).empty() ? *own_id : task_id}}}};
}

}

Json order_adai(Submission& submission)
{
    const auto& [files, state, route, journal, settings] = submission;
    const AdaiMode mode = select_adai_mode(route.upstream_model_id, files.references.size(), settings.prompt,
        settings.aspect_ratio, get_json_str(journal, "resolution"));
    return with_adai_token(state, route,
        [&](const UpstreamRoute& signed_in) { return place_order(submission, mode, signed_in); });
}
