#include "store/data_move.h"

#include <algorithm>
#include <map>
#include <vector>

#include <sys/stat.h>
#include <unistd.h>

#include "base/error.h"
#include "base/ids.h"
#include "base/text.h"
#include "store/data_folder.h"
#include "store/files.h"
#include "store/folder_lock.h"

namespace {

namespace fs = std::filesystem;

void check(const std::error_code& failure)
{
    if (failure) throw InternalError(failure);
}

/// Lies in the new folder for as long as the settings do not name it. Tells whose copy that is, and whether
/// all of it is there.
constexpr const char* marker_name = ".unfinished-move.json";

/// What systems keep in the root of a disk, and programs in a folder that they use.
bool is_no_data(const fs::path& name)
{
    constexpr std::string_view names[]
        = {"lost+found", "System Volume Information", "$RECYCLE.BIN", folder_lock_name};
    return std::ranges::find(names, name.native()) != std::end(names) || name.native().starts_with(".Trash-");
}

void make_folder(const fs::path& folder)
{
    if (::mkdir(folder.c_str(), 0700) == 0) return;
    throw InternalError("无法创建迁移目录 " + folder.string(),
        InternalError(std::error_code(errno, std::generic_category())));
}

/// Films may have several names. They are counted and copied once.
class SharedFiles {
public:
    /// The `place` that was given for another name of the same file; empty when there was none.
    fs::path find_earlier(const fs::path& name, const fs::path& place)
    {
        struct stat status;
        if (::lstat(name.c_str(), &status) != 0 || status.st_nlink < 2) return {};
        const auto [known, is_new] = places_.try_emplace({status.st_dev, status.st_ino}, place);
        return is_new ? fs::path() : known->second;
    }

private:
    std::map<std::pair<dev_t, ino_t>, fs::path> places_;
};

std::uint64_t count_bytes(const fs::path& folder)
{
    std::uint64_t bytes = 0;
    SharedFiles shared;
    std::error_code failure;
    for (fs::recursive_directory_iterator entry(folder, failure), end; !failure && entry != end;
        entry.increment(failure)) {
        if (entry.depth() == 0 && is_no_data(entry->path().filename())) {
            entry.disable_recursion_pending();
            continue;
        }
        std::error_code unreadable; // the copy itself says what is wrong with it
        const std::uintmax_t size = entry->is_regular_file(unreadable) ? entry->file_size(unreadable) : 0;
        if (!unreadable && shared.find_earlier(entry->path(), entry->path()).empty()) bytes += size;
    }
    return bytes;
}

/// False when the file was copied under another name.
bool copy_data_file(const fs::path& source, const fs::path& target, SharedFiles& shared)
{
    std::error_code failure;
    if (const fs::path earlier = shared.find_earlier(source, target); !earlier.empty()) {
        fs::create_hard_link(earlier, target, failure);
        if (!failure) return false;
        failure.clear(); // not every disk knows several names
    }
    fs::copy_file(source, target, failure);
    check(failure);
    const auto time = fs::last_write_time(source, failure);
    if (!failure) fs::last_write_time(target, time, failure);
    check(failure);
    return true;
}

void move_folder(const fs::path& source, const fs::path& target)
{
    std::error_code failure;
    fs::rename(source, target, failure);
    check(failure);
}

Json read_marker(const fs::path& marker)
{
    try {
        return read_json_guarded(marker);
    } catch (const InternalError&) {
        return nullptr;
    }
}

/// Takes away what was copied and nothing else. The marker goes last, so that a kill leaves it for the next
/// start.
void remove_copy(const fs::path& source, const fs::path& target)
{
    std::error_code ignored;
    for (fs::directory_iterator entry(source, ignored), end; !ignored && entry != end;
        entry.increment(ignored)) {
        const fs::path name = entry->path().filename();
        std::error_code failure; // what cannot be removed stays, and the start goes on
        if (!is_no_data(name)) fs::remove_all(target / name, failure);
    }
    fs::remove(target / marker_name, ignored);
}

/// One spelling for each folder, with a separator at the end: a folder inside another begins with it.
std::string comparable_text(const fs::path& folder)
{
    std::error_code failure;
    std::string text = fs::weakly_canonical(folder, failure).string();
    check(failure);
    while (text.ends_with('/')) text.pop_back();
    return unicode_lower(text) + "/";
}

}

