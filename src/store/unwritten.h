#pragma once

#include <cstddef>
#include <exception>
#include <filesystem>
#include <functional>
#include <string_view>

#include "base/json.h"
#include "store/state.h"

/// What the disk does not take for a moment: it is full, or its network folder is away. It may have been paid
/// and exist nowhere else. So it stays in memory, is tried again every two seconds and at the end of the
/// program, and counts as unfinished work until it is written.

/// True when the same may succeed later, without anybody changing what is to be written.
bool is_disk_refusal(const std::exception& error);

/// Writes the content of one file. What it throws is tried again, except for an ApiError: that says that
/// nobody wants the content any more.
using WriteContent = std::function<void()>;

/// Keeps content until `write` has succeeded. It takes the place of what was kept for the path before.
/// `value` is what readers get instead of the file; null when they have to wait.
void keep_unwritten(AppState& state, const std::filesystem::path& path, SharedJson value, WriteContent write);

/// Null when the file says all that is known.
SharedJson find_unwritten(const AppState& state, const std::filesystem::path& path);

/// For whoever has written something newer.
void forget_unwritten(const AppState& state, const std::filesystem::path& path);

/// How much waits below a folder or at a path.
std::size_t count_unwritten(const AppState& state, const std::filesystem::path& path);

/// Tries once to write what waits for the path. Throws why it has to wait on; does nothing when nothing
/// waits.
void write_unwritten(AppState& state, const std::filesystem::path& path);

/// Tries once to write all of it. To be called before the program ends.
void write_unwritten(AppState& state);

/// Writes a JSON file of the data folder and never in its place, should that go away at this very moment.
/// Throws InternalError.
void write_surely(const AppState& state, const std::filesystem::path& path, const Json& value);

/// The same, but keeps it until the disk takes it.
void write_or_keep(
    AppState& state, const DataLock& lock, const std::filesystem::path& path, const Json& value);
