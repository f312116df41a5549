#pragma once

#include <filesystem>
#include <stop_token>
#include <string_view>

#include "store/state.h"

/// What a file was to be called that has its temporary name still; empty for all other names. The extension
/// of a media file is missing.
std::string_view find_final_name(std::string_view temporary_name);

/// Removes what writes have left behind that were cut off before `start`, when this program began. Journals
/// that hold a paid answer have got their places by then (finish_journal_writes).
void remove_leftovers(
    const AppState& state, std::filesystem::file_time_type start, const std::stop_token& stop);
