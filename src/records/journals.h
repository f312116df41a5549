#pragma once

#include <filesystem>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "base/json.h"
#include "store/state.h"

/// The journal of a generation: what was ordered, which tasks and results came back, what was saved. It
/// is on disk before anything is sent to a provider, so that no work is ever ordered twice. One file
/// per request in "image-generation-journals", named by its `key`. Unknown keys are kept.
///
/// Who began it. All of this is in every journal (new_journal):
///     version             1
///     key                 hash_id_pair(userId, requestId)
///     userId, requestId   one request of one user; the client chose the id
///     generationId        of the work in the history
///     instance            the run of the program that made it (process_instance_id)
///     submittedAt, updatedAt
///     inputAssets         the pictures it starts from, as records of the history
///
/// What was ordered (generation/run.cpp):
///     modelId, modelName, prompt, aspectRatio, resolution, quantity, projectId, reusedFromGenerationId
///     mediaKind           "image" or "video"
///     nativeProvider      the route that it went (build_route_snapshot), for later questions
///     mainRefusal         why the connections before that one couldn't take it; missing for the first
///     nativeOptions       further choices of the form, all texts
///     billingMode         "hosted" or "byok", the user's own key
///     unitPriceYuan       of one result, as the user's settings say; null when they don't
///     unitPrice, skipQuota    0 and true, for older versions
///     nativeSubmissionIndices     the submissions that were sent, each noted before
///     submissionStarted   true from the first of them on
///     ledgerTxId, costCents, costPoints   what hosted answers cost (merge_hosted_billing)
///
/// For edits of a picture (generation/edit_inputs.cpp):
///     aiCanvasId          the canvas whose job has the same request id
///     nativeOutputSize    "{width}x{height}", where the source decides on it
///     sentFrame           where the source lies in the picture that was sent (providers/fit_pictures.h)
///     outpaint            the margins
///     localEdit, localSourcePath      the selection, and the source that the answer is put back into
///     precisionDiagnosticInput        the picture that was sent
///
/// What came of it:
///     state               see below
///     errors              texts for the user; one that is there does not end the work
///     outcomeUnknown      true when an order may have been accepted and nothing usable was answered
///     serviceWords        what the service itself said then; often missing
///     tasks               at most one for each submission (generation/run.cpp, results/query.cpp):
///         index           its submission
///         taskId, pollingUrl, relayId, nativeProvider     how to ask for it
///         state           "failed", else missing
///         unlisted        true while the provider does not know it
///         doubt           why nobody can say what became of it; it may be asked for again
///         refusedSince    since when all questions for it were refused
///     outputs             the results (results/download.cpp, results/save.cpp):
///         index           output_number
///         latencyMs       0, for older versions
///         pendingImageUrl     its address, or the data URL that came inside the answer
///         provisionalPath     the fetched file, beside the journal until the history has the result
///         savedAsset, savedPoster     its file in the history, and the still picture of a film
///         cutoutRejected      true when it was ordered as a cut-out and is none
///         digest              of the fetched file
///         unreadable          why it is no picture
///         isCover             true when a picture came in place of a film
///         isCopy              true when the same answer had that file already. Such a result has no address
///                             any more, nor has a cover once the film beside it is there (is_left_out)
///     historySaved        true when the history has the work
///     lastRecoveryError   why the provider could not be asked the last time
///
/// Only for a film made again at 2K (generation/regenerate.cpp) and tasks of older versions:
///     regeneration, nativeRegenerationAttempt, submissionError, retryAllowed
///     legacyPendingDownloads, legacyH3Id, legacyOutputTaskIds     name the lists that older versions read
///
/// `state` is
///     "running"       from the first write on, while the orders are sent. A journal that says so while
///                     nothing is ordered for it (records/running.h) was cut off.
///     "ready"         all orders are sent, or a task is known. Something may still arrive.
///     "finalized"     with `historySaved`: the history has all that will come. Nothing is asked any more.
/// Who orders leads from the first to the second, recover_generation (results/recover.h) from both to the
/// last.

/// A journal of state "running", without any result. Who orders adds the rest.
Json new_journal(std::string_view user_id, std::string_view request_id);

/// Throws ApiError 400 "生成任务标识无效" for a malformed request id.
std::filesystem::path resolve_journal_path(
    const AppState& state, std::string_view user_id, std::string_view request_id);

