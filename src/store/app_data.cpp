#include "store/app_data.h"

#include <algorithm>
#include <chrono>

#include "base/error.h"
#include "base/ids.h"
#include "base/text.h"
#include "base/time.h"
#include "store/files.h"
#include "store/protect.h"

namespace {

namespace fs = std::filesystem;

constexpr std::string_view file_name = "app-data.json";
constexpr std::string_view last_good_name = "app-data.json.last-good.bak";
constexpr std::string_view import_backup_name = "app-data.backup-before-import";
constexpr std::string_view corrupt_prefix = "app-data.json.corrupt.";
constexpr const char* arrays[] = {"users", "projects", "generations", "assets"};
constexpr std::string_view local_email = "desktop-local";

/// The parsed file, used under the data lock only.
struct KeptAppData {
    FileIdentity identity;
    SharedJson document;
    LockedKeys locked;

    SharedJson keep(const FileIdentity& file, Json value)
    {
        locked = unprotect_keys(value);
        identity = file;
        document = std::make_shared<const Json>(std::move(value));
        return document;
    }
};

void check_shape(const Json& document)
{
    const bool valid = document.is_object()
        && std::all_of(std::begin(arrays), std::end(arrays),
            [&](auto key) { return !document.contains(key) || document[key].is_array(); });
    if (!valid) throw InternalError("本机数据格式无效");
}

/// A load that fails again and again must not fill the disk with equal copies.
void keep_corrupt_copy(const fs::path& root, const std::string& bytes)
{
    for (const std::string& name : DataFolder(root).names()) {
        if (!name.starts_with(corrupt_prefix)) continue;
        const auto copy = identify_file(root / name);
        if (copy && copy->size == bytes.size() && read_file(root / name) == bytes) return;
    }
    const auto now = std::chrono::system_clock::now().time_since_epoch();
    const auto millis = std::chrono::duration_cast<std::chrono::milliseconds>(now).count();
    const std::string name = std::string(corrupt_prefix) + std::to_string(millis) + "." + new_uuid() + ".bak";
    write_file(validate_data_root(root, name), bytes);
}

SharedJson restore_backup(const AppState& state, const fs::path& path, const InternalError& damage)
{
    check_data_path(path);
    keep_corrupt_copy(state.data_root, read_file(path));
    for (const std::string_view name : {last_good_name, import_backup_name}) {
        const fs::path backup = validate_data_root(state.data_root, name);
        Json document;
        try {
            document = read_json_guarded(backup);
            normalize_app_data(document);
        } catch (const InternalError& error) {
            if (error.code() && !is_not_found_error(error)) throw;
            continue;
        }
        const FileIdentity identity = write_json_file(path, document);
        return state.shared<KeptAppData>().keep(identity, std::move(document));
    }
    throw InternalError("没有可恢复的本机数据备份，原文件已保留", damage);
}

bool is_local_email(const Json& user)
{
    return equal_ignoring_ascii_case(get_json_str(user, "email"), local_email);
}

}

SharedJson load_app_data(const DataLock& lock)
{
    const AppState& state = lock.state();
    const fs::path path = validate_data_root(state.data_root, file_name);
    KeptAppData& kept = state.shared<KeptAppData>();
    try {
        if (kept.document && identify_file(path) == kept.identity) return kept.document;
        JsonFile file = read_json_file(path);
        normalize_app_data(file.value);
        return kept.keep(file.identity, std::move(file.value));
    } catch (const InternalError& error) {
        if (!is_not_found_error(error)) return restore_backup(state, path, error);
    }
    kept = {};
    Json document = Json::object();
    normalize_app_data(document);
    return std::make_shared<const Json>(std::move(document));
}

SharedJson load_app_data(AppState& state)
{
    return load_app_data(DataLock(state));
}

void save_app_data(const DataLock& lock, Json document)
{
    check_shape(document);
    const AppState& state = lock.state();
    load_app_data(lock); // tells which stored keys are locked, and never lets a damaged file be overwritten
    KeptAppData& kept = state.shared<KeptAppData>();
    LockedKeys locked = kept.locked;
    const std::string text = serialize_protected(document, locked);
    const FileIdentity identity = write_file_atomically(validate_data_root(state.data_root, file_name), text);
    normalize_app_data(document);
    kept = {identity, std::make_shared<const Json>(std::move(document)), std::move(locked)};
    write_file_atomically(validate_data_root(state.data_root, last_good_name), text);
}

void clear_stored_key(const DataLock& lock, std::string_view record_id)
{
    forget_locked_keys(lock.state().shared<KeptAppData>().locked, record_id);
}

std::string ensure_local_user(AppState& state)
{
    const DataLock lock(state);
    const SharedJson stored = load_app_data(lock);
    if (auto id = find_local_user_id(*stored)) return *id;
    const Json& users = get_json_array(*stored, "users");
    if (std::any_of(users.begin(), users.end(), is_local_email)) throw InternalError("本机用户已停用");

    Json document = *stored;
    std::string id = new_uuid();
    document["users"].push_back(
        {{"id", id}, {"email", local_email}, {"passwordHash", "local-only:" + new_uuid()},
            {"createdAt", format_now_rfc3339()}, {"deletedAt", nullptr}, {"isCompanyResourceAdmin", true}});
    save_app_data(lock, std::move(document));
    return id;
}

std::optional<std::string> find_local_user_id(const Json& document)
{
    for (const Json& user : get_json_array(document, "users")) {
        if (!is_local_email(user) || !get_json_member(user, "deletedAt").is_null()) continue;
        const Json& id = get_json_member(user, "id");
        return id.is_string() ? std::optional(id.get<std::string>()) : std::nullopt;
    }
    return std::nullopt;
}

void normalize_app_data(Json& document)
{
    check_shape(document);
    for (const char* key : arrays) document.emplace(key, Json::array());
}

fs::path resolve_canvas_path(const AppState& state, std::string_view canvas_id)
{
    if (!is_uuid_text(canvas_id)) throw InternalError("画布编号无效");
    return validate_data_root(state.data_root, "ai-canvases/" + std::string(canvas_id) + ".json");
}
