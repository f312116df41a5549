#pragma once

#include <filesystem>
#include <optional>
#include <string>
#include <string_view>

#include "base/json.h"
#include "store/state.h"

/// app-data.json: the local user, the projects, the history (`generations`, `assets`) and the model
/// settings. It can be large, so it is parsed once and shared; a writer copies it.

/// The document with plain keys. A missing file gives four empty arrays and is not created. A damaged
/// one is copied aside and replaced by the last good copy. Throws InternalError.
SharedJson load_app_data(const DataLock& lock);
/// Takes the data lock itself.
SharedJson load_app_data(AppState& state);

/// Writes app-data.json and its last-good copy, keys protected. Throws InternalError; a document
/// without the right shape is not written.
void save_app_data(const DataLock& lock, Json document);

/// The user clears the key of the record with this `id`. Without this call, a key that reads as empty
/// only because another user protected it stays stored.
void clear_stored_key(const DataLock& lock, std::string_view record_id);

/// The id of the local user, who is created at the first call. Takes the data lock. Throws InternalError.
std::string ensure_local_user(AppState& state);

std::optional<std::string> find_local_user_id(const Json& document);

/// Adds missing ones of the four arrays. Throws InternalError "本机数据格式无效".
void normalize_app_data(Json& document);

/// Where a canvas lies. Throws InternalError "画布编号无效" unless the id is a UUID with hyphens.
std::filesystem::path resolve_canvas_path(const AppState& state, std::string_view canvas_id);
