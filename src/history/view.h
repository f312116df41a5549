#pragma once

#include <cstddef>
#include <string>
#include <string_view>
#include <vector>

#include "base/json.h"

/// Works as the history page gets them: generations and canvases in one shape, that of a generation.

/// The user's generation unless it was deleted; null when there is none.
const Json* find_live_generation(
    const Json& document, std::string_view user_id, std::string_view generation_id);

/// Stored generations with their files and all that the page expects. The files of all of them are found in
/// one pass.
std::vector<Json> build_history_entry_views(
    const std::vector<const Json*>& generations, const Json& document);
Json build_history_entry_view(const Json& generation, const Json& document);

/// All but `aiCanvas`, the canvas itself. `canvas` needs no `state`.
Json build_canvas_history_entry(const Json& canvas, std::size_t item_count, const Json& document);

/// The entry's text up to the place where the stored text of the canvas and a "}" follow. Canvases can be
/// large, so they are not parsed and written again.
std::string begin_canvas_entry_text(const Json& entry);
