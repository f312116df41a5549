#pragma once

#include <filesystem>
#include <functional>
#include <optional>
#include <set>
#include <string>
#include <string_view>

#include "base/json.h"
#include "store/state.h"
#include "store/works.h"

/// app-data.json in two parts, each read once and shared; a writer copies. The works of the history
/// (`generations`, `assets`) can be many, see store/works.h. All the rest is one small document: the local
/// user, the projects, the model settings and what other versions keep there. Saving one part leaves the
/// other as it is, also in memory: who works something out from a document keeps it for as long as he gets
/// the same pointer.

/// The document with plain keys. A file that is missing or damaged is replaced by the last good copy; a
/// damaged one is copied aside before. Where that copy is missing, too, there are empty lists, and no file is
/// made. Throws InternalError, also while the data folder is away (store/data_folder.h).
SharedJson load_app_data(const DataLock& lock);
SharedWorks load_works(const DataLock& lock);
/// The same, taking the data lock.
SharedJson load_app_data(AppState& state);
SharedWorks load_works(AppState& state);

/// A copy in which keys that another user has protected are not empty, but as they are stored: for whoever
/// moves keys to other places. Saving it keeps them there.
Json load_app_data_with_locked_keys(const DataLock& lock);

using WorksChange = std::function<void(Works& works)>;

/// Write app-data.json and its last-good copy, keys protected. Throw InternalError; a document without the
/// right shape is not written.
void save_app_data(const DataLock& lock, Json document);
/// Saves what `change` does with the works. Pointers to records are not valid any more afterwards, except for
/// those who still hold the SharedWorks: they keep the state that they have.
void change_works(const DataLock& lock, const WorksChange& change);
void save_app_data(const DataLock& lock, Json document, const WorksChange& change);

/// The user clears the key of the record with this `id`. Without this call, a key that reads as empty
/// only because another user protected it stays stored.
void clear_stored_key(const DataLock& lock, std::string_view record_id);

/// The ids of records with a key that is stored, but was protected by another user or on another computer.
std::set<std::string> list_locked_records(const DataLock& lock);

/// The id of the local user, who is created at the first call: as the one whom the canvases name
/// that are there, if any. Takes the data lock. Throws InternalError.
std::string ensure_local_user(AppState& state);

std::optional<std::string> find_local_user_id(const Json& document);
