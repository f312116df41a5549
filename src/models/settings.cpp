#include "models/settings.h"

#include <algorithm>
#include <array>
#include <unordered_map>
#include <utility>
#include <vector>

#include <unicode/uchar.h>
#include <unicode/utf8.h>

#include "base/hash.h"
#include "base/text.h"
#include "models/catalog.h"
#include "models/protocols.h"
#include "models/records.h"

namespace {

constexpr std::array<std::string_view, 9> retired_tool_models{
    "adai-fun-32",
    "adai-upscale",
    "image-adai-upscale",
    "fun-32",
    "sam3-subject-selection",
    "florence-subject-list",
    "wanx-outpaint",
    "image-wanx-outpaint",
    "image-out-painting",
};

constexpr std::string_view auth_modes[]
    = {"bearer", "x-goog-api-key", "bearer-and-x-goog-api-key", "api-key", "x-api-key", "custom-header"};

struct LabelRepair {
    std::string_view id, old_label, label;
};

constexpr LabelRepair label_repairs[] = {
    {"seedream-5-pro", "Seedream 5 Pro", "Seedream 5.0 Pro"},
    {"midjourney-v8.2", "Midjourney V8.2", "Midjourney"},
    {"MiniMax-H3-Image-Highspeed", "MiniMax H3 Image Highspeed", "Minimax h3 highspeed"},
};

constexpr std::string_view no_longer_builtin[] = {"adai-ad-edit-2.5-pro", "qwen-image-2.1-turbo"};

constexpr std::string_view once_offered_in_4k[] = {"doubao-seedream-5-5-261028", "flux-2-pro", "flux-2-max"};

constexpr std::string_view copy_marks[] = {"（副本）", "(副本)"};

bool has_copy_mark(std::string_view name)
{
    return contains_any(name, {copy_marks[0], copy_marks[1]});
}

void add_missing_builtin_models(Json& models)
{
    const ModelIdentities known(models);
    for (const Json& model : build_builtin_model_list()) {
        if (!known.contains(model)) models.push_back(model);
    }
}

/// Whether a built-in model was stored with other resolutions than it makes, as older versions did.
bool has_old_resolutions(const Json& model)
{
    const std::string& series = get_json_str(model, "series");
    const Json& stored = get_json_member(model, "resolutions");
    if (series == "nano-banana") return stored == Json::array({"1K"});
    if (series == "seedance-2.5") return stored == Json::array({"默认"});
    return std::ranges::count(once_offered_in_4k, get_json_str(model, "id"))
        && stored == Json::array({"1K", "2K", "4K"});
}

void repair_resolutions(Json& model)
{
    if (!get_json_flag(model, "builtin") || !has_old_resolutions(model)) return;
    for (const Json& builtin : build_builtin_model_list()) {
        if (builtin["id"] == get_json_member(model, "id")
            && builtin["upstreamModelId"] == get_json_member(model, "upstreamModelId")) {
            model["resolutions"] = builtin["resolutions"];
            return;
        }
    }
}

void repair_film(Json& model)
{
    if (get_json_str(model, "kind") != "video") return;
    if (get_json_str(model, "series") == "video-other") {
        const std::string_view family = detect_video_family(model);
        if (!family.empty()) model["series"] = family;
    }
    model["protocol"] = std::string(choose_video_protocol(get_json_str(model, "protocol")));
}

void repair_model(Json& model)
{
    if (!model.is_object()) return;
    repair_film(model);
    repair_resolutions(model);
    const std::string& id = get_json_str(model, "id");
    for (const LabelRepair& repair : label_repairs) {
        if (id == repair.id && get_json_str(model, "label") == repair.old_label)
            model["label"] = repair.label;
    }
    if (std::ranges::count(no_longer_builtin, id)) model["builtin"] = false;
}

const std::unordered_map<std::string_view, std::size_t>& catalog_positions()
{
    static const auto positions = [] {
        std::unordered_map<std::string_view, std::size_t> result;
        for (const Json& model : build_builtin_model_list()) {
            if (model["kind"] == "image") result.emplace(get_json_str(model, "id"), result.size());
        }
        return result;
    }();
    return positions;
}

/// Built-in image models change places among themselves; all others stay where they are.
void sort_builtin_image_models(Json& models)
{
    struct Entry {
        std::size_t index, position;
    };
    std::vector<Entry> entries;
    for (std::size_t i = 0; i < models.size(); ++i) {
        if (get_json_str(models[i], "kind") != "image" || !get_json_flag(models[i], "builtin")) continue;
        const auto known = catalog_positions().find(get_json_str(models[i], "id"));
        if (known != catalog_positions().end()) entries.push_back({i, known->second});
    }
    if (std::ranges::is_sorted(entries, {}, &Entry::position)) return;

    std::vector<Entry> sorted = entries;
    std::ranges::stable_sort(sorted, {}, &Entry::position);
    std::vector<Json> moved;
    for (const Entry& entry : sorted) moved.push_back(std::move(models[entry.index]));
    for (std::size_t i = 0; i < entries.size(); ++i) models[entries[i].index] = std::move(moved[i]);
}

/// Null where none of the routes leads over the connection.
Json* find_route_over(Json& routes, const std::string& connection_id)
{
    const auto route = std::ranges::find(routes, connection_id,
        [](const Json& other) -> const std::string& { return get_json_str(other, "connectionId"); });
    return route == routes.end() ? nullptr : &*route;
}

void add_missing_prices(Json& route, const Json& other)
{
    for (const auto& [resolution, price] : get_json_object(other, "imagePricesYuan").items()) {
        Json& prices = route["imagePricesYuan"];
        if (!prices.is_object()) prices = Json::object();
        if (get_json_member(prices, resolution).is_null()) prices[resolution] = price;
    }
}

}

