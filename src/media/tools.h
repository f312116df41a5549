#pragma once

#include <filesystem>
#include <optional>

#include "base/json.h"
#include "store/state.h"

/// ffmpeg, which works on sound and video. It is fetched at its first use and kept below the data root. The
/// system's own is copied at once, and again whenever the system has another one; it runs itself where the
/// data lies on a disk without programs.

/// The program, checked anew for every use. When it is missing its download starts. Throws ApiError:
/// 503 with the code MEDIA_TOOLS_REQUIRED until it is there.
std::filesystem::path ensure_media_tools(AppState& state);

/// The program if it is there and sound. Throws InternalError.
std::optional<std::filesystem::path> find_media_tools(const AppState& state);

/// Does nothing while a download runs. Replaces a program that is there. Throws InternalError.
void start_media_tools_download(AppState& state);

/// True while the media tools are being downloaded or checked.
bool is_media_tools_download_active(const AppState& state);

/// {"status": "missing", "downloading", "verifying", "ready" or "error", "ready", "receivedBytes",
/// "totalBytes", "progress" (0 to 1), "error", "version"}. Starts no download. Throws InternalError.
Json describe_media_tools(const AppState& state);
