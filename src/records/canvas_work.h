#pragma once

#include <string_view>

#include "store/state.h"

/// True while work on the canvas is unfinished: an edit, an outpainting, speech or a generation that names
/// it. Takes no lock; a caller that acts on the answer holds it. Throws InternalError when a record cannot
/// be read.
bool check_canvas_pending_jobs(AppState& state, std::string_view canvas_id);
