/*
 * Updates the older settings in place. Shapes are checked before anything changes, then gaps are
 * filled, records normalized and the catalog's migrations run, as far as their marker files do not
 * exist. After that ids are rewritten, retired models removed and the records sorted. The marker
 * paths go back to the caller instead of being written here, so a migration does not count as done
 * before its result is saved.
 */
#include "models/legacy/import.h"

#include <algorithm>
#include <filesystem>
#include <optional>
#include <string>
#include <vector>

#include "base/error.h"
#include "base/time.h"
#include "base/url.h"
#include "models/catalog.h"
#include "models/legacy/configs.h"
#include "models/legacy/ids.h"
#include "store/data_folder.h"
#include "store/files.h"

namespace {

namespace fs = std::filesystem;

void require(bool right_shape, const char* message)
{
    if (!right_shape) throw InternalError(message);
}

bool is_object_or_null(const Json& value)
{
    return value.is_object() || value.is_null();
}

bool is_array_or_null(const Json& value)
{
    return value.is_array() || value.is_null();
}

// Null passes, as later steps fill it in or skip it. A profile without an id is refused, because
// the import finds the connections of a model through that id.
void check_shapes(const Json& settings)
{
    const Json& provider_settings = get_json_member(settings, "globalProviderSettings");
    const Json& pool = get_json_member(provider_settings, "relayPool");
    require(
        is_array_or_null(get_json_member(settings, "modelConfigs")), "本机模型配置格式无效，原数据已保留");
    require(is_object_or_null(provider_settings) && is_object_or_null(pool)
            && is_object_or_null(get_json_member(provider_settings, "canvasServices")),
        "本机服务配置格式无效，原数据已保留");
    require(is_array_or_null(get_json_member(pool, "profiles")), "本机 API 列表格式无效，原数据已保留");
    for (const Json& profile : get_json_array(pool, "profiles"))
        require(!get_json_str(profile, "id").empty(), "本机 API 配置格式无效，原数据已保留");
}

/// Older versions had two keys for the same models, one for quiet hours.
void migrate_upstream_api_keys(Json& settings)
{
    const Json& keys = get_json_member(settings, "upstreamApiKeys");
    const std::string peak = get_trimmed_str(keys, "peak");
    const std::string offpeak = get_trimmed_str(keys, "offpeak");
    if (peak.empty() && offpeak.empty()) return;

    Json& provider_settings = settings["globalProviderSettings"];
    // With "A" for peak and "B" for offpeak, A becomes the global key and B the key of the records
    // outside "gemini-". A single key just becomes the global one.
    provider_settings["defaultApiKey"] = peak.empty() ? offpeak : peak;
    provider_settings["updatedAt"] = format_now_rfc3339();
    if (!offpeak.empty() && offpeak != peak) {
        for (Json& config : settings["modelConfigs"]) {
            // Replaces a key that the record already has; "gemini-" records keep theirs.
            if (!get_json_str(config, "id").starts_with("gemini-")) config["apiKey"] = offpeak;
            config["updatedAt"] = format_now_rfc3339();
        }
    }
    settings.erase("upstreamApiKeys");
}

/// The key that an older record uses at the provider "suxi"; null when there is none.
Json find_suxi_key(const Json& configs)
{
    const Json& defaults = get_json_object(get_json_object(builtin_catalog(), "providerDefaults"), "suxi");
    // Origins are compared, so a record with a different path on the same host still counts.
    const std::string origin = parse_http_url(get_json_str(defaults, "baseUrl")).value().origin();
    for (const Json& config : configs) {
        const auto address = parse_http_url(get_json_str(config, "baseUrl"));
        const Json& key = get_json_member(config, "apiKey");
        if (address && address->origin() == origin && !get_trimmed_str(key).empty()) return key;
    }
    return nullptr;
}

void apply_catalog_migration(Json& configs, const Json& migration)
{
    // Just this one migration hands an existing key on to the models that it adds; for others
    // `key` is null and the rows stay as the catalog has them.
    const Json key = get_json_str(migration, "marker") == "model-config-add-gpt-image-25-models-v1.done"
        ? find_suxi_key(configs)
        : Json(nullptr);
    // Starting at -1 makes 0 the first number when there are no records. With orders 3 and 7 new
    // rows get 8 and 9; records without a whole number are passed over.
    std::int64_t last = -1;
    for (const Json& config : configs)
        last = std::max(last, as_signed(get_json_member(config, "sortOrder")).value_or(last));

    for (Json row : get_json_array(migration, "rows")) {
        const auto same_id
            = [&](const Json& config) { return get_json_str(config, "id") == get_json_str(row, "id"); };
        // A record that is already there is left untouched and uses up no number.
        if (std::ranges::any_of(configs, same_id)) continue;
        // At the largest value the number is repeated instead of overflowing.
        if (last < INT64_MAX) ++last;
        row["sortOrder"] = last;
        row["createdAt"] = row["updatedAt"] = format_now_rfc3339();
        if (!key.is_null()) row["apiKey"] = key;
        configs.push_back(normalize_legacy_model_config(row));
    }
}

/// Where the marker of a migration belongs that has not run yet; nothing when it has.
std::optional<fs::path> check_migration_marker(const fs::path& data_root, const std::string& marker)
{
    const fs::path path
        = resolve_below(data_root, std::string(data_names::migrations).append("/").append(marker));
    // Whether the file can be read is what counts, not its content. Errors other than a missing
    // file are passed on, since taking them for "not yet run" would repeat a migration.
    try {
        read_file(path);
        return std::nullopt;
    } catch (const InternalError& error) {
        if (!is_not_found_error(error)) throw;
        return path;
    }
}

std::vector<fs::path> run_pending_migrations(const fs::path& data_root, Json& settings)
{
    std::vector<fs::path> markers;
    // A marker is added after its migration has returned, so one that throws leaves none behind.
    const auto run_once = [&](const std::string& marker, auto migrate) {
        if (const auto path = check_migration_marker(data_root, marker)) {
            migrate();
            markers.push_back(*path);
        }
    };
    for (const Json& migration : get_json_array(builtin_catalog(), "migrations")) {
        const std::string& marker = get_json_str(migration, "marker");
        // The keys go to the records that exist before this migration adds one.
        if (marker == "model-config-add-minimax-h3-v1.done")
            run_once("model-config-from-upstream-v1.done", [&] { migrate_upstream_api_keys(settings); });
        run_once(marker, [&] { apply_catalog_migration(settings["modelConfigs"], migration); });
    }
    return markers;
}

bool is_retired(const Json& id)
{
    return id.is_string() && is_retired_catalog_model_id(id.get_ref<const std::string&>());
}

/// Model ids may be keys, elements of `modelIds` or a `defaultModelId`, at any depth.
void purge_retired_ids_in_provider_settings(Json& value)
{
    // Members are erased before the loop below, as erasing while it runs would disturb the
    // iteration.
    if (value.is_object()) {
        std::erase_if(value.get_ref<Json::object_t&>(),
            [](const auto& member) { return is_retired_catalog_model_id(member.first); });
    }
    if (!value.is_structured()) return;
    for (auto& [key, member] : value.items()) {
        if (value.is_object() && key == "modelIds") {
            // Elements that are no text stay in the list.
            if (member.is_array()) std::erase_if(member.get_ref<Json::array_t&>(), is_retired);
        } else if (value.is_object() && key == "defaultModelId") {
            if (is_retired(member)) member = nullptr;
        } else {
            purge_retired_ids_in_provider_settings(member);
        }
    }
}

void sort_by_sort_order(Json& configs)
{
    // A missing order counts as 0, and equal orders keep their sequence: 2, none, 0 is sorted as
    // none, 0, 2.
    const auto order
        = [](const Json& config) { return as_signed(get_json_member(config, "sortOrder")).value_or(0); };
    std::ranges::stable_sort(configs.get_ref<Json::array_t&>(), {}, order);
}

}

std::vector<fs::path> migrate_legacy_settings(const fs::path& data_root, Json& settings, bool has_v2_settings)
{
    check_shapes(settings);
    Json& provider_settings = settings["globalProviderSettings"];
    if (provider_settings.is_null()) provider_settings = Json::object();
    Json& configs = settings["modelConfigs"];
    // Null alone brings in the seed models; an empty array stays empty apart from what migrations
    // add.
    if (configs.is_null()) configs = get_json_array(builtin_catalog(), "seedModels");
    // Comes before the migrations, which compare ids and addresses of these records and normalize
    // the rows they add themselves.
    for (Json& config : configs) config = normalize_legacy_model_config(config);

    std::vector<fs::path> markers = run_pending_migrations(data_root, settings);
    // Default models are rewritten as long as there are no version 2 settings.
    rewrite_legacy_model_ids(settings, !has_v2_settings);
    // Follows the rewriting, so a record is judged by its new id.
    std::erase_if(configs.get_ref<Json::array_t&>(),
        [](const Json& config) { return is_retired(get_json_member(config, "id")); });
    purge_retired_ids_in_provider_settings(provider_settings);
    // Comes last because migrations append their rows at the end.
    sort_by_sort_order(configs);
    return markers;
}