void migrate_data_root(const fs::path& source, const fs::path& target, const CopyProgress& progress)
{
    const std::uint64_t all = progress ? count_bytes(source) : 0;
    std::uint64_t copied = 0;
    SharedFiles shared;
    std::vector<std::pair<fs::path, fs::path>> folders{{source, target}};
    while (!folders.empty()) {
        const auto [from, to] = std::move(folders.back());
        folders.pop_back();
        if (to != target) make_folder(to);
        std::error_code failure;
        fs::directory_iterator entry(from, failure);
        if (failure == std::errc::no_such_file_or_directory) continue;
        for (; !failure && entry != fs::directory_iterator(); entry.increment(failure)) {
            const fs::path copy = to / entry->path().filename();
            if (to == target && is_no_data(copy.filename())) continue;
            const fs::file_type type = entry->symlink_status(failure).type();
            if (failure) break;
            if (type == fs::file_type::symlink) {
                throw InternalError("数据迁移不允许符号链接：" + entry->path().string());
            }
            if (type == fs::file_type::directory) {
                folders.emplace_back(entry->path(), copy);
                continue;
            }
            if (!copy_data_file(entry->path(), copy, shared) || all == 0) continue;
            copied += identify_file(copy).value_or(FileIdentity()).size;
            progress(std::min(1.0, static_cast<double>(copied) / static_cast<double>(all)));
        }
        check(failure);
    }
    // From now on the settings name the copy, so it must survive a power cut.
    ::sync();
}

bool is_data_folder(const fs::path& folder)
{
    return identify_file(folder / data_names::app_data) && !identify_file(folder / marker_name);
}

void validate_new_data_root(const fs::path& current, const fs::path& chosen)
{
    if (!chosen.is_absolute()) throw InternalError("请选择有效目录");
    const std::string old_text = comparable_text(current), new_text = comparable_text(chosen);
    if (old_text.starts_with(new_text) || new_text.starts_with(old_text)) {
        throw InternalError("新目录不能与当前数据目录重叠");
    }
    if (is_data_folder(chosen)) return;
    std::error_code failure;
    for (fs::directory_iterator entry(chosen, failure), end; !failure && entry != end;
        entry.increment(failure)) {
        if (!is_no_data(entry->path().filename())) throw InternalError("请选择空目录，避免覆盖已有文件");
    }
    if (failure != std::errc::no_such_file_or_directory) check(failure);
    check_data_path(chosen); // nothing could be read there later
}

void copy_in_legacy_data(const fs::path& source, const fs::path& default_data, const CopyProgress& progress)
{
    const fs::path copy = default_data.parent_path() / ("data-migration-" + new_uuid());
    make_folder(copy);
    try {
        migrate_data_root(source, copy, progress);
        move_folder(copy, default_data);
    } catch (...) {
        std::error_code ignored;
        fs::remove_all(copy, ignored);
        throw;
    }
}

void apply_pending_data_root(const fs::path& current, const fs::path& pending, const CopyProgress& progress,
    const std::function<void()>& save_settings)
{
    const fs::path target = pending.has_filename() ? pending : pending.parent_path();
    const fs::path marker = target / marker_name;
    const auto mark = [&](bool is_complete) {
        write_json_file(marker, {{"from", current.native()}, {"isComplete", is_complete}});
    };
    // A start that was killed. Nothing has changed in the current folder since.
    const Json left = read_marker(marker);
    const bool is_own = get_json_str(left, "from") == current.native();
    const bool is_complete = is_own && get_json_flag(left, "isComplete");
    if (is_own && !is_complete) remove_copy(current, target);

    if (!is_complete) validate_new_data_root(current, target);
    if (!is_complete && is_data_folder(target)) throw InternalError("新目录中已有其他画布数据");
    std::error_code failure;
    const bool is_new = !fs::exists(target, failure);
    if (is_new) make_folder(target);
    // Made by the user, it may be open to everybody. A disk that knows no rights takes the data as well.
    fs::permissions(target, fs::perms::owner_all, failure);
    try {
        if (!is_complete) {
            mark(false);
            migrate_data_root(current, target, progress);
            mark(true);
        }
        save_settings();
    } catch (...) {
        remove_copy(current, target);
        if (is_new) fs::remove(target, failure);
        throw;
    }
}

void end_data_move(const fs::path& data_root)
{
    std::error_code ignored; // it does no harm there
    fs::remove(data_root / marker_name, ignored);
}
