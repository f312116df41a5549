#include <algorithm>

#include "base/url.h"
#include "providers/adai/login.h"
#include "providers/call.h"
#include "providers/hosts.h"
#include "providers/image_protocols.h"

namespace {

/// Null when the reply does not list the task.
Json find_item(const Json& reply, const std::string& task_id)
{
    const Json& data = get_json_member(reply, "data");
    const Json items = data.is_object() ? Json::array({data}) : data;
    if (!items.is_array()) return nullptr;
    for (const Json& item : items) {
        if (get_json_str(item, "taskId") == task_id) return item;
    }
    return nullptr;
}

Json read_progress(const Json& item)
{
    const Json& progress = get_json_member(item, "TaskProgressInfo");
    if (!progress.is_string()) return progress;
    try {
        return parse_json(progress.get_ref<const std::string&>());
    } catch (const InternalError&) {
        return nullptr;
    }
}

/// "upload/…" lies in the provider's file store.
std::string result_url(const std::string& path)
{
    constexpr std::string_view stored = "upload/";
    if (!path.starts_with(stored)) return path;
    return provider_host("adaiFileStore") + "/" + path;
}

/// The result and the preview of one item of a task, which is a text or an object.
std::optional<std::string> item_url(const Json& item)
{
    const std::string* const url = find_json_text(item, {"", "/cos_url", "/download_url"});
    return url ? std::optional(*url) : std::nullopt;
}

std::optional<std::string> preview_url(const Json& item)
{
    for (const char* path : {"", "/url", "/cos_url", "/previewPath"}) {
        const std::string* const url = find_json_text(item, {path});
        if (url && !url->empty()) return *url;
    }
    return std::nullopt;
}

std::vector<std::string> item_ids(const Json& items)
{
    std::vector<std::string> ids;
    if (!items.is_array()) return ids;
    for (const Json& item : items) {
        if (const std::string* id = find_json_text(item, {"/id"})) ids.push_back(*id);
    }
    return ids;
}

Json result_urls(const Json& items, std::optional<std::string> (*url_of)(const Json&))
{
    Json urls = Json::array();
    for (const Json& item : items) {
        if (const auto url = url_of(item)) urls.push_back({{"url", result_url(*url)}});
    }
    return urls;
}

/// The pictures in full size; nothing when the provider does not give them.
Json ask_for_originals(const Json& pictures, const UpstreamRoute& route)
{
    const std::vector<std::string> ids = item_ids(pictures);
    if (ids.empty()) return Json::array();
    try {
        const Json reply = post_upstream_json(
            join_api_url(route.base, "/v3/download_image"), Json{{"imgIds", ids}}, route);
        const Json& data = get_json_member(reply, "data");
        return result_urls(data.is_string() ? Json::array({data}) : get_json_array(reply, "data"), item_url);
    } catch (const ApiError&) {
        return Json::array();
    }
}

/// Null when no list holds the task.
Json find_task(const std::string& task_id, const UpstreamRoute& route)
{
    std::string refusal;
    bool was_listed = false;
    for (const std::string& path :
        {"/v1/get_tasks?taskId=" + form_encode(task_id), std::string("/v1/get_tasks")}) {
        const Json reply = get_upstream_json(join_api_url(route.base, path), route);
        if (!is_adai_success(reply)) {
            refusal = adai_error_message(reply, route);
            continue;
        }
        was_listed = true;
        Json item = find_item(reply, task_id);
        if (!item.is_null()) return item;
    }
    if (!was_listed) throw upstream_rejected_error(refusal);
    return nullptr;
}

Json describe_task(const Json& item, const UpstreamRoute& route)
{
    if (item.is_null()) return {{"state", "unlisted"}};
    const Json progress = read_progress(item);
    const Json& pictures = get_json_array(progress, "image_urls");
    Json urls = result_urls(pictures, preview_url);
    if (!urls.empty()) {
        Json originals = ask_for_originals(pictures, route);
        return {{"state", "completed"}, {"data", originals.empty() ? std::move(urls) : std::move(originals)}};
    }
    if (json_equal(get_json_member(item, "taskState"), -1)) {
        return {{"state", "failed"}, {"message", "ADAI 上游任务已失败"}};
    }
    return {{"state", "running"}};
}

}

Json ask_adai(const AppState& state, const UpstreamRoute& route, const Json& task)
{
    return with_adai_token(state, route, [&](const UpstreamRoute& signed_in) {
        return describe_task(find_task(get_json_str(task, "taskId"), signed_in), signed_in);
    });
}
