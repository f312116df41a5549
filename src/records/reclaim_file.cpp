#include "records/reclaim_file.h"

#include <algorithm>
#include <cerrno>
#include <chrono>
#include <iostream>
#include <memory>
#include <optional>
#include <set>
#include <thread>
#include <unordered_map>

#include <dirent.h>
#include <fcntl.h>
#include <sys/stat.h>
#include <unistd.h>

#include "base/descriptor.h"
#include "base/error.h"
#include "base/ids.h"
#include "base/text.h"
#include "records/media_types.h"
#include "records/work_files.h"
#include "records/work_posters.h"
#include "store/app_data.h"
#include "store/data_folder.h"
#include "store/digests.h"
#include "store/files.h"

namespace {

namespace fs = std::filesystem;

constexpr std::string_view asset_folders[]
    = {"uploads", "generated", "videos", "comment-videos", "refer", "refer-lib", data_names::canvases};

/// Two paths with the same text name the same file. Letter case counts for nothing, since the data may have
/// come from a system that does not tell it apart.
std::string comparable(const fs::path& path)
{
    return unicode_lower(make_valid_utf8(path.native()));
}

void check_reclaimable(std::string_view relative)
{
    const auto parts = split(relative, '/');
    if (parts[0] == data_names::journals && parts.size() == 2 && parts[1].ends_with(".bin")) return;
    if (std::ranges::find(asset_folders, parts[0]) == std::end(asset_folders)) {
        throw bad_request_error("回收路径不是本机素材目录，已保留等待核对");
    }
    if (parts[0] != data_names::canvases) return;
    const bool is_canvas_media = parts.size() == 4 && is_uuid_text(parts[1]) && parts[2] == "assets"
        && find_media_type_of_extension(canvas_file_extension(parts[3]));
    if (!is_canvas_media) throw bad_request_error("回收路径不是画布素材，已保留等待核对");
}

void remove_file(const fs::path& path)
{
    if (::unlink(path.c_str()) != 0 && errno != ENOENT) throw_last_error();
}

/// Opens no link, and does not wait for the other end of a pipe.
Descriptor open_entry(const fs::path& path)
{
    return Descriptor(::open(path.c_str(), O_RDONLY | O_NOFOLLOW | O_NONBLOCK | O_CLOEXEC));
}

/// A lock is held for milliseconds. One that has not changed for a minute was left by a program that was
/// ended meanwhile.
bool is_abandoned(const fs::path& lock)
{
    struct stat status;
    if (::lstat(lock.c_str(), &status) != 0) return false;
    const auto changed = std::chrono::system_clock::from_time_t(status.st_mtim.tv_sec);
    return std::chrono::system_clock::now() - changed > std::chrono::minutes(1);
}

/// Keeps others, in other programs too, away from all files with this content.
void take_pool_lock(const fs::path& lock)
{
    const auto deadline = std::chrono::steady_clock::now() + std::chrono::seconds(15);
    while (::mkdir(lock.c_str(), 0777) != 0) {
        if (errno != EEXIST) throw_last_error();
        check_data_path(lock);
        if (is_abandoned(lock) && ::rmdir(lock.c_str()) == 0) continue;
        if (std::chrono::steady_clock::now() >= deadline) {
            throw InternalError("图片存储正在使用，请稍后重试");
        }
        std::this_thread::sleep_for(std::chrono::milliseconds(25));
    }
}

std::uint64_t count_file_links(const fs::path& path)
{
    const Descriptor file = open_entry(path);
    struct stat status;
    if (::fstat(file, &status) != 0) {
        throw InternalError(
            "无法核对图片共享链接数", InternalError(std::error_code(errno, std::generic_category())));
    }
    if (!S_ISREG(status.st_mode)) throw InternalError("图片内容池文件无效");
    return status.st_nlink;
}

void remove_unused_blob(const fs::path& blob)
{
    check_data_path(blob);
    std::uint64_t links = 0;
    try {
        links = count_file_links(blob);
    } catch (const InternalError& error) {
        if (is_not_found_error(error)) return;
        throw;
    }
    if (links == 1) remove_file(blob);
}

void remove_with_blob(const fs::path& path, const fs::path& pool, const std::string& digest)
{
    const fs::path lock = pool / (digest + ".blob.lock");
    check_data_path(lock);
    take_pool_lock(lock);
    std::exception_ptr failure;
    try {
        check_data_path(path);
        remove_file(path);
        remove_unused_blob(pool / (digest + ".blob"));
    } catch (...) {
        failure = std::current_exception();
    }
    check_data_path(lock);
    const bool released = ::rmdir(lock.c_str()) == 0;
    if (failure) std::rethrow_exception(failure);
    if (!released) throw_last_error();
}

/// Where equal contents are shared; nothing while there are none. Then a removal need not know the content.
std::optional<fs::path> find_pool(const AppState& state)
{
    fs::path pool = data_path(state, data_names::equal_contents);
    std::error_code failure;
    const bool is_empty = fs::is_empty(pool, failure);
    if (failure == std::errc::no_such_file_or_directory || (!failure && is_empty)) return std::nullopt;
    if (failure) throw InternalError(failure);
    return pool;
}

/// True for the last name of a film of which a frame may be kept.
bool may_have_frame(const AppState& state, const fs::path& file)
{
    constexpr std::string_view films[] = {".mp4", ".webm", ".mov"};
    std::error_code ignored;
    return std::ranges::count(films, ascii_lower(file.extension().native())) > 0
        && fs::hard_link_count(file, ignored) == 1
        && fs::exists(data_path(state, data_names::posters), ignored);
}

/// The links in a folder; nothing in a missing one.
std::set<std::string, std::less<>> list_links(const fs::path& folder)
{
    std::set<std::string, std::less<>> links;
    const std::unique_ptr<DIR, int (*)(DIR*)> entries(::opendir(folder.c_str()), ::closedir);
    if (!entries && errno != ENOENT) throw_last_error();
    while (const dirent* const entry = entries ? ::readdir(entries.get()) : nullptr) {
        struct stat status;
        const bool is_link = entry->d_type == DT_LNK
            || (entry->d_type == DT_UNKNOWN
                && ::fstatat(::dirfd(entries.get()), entry->d_name, &status, AT_SYMLINK_NOFOLLOW) == 0
                && S_ISLNK(status.st_mode));
        if (is_link) links.insert(entry->d_name);
    }
    return links;
}

/// Tells which files tens of thousands of stored paths name. They are understood as resolve_data_file_path
/// does, but most lie in a few folders, and each folder is looked at only once.
class NamedFiles {
public:
    explicit NamedFiles(const AppState& state)
        : state_(state)
    {
    }

