/*
 * Turns a settings file of version 1 or 2 into the same three parts. Version 1 is rearranged for
 * the legacy conversion, whose models are then filtered. Version 2 is rebuilt entry by entry, so
 * members that the parsers do not name are left behind. There the connections come first, then the
 * models, then the routes, since models found to be retired also decide which routes are dropped.
 * Types and sizes of the lists are checked before their entries are parsed, and nothing is stored
 * here.
 */
#include "settings/transfer_file.h"

#include <set>
#include <string>

#include "base/error.h"
#include "models/legacy/import.h"
#include "models/protocols.h"
#include "models/series.h"
#include "models/settings.h"
#include "settings/connection_auth.h"
#include "settings/model_rules.h"
#include "settings/transfer_fields.h"

namespace {

constexpr std::size_t max_connections = 500;
constexpr std::size_t max_profiles = 200;
constexpr std::size_t max_models = 2000;

void require(bool valid, const char* message)
{
    if (!valid) throw bad_request_error(message);
}

std::string require_text(const Json& record, const char* key, const char* message)
{
    std::string text = get_trimmed_str(record, key);
    require(!text.empty(), message);
    return text;
}

/// Parses the elements of a list. A refusal says which of them it is about.
template <class Parse>
void parse_each(const Json& list, const Parse& parse)
{
    for (std::size_t i = 0; i < list.size(); ++i) {
        try {
            parse(list[i]);
        } catch (const ApiError& error) {
            // The entry is named by its label, else its name, else its id, else its position
            // counted from 1: index 2 gives "第 3 项". Only ApiError is caught, so other exceptions
            // pass through unchanged.
            std::string name = get_trimmed_str(list[i], "label", get_trimmed_str(list[i], "name"));
            if (name.empty()) name = get_trimmed_str(list[i], "id");
            if (name.empty()) name = "第 " + std::to_string(i + 1) + " 项";
            throw bad_request_error(error.message() + "：" + name);
        }
    }
}

/// The models of an older file that were used there. The others come from the catalog.
Json filter_legacy_models(const Json& settings, const Json& configs)
{
    std::set<std::string> listed;
    for (const Json& config : configs) listed.insert(get_trimmed_str(config, "id"));
    // Entries without an id put "" in the set, and it would make models without an id count as
    // listed.
    listed.erase("");

    Json kept = Json::array();
    for (const Json& model : get_json_array(settings, "models")) {
        const std::string& id = get_json_str(model, "id");
        // One reason is enough to keep a model. Dropped are those that are builtin, disabled,
        // without routes and not listed in the file.
        if (listed.contains(id) || get_json_flag(model, "enabled") || !get_json_flag(model, "builtin")
            || get_json_object(settings, "routes").contains(id)) {
            kept.push_back(model);
        }
    }
    return kept;
}

SettingsTransfer parse_version_1(const Json& file)
{
    const Json& pool = get_json_member(file, "relayPool");
    const Json& profiles = get_json_member(pool, "profiles");
    const Json& configs = get_json_member(file, "modelConfigs");
    require(profiles.is_array(), "旧版配置文件缺少有效的 API 连接列表");
    require(configs.is_array(), "旧版配置文件缺少有效的模型配置列表");
    require(profiles.size() <= max_profiles && configs.size() <= max_models, "配置文件条目数量超出限制");
    // This pass only checks the addresses. The profiles themselves go into the conversion below as
    // they were given.
    parse_each(profiles, [](const Json& profile) {
        require(!read_base_url(profile).empty(), "旧版配置文件中存在无效的 API 地址");
    });

    // The conversion expects the pool and the canvas services nested under
    // "globalProviderSettings", while the file holds them at its top level.
    const Json relay_pool
        = {{"strategy", get_json_member(pool, "strategy")}, {"legacyImported", true}, {"profiles", profiles}};
    const Json settings = build_api_settings_from_legacy({{"modelConfigs", configs},
        {"globalProviderSettings",
            {{"relayPool", relay_pool}, {"canvasServices", get_json_object(file, "canvasServices")}}}});
    return {get_json_array(settings, "connections"), filter_legacy_models(settings, configs),
        get_json_object(settings, "routes")};
}

// Builds the connection from an empty object instead of editing `given`, so unknown members cannot
// slip through. A thrown error gets the name of the entry added by parse_each.
Json parse_connection(const Json& given)
{
    require(given.is_object(), "API 连接配置项无效");
    Json connection = Json::object();
    connection["id"] = require_text(given, "id", "API 连接缺少 ID");
    connection["name"] = require_text(given, "name", "API 连接缺少名称");
    connection["baseUrl"] = read_base_url(given);
    require(connection["baseUrl"] != "", "API 连接包含无效的网关地址");
    const std::string mode = get_trimmed_str(given, "authMode", "bearer");
    require(is_auth_mode(mode), "API 连接包含不支持的鉴权方式");
    connection["authMode"] = mode;
    const std::string key = get_trimmed_str(given, "apiKey");
    require(!is_address_as_key(key), "API Key 不能为网址");
    connection["apiKey"] = key;

    // Both are copied without a check here. normalize_connection_auth runs after the mode, the key
    // and these two are in place, and may change the connection.
    for (const char* field : {"authHeaderName", "authHeaderPrefix"}) {
        connection[field] = get_json_member(given, field);
    }
    normalize_connection_auth(connection);
    // Only a literal false switches a connection off. A missing member is null, which differs from
    // false, so the connection counts as enabled.
    connection["enabled"] = get_json_member(given, "enabled") != false;
    // A limit that cannot be read as an unsigned number becomes null and is no reason to refuse
    // the file.
    const auto limit = as_unsigned(get_json_member(given, "maxImageBytes"));
    connection["maxImageBytes"] = limit ? Json(*limit) : Json(nullptr);
    return connection;
}

/// Tools that are no models any more.
bool is_retired(const Json& model, const std::string& id)
{
    // The second test needs the record itself: a builtin model of this series is retired even when
    // its id alone does not show it.
    return is_retired_tool_model_id(id)
        || (get_json_flag(model, "builtin") && get_trimmed_str(model, "series") == "image-tools");
}

Json parse_model(const Json& given, const std::string& id)
{
    const std::string kind = get_trimmed_str(given, "kind", "image");
    // The lookup doubles as the check of the kind, because an empty default series means that the
    // kind is not supported.
    const std::string_view default_series = default_series_of_kind(kind);
    require(!default_series.empty(), "模型包含不支持的分类");
    std::string protocol = get_trimmed_str(given, "protocol");
    // Video protocols are mapped before the two checks, so these judge the chosen protocol and not
    // the text in the file.
    if (kind == "video") protocol = choose_video_protocol(protocol);
    require(!protocol.empty(), "模型缺少协议");
    require(is_known_protocol(kind, protocol), "模型包含不支持的协议");

    const std::string series = get_trimmed_str(given, "series");
    // A series that does not belong to the kind is replaced by the default one instead of being
    // refused. Label and upstream id fall back to the id: a model with only the id "a" gets "a"
    // for both.
    Json model = {
        {"id", id},
        {"kind", kind},
        {"protocol", protocol},
        {"series", is_series_of_kind(kind, series) ? series : default_series},
        {"label", get_trimmed_str(given, "label", id)},
        {"upstreamModelId", get_trimmed_str(given, "upstreamModelId", id)},
        {"description", get_json_str(given, "description")},
        {"resolutions", get_json_array(given, "resolutions")},
        {"enabled", get_json_flag(given, "enabled")},
        {"builtin", get_json_flag(given, "builtin")},
        {"extra", pick_model_extra_fields(get_json_member(given, "extra"))},
    };
    // This flag and the number below are optional. With a value of the wrong type the member is
    // left out of the model, not set to null.
    const Json& local_edits = get_json_member(given, "localEditEnabled");
    if (local_edits.is_boolean()) model["localEditEnabled"] = local_edits;
    if (const auto images = as_unsigned(get_json_member(given, "maxReferenceImages"))) {
        model["maxReferenceImages"] = *images;
    }
    return model;
}

SettingsTransfer parse_version_2(const Json& file)
{
    const Json& connections = get_json_member(file, "connections");
    const Json& models = get_json_member(file, "models");
    const Json& routes = get_json_member(file, "routes");
    require(connections.is_array(), "配置文件缺少有效的 connections 字段");
    require(models.is_array(), "配置文件缺少有效的 models 字段");
    require(routes.is_object(), "配置文件缺少有效的 routes 字段");
    // Routes share the limit of the models because they are keyed by model id.
    require(
        connections.size() <= max_connections && models.size() <= max_models && routes.size() <= max_models,
        "配置文件条目数量超出限制");

    SettingsTransfer parsed{Json::array(), Json::array(), Json::object()};
    parse_each(connections,
        [&](const Json& connection) { parsed.connections.push_back(parse_connection(connection)); });
    // Filled while the models are parsed and read by the loop over the routes, so the models have
    // to come first.
    std::set<std::string> skipped;
    parse_each(models, [&](const Json& model) {
        require(model.is_object(), "模型配置项无效");
        const std::string id = require_text(model, "id", "模型缺少 ID");
        if (is_retired(model, id)) {
            skipped.insert(id);
        } else {
            parsed.models.push_back(parse_model(model, id));
        }
    });
    for (const auto& [model_id, list] : routes.items()) {
        // The id is tested again because routes can name a retired tool that is not in the list of
        // models. Routes of other ids without a model are kept.
        if (skipped.contains(model_id) || is_retired_tool_model_id(model_id)) continue;
        if (!list.is_array()) throw bad_request_error("模型线路配置格式无效：" + model_id);
        Json picked = pick_routes(list);
        // pick_routes drops routes without a connection id. A model left with none gets no entry
        // instead of an empty list.
        if (!picked.empty()) parsed.routes[model_id] = std::move(picked);
    }
    return parsed;
}

}

SettingsTransfer parse_settings_transfer_file(const Json& file)
{
    require(
        get_json_str(file, "format") == transfer_format, "配置文件格式无效，请选择澄岚云笺导出的配置文件");
    const auto version = as_unsigned(get_json_member(file, "version"));
    // A version that is missing or no unsigned number is an empty optional, which equals neither 1
    // nor 2, so it is refused here too.
    require(version == 1u || version == 2u, "配置文件版本不支持，请更新软件后重试");
    return version == 1u ? parse_version_1(file) : parse_version_2(file);
}
