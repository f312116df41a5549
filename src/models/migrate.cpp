#include "models/migrate.h"

#include <algorithm>
#include <filesystem>
#include <memory>
#include <optional>
#include <system_error>
#include <vector>

#include "base/error.h"
#include "base/time.h"
#include "models/legacy/import.h"
#include "models/settings.h"
#include "store/data_folder.h"
#include "store/files.h"
#include "store/protect.h"

namespace {

namespace fs = std::filesystem;

/// The only members of the document that the migrations read or change.
constexpr const char* older_keys[] = {"modelConfigs", "globalProviderSettings", "upstreamApiKeys"};

/// The documents that were found to need nothing more, so that a request need not look through one that
/// has not changed. Used under the data lock only.
struct CheckedDocuments {
    std::weak_ptr<const Json> migrated;
    std::optional<FileIdentity> markers; // their folder at that time
    std::weak_ptr<const Json> repaired;
};

SharedJson save(const DataLock& lock, Json document)
{
    save_app_data(lock, std::move(document));
    return load_app_data(lock);
}

void copy_document(const DataLock& lock, const Json& document, const fs::path& copy)
{
    const fs::path current = data_path(lock.state(), data_names::app_data);
    // Older versions wrote keys in plain text, and this copy stays for good.
    Json stored = read_json_guarded(current);
    if (has_plain_keys(stored)) save_app_data(lock, document);
    write_file_atomically(copy, read_file(current));
}

/// Keeps the file as it is before it first gets settings of version 2. The upgrade goes on without the
/// copy where none can be made.
void keep_older_document(const DataLock& lock, const Json& document)
{
    const fs::path copy = lock.state().data_root / "app-data.v1.bak.json";
    std::error_code unknown;
    if (!fs::exists(lock.state().data_root / data_names::app_data, unknown) || fs::exists(copy, unknown))
        return;
    try {
        copy_document(lock, document, copy);
    } catch (const InternalError&) {
    }
}

/// Settings of another version, later ones above all, hold connections and keys that this one cannot read.
/// They are replaced only when a copy is there. Throws InternalError.
void keep_unknown_settings(const DataLock& lock, const Json& document, const Json& settings)
{
    const auto version = as_unsigned(get_json_member(settings, "version")).value_or(0);
    const std::string name = "app-data.v" + std::to_string(version) + ".bak";
    fs::path copy = lock.state().data_root / (name + ".json");
    for (int number = 2; identify_file(copy); ++number)
        copy = lock.state().data_root / (name + "." + std::to_string(number) + ".json");
    copy_document(lock, document, copy);
}

}

SharedJson load_and_migrate_model_settings(const DataLock& lock)
{
    SharedJson document = load_app_data(lock);
    const fs::path marker_folder = lock.state().data_root / data_names::migrations;
    auto& checked = lock.state().shared<CheckedDocuments>();
    if (checked.migrated.lock() == document && checked.markers == identify_file(marker_folder))
        return document;

    Json current = load_app_data_with_locked_keys(lock);
    Json settings = Json::object();
    for (const char* key : older_keys) {
        if (current.contains(key)) settings[key] = current[key];
    }
    const bool has_v2_settings = is_api_settings_v2(get_json_member(*document, "apiSettingsV2"));
    const auto markers = migrate_legacy_settings(lock.state().data_root, settings, has_v2_settings);
    if (!markers.empty()) require_data_folder(lock.state()); // they are missing in an empty place, too

    const bool changed = std::ranges::any_of(older_keys, [&](const char* key) {
        return !json_equal(get_json_member(current, key), get_json_member(settings, key));
    });
    if (changed) {
        for (const char* key : older_keys) current.erase(key);
        current.update(settings);
        document = save(lock, std::move(current));
    }
    for (const fs::path& marker : markers) write_json_file(marker, {{"completedAt", format_now_rfc3339()}});
    checked.migrated = document;
    checked.markers = identify_file(marker_folder);
    return document;
}

SharedJson ensure_api_settings_v2(const DataLock& lock, SharedJson document)
{
    auto& repaired = lock.state().shared<CheckedDocuments>().repaired;
    if (repaired.lock() == document) return document;

    Json current = load_app_data_with_locked_keys(lock);
    const Json& stored = get_json_member(current, "apiSettingsV2");
    Json settings;
    if (is_api_settings_v2(stored)) {
        settings = stored;
        if (!repair_api_settings(settings)) {
            repaired = document;
            return document;
        }
        settings["updatedAt"] = format_now_rfc3339();
    } else {
        if (stored.is_null())
            keep_older_document(lock, *document);
        else
            keep_unknown_settings(lock, *document, stored);
        settings = build_api_settings_from_legacy(current);
    }
    current["apiSettingsV2"] = std::move(settings);
    return save(lock, std::move(current));
}

Json read_api_settings_v2(const Json& document)
{
    const Json& stored = get_json_member(document, "apiSettingsV2");
    if (!is_api_settings_v2(stored)) return build_api_settings_from_legacy(document);
    Json settings = stored;
    repair_api_settings(settings);
    join_doubled_routes(settings["routes"], settings["models"]);
    return settings;
}
