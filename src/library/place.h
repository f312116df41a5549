#pragma once

#include <filesystem>
#include <string>

#include "base/json.h"
#include "store/state.h"

/// The shared library is a folder that several machines may use at once:
///
///     library-manifest.json      marks it as a library
///     items/{id}.json            a record for each item, {id}.deleted once it is deleted
///     assets/{sha256}.{ext}      media and graphs of templates
///     thumbs/{sha256}.webp       their thumbnails
///
/// It is opened anew for each request, so that a changed setting and a vanished folder take effect at once.

struct LibraryContext {
    std::filesystem::path root;
    std::string author_name; // under which this installation publishes
    std::string publisher_id; // tells this installation from all others; empty before it has published
};

/// Throws ApiError 400: no library is set, its folder does not answer within seconds, it is no library.
LibraryContext open_shared_library(const AppState& state);

/// True when the folder answers within seconds. A call to a network share that hangs does not return for
/// minutes.
bool is_library_root_answering(const AppState& state, const std::filesystem::path& root);

/// The publisher id, which is made and stored at the first call. Takes the data lock. Throws ApiError, else
/// InternalError when the settings cannot be written.
std::string ensure_shared_publisher_id(AppState& state, const LibraryContext& library);

/// An absolute path to a folder below the root of the file system, without "..".
bool is_valid_library_root(const std::filesystem::path& path);

/// True for the content of a manifest that this program understands.
bool is_library_manifest(const Json& manifest);

std::filesystem::path library_manifest_path(const std::filesystem::path& root);

/// storage.json, where the place of the library stands; an empty object when it is missing. A writer holds
/// the data lock. Throws ApiError 400 "无法读取保存位置设置".
Json read_storage_settings(const AppState& state);

/// Throws InternalError.
void write_storage_settings(const DataLock& lock, const Json& settings);
