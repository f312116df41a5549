#include "media/tools.h"

#include <mutex>

#include <unistd.h>

#include "base/error.h"
#include "media/download.h"
#include "media/manifest.h"

namespace {

namespace fs = std::filesystem;

/// What is known of the tools since the program started.
struct ToolsStatus {
    std::mutex copying; // held while the system's program is copied
    std::mutex mutex; // of all below
    std::string_view status = "missing";
    std::uint64_t received = 0;
    double progress = 0;
    std::optional<std::string> error;

    bool is_active() const { return status == "downloading" || status == "verifying"; }

    void set_ready(const MediaManifest& manifest)
    {
        status = "ready";
        received = manifest.bytes;
        progress = 1;
    }

    void set_error(std::string text)
    {
        status = "error";
        error = std::move(text);
    }
};

struct Tool {
    explicit Tool(const AppState& state)
        : manifest(load_media_manifest(state))
        , path(locate_media_tool(state, manifest))
    {
    }

    bool exists() const
    {
        std::error_code ignored;
        return fs::exists(path, ignored);
    }

    /// True for the system's own program, which takes a moment to copy.
    bool is_copy() const { return !manifest.system_program.empty(); }

    /// Some disks let no program run that lies on them. The system's own runs where it is.
    fs::path runnable_path() const
    {
        return is_copy() && ::access(path.c_str(), X_OK) != 0 ? manifest.system_program : path;
    }

    /// Nothing when the installed program is sound.
    std::optional<std::string> find_fault() const
    {
        try {
            verify_media_tool(path, manifest);
            return std::nullopt;
        } catch (const InternalError& error) {
            return error.message();
        }
    }

    MediaManifest manifest;
    fs::path path;
};

ApiError tools_required(std::string message)
{
    return {503, std::move(message), error_code::media_tools_required};
}

void download(ToolsStatus& status, const Tool& tool, const std::stop_token& stop)
{
    const DownloadProgress progress{
        .on_bytes =
            [&](std::uint64_t received) {
                const std::lock_guard lock(status.mutex);
                status.received = received;
                status.progress = double(received) / double(tool.manifest.bytes);
            },
        .on_verifying =
            [&] {
                const std::lock_guard lock(status.mutex);
                status.status = "verifying";
            },
        .cancelled = [&] { return stop.stop_requested(); },
    };
    std::optional<std::string> fault;
    try {
        download_media_tool(tool.manifest, tool.path, progress);
    } catch (const std::exception& error) {
        fault = describe_error(error);
    }
    const std::lock_guard lock(status.mutex);
    if (fault)
        status.set_error("媒体工具下载失败：" + *fault);
    else
        status.set_ready(tool.manifest);
}

/// Nothing when the program can be used. A copy of the system's is made here and now, also after each update
/// of the system.
std::optional<std::string> find_lasting_fault(const AppState& state, const Tool& tool)
{
    const auto fault = tool.find_fault();
    if (!fault || !tool.is_copy()) return fault;
    auto& status = state.shared<ToolsStatus>();
    const std::lock_guard one_at_a_time(status.copying);
    if (tool.find_fault()) download(status, tool, {});
    return tool.find_fault();
}

void start_download(AppState& state, const Tool& tool)
{
    auto& status = state.shared<ToolsStatus>();
    const std::lock_guard lock(status.mutex);
    if (status.is_active()) return;
    status.status = "downloading";
    status.received = 0;
    status.progress = 0;
    status.error.reset();
    const bool started = state.background.start(
        [&status, tool](const std::stop_token& stop) { download(status, tool, stop); });
    if (!started) status.set_error("媒体工具下载失败：系统繁忙，请稍后重试");
}

}

fs::path ensure_media_tools(AppState& state)
{
    const Tool tool(state);
    auto fault = find_lasting_fault(state, tool);
    if (!fault) return tool.runnable_path();
    if (!tool.exists()) {
        start_download(state, tool);
        throw tools_required("首次使用正在下载音视频工具，请等待下载完成后重试；可在媒体工具中查看进度");
    }
    auto& status = state.shared<ToolsStatus>();
    const std::lock_guard lock(status.mutex);
    status.set_error(std::move(*fault));
    throw tools_required("媒体工具校验失败，请在媒体工具中重试下载");
}

std::optional<fs::path> find_media_tools(const AppState& state)
{
    const Tool tool(state);
    return find_lasting_fault(state, tool) ? std::nullopt : std::optional(tool.runnable_path());
}

void start_media_tools_download(AppState& state)
{
    start_download(state, Tool(state));
}

bool is_media_tools_download_active(const AppState& state)
{
    auto& status = state.shared<ToolsStatus>();
    const std::lock_guard lock(status.mutex);
    return status.is_active();
}

Json describe_media_tools(const AppState& state)
{
    const Tool tool(state);
    auto& status = state.shared<ToolsStatus>();
    std::unique_lock lock(status.mutex);
    if (status.status == "missing" && tool.exists()) {
        lock.unlock(); // not while a file is read
        auto fault = tool.find_fault();
        lock.lock();
        if (status.status == "missing") {
            if (fault)
                status.set_error(std::move(*fault));
            else
                status.set_ready(tool.manifest);
        }
    }
    return {{"status", status.status}, {"ready", status.status == "ready"},
        {"receivedBytes", status.received}, {"totalBytes", tool.manifest.bytes},
        {"progress", status.progress}, {"error", make_optional_json_string(status.error)},
        {"version", tool.manifest.release}};
}
