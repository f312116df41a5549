#pragma once

#include <cstdint>
#include <filesystem>
#include <functional>

#include "media/manifest.h"

/// What a download tells and asks while it runs.
struct DownloadProgress {
    std::function<void(std::uint64_t received)> on_bytes;
    std::function<void()> on_verifying;
    std::function<bool()> cancelled;
};

/// Fetches what the manifest describes and puts it at `target`, in place of an older file, once its size and
/// digest are right. Nothing of a failed download stays. Throws InternalError.
void download_media_tool(
    const MediaManifest& manifest, const std::filesystem::path& target, const DownloadProgress& progress);
