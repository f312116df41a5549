#pragma once

#include <cstdint>
#include <filesystem>
#include <string>
#include <string_view>

#include "store/state.h"

/// What lies in the data folder, AppState::data_root:
///
///     app-data.json                      the history (store/works.h), the settings and all else of the user
///     app-data.json.last-good.bak        its state before the last change
///     app-data.json.corrupt.*, app-data.backup-before-import, app-data.v*.bak*.json     older states
///     uploads/, generated/, videos/      the files of works
///     comment-videos/, refer/, refer-lib/    the same from older versions
///     ai-canvases/CANVAS.json            a canvas, and in the folder ai-canvases/CANVAS/
///         assets/ID.EXTENSION            its files, each with a record ID.json (records/canvas_assets.h)
///         jobs/, outpaint/, dataflow-jobs/    ID.json: work on it (records/jobs.h)
///         subject-calls/ID.json          searches for subjects that were paid
///         audio-cache/KEY.wav            edited sounds, made again when missing; ASSET.json has their keys
///         thumbnails/ASSET.webp          small copies of large pictures, made again when missing
///         storage-cleanup.json           files that are still to be removed with the canvas
///     image-generation-journals/KEY.json     what was ordered, with results beside it (records/journals.h)
///     video-generation-journals/         the same from older versions
///     minimax-h3-recovery-tasks.json     films that older versions ordered
///     pending-image-downloads/ID.json    what older versions have to know of results on their way
///     call-logs/DAY/ID.json, token-usage/DAY/ID.json     for the statistics
///     history-storage-cleanup/ID.json    files that are still to be removed with a work
///     media-posters/DIGEST-2.jpg         frames of films, made again when they are missing
///     media-tools/, media-temp/          ffmpeg, and its unfinished work
///     wallet.bin, wallet-ledger.bin      the hosted account, encrypted
///     .image-content/DIGEST.blob         further names of files with equal contents
///     .local-migrations/                 one empty file for each repair of old settings that is done
///     .in-use                            empty, locked while a program uses the folder (store/folder_lock.h)
///
/// Names are relative to the data folder with "/" between their parts, as records keep them.

/// The path of a name. Throws InternalError when it leads out of the data folder or over a link, and as
/// require_data_folder.
std::filesystem::path data_path(const AppState& state, std::string_view name);

/// A network folder or a disk may go away while the program runs, and leave an empty folder in its place or
/// none. Nothing is read or written there until app-data.json or its copy is back. Throws InternalError,
/// which names the folder. Asks for these files alone: the same disk is another device after it was mounted
/// again.
void require_data_folder(const AppState& state);

/// app-data.json was there when this run began, or the run has written it. Before that, a folder without it
/// is a new one.
void note_data_folder(const AppState& state);

/// True for "{UUID}.json", the name of nearly all records.
bool is_record_name(std::string_view name);

namespace data_names {

inline constexpr std::string_view app_data = "app-data.json";
inline constexpr std::string_view last_good_app_data = "app-data.json.last-good.bak";
inline constexpr std::string_view canvases = "ai-canvases";
inline constexpr std::string_view journals = "image-generation-journals";
inline constexpr std::string_view older_video_journals = "video-generation-journals";
inline constexpr std::string_view older_video_tasks = "minimax-h3-recovery-tasks.json";
inline constexpr std::string_view call_logs = "call-logs";
inline constexpr std::string_view token_usage = "token-usage";
inline constexpr std::string_view history_cleanup = "history-storage-cleanup";
inline constexpr std::string_view posters = "media-posters";
inline constexpr std::string_view media_temp = "media-temp";
inline constexpr std::string_view media_tools = "media-tools";
inline constexpr std::string_view wallet = "wallet.bin"; // the gateway's answer to the login
inline constexpr std::string_view wallet_ledger = "wallet-ledger.bin"; // the last first page of the ledger
inline constexpr std::string_view equal_contents = ".image-content";
inline constexpr std::string_view migrations = ".local-migrations";

/// Throws InternalError "画布编号无效" unless the id is a UUID.
std::string canvas(std::string_view canvas_id);
/// A folder of a canvas, or one of its records: `place` is "assets", "jobs" and so on.
std::string of_canvas(std::string_view canvas_id, std::string_view place);
std::string of_canvas(std::string_view canvas_id, std::string_view place, std::string_view record_id);
/// A journal, and the files beside it: a result as the provider gave it, and the picture that an edit sent.
std::string journal(std::string_view key);
std::string journal_result(std::string_view key, std::uint64_t output_index);
std::string journal_sent_picture(std::string_view key);
/// One record of a folder such as call_logs: "{folder}/{day}/{id}.json".
std::string of_day(std::string_view folder, std::string_view day, std::string_view id);
std::string pending_download(std::string_view generation_id);
/// A result of a generation as the history keeps it, in `folder`. The same one always gets the same name, so
/// that a second try replaces what the first has left.
std::string stored_result(std::string_view folder, std::string_view generation_id, std::uint64_t output_index,
    std::string_view extension);
/// Names that are still free, for what a user or a request brought in and for what was made here.
std::string new_upload(std::string_view extension);
std::string new_generated(std::string_view extension);

}
