#include "results/adai_task.h"

#include "base/error.h"
#include "base/url.h"
#include "providers/adai_login.h"
#include "providers/call.h"
#include "providers/task_reply.h"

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

Json result_urls(const Json& items, std::optional<std::string> (*url_of)(const Json&))
{
    Json urls = Json::array();
    for (const Json& item : items) {
        if (const auto url = url_of(item)) urls.push_back({{"url", adai_result_url(*url)}});
    }
    return urls;
}

/// The pictures in full size; nothing when the provider does not give them.
Json ask_for_originals(const Json& pictures, const UpstreamRoute& route)
{
    const std::vector<std::string> ids = adai_item_ids(pictures);
    if (ids.empty()) return Json::array();
    try {
        const Json reply = post_upstream_json(
            join_api_url(route.base, "/v3/download_image"), Json{{"imgIds", ids}}, route);
        const Json& data = get_json_member(reply, "data");
        return result_urls(
            data.is_string() ? Json::array({data}) : get_json_array(reply, "data"), adai_item_url);
    } catch (const ApiError&) {
        return Json::array();
    }
}

}

Json find_adai_task(const AppState& state, const UpstreamRoute& original_route, const std::string& task_id)
{
    const UpstreamRoute route = login_adai(state, original_route);
    Json item;
    for (const std::string& path :
        {"/v1/get_tasks?taskId=" + form_encode(task_id), std::string("/v1/get_tasks")}) {
        const Json reply = get_upstream_json(join_api_url(route.base, path), route);
        if (is_adai_success(reply)) item = find_item(reply, task_id);
        if (!item.is_null()) break;
    }

    const Json progress = read_progress(item);
    const Json& pictures = get_json_array(progress, "image_urls");
    Json urls = result_urls(pictures, adai_preview_url);
    if (!urls.empty()) {
        Json originals = ask_for_originals(pictures, route);
        return {{"state", "completed"}, {"data", originals.empty() ? std::move(urls) : std::move(originals)}};
    }
    if (json_equal(get_json_member(item, "taskState"), -1)) {
        return {{"state", "failed"}, {"message", "ADAI 上游任务已失败"}};
    }
    return {{"state", "running"}};
}
