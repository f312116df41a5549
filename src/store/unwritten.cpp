#include "store/unwritten.h"

#include <algorithm>
#include <cerrno>
#include <chrono>
#include <condition_variable>
#include <iostream>
#include <map>
#include <memory>
#include <mutex>
#include <stop_token>
#include <utility>

#include "base/error.h"
#include "store/data_folder.h"
#include "store/files.h"

namespace {

namespace fs = std::filesystem;

struct Content {
    SharedJson value;
    WriteContent write;
};
using SharedContent = std::shared_ptr<const Content>;

class UnwrittenFiles {
public:
    SharedContent find(const fs::path& path)
    {
        const std::lock_guard lock(mutex_);
        const auto file = files_.find(path);
        return file == files_.end() ? nullptr : file->second;
    }

    /// True when somebody has to begin writing them.
    bool keep(const fs::path& path, SharedContent content)
    {
        const std::lock_guard lock(mutex_);
        files_[path] = std::move(content);
        return !std::exchange(is_being_written_, true);
    }

    void forget(const fs::path& path)
    {
        const std::lock_guard lock(mutex_);
        files_.erase(path);
    }

    /// Unless there is newer content by now.
    void forget(const fs::path& path, const SharedContent& content)
    {
        const std::lock_guard lock(mutex_);
        const auto file = files_.find(path);
        if (file != files_.end() && file->second == content) files_.erase(file);
    }

    std::map<fs::path, SharedContent> all()
    {
        const std::lock_guard lock(mutex_);
        return files_;
    }

    /// Without any file, whoever writes them has to end.
    bool must_go_on()
    {
        const std::lock_guard lock(mutex_);
        return is_being_written_ = !files_.empty();
    }

    /// The next one that is kept begins anew.
    void give_up()
    {
        const std::lock_guard lock(mutex_);
        is_being_written_ = false;
    }

private:
    std::mutex mutex_;
    std::map<fs::path, SharedContent> files_;
    bool is_being_written_ = false;
};

void write(AppState& state, const fs::path& path, const SharedContent& content)
{
    auto& files = state.shared<UnwrittenFiles>();
    require_data_folder(state);
    try {
        content->write();
    } catch (const ApiError& error) {
        require_data_folder(state); // else everything looks as if it were gone
        std::cerr << "不再需要写入 " + path.string() + "：" + describe_for_log(error) + "\n";
    }
    files.forget(path, content);
}

/// Until all are written. The end of the program is the last try.
void write_when_possible(AppState& state, const std::stop_token& stop)
{
    std::mutex mutex;
    std::condition_variable_any pause;
    while (state.shared<UnwrittenFiles>().must_go_on()) {
        std::unique_lock lock(mutex);
        pause.wait_for(lock, stop, std::chrono::seconds(2), [] { return false; });
        write_unwritten(state);
        if (stop.stop_requested()) return;
    }
}

}

bool is_disk_refusal(const std::exception& error)
{
    constexpr int refusals[]
        = {ENOSPC, EDQUOT, EROFS, EIO, ESTALE, ENODEV, ENXIO, EHOSTDOWN, EHOSTUNREACH, ENOTCONN, ETIMEDOUT};
    const auto* const known = dynamic_cast<const InternalError*>(&error);
    return known && std::ranges::find(refusals, known->code().value()) != std::end(refusals);
}

void keep_unwritten(AppState& state, const fs::path& path, SharedJson value, WriteContent write)
{
    auto& files = state.shared<UnwrittenFiles>();
    if (!files.keep(path, std::make_shared<const Content>(Content{std::move(value), std::move(write)})))
        return;
    const bool has_begun
        = state.background.start([&state](const std::stop_token& stop) { write_when_possible(state, stop); });
    if (!has_begun) files.give_up();
}

SharedJson find_unwritten(const AppState& state, const fs::path& path)
{
    const SharedContent content = state.shared<UnwrittenFiles>().find(path);
    return content ? content->value : nullptr;
}

void forget_unwritten(const AppState& state, const fs::path& path)
{
    state.shared<UnwrittenFiles>().forget(path);
}

std::size_t count_unwritten(const AppState& state, const fs::path& path)
{
    return std::size_t(std::ranges::count_if(state.shared<UnwrittenFiles>().all(),
        [&](const auto& file) { return std::ranges::mismatch(file.first, path).in2 == path.end(); }));
}

void write_unwritten(AppState& state, const fs::path& path)
{
    if (const SharedContent content = state.shared<UnwrittenFiles>().find(path)) write(state, path, content);
}

void write_unwritten(AppState& state)
{
    for (const auto& [path, content] : state.shared<UnwrittenFiles>().all()) {
        try {
            write(state, path, content);
        } catch (const std::exception&) {
            // It stays where it is.
        }
    }
}

void write_surely(const AppState& state, const fs::path& path, const Json& value)
{
    require_data_folder(state);
    const std::string text = json_value_to_string(value);
    const std::string_view piece = text;
    StagedFile file(path, {&piece, 1});
    // The folder may have gone away since. From here on nothing can get a name in its place: what was staged
    // there is not where the folder is, and the other way round.
    require_data_folder(state);
    file.commit();
}

void write_or_keep(AppState& state, const DataLock& lock, const fs::path& path, const Json& value)
{
    try {
        write_surely(lock.state(), path, value);
        forget_unwritten(state, path);
    } catch (const InternalError& error) {
        if (!error.code()) throw; // no matter of the disk
        std::cerr << "记录暂时无法写入，已保留在内存中：" + describe_for_log(error) + "\n";
        const auto kept = std::make_shared<const Json>(value);
        keep_unwritten(state, path, kept, [&state, path, kept] {
            const DataLock again(state);
            if (find_unwritten(state, path) == kept) write_surely(state, path, *kept);
        });
    }
}
