#pragma once

#include <cstddef>
#include <string>
#include <string_view>

#include "base/json.h"
#include "store/works.h"

/// Works as the history page gets them: generations and canvases in one shape, that of a generation.

/// A stored generation with its files and all that the page expects.
Json build_history_entry_view(Json generation, const Works& works, const Json& document);

/// All but `aiCanvas`, the canvas itself. `canvas` needs no `state`.
Json build_canvas_history_entry(const Json& canvas, std::size_t item_count, const Json& document);

/// The entry's text up to the place where the stored text of the canvas and a "}" follow. Canvases can be
/// large, so they are not parsed and written again.
std::string begin_canvas_entry_text(const Json& entry);
