#include "desktop/release_notes.h"

#include "base/time.h"

namespace {

std::string version_of(const Json& release)
{
    const Json& version = get_json_member(release, "version");
    return version.is_string() ? version.get<std::string>() : "0.0.0";
}

}

Json make_update_state(
    const Json& release_notes, const Json& settings, const std::string& version, bool enabled)
{
    const Json& seen = get_json_member(settings, "lastSeenVersion");
    const bool knows_seen = seen.is_string();
    const auto is_new = [&](const std::string& other) {
        return !knows_seen || compare_versions(other, seen.get<std::string>()) > 0;
    };

    Json history = Json::array();
    Json recent = Json::array();
    bool is_listed = false;
    for (const Json& release : get_json_array(release_notes, "releases")) {
        const std::string released = version_of(release);
        if (compare_versions(released, version) > 0) continue;
        is_listed = is_listed || get_json_str(release, "version") == version;
        history.push_back(release);
        if (is_new(released)) recent.push_back(release);
    }
    const Json& automatic = get_json_member(settings, "autoDownload");
    return {
        {"enabled", enabled},
        {"version", version},
        {"phase", "idle"},
        {"targetVersion", nullptr},
        {"autoDownload", !automatic.is_boolean() || automatic.get<bool>()},
        {"percent", 0},
        {"transferred", 0},
        {"total", 0},
        {"error", ""},
        {"history", std::move(history)},
        {"recent", std::move(recent)},
        {"previousVersion", knows_seen ? seen : Json()},
        {"showWhatsNew", knows_seen ? is_new(version) : is_listed},
    };
}
