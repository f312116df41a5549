#include "settings/models.h"

#include <algorithm>
#include <string>

#include "base/text.h"
#include "base/time.h"
#include "models/protocols.h"
#include "models/series.h"
#include "models/settings.h"
#include "settings/edit.h"
#include "settings/model_rules.h"
#include "settings/records.h"

namespace {

constexpr std::size_t longest_label = 120;
constexpr std::size_t longest_upstream_id = 200;
constexpr std::uint64_t max_reference_images = 32;

std::string read_label(const Json& body, const char* missing)
{
    std::string label = get_trimmed_str(body, "label");
    if (label.empty()) throw bad_request_error(missing);
    if (count_code_points(label) > longest_label) throw bad_request_error("模型名称不能超过 120 个字符");
    return label;
}

std::string read_upstream_id(const Json& body, const char* missing)
{
    std::string id = get_trimmed_str(body, "upstreamModelId");
    if (id.empty()) throw bad_request_error(missing);
    if (count_code_points(id) > longest_upstream_id)
        throw bad_request_error("上游模型 ID 不能超过 200 个字符");
    return id;
}

std::string check_series(std::string_view kind, std::string series)
{
    if (!is_series_of_kind(kind, series)) throw bad_request_error("所选系列与模型分类不匹配");
    return series;
}

std::string check_protocol(std::string_view kind, std::string protocol)
{
    if (!is_protocol_of_kind(kind, protocol)) throw bad_request_error("所选请求协议不适用于该模型分类");
    return protocol;
}

/// Values of another kind or range change nothing.
void apply_optional_fields(Json& model, const Json& body)
{
    const Json& local_edits = get_json_member(body, "localEditEnabled");
    if (local_edits.is_boolean()) model["localEditEnabled"] = local_edits;
    const auto images = as_unsigned(get_json_member(body, "maxReferenceImages"));
    if (images && *images <= max_reference_images) model["maxReferenceImages"] = *images;
}

Json read_extra(const Json& body, std::string_view kind)
{
    Json extra = get_json_object(body, "extra");
    if ((kind == "audio" || kind == "chat") && get_trimmed_str(extra, "serviceKind").empty()) {
        extra["serviceKind"] = kind == "audio" ? "speech" : "chat";
    }
    return extra;
}

/// The record of a new model, still without its id and its switch.
Json read_new_model(const Json& body)
{
    const std::string kind = get_trimmed_str(body, "kind");
    const std::string_view default_series = default_series_of_kind(kind);
    if (default_series.empty()) throw bad_request_error("模型分类仅支持 image / video / audio / chat");

    Json model = {{"kind", kind}, {"builtin", false}};
    model["label"] = read_label(body, "请填写模型显示名称");
    model["upstreamModelId"] = read_upstream_id(body, "请填写上游模型 ID");
    model["series"] = check_series(kind, get_trimmed_str(body, "series", default_series));
    std::string protocol = get_trimmed_str(body, "protocol");
    if (protocol.empty()) throw bad_request_error("请选择请求协议");
    model["protocol"] = check_protocol(kind, std::move(protocol));
    model["description"] = get_trimmed_str(body, "description");
    model["resolutions"] = parse_resolution_list(get_json_member(body, "resolutions"));
    model["extra"] = read_extra(body, kind);
    apply_optional_fields(model, body);
    return model;
}

std::string choose_model_id(const Json& models, const Json& body, const Json& model)
{
    std::string id = get_trimmed_str(body, "id");
    if (id.empty()) {
        const std::string& kind = get_json_str(model, "kind");
        const std::string& upstream_id = get_json_str(model, "upstreamModelId");
        const std::string prefix = "custom-" + kind + "-";
        return make_record_id(models,
            prefix
                + make_short_hash_id(
                    {kind, upstream_id, get_json_str(model, "label"), format_now_rfc3339()}, 10),
            prefix + make_short_hash_id({kind, upstream_id}, 8));
    }
    if (!is_valid_config_id(id)) throw bad_request_error("模型 ID 仅允许字母、数字、- 或 _");
    if (make_record_id(models, id, id) != id) throw bad_request_error("该模型 ID 已存在");
    return id;
}

void store_routes(Json& settings, const std::string& model_id, Json routes)
{
    if (routes.empty()) {
        settings["routes"].erase(model_id);
    } else {
        settings["routes"][model_id] = std::move(routes);
    }
}

/// Applies those fields that the body has.
void apply_changes(Json& model, const Json& body)
{
    const std::string kind = get_json_str(model, "kind");
    if (body.contains("label")) model["label"] = read_label(body, "模型名称不能为空");
    if (body.contains("description")) model["description"] = get_trimmed_str(body, "description");
    if (body.contains("series")) model["series"] = check_series(kind, get_trimmed_str(body, "series"));
    if (body.contains("protocol"))
        model["protocol"] = check_protocol(kind, get_trimmed_str(body, "protocol"));
    if (body.contains("upstreamModelId")) {
        model["upstreamModelId"] = read_upstream_id(body, "上游模型 ID 不能为空");
    }
    if (body.contains("resolutions")) model["resolutions"] = parse_resolution_list(body["resolutions"]);
    apply_optional_fields(model, body);
}

/// A model without routes is off.
void apply_switch(Json& model, const Json& enabled, bool has_routes)
{
    if (enabled == true && !has_routes) throw bad_request_error("请先为该模型绑定至少一个 API 连接再启用");
    if (enabled.is_boolean()) {
        model["enabled"] = enabled;
    } else if (!has_routes && get_json_flag(model, "enabled")) {
        model["enabled"] = false;
    }
}

/// Adds a model that `read_new_model` made of the body. Returns its id.
std::string add_model(Json& settings, const Json& body, Json model)
{
    const std::string id = choose_model_id(get_json_array(settings, "models"), body, model);
    model["id"] = id;

    Json routes = Json::array();
    if (const Json& given = get_json_member(body, "routes"); given.is_array()) {
        routes = parse_model_routes(settings, get_json_str(model, "kind"), given);
    }
    const Json& enabled = get_json_member(body, "enabled");
    model["enabled"] = enabled.is_boolean() ? enabled.get<bool>() : !routes.empty();
    if (model["enabled"] == true && routes.empty()) {
        throw bad_request_error("启用模型前请先绑定至少一个 API 连接");
    }
    check_minimax_official_routes(settings, model, routes);

    if (!get_json_member(settings, "models").is_array()) throw bad_request_error("模型列表数据结构异常");
    settings["models"].push_back(std::move(model));
    store_routes(settings, id, std::move(routes));
    return id;
}

/// Models from a service's list repeat their name and protocol in their routes, where these come first. The
/// name stands there as the service writes it.
void let_routes_follow(Json& routes, const Json& before, const Json& model)
{
    for (const char* field : {"upstreamModelId", "protocol"}) {
        const std::string was = get_trimmed_str(before, field);
        if (was.empty() || was == get_trimmed_str(model, field)) continue;
        for (Json& route : routes) {
            if (equal_ignoring_ascii_case(get_trimmed_str(route, field), was)) route[field] = model[field];
        }
    }
}

void change_model(Json& settings, Json& model, const Json& body)
{
    const std::string& id = get_json_str(model, "id");
    if (body.contains("routes")) {
        store_routes(settings, id, parse_model_routes(settings, get_json_str(model, "kind"), body["routes"]));
    }
    if (!get_json_flag(model, "builtin")) {
        const Json before = model;
        apply_changes(model, body);
        if (!body.contains("routes") && settings["routes"].contains(id))
            let_routes_follow(settings["routes"][id], before, model);
    }
    const Json& routes = get_json_array(settings["routes"], id);
    apply_switch(model, get_json_member(body, "enabled"), !routes.empty());
    if (body.contains("routes") || body.contains("upstreamModelId")) {
        check_minimax_official_routes(settings, model, routes);
    }
}

/// Changes the model that has the id of the draft, or adds one. What it throws names the model, and leaves
/// the settings as they were.
void save_model(Json& settings, const Json& draft)
{
    const std::string id = get_trimmed_str(draft, "id");
    Json* const known = find_by_id(settings["models"], id);
    const Json before = known ? *known : Json();
    const Json routes = get_json_array(settings["routes"], id);
    try {
        if (known) {
            change_model(settings, *known, draft);
        } else {
            add_model(settings, draft, read_new_model(draft));
        }
    } catch (const ApiError& error) {
        if (known) {
            *known = before;
            store_routes(settings, id, routes);
        }
        const std::string name = get_trimmed_str(known ? before : draft, "label", id);
        throw ApiError(error.status(), "模型「" + name + "」：" + error.message());
    }
}

}

