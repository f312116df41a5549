#include "settings/probe.h"

#include <algorithm>
#include <chrono>
#include <unordered_set>

#include "base/number.h"
#include "base/text.h"
#include "base/time.h"
#include "base/url.h"
#include "http/client.h"
#include "models/catalog.h"
#include "models/migrate.h"
#include "models/settings.h"
#include "providers/auth_headers.h"
#include "providers/call.h"
#include "providers/makers.h"
#include "settings/connection_auth.h"

namespace {

using namespace std::chrono_literals;
using Clock = std::chrono::steady_clock;

constexpr auto test_limit = 8s;
constexpr auto catalog_limit = 15s;
constexpr std::uint64_t max_catalog_bytes = 2 << 20;
constexpr std::size_t max_models = 2000;
constexpr std::size_t longest_model_id = 200;
constexpr std::string_view google_prefix = "models/";

Json load_connection(AppState& state, std::string_view id)
{
    const DataLock lock(state);
    Json settings = read_api_settings_v2(*load_and_migrate_model_settings(lock));
    Json* const connection = find_by_id(settings["connections"], id);
    if (!connection) throw make_not_found_error("API 连接不存在");
    return std::move(*connection);
}

/// Puts what the user has typed over the stored values. True when there was something.
bool apply_unsaved_edits(Json& connection, const Json& body)
{
    bool edited = false;
    for (const char* field : {"baseUrl", "apiKey", "authMode", "authHeaderName", "authHeaderPrefix"}) {
        if (!body.contains(field)) continue;
        if (field == std::string_view("apiKey") && clean_api_key(get_json_str(body, field)).empty()) continue;
        connection[field] = body[field];
        edited = true;
    }
    clean_connection_key(connection);
    return edited;
}

/// Asks for the list of models, at the address and with the key that an order would have.
http::Call make_catalog_call(
    const Json& connection, std::string_view base, std::string_view key, std::chrono::milliseconds limit)
{
    constexpr std::string_view google = "google-v1beta-image";
    const bool is_google = is_at_own_provider(google, base) && !base.ends_with("/openai");
    return {
        .url = join_api_url(base, is_google ? "/v1beta/models?pageSize=1000" : "/v1/models"),
        .headers = build_auth_headers(connection, key, is_google ? google : "", base),
        .connect_timeout = 8s,
        .timeout = limit,
        .follow_redirects = false,
    };
}

/// An answer whose body nobody waits for.
struct Head {
    int status;
    bool is_page;
};

Head fetch_head(http::Call call)
{
    call.on_head = [](int status, const http::Headers& headers) { throw Head{status, is_web_page(headers)}; };
    try {
        const http::Answer answer = http::send(std::move(call));
        return {answer.status, is_web_page(answer.headers)};
    } catch (const Head& head) {
        return head;
    }
}

Json make_refusal(const std::string& message)
{
    return {{"ok", false}, {"message", message}};
}

Json grade(const Head& head)
{
    const int status = head.status;
    const std::string shown = "（HTTP " + std::to_string(status) + "）";
    const bool is_answer = status >= 200 && status < 300;
    if (is_answer && !head.is_page) {
        return {{"ok", true}, {"status", status}, {"message", "连接正常，鉴权通过" + shown}};
    }
    if (is_answer || status == 404) {
        return {{"ok", true}, {"warning", true}, {"status", status},
            {"message",
                (is_answer ? "网关返回的是网页，不是模型列表" : "网关可达，但没有模型列表") + shown
                    + "：地址可能有误，请核对；若该服务不提供模型列表，可忽略此提示"}};
    }
    if (status == 405 || status == 429) {
        return {{"ok", true}, {"warning", true}, {"status", status},
            {"message", "网关可达，但未开放 /v1/models 或触发限流" + shown + "，不影响实际调用"}};
    }
    const bool refused = status == 401 || status == 403;
    return {{"ok", false}, {"status", status},
        {"message",
            refused ? "鉴权失败" + shown + "，请检查 API Key 或鉴权方式"
                    : "网关返回异常状态" + shown + "，请检查服务地址与可用性"}};
}

Json try_connection(const Json& connection)
{
    const std::string base = read_base_url(connection);
    const std::string key = get_trimmed_str(connection, "apiKey");
    if (base.empty()) return make_refusal("网关地址无效，请填写完整的 http:// 或 https:// 地址");
    if (key.empty()) return make_refusal("请先填写 API Key");
    if (is_address_as_key(key)) return make_refusal("密钥栏中填写了网址，请改为该站签发的 API Key");
    try {
        return grade(fetch_head(make_catalog_call(connection, base, key, test_limit)));
    } catch (const ApiError& error) {
        return make_refusal(error.message());
    } catch (const http::CallError& error) {
        return make_refusal(error.timed_out ? "连接超时（8 秒无响应），请检查网关地址或网络代理"
                                            : "无法连接到网关，请检查地址是否正确或网络是否通畅");
    }
}

ApiError make_catalog_error(const http::CallError& error)
{
    if (error.failure == http::CallError::Failure::too_large) {
        return bad_request_error("模型目录响应过大，已停止读取");
    }
    if (error.head_arrived) return bad_request_error("读取模型目录失败");
    return bad_request_error(
        error.timed_out ? "获取模型列表超时，请检查网关或网络" : "无法连接模型目录，请检查网关地址");
}

http::Answer fetch_catalog(http::Call call)
{
    call.max_bytes = max_catalog_bytes;
    call.on_head = [](int status, const http::Headers& headers) {
        if (status < 200 || status > 299) {
            throw bad_request_error("网关获取模型失败（HTTP " + std::to_string(status) + "）");
        }
        if (parse_u64(headers.get("content-length").value_or("")).value_or(0) > max_catalog_bytes) {
            throw http::CallError(http::CallError::Failure::too_large, true, "content-length");
        }
    };
    try {
        return http::send(std::move(call));
    } catch (const http::CallError& error) {
        throw make_catalog_error(error);
    }
}

const Json& find_catalog_list(const Json& catalog)
{
    for (const char* key : {"data", "models"}) {
        const Json& list = get_json_member(catalog, key);
        if (list.is_array()) return list;
    }
    throw bad_request_error("网关未返回兼容的模型列表（需要 data 或 models 数组）");
}

std::vector<std::string> read_model_ids(const Json& list)
{
    std::vector<std::string> ids;
    std::unordered_set<std::string> known;
    for (const Json& model : list) {
        std::string id = get_trimmed_str(model, "id", get_trimmed_str(model, "name"));
        if (id.starts_with(google_prefix)) id.erase(0, google_prefix.size()); // orders want them without
        if (id.empty() || id.size() > longest_model_id || !known.insert(id).second) continue;
        ids.push_back(std::move(id));
        if (ids.size() == max_models) break;
    }
    return ids;
}

}

