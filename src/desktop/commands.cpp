#include "desktop/commands.h"

#include <map>

#include "base/error.h"
#include "base/resources.h"
#include "base/text.h"
#include "desktop/close_flow.h"
#include "desktop/export.h"
#include "desktop/navigation.h"
#include "desktop/updates.h"
#include "store/data_move.h"
#include "store/files.h"
#include "store/storage.h"

namespace {

namespace fs = std::filesystem;

/// Sets members of storage.json and returns the new document.
Json update_storage_settings(NativeState& native, const Json& changes)
{
    const DataLock data_lock(native.app);
    const std::lock_guard lock(native.storage_settings.mutex);
    const fs::path path = native.app.app_dir / "storage.json";
    // The settings of the shared library are written elsewhere, so the copy in memory may be older.
    Json settings = read_json_guarded(path);
    if (!settings.is_object()) throw InternalError("保存位置设置格式无效，原文件已保留");
    settings.update(changes);
    write_json_file(path, settings);
    return native.storage_settings.document = std::move(settings);
}

/// Sets one member of appearance.json, shows the theme and returns the new document.
Json update_appearance(NativeState& native, const char* key, const Json& value)
{
    const DataLock data_lock(native.app);
    const std::lock_guard lock(native.appearance.mutex);
    Json appearance = native.appearance.document;
    appearance[key] = value;
    write_json_file(native.app.app_dir / "appearance.json", appearance);
    native.shell.set_theme(parse_theme(appearance["theme"].get<std::string>()));
    return native.appearance.document = std::move(appearance);
}

bool is_valid_note_typography(const Json& value)
{
    if (!value.is_object()) return false;
    if (const auto family = value.find("fontFamily"); family != value.end()) {
        if (!family->is_string()) return false;
        const auto& name = family->get_ref<const std::string&>();
        if (name.empty() || name.size() > 800 || has_control_characters(name)) return false;
    }
    if (const auto size = value.find("fontSize"); size != value.end()) {
        const auto points = as_unsigned(*size);
        if (!points || *points < 8 || *points > 256) return false;
    }
    return true;
}

Json choose_directory(NativeState& native, const Json& kind)
{
    struct Kind {
        const char *title, *key;
    };
    static const std::map<std::string, Kind> kinds{
        {"data", {"选择画布数据保存目录（空目录，或已有画布的目录）", "dataRoot"}},
        {"export", {"选择图片导出目录", "exportRoot"}},
        {"shared", {"选择共享资源库目录", "sharedLibraryRoot"}},
    };
    const auto found = kind.is_string() ? kinds.find(kind) : kinds.end();
    if (found == kinds.end()) throw InternalError("无效的目录设置");
    const auto& [title, key] = found->second;
    const bool is_shared = kind == "shared";

    const Json settings = read_json_guarded(native.app.app_dir / "storage.json");
    const auto folder = native.shell.choose_folder(title, get_json_str(settings, key));
    if (!folder) return is_shared ? Json::object() : settings;
    const std::string chosen = path_to_json_string(*folder);
    if (is_shared) return {{key, chosen}}; // the page stores it with the library's other settings
    if (kind == "export") return update_storage_settings(native, {{key, chosen}});
    // A larger disk is often reached through a link.
    const fs::path target = resolve_data_root({{"dataRoot", chosen}});
    if (target == native.app.data_root) // calls off a move that waits
        return update_storage_settings(native, {{"pendingDataRoot", nullptr}, {"usesPendingData", false}});
    validate_new_data_root(native.app.data_root, target);
    // At the next start the data moves there, or the program goes over to the data that is there.
    return update_storage_settings(native,
        {{"pendingDataRoot", path_to_json_string(target)}, {"usesPendingData", is_data_folder(target)}});
}

Json set_export_prompt(NativeState& native, const Json& asks)
{
    if (!asks.is_boolean()) throw InternalError("无效的导出设置");
    return update_storage_settings(native, {{"askExportLocation", asks}});
}

Json set_theme(NativeState& native, const Json& theme)
{
    if (theme != "light" && theme != "dark" && theme != "system") throw InternalError("无效的外观设置");
    return update_appearance(native, "theme", theme);
}

Json set_note_typography(NativeState& native, const Json& typography)
{
    if (!is_valid_note_typography(typography)) throw InternalError("无效的注释格式");
    return update_appearance(native, "noteTypography", typography);
}

/// Only the pages where the known providers hand out their keys.
Json open_provider_key(NativeState& native, const Json& address)
{
    const Json presets = parse_json(resource_text("models/presets.json"));
    const auto is_key_page
        = [&](const Json& preset) { return address.is_string() && preset["keyPage"] == address; };
    if (std::ranges::none_of(presets, is_key_page)) throw InternalError("无效的供应商密钥页");
    if (!native.shell.open_in_browser(address)) throw InternalError("无法打开默认浏览器");
    return nullptr;
}

Json restart(NativeState& native, const Json&)
{
    if (has_running_work(native.app)) throw InternalError("请等待保存或生成完成后重启");
    request_exit(native, "restart");
    return nullptr;
}

Json install_downloaded_update(NativeState& native, const Json&)
{
    if (read_update_state(native)["phase"] != "downloaded") throw InternalError("更新尚未下载完成");
    request_exit(native, "update");
    return nullptr;
}

using Action = Json (*)(NativeState& native, const Json& value);

const std::map<std::string, Action> actions{
    {"storage", [](NativeState& native, const Json&) { return native.storage_settings.copy(); }},
    {"chooseDirectory", choose_directory},
    {"setExportPrompt", set_export_prompt},
    {"getAppearance", [](NativeState& native, const Json&) { return native.appearance.copy(); }},
    {"setTheme", set_theme},
    {"getNoteTypography",
        [](NativeState& native, const Json&) {
            return get_json_member(native.appearance.copy(), "noteTypography");
        }},
    {"setNoteTypography", set_note_typography},
    {"openProviderKey", open_provider_key},
    {"restart", restart},
    {"updateInfo", [](NativeState& native, const Json&) { return read_update_state(native); }},
    {"checkForUpdates", [](NativeState& native, const Json&) { return check_for_updates(native); }},
    {"downloadUpdate", [](NativeState& native, const Json&) { return download_update(native); }},
    {"setAutoDownload", set_auto_download},
    {"installUpdate", install_downloaded_update},
    {"acknowledgeUpdate", [](NativeState& native, const Json&) { return acknowledge_update(native); }},
};

}

void check_desktop_caller(const NativeState& native, const std::string& page)
{
    if (!is_own_address(page, native.app.origin)) throw InternalError("无效的桌面请求");
}

Json handle_desktop_command(NativeState& native, const PageCall& call)
{
    check_desktop_caller(native, call.page);
    const Json arguments = parse_json(call.arguments);
    const std::string& name = require_str_field(arguments, "action");
    const Json& value = get_json_member(arguments, "value");
    if (name == "exportFile") return export_file(native, value, call.base64);
    const auto action = actions.find(name);
    if (action == actions.end()) throw InternalError("未知的桌面操作");
    return action->second(native, value);
}
