#pragma once

#include <filesystem>
#include <stop_token>
#include <string_view>

#include "store/state.h"

/// What a file was to be called that has its temporary name still; empty for all other names. The extension
/// of a media file is missing.
std::string_view find_final_name(std::string_view temporary_name);

/// Lies in the folder of a canvas for as long as the canvas itself is not stored (records/new_canvas.h).
inline constexpr std::string_view unfinished_canvas_marker = ".unfinished";

/// Removes what writes have left behind that were cut off before `start`, when this program began: files of
/// the data and of the profile, and canvases that were never stored. Journals that hold a paid answer have
/// got their places by then (finish_journal_writes).
void remove_leftovers(
    const AppState& state, std::filesystem::file_time_type start, const std::stop_token& stop);
/// The same for files that lie in this folder.
void remove_leftovers_in(const std::filesystem::path& folder, std::filesystem::file_time_type start);
