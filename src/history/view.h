#pragma once

#include <cstddef>
#include <string>
#include <string_view>

#include "base/json.h"
#include "store/works.h"

/// Works and canvases as the history page gets them, in one shape: that of a work.

/// A stored work with its files and all that the page expects.
Json build_history_entry_view(Json work, const Works& works, const Json& document);

/// With null as `aiCanvas`, where the canvas itself belongs. `canvas` needs no `state`.
Json build_canvas_history_entry(const Json& canvas, std::size_t item_count, const Json& document);

/// The text of a canvas's entry before and after the canvas itself. Canvases can be large, so they are not
/// parsed and written again: their stored text goes in between.
struct CanvasEntryText {
    explicit CanvasEntryText(const Json& entry);

    std::string before;
    std::string after;
};