bool is_api_settings_v2(const Json& settings)
{
    return as_unsigned(get_json_member(settings, "version")) == 2u;
}

bool repair_api_settings(Json& settings)
{
    const bool models = normalize_settings_models(settings);
    const bool names = clean_connection_copy_names(settings);
    bool keys = false;
    if (get_json_member(settings, "connections").is_array()) {
        for (Json& connection : settings["connections"]) keys |= clean_connection_key(connection);
    }
    const bool retired = prune_retired_models(settings);
    return models || names || keys || retired;
}

bool normalize_settings_models(Json& settings)
{
    Json& models = settings["models"];
    if (!models.is_array()) models = Json::array();
    const bool has_routes = get_json_member(settings, "routes").is_object();
    if (!has_routes) settings["routes"] = Json::object();

    const Json before = models;
    add_missing_builtin_models(models);
    for (Json& model : models) repair_model(model);
    sort_builtin_image_models(models);
    return !has_routes || !json_equal(models, before);
}

bool clean_connection_copy_names(Json& settings)
{
    if (!get_json_member(settings, "connections").is_array()) return false;
    Json& connections = settings["connections"];

    std::unordered_set<std::string> taken;
    for (const Json& connection : connections) {
        const std::string name = get_trimmed_str(connection, "name");
        if (!name.empty() && !has_copy_mark(name)) taken.insert(ascii_lower(name));
    }
    bool changed = false;
    for (Json& connection : connections) {
        const std::string name = get_trimmed_str(connection, "name");
        if (!has_copy_mark(name)) continue;
        const std::string free = make_unique_connection_name(strip_copy_suffix(name), taken);
        if (free == name) continue;
        connection["name"] = free;
        changed = true;
    }
    return changed;
}

std::string clean_api_key(std::string_view typed)
{
    std::string key;
    const auto length = static_cast<std::int32_t>(typed.size());
    for (std::int32_t begin = 0, end = 0; end < length; begin = end) {
        UChar32 c;
        U8_NEXT(typed.data(), end, length, c);
        if (c < 0 || u_charType(c) != U_FORMAT_CHAR) key += typed.substr(begin, end - begin);
    }
    return std::string(trim(key));
}

bool clean_connection_key(Json& connection)
{
    constexpr std::string_view scheme = "bearer ";
    const std::string& stored = get_json_str(connection, "apiKey");
    std::string key = clean_api_key(stored);
    const bool has_scheme = equal_ignoring_ascii_case(key.substr(0, scheme.size()), scheme);
    if (has_scheme && get_json_str(connection, "authMode") != "custom-header") {
        key = trim(std::string_view(key).substr(scheme.size()));
    }
    if (key == trim(stored)) return false;
    connection["apiKey"] = std::move(key);
    return true;
}

