#include "providers/task_reply.h"

#include <algorithm>

#include "base/resources.h"
#include "base/text.h"
#include "providers/call.h"

std::optional<std::string> extract_upstream_task_id(const Json& reply)
{
    const std::string* const id = find_json_text(
        reply, {"/output/task_id", "/data/0/task_id", "/task_id", "/id", "/data/task_id", "/data/id"});
    return id ? std::optional(*id) : std::nullopt;
}

std::string extract_upstream_error_text(const Json& reply, const UpstreamRoute& route)
{
    const std::string* const text = find_json_text(reply,
        {"/output/message", "/error/message", "/base_resp/status_msg", "/data/error/message", "/message"});
    return text ? show_upstream_text(*text, route) : "上游任务失败";
}

std::string extract_upstream_task_status(const Json& reply)
{
    const std::string* const status
        = find_json_text(reply, {"/output/task_status", "/task/status", "/data/status", "/status", "/state"});
    return status ? ascii_lower(*status) : "";
}

bool is_upstream_task_failed(const Json& reply)
{
    constexpr std::string_view failures[] = {"error", "failed", "canceled", "cancelled", "task not found",
        "request moderated", "content moderated", "no card generated"};
    if (std::ranges::find(failures, extract_upstream_task_status(reply)) != std::end(failures)) return true;
    const Json& code = get_json_member(get_json_member(reply, "base_resp"), "status_code");
    return code.is_number_integer() && code != 0;
}

bool is_only_query_id(const http::Pairs& query, std::string_view id)
{
    const auto is_id = [](const auto& pair) { return pair.first == "id"; };
    const auto first = std::ranges::find_if(query, is_id);
    return std::ranges::count_if(query, is_id) == 1 && first->second == id;
}

std::string build_interactions_url(const UpstreamRoute& route)
{
    const bool has_version = trim_end(route.base, '/').ends_with("/v1beta");
    return route_url(route, has_version ? "/interactions" : "/v1/interactions");
}

std::string adai_result_url(const std::string& path)
{
    constexpr std::string_view stored = "upload/";
    if (!path.starts_with(stored)) return path;
    static const Json hosts = parse_json(resource_text("providers/hosts.json"));
    return get_json_str(hosts, "adaiFileStore") + "/" + path;
}

std::optional<std::string> adai_item_url(const Json& item)
{
    const std::string* const url = find_json_text(item, {"", "/cos_url", "/download_url"});
    return url ? std::optional(*url) : std::nullopt;
}

std::optional<std::string> adai_preview_url(const Json& item)
{
    for (const char* path : {"", "/url", "/cos_url", "/previewPath"}) {
        const std::string* const url = find_json_text(item, {path});
        if (url && !url->empty()) return *url;
    }
    return std::nullopt;
}

std::vector<std::string> adai_item_ids(const Json& items)
{
    std::vector<std::string> ids;
    if (!items.is_array()) return ids;
    for (const Json& item : items) {
        if (const std::string* id = find_json_text(item, {"/id"})) ids.push_back(*id);
    }
    return ids;
}
