#pragma once

#include <chrono>
#include <cstdint>
#include <filesystem>
#include <functional>
#include <string>
#include <string_view>
#include <vector>

#include "records/canvas_assets.h"
#include "store/state.h"

/// The most that ffmpeg may write, for its option "-fs".
inline constexpr std::uint64_t max_media_bytes = 512u << 20;

/// A new folder for one operation, removed at the end with all that is in it.
class MediaWorkDir {
public:
    explicit MediaWorkDir(std::filesystem::path path);
    ~MediaWorkDir();
    MediaWorkDir(const MediaWorkDir&) = delete;
    MediaWorkDir& operator=(const MediaWorkDir&) = delete;

    std::filesystem::path operator/(const std::filesystem::path& name) const { return path_ / name; }

    /// Copies the file of an asset into the folder. `failure` stands in front of what goes wrong. Throws
    /// InternalError.
    std::filesystem::path copy_source(const EditAssetFile& asset, const char* failure) const;

private:
    std::filesystem::path path_;
};

/// Throws InternalError.
MediaWorkDir create_media_work_dir(const AppState& state);

/// Removes what a program that was ended has left there. For the start, before anything is in work.
void clear_media_work(const AppState& state);

/// What stands in front of all other arguments: only errors are printed, only files are opened.
std::vector<std::string> ffmpeg_base_args();

/// Throws ApiError when `cancelled` says that nobody waits for the work any more.
void stop_if_cancelled(const std::function<bool()>& cancelled);

/// What ffmpeg prints about the parts of a file. `cancelled` as below.
std::string describe_media(const std::filesystem::path& executable, const std::filesystem::path& file,
    const std::function<bool()>& cancelled = {});

/// Runs the program from ensure_media_tools to its end. It is killed when it takes longer than `limit`, when
/// `cancelled`, asked a few times a second, says that nobody waits for it any more, and when this program
/// ends. Throws InternalError with the beginning of what ffmpeg printed, and ApiError when it is cancelled.
void run_ffmpeg(const std::filesystem::path& executable, const std::vector<std::string>& arguments,
    const std::function<bool()>& cancelled = {}, std::chrono::milliseconds limit = std::chrono::minutes(3));