http::Response create_model(AppState& state, const http::Request& request)
{
    const Json body = request.json();
    Json model = read_new_model(body);
    return edit_model_settings(state, [&](const DataLock&, Json& settings) -> Json {
        return {{"id", add_model(settings, body, std::move(model))}};
    });
}

http::Response update_model(AppState& state, const http::Request& request)
{
    const Json body = request.json();
    const std::string& id = request.path("id");
    return edit_model_settings(state, [&](const DataLock&, Json& settings) -> Json {
        Json* const model = find_by_id(settings["models"], id);
        if (!model) throw make_not_found_error("模型不存在");
        change_model(settings, *model, body);
        return {{"id", id}};
    });
}

http::Response save_models(AppState& state, const http::Request& request)
{
    const Json body = request.json();
    const Json& drafts = get_json_array(body, "models");
    if (drafts.empty()) throw bad_request_error("请选择要保存的模型");
    return edit_model_settings(state, [&](const DataLock&, Json& settings) -> Json {
        Json refused = Json::array();
        for (std::size_t i = 0; i < drafts.size(); ++i) {
            try {
                save_model(settings, drafts[i]);
            } catch (const ApiError& error) {
                refused.push_back({{"index", i}, {"error", error.message()}});
            }
        }
        return {{"savedCount", drafts.size() - refused.size()}, {"refused", refused}};
    });
}

http::Response delete_model(AppState& state, const http::Request& request)
{
    const std::string& id = request.path("id");
    return edit_model_settings(state, [&](const DataLock&, Json& settings) {
        const Json* const model = find_by_id(settings["models"], id);
        if (!model) throw make_not_found_error("模型不存在");
        if (get_json_flag(*model, "builtin")) throw bad_request_error("内置模型不可删除，可直接关闭启用开关");
        std::erase_if(settings["models"].get_ref<Json::array_t&>(),
            [&](const Json& candidate) { return get_json_str(candidate, "id") == id; });
        settings["routes"].erase(id);
        return Json();
    });
}