http::Response test_connection(AppState& state, const http::Request& request)
{
    const Json body = request.optional_json().value_or(nullptr);
    const bool draft = request.path("id") == "draft";
    const std::string id = draft ? get_trimmed_str(body, "connectionId") : request.path("id");
    Json connection = id.empty() ? Json::object() : load_connection(state, id);
    const bool edited = apply_unsaved_edits(connection, body);

    const auto start = Clock::now();
    Json verdict;
    if (!draft && !edited && get_json_member(connection, "enabled") == false) {
        verdict = make_refusal("该 API 连接已停用，未发起测试");
        verdict["disabled"] = true;
    } else {
        verdict = try_connection(connection);
    }
    verdict["latencyMs"]
        = std::chrono::duration_cast<std::chrono::milliseconds>(Clock::now() - start).count();
    verdict["checkedAt"] = format_now_rfc3339();
    return http::json(200, verdict);
}

http::Response list_connection_models(AppState& state, const http::Request& request)
{
    const Json connection = load_connection(state, request.path("id"));
    auto ids = fetch_connection_models(connection);
    const Maker* const maker = find_maker(get_json_str(connection, "baseUrl"));
    for (const std::string_view id : split(maker ? maker->unlisted : "", '|')) {
        if (!id.empty() && std::ranges::find(ids, id) == ids.end()) ids.emplace_back(id);
    }
    Json video_series = Json::object();
    for (const std::string& id : ids) {
        const std::string_view series = find_video_preset(id);
        if (!series.empty()) video_series[id] = series;
    }
    Json answer = {{"models", ids}};
    if (!video_series.empty()) answer["videoSeries"] = std::move(video_series);
    return http::json(200, answer);
}

std::vector<std::string> fetch_connection_models(const Json& connection)
{
    const std::string base = read_base_url(connection);
    const std::string& key = get_json_str(connection, "apiKey");
    if (base.empty() || key.empty()) throw bad_request_error("API 连接地址、密钥或鉴权方式无效");
    const http::Answer answer = fetch_catalog(make_catalog_call(connection, base, key, catalog_limit));
    Json catalog;
    try {
        catalog = parse_json(answer.body);
    } catch (const InternalError&) {
        throw bad_request_error(is_web_page(answer.headers)
                ? "网关返回的是网页，不是模型列表：接口地址可能有误，请核对"
                : "模型目录不是有效 JSON");
    }
    return read_model_ids(find_catalog_list(catalog));
}
