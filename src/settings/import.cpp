#include "settings/import.h"

#include <algorithm>
#include <map>
#include <set>
#include <string>
#include <unordered_set>

#include "base/text.h"
#include "models/settings.h"
#include "settings/connection_auth.h"
#include "settings/edit.h"
#include "settings/records.h"
#include "settings/transfer_file.h"

namespace {

/// The parts of an imported connection that tell whether it is there already.
struct Identity {
    explicit Identity(const Json& connection)
        : id(get_json_str(connection, "id"))
        , name(strip_copy_suffix(get_json_str(connection, "name")))
        , address(trim_end(get_json_str(connection, "baseUrl"), '/'))
        , key(get_trimmed_str(connection, "apiKey"))
        , auth_mode(get_trimmed_str(connection, "authMode", "bearer"))
    {
    }

    std::string id, name, address, key, auth_mode;
};

/// The same key at the same address, else the same name there; null when there is neither.
Json* find_same_connection(Json::array_t& connections, const Json& imported, const Identity& identity)
{
    const auto find = [&](const auto& agrees) -> Json* {
        const auto found = std::ranges::find_if(connections, [&](const Json& local) {
            return equal_ignoring_ascii_case(read_base_url(local), identity.address) && agrees(local)
                && is_same_auth_settings(identity.auth_mode, imported, local);
        });
        return found == connections.end() ? nullptr : &*found;
    };
    if (!identity.key.empty()) {
        Json* const same_key
            = find([&](const Json& local) { return get_json_str(local, "apiKey") == identity.key; });
        if (same_key) return same_key;
    }
    return find([&](const Json& local) {
        return equal_ignoring_ascii_case(strip_copy_suffix(get_json_str(local, "name")), identity.name);
    });
}

void fill_gaps(Json& local, const Json& imported, const Identity& identity)
{
    if (get_trimmed_str(local, "apiKey").empty() && !identity.key.empty()) local["apiKey"] = identity.key;
    const Json& limit = get_json_member(imported, "maxImageBytes");
    if (get_json_member(local, "maxImageBytes").is_null() && !limit.is_null()) local["maxImageBytes"] = limit;
}

std::string choose_connection_id(const Json& connections, const Identity& identity)
{
    const std::string next = "conn_" + make_short_hash_id({identity.address}, 10);
    if (is_valid_config_id(identity.id) && make_record_id(connections, identity.id, next) == identity.id) {
        return identity.id;
    }
    return make_record_id(
        connections, "conn_" + make_short_hash_id({identity.address, identity.name, identity.id}, 12), next);
}

Json make_connection(const Json& connections, const Json& imported, const Identity& identity)
{
    std::unordered_set<std::string> names;
    for (const Json& local : connections) names.insert(ascii_lower(get_json_str(local, "name")));
    return {
        {"id", choose_connection_id(connections, identity)},
        {"name", make_unique_connection_name(identity.name, names)},
        {"baseUrl", identity.address},
        {"apiKey", identity.key},
        {"authMode", identity.auth_mode},
        {"authHeaderName", get_json_member(imported, "authHeaderName")},
        {"authHeaderPrefix", get_json_member(imported, "authHeaderPrefix")},
        {"enabled", get_json_member(imported, "enabled") != false},
        {"maxImageBytes", get_json_member(imported, "maxImageBytes")},
    };
}

struct MergedConnections {
    std::map<std::string, std::string> local_ids; // by the id in the file
    std::set<std::string> touched; // local ids, also of connections whose id the file has twice
};

MergedConnections merge_connections(Json& settings, const Json& imported)
{
    MergedConnections merged;
    auto& connections = connection_list(settings);
    for (const Json& connection : imported) {
        const Identity identity(connection);
        Json* local = find_same_connection(connections, connection, identity);
        if (local) {
            fill_gaps(*local, connection, identity);
        } else {
            connections.push_back(make_connection(settings["connections"], connection, identity));
            local = &connections.back();
        }
        merged.local_ids[identity.id] = get_json_str(*local, "id");
        merged.touched.insert(get_json_str(*local, "id"));
    }
    return merged;
}

/// A model with a way to a service is ordered there as before.
void merge_model(Json& local, const Json& imported, bool has_routes)
{
    if (get_json_flag(imported, "enabled")) local["enabled"] = true;
    if (get_json_flag(local, "builtin")) return;
    const auto take = [&](std::initializer_list<const char*> fields) {
        for (const char* field : fields) {
            if (imported.contains(field)) local[field] = imported[field];
        }
    };
    take({"label", "description", "series", "resolutions", "localEditEnabled", "maxReferenceImages"});
    if (!has_routes) take({"protocol", "upstreamModelId"});
}

/// Returns the ids of models that are of another kind here. They share nothing but the id, so neither they
/// nor their routes change.
std::set<std::string> merge_models(Json& settings, const Json& imported)
{
    std::set<std::string> unlike;
    for (const Json& model : imported) {
        const std::string& id = get_json_str(model, "id");
        if (Json* const local = find_by_id(settings["models"], id)) {
            if (get_json_str(*local, "kind") == get_json_str(model, "kind")) {
                merge_model(*local, model, !get_json_array(settings["routes"], id).empty());
            } else {
                unlike.insert(id);
            }
        } else {
            Json added = model;
            added["builtin"] = false;
            settings["models"].push_back(std::move(added));
        }
    }
    return unlike;
}

/// A model keeps its name and protocol here. Routes that leave them to the model of the file get that one's.
void keep_meaning(Json& routes, const Json* imported, const Json* local)
{
    if (!imported || !local || get_json_flag(*local, "builtin")) return;
    for (const char* field : {"upstreamModelId", "protocol"}) {
        const Json& meant = get_json_member(*imported, field);
        if (meant == get_json_member(*local, field)) continue;
        for (Json& route : routes) {
            if (get_trimmed_str(route, field).empty()) route[field] = meant;
        }
    }
}

void merge_routes(Json& routes, const Json& imported, const std::map<std::string, std::string>& local_ids,
    const std::string& own_name)
{
    for (Json route : imported) {
        const auto connection = local_ids.find(get_json_str(route, "connectionId"));
        if (connection == local_ids.end()) continue;
        route["connectionId"] = connection->second;
        add_model_route(routes, std::move(route), own_name);
    }
}

/// How many models and kinds of services the file held, for the user.
Json count_models(const Json& models)
{
    std::size_t count = 0;
    std::set<std::string> services;
    for (const Json& model : models) {
        const std::string& kind = get_json_str(model, "kind");
        if (kind == "chat" || kind == "audio") {
            services.insert(get_trimmed_str(
                get_json_member(model, "extra"), "serviceKind", kind == "chat" ? "chat" : "speech"));
        } else {
            ++count;
        }
    }
    return {{"models", count}, {"services", services.size()}};
}

std::size_t count_missing_keys(const Json& settings, const std::set<std::string>& connection_ids)
{
    return std::ranges::count_if(get_json_array(settings, "connections"), [&](const Json& connection) {
        return connection_ids.contains(get_json_str(connection, "id"))
            && get_trimmed_str(connection, "apiKey").empty();
    });
}

}

http::Response import_api_settings(AppState& state, const http::Request& request)
{
    SettingsTransfer file = parse_settings_transfer_file(request.json());
    join_doubled_routes(file.routes, file.models); // as earlier versions have written them

    const DataLock lock(state);
    const SharedJson document = load_model_settings(lock);
    Json settings = get_json_member(*document, "apiSettingsV2");
    join_doubled_routes(settings["routes"], settings["models"]);
    const MergedConnections connections = merge_connections(settings, file.connections);
    const auto unlike = merge_models(settings, file.models);
    for (auto& [model_id, imported] : file.routes.items()) {
        if (unlike.contains(model_id)) continue;
        keep_meaning(imported, find_by_id(file.models, model_id), find_by_id(settings["models"], model_id));
        Json routes = get_json_array(settings["routes"], model_id);
        merge_routes(routes, imported, connections.local_ids, find_own_name(settings["models"], model_id));
        if (!routes.empty()) settings["routes"][model_id] = std::move(routes);
    }

    Json answer = count_models(file.models);
    answer["ok"] = true;
    answer["connections"] = file.connections.size();
    answer["needsApiKeys"] = count_missing_keys(settings, connections.touched);
    save_model_settings(lock, *document, std::move(settings));
    return http::json(200, answer);
}