/// Nothing when there is no such journal. One that is damaged or belongs elsewhere gives 400 and stays as
/// it is. Needs no lock: a journal is replaced in one step, and one with results inside takes a second
/// to read.
std::optional<Json> load_generation_journal(
    const AppState& state, std::string_view user_id, std::string_view request_id);

/// The journal with that path. Throws InternalError.
Json read_journal(const AppState& state, const std::filesystem::path& path);

/// Writes the journal, then its call log and the lists that older works keep beside it. Takes the data
/// lock. The journal is unchanged afterwards, but must not be read by others meanwhile: results that
/// came inside an answer are written without copying them.
/// What is known by now may exist nowhere else. So where the disk does not take it, the journal stays in
/// memory and is read from there until it is written (store/unwritten.h). Returns false then.
bool save_generation_journal(AppState& state, Json& journal);

/// The same before an order, which must not be sent unless its journal is on disk: throws InternalError
/// instead of keeping it.
void write_generation_journal(AppState& state, Json& journal);

/// As save_generation_journal for the very first write, which has no call log yet. Wants the lock, since
/// the caller has just made sure that there is no such journal.
void write_new_journal(const DataLock& lock, const std::filesystem::path& path, Json& journal);

/// One id for this run of the program. Journals carry it, so that a restart shows.
const std::string& process_instance_id();

/// "image" or "video": what was ordered.
std::string journal_media_kind(const Json& journal);

/// The file of the result is here, whatever became of it then.
bool is_output_delivered(const Json& output);

/// The address is known, but neither is the file downloaded nor saved.
bool is_output_undelivered(const Json& output);

/// Nothing more is to come of it, and it was not paid.
bool is_left_out(const Json& output);

/// True when the order was cut off before the provider gave a result or a task: nothing can be expected of it
/// any more, unless a request is placing it right now (records/running.h).
bool is_journal_interrupted(const Json& journal);

/// True for what a killed program left of a request before it sent anything. A film made again at 2K doesn't
/// say whether it was sent: there the doubt stays.
bool is_journal_unsent(const Json& journal);

/// Removes the file of such a journal; false when there is another by now.
bool remove_unsent_journal(const DataLock& lock, const Json& journal);

/// A program that was killed leaves what it was writing under a temporary name. Puts such a journal in its
/// place when it is whole and holds a result or a task that its file lacks. To be called before the first
/// request.
void finish_journal_writes(const DataLock& lock);

/// What is known of a journal without reading it again.
struct JournalFacts {
    std::filesystem::path path;
    std::string problem; // why the file cannot be read; empty for a sound one
    bool identified = false; // version, user, request and key fit each other and the file's name
    bool valid = false; // load_generation_journal accepts it
    std::string user_id;
    std::string generation_id;
    std::string canvas_id;
    std::string state;
    std::string submitted_at;
    bool interrupted = false; // is_journal_interrupted
    bool is_unfinished = false; // it has not ended, and is not saved or has tasks that brought nothing yet
    bool has_tasks = false;
    bool has_outputs = false;
    bool has_undelivered = false;
    std::string recovery_error; // its `lastRecoveryError`
    bool is_unwritten = false; // the disk does not take it: it is in memory only
};

/// The facts of one journal, read again only when its file has changed. Nothing when there is none.
std::optional<JournalFacts> find_journal_facts(const AppState& state, const std::filesystem::path& path);

/// The same for the journal of a request.
std::optional<JournalFacts> find_request_journal_facts(
    const AppState& state, std::string_view user_id, std::string_view request_id);

/// The journal of a generation, if it has been read or written in this run of the program. Spares going
/// through all journals.
std::optional<JournalFacts> find_known_journal(
    const AppState& state, std::string_view user_id, const std::string& generation_id);

/// The facts of all journals in a folder of the data root, in the order of their names. Only new and
/// changed files are read. `folder` is "image-generation-journals" or "video-generation-journals".
/// Throws InternalError when the folder cannot be listed.
std::vector<JournalFacts> list_journal_facts(const AppState& state, std::string_view folder);

/// Reads all journals once after a start, so that they are known from then on. Whoever asks for all of them
/// with the data lock held does this before: on a slow disk it takes long, and everybody else would wait.
/// What can't be read is tried again the next time.
void read_all_journals(const AppState& state);
