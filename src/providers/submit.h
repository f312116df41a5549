#pragma once

#include <string>

#include "base/json.h"
#include "providers/file_part.h"
#include "providers/route.h"
#include "store/state.h"

/// Sends one submission of a generation to the provider: one picture, one video or one task. Gives the
/// provider's reply, which read_order_answer understands.
///
/// Call it once for each submission, never twice: it is charged. Throws ApiError; only the code
/// "UPSTREAM_REJECTED" means that nothing was started, and only after a MissingPath may the same submission
/// go out once more, in the relay's form. For ADAI the task's id must already stand in the journal's last
/// task.
Json submit_generation_upstream(
    const GenerationFiles& files, const AppState& state, const UpstreamRoute& route, const Json& journal);
