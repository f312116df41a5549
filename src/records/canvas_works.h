#pragma once

#include <memory>
#include <string>
#include <string_view>
#include <vector>

#include "base/json.h"
#include "records/canvases.h"
#include "store/state.h"
#include "store/works.h"

/// What the picture edits of a canvas have produced, by the records of their jobs. Only the fields of the
/// canvas outside of its `state` are asked for. Takes no lock; a caller that acts on the answer holds it.
/// Throws InternalError when a record cannot be read, "画布生成回执无效，已保留等待核对" when a journal does
/// not fit its job.
WorkIds collect_job_work_ids(const AppState& state, const Json& canvas);

/// All works that the canvases use: by their lists, their nodes and their jobs. The same holds for
/// lock and failures; with a place among the `unreadable`, jobs that cannot be read count as none.
WorkIds collect_canvas_work_ids(const AppState& state,
    const std::vector<std::shared_ptr<const CanvasSummary>>& canvases, UnreadableFiles* unreadable = nullptr);
