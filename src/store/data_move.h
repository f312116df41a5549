#pragma once

#include <filesystem>

/// Copies a data folder to `target`, which must not exist. Nothing is removed on either side.
void migrate_data_root(const std::filesystem::path& source, const std::filesystem::path& target);

/// A new data folder must be absolute, empty or missing, and apart from the current one.
void validate_new_data_root(const std::filesystem::path& current, const std::filesystem::path& chosen);

/// Data of an earlier installation, copied to the default data folder, which does not exist yet.
void copy_in_legacy_data(const std::filesystem::path& source, const std::filesystem::path& default_data);

/// Carries out the move that the user asked for. Afterwards the data lies in `pending` as well.
void apply_pending_data_root(const std::filesystem::path& current, const std::filesystem::path& pending);
