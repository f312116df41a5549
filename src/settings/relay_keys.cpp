#include "settings/relay_keys.h"

#include <algorithm>
#include <atomic>
#include <future>
#include <map>
#include <string>
#include <vector>

#include "base/ids.h"
#include "base/text.h"
#include "models/settings.h"
#include "settings/edit.h"
#include "settings/probe.h"
#include "settings/records.h"
#include "settings/view.h"

namespace {

constexpr std::size_t max_keys = 20;
constexpr std::size_t max_reads = 4;
constexpr std::size_t shortest_key = 19;
constexpr std::size_t longest_key = 131;
constexpr std::size_t longest_name = 64;

/// A pasted key with its name, and why it cannot be used where that is so.
struct Entry {
    std::string name, key, error;
};

struct Catalog {
    std::vector<std::string> models;
    std::string error;
};

/// Keys that manage an account name what they are for: "sk-admin-…".
bool is_relay_key(const RelayProvider& relay, std::string_view key)
{
    if (key.size() < shortest_key || key.size() > longest_key || !key.starts_with(relay.key_prefix))
        return false;
    key.remove_prefix(relay.key_prefix.size());
    const bool plain
        = std::ranges::all_of(key, [](char c) { return is_alphanumeric(c) || c == '-' || c == '_'; });
    const std::string purpose = ascii_lower(key.substr(0, key.find_first_of("-_")));
    return plain && std::ranges::any_of(key, is_alphanumeric)
        && !std::ranges::count(relay.reserved_key_words, purpose);
}

Entry read_entry(const RelayProvider& relay, const Json& value)
{
    Entry entry{get_trimmed_str(value, "name"), clean_api_key(get_json_str(value, "apiKey")), {}};
    const std::string& name = get_json_str(value, "name");
    if (!is_relay_key(relay, entry.key)) {
        entry.error = "请粘贴完整的 " + relay.key_prefix + " API Key";
    } else if (count_code_points(name) > longest_name || has_control_characters(name)
        || contains_any(ascii_lower(name), {relay.key_prefix, relay.token_prefix})) {
        entry.error = "令牌名称无效，请检查后重试";
    }
    return entry;
}

Catalog read_catalog(const RelayProvider& relay, const std::string& key)
{
    try {
        Catalog catalog{fetch_connection_models({{"baseUrl", relay.regional_endpoint}, {"apiKey", key}}), {}};
        std::erase_if(
            catalog.models, [&](const std::string& id) { return id.find(key) != std::string::npos; });
        if (catalog.models.empty()) catalog.error = "未找到可用模型";
        return catalog;
    } catch (const ApiError& error) {
        return {{}, error.message()};
    }
}

/// Asks once for each key.
std::map<std::string, Catalog> read_catalogs(const RelayProvider& relay, const std::vector<Entry>& entries)
{
    std::map<std::string, Catalog> catalogs;
    for (const Entry& entry : entries) {
        if (entry.error.empty()) catalogs[entry.key];
    }
    std::vector<std::pair<const std::string, Catalog>*> rows;
    for (auto& row : catalogs) rows.push_back(&row);

    std::atomic<std::size_t> next = 0;
    const auto read_next = [&] {
        for (std::size_t i; (i = next++) < rows.size();)
            rows[i]->second = read_catalog(relay, rows[i]->first);
    };
    std::vector<std::future<void>> readers;
    for (std::size_t i = 0; i < std::min(max_reads, rows.size()); ++i) {
        readers.push_back(std::async(std::launch::async, read_next));
    }
    for (auto& reader : readers) reader.get();
    return catalogs;
}

bool is_relay_provider_host(const RelayProvider& relay, const Json& connection)
{
    const std::string address = ascii_lower(trim_end(get_json_str(connection, "baseUrl"), '/'));
    std::string_view base = address;
    while (base.ends_with("/v1")) base.remove_suffix(3);
    return base == relay.main_endpoint || base == relay.regional_endpoint;
}

std::string name_relay_connection(const std::string& name, const Json::array_t& connections)
{
    const auto is_taken = [&](const std::string& candidate) {
        return std::ranges::any_of(connections, [&](const Json& connection) {
            return equal_ignoring_ascii_case(get_json_str(connection, "name"), candidate);
        });
    };
    std::string candidate = name.empty() ? "SUXI 1" : "SUXI · " + name;
    for (int number = 2; is_taken(candidate); ++number) {
        candidate = (name.empty() ? "SUXI " : "SUXI · " + name + " ") + std::to_string(number);
    }
    return candidate;
}

/// The connection that has the key already, or a new one at the end of the list.
Json connect(const RelayProvider& relay, const Entry& entry, Json::array_t& connections)
{
    const auto known = std::ranges::find_if(connections, [&](const Json& connection) {
        return get_json_str(connection, "apiKey") == entry.key && is_relay_provider_host(relay, connection);
    });
    if (known != connections.end()) return {{"connectionId", get_json_str(*known, "id")}, {"created", false}};

    const std::string id = "conn_" + replace_all(new_uuid(), "-", "");
    connections.push_back({{"id", id}, {"name", name_relay_connection(entry.name, connections)},
        {"baseUrl", relay.regional_endpoint}, {"apiKey", entry.key}, {"authMode", "bearer"},
        {"enabled", true}, {"maxImageBytes", nullptr}});
    return {{"connectionId", id}, {"created", true}};
}

}

http::Response quick_add_relay_keys(AppState& state, const http::Request& request)
{
    return add_relay_keys(state, request, relay_provider());
}

http::Response add_relay_keys(AppState& state, const http::Request& request, const RelayProvider& relay)
{
    const Json body = request.json();
    const Json& keys = get_json_array(body, "keys");
    if (keys.empty() || keys.size() > max_keys) throw bad_request_error("请一次添加 1 至 20 个 API Key");
    std::vector<Entry> entries;
    for (const Json& key : keys) entries.push_back(read_entry(relay, key));
    const auto catalogs = read_catalogs(relay, entries);

    const DataLock lock(state);
    SharedJson document = load_model_settings(lock);
    Json settings = get_json_member(*document, "apiSettingsV2");
    auto& connections = connection_list(settings);
    const std::size_t count = connections.size();
    Json results = Json::array();
    for (const Entry& entry : entries) {
        const auto catalog = catalogs.find(entry.key);
        const std::string& error = entry.error.empty() ? catalog->second.error : entry.error;
        Json result = {{"error", error}};
        if (error.empty()) {
            result = connect(relay, entry, connections);
            result["models"] = catalog->second.models;
        }
        result["index"] = results.size();
        results.push_back(std::move(result));
    }
    if (connections.size() > count) document = save_model_settings(lock, *document, std::move(settings));
    return http::json(200,
        {{"settings",
             build_admin_settings_view(
                 get_json_member(*document, "apiSettingsV2"), list_locked_records(lock))},
            {"results", std::move(results)}});
}
