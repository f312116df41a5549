#pragma once

#include "base/json.h"

/// Whether a value has the keys, types and limits of a plan, at every depth. Fills in what may be left out.
bool fit_plan_shape(Json& plan);

/// True when the plan would change or run something on the canvas.
bool has_canvas_operations(const Json& plan);
