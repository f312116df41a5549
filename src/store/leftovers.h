#pragma once

#include <filesystem>
#include <stop_token>

#include "store/state.h"

/// Removes what writes have left behind that were cut off before `start`, when this program began. Journals
/// of generations stay: the answer to a paid order may lie there under its temporary name.
void remove_leftovers(
    const AppState& state, std::filesystem::file_time_type start, const std::stop_token& stop);
