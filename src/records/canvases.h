#pragma once

#include <cstdint>
#include <memory>
#include <set>
#include <string>
#include <string_view>
#include <vector>

#include "base/json.h"
#include "store/documents.h"
#include "store/state.h"

/// Canvas documents, "ai-canvases/{id}.json". A file is replaced in one step, so reading needs no lock;
/// whoever changes a canvas holds the data lock from the read to the write.

enum class DeletedCanvases { hidden, included };

/// The canvas of that id, whoever owns it. Throws ApiError 404 "画布不存在"; InternalError for a file that
/// cannot be read or is no canvas.
StoredDocument read_canvas_file(const AppState& state, std::string_view id);

/// The same for one owner: the canvases of others, and deleted ones unless asked for, do not exist.
StoredDocument load_owned_canvas(const AppState& state, std::string_view id, std::string_view owner_id,
    DeletedCanvases deleted = DeletedCanvases::hidden);

/// The local user's canvas, for work on its contents. `state` and `revision` are not checked. Throws
/// ApiError 404 "画布不存在" or "本机用户不存在"; InternalError for a file that cannot be read.
SharedJson load_edit_canvas(const DataLock& lock, std::string_view id);
/// Takes the data lock itself.
SharedJson load_edit_canvas(AppState& state, std::string_view id);

/// The element of `state.items` with that id. Throws ApiError 404 "图片不存在".
const Json& find_canvas_item(const Json& canvas, std::string_view item_id);

/// Stores a change: raises `revision` by one and sets `updatedAt`. Returns what is stored. Throws ApiError
/// 400 "画布版本号无效" when there is no higher revision, InternalError when the write fails.
StoredDocument save_canvas(const DataLock& lock, Json canvas);

/// Stores bookkeeping that is no change of the canvas, or a new canvas. Throws InternalError.
StoredDocument write_canvas(const DataLock& lock, Json canvas);

/// A new, empty canvas, not stored yet. `project_id` is a text or null.
Json new_canvas_document(std::string_view owner_id, Json project_id);

/// What lists need of a canvas. It stays in memory while the file is unchanged; whole documents would
/// take too much.
struct CanvasSummary {
    Json fields; // the document without `state`; `published` only if it is an object, without its state
    std::size_t text_size = 0; // of the whole document
    std::size_t item_count = 0; // of state.items
    std::size_t object_count = 0; // of state.objects
    std::size_t node_count = 0; // of state.dataflow.nodes
    std::vector<std::string> node_work_ids; // data.generationId of the nodes
    std::size_t published_item_count = 0;
    Json published_cover; // `assetId` of the first published item that is no "material"
};

/// Names of files below the data folder that a list goes on without. Who deletes something gives no place for
/// them: then one file that cannot be read fails the whole list, since it may name what is to go.
using UnreadableFiles = std::vector<std::string>;

/// The owner's canvases, newest `updatedAt` first. Throws InternalError when the folder, or a canvas without
/// a place among the `unreadable`, cannot be read.
std::vector<std::shared_ptr<const CanvasSummary>> list_user_canvases(const AppState& state,
    std::string_view owner_id, DeletedCanvases deleted = DeletedCanvases::hidden,
    UnreadableFiles* unreadable = nullptr);

/// Puts the stored text of a listed canvas at the end of an answer. Throws InternalError.
void append_canvas_text(const AppState& state, const CanvasSummary& canvas, std::string& answer);

/// The limits of a state that comes from outside. Throws ApiError 400.
void validate_canvas_state(const Json& canvas_state);

/// Adds the id of every asset that the value names: `assetId`, `maskAssetId`, `assetIds`, `imageVersions`
/// and the like, at every depth.
void collect_referenced_asset_ids(const Json& value, std::set<std::string>& ids);