    /// The same number for two paths that name the same file. Throws as resolve_data_file_path does.
    std::size_t identify(std::string_view stored_path)
    {
        std::size_t begin = stored_path.size();
        while (begin > 0 && stored_path[begin - 1] != '/' && stored_path[begin - 1] != '\\') --begin;
        if (begin > 0) {
            const Folder& folder = find_folder(stored_path.substr(0, begin - 1));
            const std::string_view name = stored_path.substr(begin);
            if (folder.is_sound && is_simple_name(name) && !folder.links.contains(name))
                return hash(folder.path + ascii_lower(name));
        }
        return identify_resolved(resolve_data_file_path(state_, stored_path));
    }

    static std::size_t identify_resolved(const fs::path& path) { return hash(comparable(path)); }

private:
    struct Folder {
        bool is_sound = false; // false when it is refused by itself
        std::string path; // comparable, with a separator at its end
        std::set<std::string, std::less<>> links;
    };

    static std::size_t hash(std::string_view text) { return std::hash<std::string_view>()(text); }

    static bool is_simple_name(std::string_view name)
    {
        const auto is_simple = [](char c) { return is_alphanumeric(c) || c == '-' || c == '_' || c == '.'; };
        return !name.empty() && !name.ends_with('.') && std::ranges::all_of(name, is_simple);
    }

    const Folder& find_folder(std::string_view stored_path)
    {
        if (last_ && last_->first == stored_path) return last_->second;
        const auto [folder, is_new] = folders_.try_emplace(std::string(stored_path));
        if (is_new) {
            try {
                const fs::path path = resolve_data_file_path(state_, stored_path);
                folder->second = {true, comparable(path) + "/", list_links(path)};
            } catch (const InternalError&) {
            }
        }
        last_ = &*folder;
        return folder->second;
    }

