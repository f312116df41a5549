#pragma once

#include <filesystem>
#include <functional>
#include <optional>
#include <string>
#include <string_view>

#include "base/json.h"
#include "store/data_move.h"

/// The application folder: the profile made absolute, else "Marvellum" in the user's data folder.
/// Throws InternalError.
std::filesystem::path resolve_app_dir(std::optional<std::string_view> profile);

/// Told what went wrong in a start that goes on.
using TellUser = std::function<void(const std::string& text)>;
void tell_standard_error(const std::string& text);

/// Reads, repairs and saves storage.json, makes its folders and carries out a move of the data that
/// was asked for. Returns the settings as saved. Throws InternalError; a damaged storage.json stays as it is.
Json prepare_storage(const std::filesystem::path& app_dir, const CopyProgress& progress = {},
    const TellUser& tell = tell_standard_error);

/// The data folder itself, where the settings name a link to it. Below it links are refused.
std::filesystem::path resolve_data_root(const Json& settings);

/// Equal without regard to letter case and to the kind of separator.
bool is_same_path_ignoring_case(const std::filesystem::path& left, const std::filesystem::path& right);

/// A folder as settings hold it. Throws InternalError for a name that is not valid UTF-8.
std::string path_to_json_string(const std::filesystem::path& path);
