#pragma once

#include <array>

#include "base/json.h"

/// The shapes that pictures and films of a plan may have, beside "auto".
inline constexpr std::array plan_aspect_ratios{"1:1", "16:9", "9:16", "4:3", "3:4", "3:2", "2:3"};

/// Whether a value has the keys, types and limits of a plan, at every depth. Fills in what may be left out,
/// takes away what a plan does not know, and makes numbers of those written as texts.
bool fit_plan_shape(Json& plan);

/// True when the plan would change or run something on the canvas.
bool has_canvas_operations(const Json& plan);
