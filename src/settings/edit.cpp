#include "settings/edit.h"

#include "base/time.h"
#include "models/migrate.h"
#include "models/settings.h"
#include "settings/view.h"

http::Response edit_model_settings(AppState& state, const SettingsEdit& edit)
{
    const DataLock lock(state);
    const SharedJson document = load_model_settings(lock);
    Json settings = get_json_member(*document, "apiSettingsV2");
    join_doubled_routes(settings["routes"], settings["models"]);
    Json members = edit(lock, settings);
    return answer_edit(lock, *save_model_settings(lock, *document, std::move(settings)), std::move(members));
}

SharedJson load_model_settings(const DataLock& lock)
{
    return ensure_api_settings_v2(lock, load_and_migrate_model_settings(lock));
}

SharedJson save_model_settings(const DataLock& lock, const Json& document, Json settings)
{
    settings["updatedAt"] = format_now_rfc3339();
    Json changed = copy_without(document, {"apiSettingsV2"});
    changed["apiSettingsV2"] = std::move(settings);
    save_app_data(lock, std::move(changed));
    return load_app_data(lock);
}

http::Response answer_edit(const DataLock& lock, const Json& document, Json members)
{
    members["ok"] = true;
    members["settings"]
        = build_admin_settings_view(get_json_member(document, "apiSettingsV2"), list_locked_records(lock));
    return http::json(200, members);
}
