#include "settings/connections.h"

#include <algorithm>
#include <optional>
#include <set>
#include <string>
#include <vector>

#include "base/number.h"
#include "base/text.h"
#include "base/time.h"
#include "models/settings.h"
#include "settings/connection_auth.h"
#include "settings/edit.h"
#include "settings/records.h"

namespace {

constexpr std::size_t longest_name = 80;
constexpr std::size_t longest_key = 2048;
constexpr std::uint64_t smallest_image_limit = 256 << 10;
constexpr std::uint64_t largest_image_limit = 100 << 20;

std::string read_name(const Json& body, const char* missing)
{
    std::string name = get_trimmed_str(body, "name");
    if (name.empty()) throw bad_request_error(missing);
    if (count_code_points(name) > longest_name) throw bad_request_error("API 连接名称不能超过 80 个字符");
    return name;
}

std::string require_base_url(const Json& body)
{
    std::string address = read_base_url(body);
    if (address.empty()) throw bad_request_error("请填写有效的 http:// 或 https:// API 网关地址");
    return address;
}

void check_api_key_text(std::string_view key)
{
    if (is_address_as_key(key)) throw bad_request_error("密钥栏不能填写网址，请填写该站签发的 API Key");
    if (count_code_points(key) > longest_key) throw bad_request_error("API Key 长度过长");
}

std::string check_auth_mode(std::string mode)
{
    if (!is_auth_mode(mode)) throw bad_request_error("不支持的鉴权方式");
    return mode;
}

/// From which size on reference pictures are compressed, in bytes; null for no limit. The page sends a
/// number or what was typed.
Json parse_max_image_bytes(const Json& value)
{
    if (value.is_null()) return nullptr;
    std::optional<std::uint64_t> bytes = as_unsigned(value);
    if (value.is_string()) bytes = parse_u64(get_trimmed_str(value));
    if (const double fraction = value.is_number_float() ? value.get<double>() : 0; fraction > 0) {
        bytes = static_cast<std::uint64_t>(std::min(fraction, 1e12));
    }
    if (bytes == 0u) return nullptr;
    if (!bytes || *bytes < smallest_image_limit || *bytes > largest_image_limit) {
        throw bad_request_error("参考图压缩阈值需在 256KB 到 100MB 之间");
    }
    return *bytes;
}

std::string choose_connection_id(const Json& connections, const Json& body, const Json& connection)
{
    std::string id = get_trimmed_str(body, "id");
    if (id.empty()) {
        const std::string& name = get_json_str(connection, "name");
        const std::string& address = get_json_str(connection, "baseUrl");
        return make_record_id(connections,
            "conn_" + make_short_hash_id({name, address, format_now_rfc3339()}, 12),
            "conn_" + make_short_hash_id({name, address}, 10));
    }
    if (!is_valid_config_id(id)) throw bad_request_error("连接 ID 仅允许字母、数字、- 或 _");
    if (make_record_id(connections, id, id) != id) throw bad_request_error("该连接 ID 已存在");
    return id;
}

/// Applies those fields that the body has. True when the key was cleared.
bool apply_changes(Json& connection, const Json& body)
{
    if (body.contains("name")) connection["name"] = read_name(body, "API 连接名称不能为空");
    if (body.contains("baseUrl")) connection["baseUrl"] = require_base_url(body);

    const bool clears_key = get_json_flag(body, "clearApiKey");
    const std::string key = clean_api_key(get_json_str(body, "apiKey"));
    if (clears_key) {
        connection["apiKey"] = "";
    } else if (!key.empty()) {
        check_api_key_text(key);
        connection["apiKey"] = key;
    }

    if (body.contains("authMode"))
        connection["authMode"] = check_auth_mode(get_trimmed_str(body, "authMode"));
    for (const char* field : {"authHeaderName", "authHeaderPrefix"}) {
        if (body.contains(field)) connection[field] = body[field];
    }
    normalize_connection_auth(connection);

    const Json& enabled = get_json_member(body, "enabled");
    if (enabled.is_boolean()) connection["enabled"] = enabled;
    if (body.contains("maxImageBytes")) {
        connection["maxImageBytes"] = parse_max_image_bytes(body["maxImageBytes"]);
    }
    return clears_key;
}

/// Removes all routes over the connection. Returns their number; `unbound` gets the models without routes.
std::size_t remove_routes(Json& settings, std::string_view connection_id, std::set<std::string>& unbound)
{
    std::size_t removed = 0;
    if (!get_json_member(settings, "routes").is_object()) return removed;
    auto& routes_of_models = settings["routes"].get_ref<Json::object_t&>();
    for (auto& [model_id, routes] : routes_of_models) {
        if (!routes.is_array()) continue;
        removed += std::erase_if(routes.get_ref<Json::array_t&>(),
            [&](const Json& route) { return get_json_str(route, "connectionId") == connection_id; });
        if (routes.empty()) unbound.insert(model_id);
    }
    for (const std::string& model_id : unbound) routes_of_models.erase(model_id);
    return removed;
}

/// Returns the ids of the models that were enabled.
Json disable_models(Json& settings, const std::set<std::string>& ids)
{
    Json disabled = Json::array();
    if (!get_json_member(settings, "models").is_array()) return disabled;
    for (Json& model : settings["models"]) {
        const std::string& id = get_json_str(model, "id");
        if (!get_json_flag(model, "enabled") || !ids.contains(id)) continue;
        model["enabled"] = false;
        disabled.push_back(id);
    }
    return disabled;
}

}

