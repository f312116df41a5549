#pragma once

#include <filesystem>
#include <functional>

/// Told after each file how much of a copy is there, from 0 to 1. A large one takes minutes.
using CopyProgress = std::function<void(double done)>;

/// Copies what lies in a data folder to `target`, an empty folder. Nothing is removed on either side.
void migrate_data_root(const std::filesystem::path& source, const std::filesystem::path& target,
    const CopyProgress& progress = {});

/// True for a folder that this program, on whichever computer, has kept its data in. Unfinished copies are
/// none.
bool is_data_folder(const std::filesystem::path& folder);

/// A new data folder must be absolute and apart from the current one, and empty or missing, or a data folder
/// already. Throws InternalError.
void validate_new_data_root(const std::filesystem::path& current, const std::filesystem::path& chosen);

/// Data of an earlier installation, copied to the default data folder, which does not exist yet.
void copy_in_legacy_data(const std::filesystem::path& source, const std::filesystem::path& default_data,
    const CopyProgress& progress);

/// Carries out the move that the user asked for: `save_settings` is called when all data lies in `pending` as
/// well, and makes the settings name it. After a failure the data lies in `current` only. Killed at any
/// moment and called again, it goes on.
void apply_pending_data_root(const std::filesystem::path& current, const std::filesystem::path& pending,
    const CopyProgress& progress, const std::function<void()>& save_settings);

/// Once the settings name the new folder.
void end_data_move(const std::filesystem::path& data_root);
