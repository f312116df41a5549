#pragma once

#include <filesystem>
#include <functional>
#include <memory>
#include <string>

#include "base/json.h"
#include "library/folder.h"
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
    std::filesystem::path root; // as it was chosen
    std::string author_name; // under which this installation publishes
    std::string publisher_id; // tells whose items are one's own
    std::shared_ptr<ShareWorker> worker;
    SharedFolder folder; // for use within steps

    /// Returns what `step(folder)` does, and throws as ShareWorker::run. The step may go on after the request
    /// has ended: it holds copies, no references.
    template <class Step>
    auto reach(Step step, const std::function<bool()>& is_unwanted = {}) const
    {
        return worker->run([folder = folder, step = std::move(step)](
                               const auto& progress) { return step(folder.with(progress)); },
            is_unwanted);
    }

    /// The same for a step that reads a record and changes it: one after the other.
    template <class Step>
    auto change(Step step) const
    {
        return reach([worker = worker, step = std::move(step)](const SharedFolder& folder) {
            const std::lock_guard lock(worker->changes);
            return step(folder);
        });
    }
};

/// Takes the data lock. Throws ApiError 400: no library is set, its folder does not answer within seconds, it
/// is no library. InternalError when the publisher id cannot be stored.
LibraryContext open_shared_library(AppState& state);

/// An absolute path to a folder below the root of the file system, without "..".
bool is_valid_library_root(const std::filesystem::path& path);

inline constexpr const char* library_manifest_name = "library-manifest.json";
inline constexpr const char* library_folders[] = {"items", "assets", "thumbs"};

/// Throws ApiError 400 for a manifest that this program does not understand, else InternalError.
void check_library_manifest(const SharedFolder& folder);

/// storage.json, where the place of the library stands; an empty object when it is missing. A writer holds
/// the data lock. Throws ApiError 400 "无法读取保存位置设置".
Json read_storage_settings(const AppState& state);

/// Throws InternalError.
void write_storage_settings(const DataLock& lock, const Json& settings);
