#pragma once

#include <string_view>

#include "base/json.h"
#include "records/canvases.h"
#include "store/state.h"

/// Changes what the history shows of a canvas: `isFavorite`, `historyDeleted`, `publicTitle`,
/// `publicProjectName`, `publicProjectType`, `publicDrawingType`; other keys of the patch are ignored.
/// `historyDeleted` true deletes the canvas for good, with its files; those that cannot be removed now are
/// left to the background. Takes the data lock. Returns what is stored. Throws
/// ApiError: 404 "画布不存在", 404 "作品已删除", 400 "参数无效", 409 while the canvas has unfinished work.
StoredDocument patch_canvas_flags(
    AppState& state, std::string_view canvas_id, const Json& patch, DeletedCanvases deleted);
