#pragma once

#include <filesystem>
#include <string>
#include <string_view>

#include "base/json.h"
#include "store/state.h"

/// Files that belong to one canvas, "ai-canvases/{canvasId}/assets/{assetId}.{extension}", each with a
/// record {id, canvasId, ownerId, mimeType, fileName} beside it. They are never changed once stored.

/// Stores a file for a canvas that the caller has loaded, and returns its record. Takes no lock; hold it
/// so that the canvas is not deleted meanwhile. Throws ApiError 400 "不支持的素材格式", else InternalError.
Json store_canvas_asset(
    const AppState& state, const Json& canvas, std::string_view bytes, std::string_view mime_type);

/// As store_canvas_asset for callers without the lock, such as those who loaded the canvas before a long
/// piece of work. Stores nothing when the canvas is gone by now. With an `id` that is stored already, that
/// asset is the one. Takes the data lock. Throws ApiError 404 "画布不存在" as well.
Json add_canvas_asset(AppState& state, const Json& canvas, std::string_view bytes, std::string_view mime_type,
    std::string id = {});

/// For whoever has stored it, as long as no canvas names it yet.
void remove_canvas_asset(const AppState& state, const Json& record);

/// The record of an asset whose file is there. The caller compares `ownerId`. Takes no lock. Throws ApiError
/// 404 "素材不存在", else InternalError.
Json load_canvas_asset(const AppState& state, std::string_view canvas_id, std::string_view asset_id);

/// The same after the program was killed between storing a file and writing its record, which whoever noted
/// the id beforehand can make up for. Throws ApiError 404 "素材不存在" without a file.
Json restore_canvas_asset(
    const DataLock& lock, const Json& canvas, std::string_view mime_type, const std::string& asset_id);

/// Where the file of a record lies. Throws InternalError.
std::filesystem::path canvas_asset_path(const AppState& state, const Json& record);

/// For results of work on a canvas: stores the file if the canvas is still there and returns its record.
/// `id` is for whoever has noted it before, and finds what is stored already; else the asset gets a new one.
/// Takes the data lock. Throws InternalError.
Json save_edit_asset(AppState& state, const Json& canvas, std::string_view bytes, std::string_view mime_type,
    std::string id = {});

/// The same for a file that is stored already, such as one of the history. It is not read for that.
Json share_edit_asset(AppState& state, const Json& canvas, const std::filesystem::path& file,
    std::string_view mime_type, std::string id = {});

/// A source of work on a canvas: the file, if the canvas is still there. Takes the data lock. Throws
/// ApiError: 404 "素材不存在", 404 "素材不存在或无权访问" and others.
struct EditAssetFile {
    Json record;
    std::filesystem::path path;
    std::uint64_t size = 0;
};
EditAssetFile find_edit_asset(AppState& state, const Json& canvas, std::string_view asset_id);

/// Throws InternalError.
std::string read_edit_asset_file(const EditAssetFile& asset);

/// Both at once.
struct EditAsset {
    Json record;
    std::string bytes;
};
EditAsset read_edit_asset(AppState& state, const Json& canvas, std::string_view asset_id);