    const AppState& state_;
    std::unordered_map<std::string, Folder> folders_;
    const std::pair<const std::string, Folder>* last_ = nullptr;
};

/// Calls `take(text, required)` for every path that the value names, in order. Only a `filePath` has to be
/// one that can be resolved.
template <class Take>
void visit_file_paths(const Json& value, const Take& take)
{
    if (value.is_object()) {
        if (const Json& path = get_json_member(value, "filePath"); path.is_string()) {
            take(path.get_ref<const std::string&>(), true);
        }
        // A picture of the older reference library. A work may have used it where it lies.
        if (const Json& path = get_json_member(value, "imagePath"); path.is_string()) {
            take(path.get_ref<const std::string&>(), false);
        }
    }
    if (!value.is_structured()) return;
    for (const Json& member : value) {
        if (member.is_structured()) visit_file_paths(member, take);
    }
}

}

void ReclaimPass::collect_named_files(const AppState& state)
{
    named_.clear();
    failure_ = nullptr;
    NamedFiles files(state);
    const auto take = [&](std::string_view path, bool required) {
        if (failure_) return;
        try {
            named_.push_back(files.identify(path));
        } catch (const InternalError&) {
            if (required) failure_ = std::current_exception();
        }
    };
    for (const WorkFile& file : works_->files()) {
        if (file.names_files)
            visit_file_paths(file.record(), take);
        else if (file.path.data())
            take(file.path, true);
    }
    for (const Work& work : works_->works()) {
        if (work.names_files) visit_file_paths(work.record(), take);
    }
    visit_file_paths(*document_, take);
}

void ReclaimPass::refuse_named_file(const DataLock& lock, const fs::path& path)
{
    const SharedJson document = load_app_data(lock);
    const SharedWorks works = load_works(lock);
    if (document != document_ || works != works_) {
        document_ = document;
        works_ = works;
        collect_named_files(lock.state());
    }
    if (std::ranges::find(named_, NamedFiles::identify_resolved(path)) != named_.end()) {
        throw bad_request_error("素材仍被其他记录引用，已保留等待重试");
    }
    if (failure_) std::rethrow_exception(failure_);
}

void prepare_reclaim(const AppState& state, std::string_view stored_path)
{
    try {
        const fs::path path = resolve_data_file_path(state, stored_path);
        const bool is_content_needed = find_pool(state) || may_have_frame(state, path);
        if (is_content_needed && fs::is_regular_file(path)) state.shared<DigestTable>().digest(path);
    } catch (const std::exception&) {
        // reclaim_asset_file will find the same.
    }
}

void reclaim_asset_file(const DataLock& lock, ReclaimPass& pass, std::string_view stored_path)
{
    const AppState& state = lock.state();
    const fs::path path = resolve_data_file_path(state, stored_path);
    check_reclaimable(path.lexically_relative(state.data_root).native());
    pass.refuse_named_file(lock, path);

    struct stat status;
    if (::lstat(path.c_str(), &status) != 0) {
        if (errno == ENOENT) return;
        throw_last_error();
    }
    if (!S_ISREG(status.st_mode)) throw InternalError("素材不是普通文件，已停止清理");
    const auto pool = find_pool(state);
    const bool has_frame = may_have_frame(state, path);
    const std::string digest = pool || has_frame ? state.shared<DigestTable>().digest(path) : "";
    if (has_frame) remove_file(kept_frame_path(state, digest));
    if (pool)
        remove_with_blob(path, *pool, digest);
    else
        remove_file(path);
}

void reclaim_asset_files(AppState& state, ReclaimPass& pass, const Json& stored_paths)
{
    std::exception_ptr failure;
    for (const Json& path : stored_paths) {
        const auto& text = path.get_ref<const std::string&>();
        prepare_reclaim(state, text);
        try {
            reclaim_asset_file(DataLock(state), pass, text);
        } catch (const std::exception&) {
            failure = std::current_exception();
        }
    }
    if (failure) std::rethrow_exception(failure);
}

void remove_data_file(const AppState& state, std::string_view relative_path)
{
    remove_file(data_path(state, relative_path));
}

std::string canvas_file_extension(std::string_view name)
{
    const std::size_t dot = name.rfind('.');
    if (dot == std::string_view::npos || !is_uuid_text(name.substr(0, dot))) return {};
    return ascii_lower(name.substr(dot + 1));
}

void report_pending_reclaim(std::string_view message, const std::exception& reason)
{
    const auto* const answer = dynamic_cast<const ApiError*>(&reason);
    const std::string text = answer ? answer->message() : make_local_data_error(reason).message();
    std::cerr << std::string(message) + text + "\n";
}