bool prune_retired_models(Json& settings)
{
    bool changed = false;
    std::unordered_set<std::string> removed;
    if (get_json_member(settings, "models").is_array()) {
        auto& models = settings["models"].get_ref<Json::array_t&>();
        changed = std::erase_if(models, [&](const Json& model) {
            const std::string& id = get_json_str(model, "id");
            const bool tool
                = get_json_flag(model, "builtin") && get_json_str(model, "series") == "image-tools";
            if (!tool && !is_retired_tool_model_id(id)) return false;
            removed.insert(id);
            return true;
        });
        for (Json& model : models) {
            if (get_json_str(model, "series") != "image-tools") continue;
            model["series"] = "other";
            changed = true;
        }
    }
    if (get_json_member(settings, "routes").is_object()) {
        auto& routes = settings["routes"].get_ref<Json::object_t&>();
        const auto retired = std::erase_if(routes, [&](const auto& entry) {
            return removed.contains(entry.first) || is_retired_tool_model_id(entry.first);
        });
        changed = changed || retired;
    }
    return changed;
}

bool is_retired_tool_model_id(std::string_view id)
{
    return std::ranges::any_of(retired_tool_models,
        [id = trim(id)](std::string_view retired) { return equal_ignoring_ascii_case(id, retired); });
}

void add_model_route(Json& routes, Json route, const std::string& own_name)
{
    Json* const known = find_route_over(routes, get_json_str(route, "connectionId"));
    if (!known) {
        routes.push_back(std::move(route));
        return;
    }
    const auto name_of = [&](const Json& way) { return get_trimmed_str(way, "upstreamModelId", own_name); };
    if (equal_ignoring_ascii_case(name_of(*known), name_of(route))) add_missing_prices(*known, route);
}

std::string find_own_name(const Json& models, const std::string& id)
{
    const Json* const model = find_by_id(models, id);
    return model ? get_trimmed_str(*model, "upstreamModelId", id) : id;
}

void join_doubled_routes(Json& routes_by_model, const Json& models)
{
    if (!routes_by_model.is_object()) return;
    for (auto& [id, routes] : routes_by_model.get_ref<Json::object_t&>()) {
        if (!routes.is_array()) continue;
        const std::string own_name = routes.size() > 1 ? find_own_name(models, id) : id;
        for (Json& route : std::exchange(routes, Json::array()))
            add_model_route(routes, std::move(route), own_name);
    }
}

std::string strip_copy_suffix(std::string_view name)
{
    const std::string_view trimmed = trim(name);
    std::string stripped(trimmed);
    // Taking one mark out can put the halves of another together.
    while (has_copy_mark(stripped)) {
        for (const std::string_view mark : copy_marks) stripped = replace_all(std::move(stripped), mark, "");
    }
    std::string result;
    for (const std::string_view word : split_words(stripped)) {
        if (!result.empty()) result += ' ';
        result += word;
    }
    return result.empty() ? std::string(trimmed) : result;
}

std::string make_unique_connection_name(const std::string& name, std::unordered_set<std::string>& taken)
{
    std::string candidate = name;
    for (int number = 2; !taken.insert(ascii_lower(candidate)).second; ++number) {
        candidate = name + ' ' + std::to_string(number);
    }
    return candidate;
}

bool is_valid_config_id(std::string_view id)
{
    return !id.empty() && id.size() <= 80
        && std::ranges::all_of(id, [](char c) { return is_alphanumeric(c) || c == '-' || c == '_'; });
}

std::string make_short_hash_id(std::initializer_list<std::string_view> texts, std::size_t length)
{
    std::string joined;
    for (const std::string_view text : texts) joined.append(text).push_back('\0');
    joined.pop_back();
    return sha256_hex(joined).substr(0, length);
}

bool is_auth_mode(std::string_view mode)
{
    return std::ranges::count(auth_modes, mode) != 0;
}

bool is_same_auth_settings(std::string_view auth_mode, const Json& connection, const Json& other)
{
    if (get_json_str(other, "authMode") != auth_mode) return false;
    return auth_mode != "custom-header"
        || (equal_ignoring_ascii_case(
                get_json_str(connection, "authHeaderName"), get_json_str(other, "authHeaderName"))
            && get_json_str(connection, "authHeaderPrefix") == get_json_str(other, "authHeaderPrefix"));
}
