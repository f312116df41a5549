#include "store/data_move.h"

#include <vector>

#include <unistd.h>

#include "base/error.h"
#include "base/ids.h"
#include "base/text.h"
#include "store/files.h"

namespace {

namespace fs = std::filesystem;

void check(const std::error_code& failure)
{
    if (failure) throw InternalError(failure);
}

void make_folder(const fs::path& folder)
{
    std::error_code failure;
    if (fs::create_directory(folder, failure)) return;
    if (!failure) failure = std::make_error_code(std::errc::file_exists);
    throw InternalError("无法创建迁移目录 " + folder.string(), InternalError(failure));
}

std::uint64_t count_bytes(const fs::path& folder)
{
    std::uint64_t bytes = 0;
    std::error_code failure;
    for (fs::recursive_directory_iterator entry(folder, failure), end; !failure && entry != end;
         entry.increment(failure)) {
        std::error_code unreadable; // the copy itself says what is wrong with it
        const std::uintmax_t size = entry->is_regular_file(unreadable) ? entry->file_size(unreadable) : 0;
        if (!unreadable) bytes += size;
    }
    return bytes;
}

void copy_data_file(const fs::path& source, const fs::path& target)
{
    std::error_code failure;
    fs::copy_file(source, target, failure);
    check(failure);
    const auto time = fs::last_write_time(source, failure);
    if (!failure) fs::last_write_time(target, time, failure);
    check(failure);
}

void move_folder(const fs::path& source, const fs::path& target)
{
    std::error_code failure;
    fs::rename(source, target, failure);
    check(failure);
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
    std::vector<std::pair<fs::path, fs::path>> folders{{source, target}};
    while (!folders.empty()) {
        const auto [from, to] = std::move(folders.back());
        folders.pop_back();
        make_folder(to);
        std::error_code failure;
        fs::directory_iterator entry(from, failure);
        if (failure == std::errc::no_such_file_or_directory) continue;
        for (; !failure && entry != fs::directory_iterator(); entry.increment(failure)) {
            const fs::path copy = to / entry->path().filename();
            if (entry->is_symlink()) throw InternalError("数据迁移不允许符号链接：" + entry->path().string());
            if (entry->is_directory()) {
                folders.emplace_back(entry->path(), copy);
                continue;
            }
            copy_data_file(entry->path(), copy);
            if (all == 0) continue;
            copied += fs::file_size(copy);
            progress(std::min(1.0, static_cast<double>(copied) / static_cast<double>(all)));
        }
        check(failure);
    }
    // From now on the settings name the copy, so it must survive a power cut.
    ::sync();
}

void validate_new_data_root(const fs::path& current, const fs::path& chosen)
{
    if (!chosen.is_absolute()) throw InternalError("请选择有效目录");
    const std::string old_text = comparable_text(current), new_text = comparable_text(chosen);
    if (old_text.starts_with(new_text) || new_text.starts_with(old_text)) {
        throw InternalError("新目录不能与当前数据目录重叠");
    }
    std::error_code failure;
    const fs::directory_iterator entries(chosen, failure);
    if (failure != std::errc::no_such_file_or_directory) check(failure);
    if (entries != fs::directory_iterator()) throw InternalError("请选择空目录，避免覆盖已有文件");
    check_data_path(chosen); // nothing could be read there later
}

void copy_in_legacy_data(const fs::path& source, const fs::path& default_data, const CopyProgress& progress)
{
    const fs::path copy = default_data.parent_path() / ("data-migration-" + new_uuid());
    migrate_data_root(source, copy, progress);
    move_folder(copy, default_data);
}

void apply_pending_data_root(const fs::path& current, const fs::path& pending, const CopyProgress& progress)
{
    validate_new_data_root(current, pending);
    const fs::path target = pending.has_filename() ? pending : pending.parent_path();
    fs::path copy = target;
    copy.replace_extension("migration-" + new_uuid());
    migrate_data_root(current, copy, progress);
    std::error_code failure;
    fs::remove(target, failure); // an empty folder, or nothing
    check(failure);
    move_folder(copy, target);
}
