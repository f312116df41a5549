#pragma once

#include <cstdint>
#include <filesystem>
#include <string>

#include "store/state.h"

/// The one ffmpeg that the program installs.
struct MediaManifest {
    std::string release;
    std::string platform;
    std::string url;
    std::filesystem::path system_program; // of which the installed one is a copy; empty for a download
    std::uint64_t bytes = 0;
    std::string sha256;
    std::string executable; // its file name once installed
};

/// From the JSON file that LUMETRA_MEDIA_MANIFEST names, else the built-in one. For a "file:" address the
/// size and the digest are those of that file, since the system's updates change it; `bytes` is 0 when it
/// is missing. Throws InternalError.
MediaManifest load_media_manifest(const AppState& state);

/// Where it is installed below the data root. Throws InternalError.
std::filesystem::path locate_media_tool(const AppState& state, const MediaManifest& manifest);

/// Hashes the whole file. Throws InternalError unless it is exactly what the manifest describes.
void verify_media_tool(const std::filesystem::path& path, const MediaManifest& manifest);
