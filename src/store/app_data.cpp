#include "store/app_data.h"
#include "store/data_folder.h"

#include <algorithm>
#include <atomic>
#include <chrono>
#include <iostream>
#include <map>

#include "base/error.h"
#include "base/ids.h"
#include "base/text.h"
#include "base/time.h"
#include "store/files.h"
#include "store/protect.h"
#include "store/unwritten.h"

namespace {

namespace fs = std::filesystem;

constexpr std::string_view import_backup_name = "app-data.backup-before-import";
constexpr std::string_view corrupt_prefix = "app-data.json.corrupt.";
constexpr std::string_view local_email = "desktop-local";
constexpr const char* works_key = "generations";
constexpr const char* files_key = "assets";
constexpr const char* other_lists[] = {"users", "projects"};

/// The works lie where they were read and written. More pieces than these are put together again.
constexpr std::size_t max_pieces = 2000;

/// The file, used under the data lock only.
struct KeptAppData {
    std::optional<FileIdentity> identity; // nothing while there is no file
    SharedJson document;
    std::shared_ptr<Works> works; // null: to be read
    LockedKeys locked;
    std::string text; // the document as it is stored, with empty lists for the works; empty when not known
};

struct Content {
    Json document; // without the works, keys as they are stored
    Works works;
};

void check_list(const Json& document, const char* key)
{
    const bool valid = document.is_object() && (!document.contains(key) || document[key].is_array());
    if (!valid) throw InternalError("本机数据格式无效");
}

void add_missing_lists(Json& document)
{
    for (const char* key : other_lists) {
        check_list(document, key);
        document.emplace(key, Json::array());
    }
}

Content read_content(const std::shared_ptr<const std::string>& text)
{
    Content content;
    std::string others = "{";
    JsonScanner scanner(*text);
    scanner.members([&](std::string_view key) {
        if (key == works_key) return content.works.read_works(scanner, text);
        if (key == files_key) return content.works.read_files(scanner, text);
        if (others.size() > 1) others += ',';
        others.append("\"").append(key).append("\":").append(scanner.skip_value());
    });
    scanner.finish();
    content.document = parse_json(others + "}");
    for (const char* key : {works_key, files_key}) {
        if (content.document.contains(key)) throw InternalError("a key is written with escapes");
    }
    add_missing_lists(content.document);
    return content;
}

Content read_content(const fs::path& path, std::optional<FileIdentity>& identity)
{
    TextFile file = read_text_file(path);
    identity = file.identity;
    try {
        return read_content(std::make_shared<const std::string>(std::move(file.text)));
    } catch (const InternalError&) {
        // Parsing it whole tells what is wrong. If nothing is, it was only written in an unusual way.
        const Json document = read_json_guarded(path);
        for (const char* key : {works_key, files_key}) check_list(document, key);
        return read_content(std::make_shared<const std::string>(json_value_to_string(document)));
    }
}

/// Whoever knows the document by its pointer need not look at an equal one again.
void keep(KeptAppData& kept, const std::optional<FileIdentity>& identity, Content content)
{
    kept.locked = unprotect_keys(content.document);
    kept.identity = identity;
    kept.text.clear();
    if (!kept.document || !json_equal(*kept.document, content.document))
        kept.document = std::make_shared<const Json>(std::move(content.document));
    kept.works = std::make_shared<Works>(std::move(content.works));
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
    write_file(resolve_below(root, name), bytes);
}

/// Puts the last good copy in the place of a file that is damaged or missing, and reads it.
void restore_backup(const AppState& state, const fs::path& path, const InternalError& damage)
{
    check_data_path(path);
    if (!is_not_found_error(damage)) keep_corrupt_copy(state.data_root, read_file(path));
    for (const std::string_view name : {data_names::last_good_app_data, import_backup_name}) {
        const fs::path backup = data_path(state, name);
        std::optional<FileIdentity> identity;
        Content content;
        try {
            content = read_content(backup, identity);
        } catch (const InternalError& error) {
            if (error.code() && !is_not_found_error(error)) throw;
            continue;
        }
        identity = write_file_atomically(path, read_file(backup));
        return keep(state.shared<KeptAppData>(), identity, std::move(content));
    }
    throw InternalError("没有可恢复的本机数据备份，原文件已保留", damage);
}

KeptAppData& load(const DataLock& lock)
{
    const AppState& state = lock.state();
    const fs::path path = data_path(state, data_names::app_data);
    KeptAppData& kept = state.shared<KeptAppData>();
    try {
        if (kept.works && identify_file(path) == kept.identity) return kept;
        kept.works = nullptr; // a second copy need not be in memory
        std::optional<FileIdentity> identity;
        Content content = read_content(path, identity);
        keep(kept, identity, std::move(content));
    } catch (const InternalError& error) {
        const bool is_missing = is_not_found_error(error);
        if (is_missing && identify_file(path)) return load(lock); // its folder was away for a moment
        if (is_missing && !identify_file(data_path(state, data_names::last_good_app_data)))
            keep(kept, std::nullopt, read_content(std::make_shared<const std::string>("{}")));
        else
            restore_backup(state, path, error);
    }
    if (kept.identity) note_data_folder(state);
    return kept;
}

std::string write_document(Json document, LockedKeys& locked)
{
    for (const char* key : {works_key, files_key}) {
        if (document.contains(key)) throw std::logic_error("works are saved by change_works");
        document[key] = Json::array();
    }
    return serialize_protected(document, locked);
}

/// The whole file: the text of the document with the works in their places.
std::vector<std::string_view> put_together(std::string_view document, const Works& works)
{
    std::vector<std::string_view> pieces;
    std::size_t begin = 0;
    JsonScanner scanner(document);
    const auto insert = [&](const std::vector<std::string_view>& list) {
        const std::size_t end = scanner.position() - 1; // before the closing bracket
        pieces.push_back(document.substr(begin, end - begin));
        pieces.insert(pieces.end(), list.begin(), list.end());
        begin = end;
    };
    scanner.members([&](std::string_view key) {
        scanner.skip_value();
        if (key == works_key) insert(works.works_text());
        if (key == files_key) insert(works.files_text());
    });
    pieces.push_back(document.substr(begin));
    return pieces;
}

/// The data is saved by now. A failure here must not make anybody save it again.
void write_backup(const AppState& state, std::span<const std::string_view> pieces)
{
    try {
        StagedFile file(data_path(state, data_names::last_good_app_data), pieces, Flush::later);
        require_data_folder(state);
        file.commit();
    } catch (const InternalError& error) {
        std::cerr << "无法写入本机数据备份：" + describe_for_log(error) + "\n";
    }
}

void save(const DataLock& lock, std::optional<Json> document, const WorksChange& change)
{
    // Loaded first: that tells which stored keys are locked, and never lets a damaged file be overwritten.
    KeptAppData next = load(lock);
    if (document) {
        next.locked.merge(unprotect_keys(*document));
        next.text = write_document(*document, next.locked);
        add_missing_lists(*document);
        next.document = std::make_shared<const Json>(std::move(*document));
    } else if (next.text.empty()) {
        next.text = write_document(*next.document, next.locked);
    }
    const AppState& state = lock.state();
    if (change) {
        state.shared<KeptAppData>().works = nullptr; // read again when this fails
        // A copy has some megabytes. Nearly always nobody else holds them, and who did has read the last
        // word.
        if (next.works.use_count() > 1) next.works = std::make_shared<Works>(*next.works);
        std::atomic_thread_fence(std::memory_order_acquire);
        change(*next.works);
    }
    const auto pieces = put_together(next.text, *next.works);
    StagedFile file(data_path(state, data_names::app_data), pieces);
    require_data_folder(state); // it may have been staged in its place, which would then pass for the folder
    next.identity = file.commit();
    note_data_folder(state);
    write_backup(state, pieces);
    if (pieces.size() > max_pieces) next.works = nullptr;
    state.shared<KeptAppData>() = std::move(next);
}

/// Whom most canvases belong to: they are there when only app-data.json got lost.
std::optional<std::string> find_owner_of_canvases(const AppState& state)
{
    const DataFolder canvases(data_path(state, data_names::canvases));
    std::map<std::string, std::size_t> counts;
    for (const std::string& name : canvases.names()) {
        if (!is_record_name(name)) continue;
        try {
            const Json canvas = canvases.read_json(name);
            if (const std::string& owner = get_json_str(canvas, "ownerId"); !owner.empty()) ++counts[owner];
        } catch (const InternalError&) {
            // The others say it as well.
        }
    }
    const auto most = std::ranges::max_element(counts, {}, [](const auto& entry) { return entry.second; });
    return most == counts.end() ? std::nullopt : std::optional(most->first);
}

/// Who asks for paid work while the data folder is away is still the same user, and is told that it waits.
SharedJson load_for_user(const DataLock& lock)
{
    try {
        return load_app_data(lock);
    } catch (const InternalError& error) {
        SharedJson known = lock.state().shared<KeptAppData>().document;
        if (!known || !is_disk_refusal(error) || !find_local_user_id(*known)) throw;
        return known;
    }
}

bool is_local_email(const Json& user)
{
    return equal_ignoring_ascii_case(get_json_str(user, "email"), local_email);
}

}

