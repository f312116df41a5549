#pragma once

#include <filesystem>
#include <string>
#include <string_view>

#include "base/json.h"
#include "store/state.h"

/// Records of work on one canvas, "ai-canvases/{canvasId}/{kind}/{requestId}.json". Kinds: "jobs" (edits
/// of a picture), "outpaint", "dataflow-jobs" (speech and transcription).

/// Throws ApiError 400 "画布任务编号无效" unless both ids are UUIDs with hyphens.
std::filesystem::path resolve_canvas_job_path(
    const AppState& state, std::string_view canvas_id, std::string_view kind, std::string_view request_id);

/// The record of a picture edit. Takes the data lock. Throws ApiError: 404 "任务不存在" when it is
/// missing or belongs to another canvas, request or owner.
Json load_canvas_job(AppState& state, std::string_view canvas_id, std::string_view request_id);

/// Writes a whole record. Takes the data lock. Throws InternalError.
void save_canvas_job(AppState& state, const Json& job);