http::Response create_connection(AppState& state, const http::Request& request)
{
    const Json body = request.json();
    Json connection = Json::object();
    connection["name"] = read_name(body, "请填写 API 连接名称");
    connection["baseUrl"] = require_base_url(body);
    const std::string key = clean_api_key(get_json_str(body, "apiKey"));
    if (key.empty()) throw bad_request_error("请填写 API Key");
    check_api_key_text(key);
    connection["apiKey"] = key;
    connection["authMode"] = check_auth_mode(get_trimmed_str(body, "authMode", "bearer"));
    connection["enabled"] = get_json_member(body, "enabled") != false;
    connection["maxImageBytes"] = parse_max_image_bytes(get_json_member(body, "maxImageBytes"));
    for (const char* field : {"authHeaderName", "authHeaderPrefix"}) {
        connection[field] = get_json_member(body, field);
    }

    return edit_model_settings(state, [&](const DataLock&, Json& settings) -> Json {
        const std::string id
            = choose_connection_id(get_json_array(settings, "connections"), body, connection);
        connection["id"] = id;
        normalize_connection_auth(connection);
        connection_list(settings).push_back(std::move(connection));
        return {{"id", id}};
    });
}

http::Response update_connection(AppState& state, const http::Request& request)
{
    const Json body = request.json();
    const std::string& id = request.path("id");
    return edit_model_settings(state, [&](const DataLock& lock, Json& settings) -> Json {
        Json* const connection = find_by_id(settings["connections"], id);
        if (!connection) throw make_not_found_error("API 连接不存在");
        if (apply_changes(*connection, body)) clear_stored_key(lock, id);
        return {{"id", id}};
    });
}

http::Response reorder_connections(AppState& state, const http::Request& request)
{
    const Json body = request.json();
    std::vector<std::string> ids;
    for (const Json& element : get_json_array(body, "ids")) {
        std::string id = get_trimmed_str(element);
        if (!id.empty()) ids.push_back(std::move(id));
    }
    if (ids.empty()) throw bad_request_error("请提供有效的连接排序列表");

    return edit_model_settings(state, [&](const DataLock&, Json& settings) {
        auto& connections = connection_list(settings);
        auto place = connections.begin();
        for (const std::string& id : ids) {
            const auto found = std::find_if(place, connections.end(),
                [&](const Json& connection) { return get_json_str(connection, "id") == id; });
            if (found != connections.end()) place = std::rotate(place, found, found + 1);
        }
        return Json();
    });
}

http::Response delete_connection(AppState& state, const http::Request& request)
{
    const std::string& id = request.path("id");
    return edit_model_settings(state, [&](const DataLock&, Json& settings) -> Json {
        const auto removed = std::erase_if(connection_list(settings),
            [&](const Json& connection) { return get_json_str(connection, "id") == id; });
        if (removed == 0) throw make_not_found_error("API 连接不存在");

        std::set<std::string> unbound;
        const std::size_t routes = remove_routes(settings, id, unbound);
        return {{"removedRoutes", routes}, {"disabledModels", disable_models(settings, unbound)}};
    });
}