SharedJson load_app_data(const DataLock& lock)
{
    return load(lock).document;
}

SharedWorks load_works(const DataLock& lock)
{
    return load(lock).works;
}

SharedJson load_app_data(AppState& state)
{
    return load_app_data(DataLock(state));
}

SharedWorks load_works(AppState& state)
{
    return load_works(DataLock(state));
}

Json load_app_data_with_locked_keys(const DataLock& lock)
{
    const KeptAppData& kept = load(lock);
    Json document = *kept.document;
    if (!kept.locked.empty()) restore_locked_keys(document, kept.locked);
    return document;
}

void save_app_data(const DataLock& lock, Json document)
{
    save(lock, std::move(document), nullptr);
}

void change_works(const DataLock& lock, const WorksChange& change)
{
    save(lock, std::nullopt, change);
}

void save_app_data(const DataLock& lock, Json document, const WorksChange& change)
{
    save(lock, std::move(document), change);
}

void clear_stored_key(const DataLock& lock, std::string_view record_id)
{
    KeptAppData& kept = lock.state().shared<KeptAppData>();
    forget_locked_keys(kept.locked, record_id);
    kept.text.clear();
}

std::set<std::string> list_locked_records(const DataLock& lock)
{
    std::set<std::string> ids;
    for (const auto& [name, key] : load(lock).locked) ids.insert(name.substr(0, name.find('\n')));
    return ids;
}

std::string ensure_local_user(AppState& state)
{
    const DataLock lock(state);
    const SharedJson stored = load_for_user(lock);
    if (auto id = find_local_user_id(*stored)) return *id;
    const Json& users = get_json_array(*stored, "users");
    if (std::any_of(users.begin(), users.end(), is_local_email)) throw InternalError("本机用户已停用");

    Json document = *stored;
    std::string id = find_owner_of_canvases(state).value_or(new_uuid());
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
