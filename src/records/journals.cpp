#include "records/journals.h"

#include <algorithm>
#include <functional>
#include <iostream>
#include <map>
#include <memory>
#include <mutex>
#include <unordered_map>

#include "base/error.h"
#include "base/hash.h"
#include "base/ids.h"
#include "base/parallel.h"
#include "base/time.h"
#include "records/call_log.h"
#include "records/h3_tasks.h"
#include "records/jobs.h"
#include "records/pending_downloads.h"
#include "store/data_folder.h"
#include "store/files.h"
#include "store/leftovers.h"
#include "store/unwritten.h"

namespace {

bool is_request_id(std::string_view id)
{
    const auto allowed = [](char c) {
        return (c >= 'a' && c <= 'z') || (c >= 'A' && c <= 'Z') || (c >= '0' && c <= '9') || c == '-'
            || c == '.' || c == ':' || c == '_';
    };
    return !id.empty() && id.size() <= 200 && std::all_of(id.begin(), id.end(), allowed);
}

bool is_text(const Json& value, std::string_view text)
{
    return value.is_string() && value.get_ref<const std::string&>() == text;
}

bool is_journal_of(const Json& journal, std::string_view user_id, std::string_view request_id)
{
    return json_equal(get_json_member(journal, "version"), 1)
        && is_text(get_json_member(journal, "userId"), user_id)
        && is_text(get_json_member(journal, "requestId"), request_id)
        && is_text(get_json_member(journal, "key"), hash_id_pair(user_id, request_id));
}

bool has_lists(const Json& journal)
{
    return get_json_member(journal, "outputs").is_array() && get_json_member(journal, "tasks").is_array();
}

/// A result can come inside an answer, as a data URL of many megabytes, and the journal is saved a
/// dozen times while it holds it. Such texts need no escaping, so they are taken out while the rest is
/// written as JSON, and are written between the pieces of that as they are.
class LongTexts {
public:
    explicit LongTexts(Json& journal)
    {
        if (!journal.is_object() || !journal.contains("outputs")) return;
        for (Json& output : journal["outputs"]) {
            if (!output.is_object() || !output.contains("pendingImageUrl")) continue;
            Json& url = output["pendingImageUrl"];
            if (!url.is_string() || !is_long_and_plain(url.get_ref<const std::string&>())) continue;
            taken_.push_back({&url, {}, mark_ + std::to_string(taken_.size()) + "#"});
            std::swap(url.get_ref<std::string&>(), taken_.back().text);
            url = taken_.back().mark;
        }
    }

    ~LongTexts()
    {
        for (Taken& taken : taken_) *taken.place = std::move(taken.text);
    }

    /// `json` is what the journal reads as without these texts.
    std::vector<std::string_view> pieces(std::string_view json) const
    {
        std::vector<std::string_view> result;
        for (const Taken& taken : taken_) {
            const std::size_t at = json.find(taken.mark);
            result.insert(result.end(), {json.substr(0, at), taken.text});
            json.remove_prefix(at + taken.mark.size());
        }
        result.push_back(json);
        return result;
    }

private:
    struct Taken {
        Json* place;
        std::string text;
        std::string mark;
    };

    static bool is_long_and_plain(const std::string& text)
    {
        if (text.size() < 64 * 1024) return false;
        unsigned char odd = 0;
        for (const char c : text) odd |= c < 0x20 || c == '"' || c == '\\' || c == 0x7F;
        return odd == 0;
    }

    std::string mark_ = "#" + new_uuid() + "-";
    std::vector<Taken> taken_;
};

/// An order may carry the id of its task, so that the task stands in the journal before the provider has
/// heard of it.
bool is_known_task(const Json& task)
{
    return !get_json_flag(task, "unlisted") && !task.contains("doubt");
}

bool may_task_deliver(const Json& task)
{
    return is_known_task(task) && get_json_str(task, "state") != "failed";
}

/// Whether a task may still bring something. Of one that has, the rest was noted as a failed download.
bool awaits_task(const Json& journal)
{
    const Json& tasks = get_json_array(journal, "tasks");
    for (std::size_t i = 0; i < tasks.size(); ++i) {
        const std::uint64_t submission = as_unsigned(get_json_member(tasks[i], "index")).value_or(i);
        const auto is_from_it
            = [&](const Json& output) { return as_unsigned(get_json_member(output, "index")) == submission; };
        if (may_task_deliver(tasks[i])
            && std::ranges::none_of(get_json_array(journal, "outputs"), is_from_it))
            return true;
    }
    return false;
}

/// The rest of a work that is in the history already can be lost like all else.
bool is_unfinished(const Json& journal)
{
    if (!get_json_flag(journal, "historySaved")) return is_job_record_pending(journal);
    return get_json_str(journal, "state") == "ready" && awaits_task(journal);
}

JournalFacts describe(const std::filesystem::path& path, const Json& journal)
{
    JournalFacts facts;
    facts.path = path;
    facts.identified
        = is_journal_of(journal, get_json_str(journal, "userId"), get_json_str(journal, "requestId"))
        && is_text(get_json_member(journal, "key"), path.stem().native());
    facts.valid = facts.identified && has_lists(journal);
    facts.user_id = get_json_str(journal, "userId");
    facts.generation_id = get_json_str(journal, "generationId");
    facts.canvas_id = get_json_str(journal, "aiCanvasId");
    facts.state = get_json_str(journal, "state");
    facts.recovery_error = get_json_str(journal, "lastRecoveryError");
    facts.submitted_at = get_json_str(journal, "submittedAt");
    facts.interrupted = is_journal_interrupted(journal);
    facts.is_unfinished = is_unfinished(journal);
    facts.has_tasks = !get_json_array(journal, "tasks").empty();
    const Json& outputs = get_json_array(journal, "outputs");
    facts.has_outputs = !outputs.empty();
    facts.has_undelivered = std::any_of(outputs.begin(), outputs.end(), is_output_undelivered);
    return facts;
}

class FactTable {
public:
    std::optional<JournalFacts> known(const std::filesystem::path& path, const FileIdentity& identity)
    {
        const std::lock_guard lock(mutex_);
        const auto row = rows_.find(path.native());
        if (row == rows_.end() || row->second.identity != identity) return std::nullopt;
        return row->second.facts;
    }

    void keep(const FileIdentity& identity, JournalFacts facts)
    {
        const std::lock_guard lock(mutex_);
        std::string name = facts.path.native();
        if (!facts.generation_id.empty()) by_generation_[facts.generation_id] = facts.path;
        rows_.insert_or_assign(std::move(name), Row{identity, std::move(facts)});
    }

    /// Empty when no journal of the generation was seen.
    std::filesystem::path path_of(const std::string& generation_id)
    {
        const std::lock_guard lock(mutex_);
        const auto path = by_generation_.find(generation_id);
        return path == by_generation_.end() ? std::filesystem::path() : path->second;
    }

private:
    struct Row {
        FileIdentity identity;
        JournalFacts facts;
    };

    std::mutex mutex_;
    std::unordered_map<std::string, Row> rows_;
    std::unordered_map<std::string, std::filesystem::path> by_generation_;
};

JournalFacts describe_unwritten(const std::filesystem::path& path, const Json& journal)
{
    JournalFacts facts = describe(path, journal);
    facts.is_unfinished = true;
    facts.interrupted = false;
    facts.is_unwritten = true;
    return facts;
}

/// What the table knows of a file, else what `read` finds in it.
template <class Read>
std::optional<JournalFacts> find_facts(
    const AppState& state, const std::filesystem::path& path, const Read& read)
{
    if (const auto journal = find_unwritten(state, path)) return describe_unwritten(path, *journal);
    // Taken before reading: a journal that changes in between is read again the next time.
    const auto identity = identify_file(path);
    if (!identity) {
        require_data_folder(state); // whoever finds no journal may order
        return std::nullopt;
    }
    auto& table = state.shared<FactTable>();
    if (auto facts = table.known(path, *identity)) return facts;

    JournalFacts facts;
    try {
        facts = describe(path, read());
    } catch (const InternalError& error) {
        facts.path = path;
        facts.problem = error.full_text();
        if (error.code()) return facts; // not read at all: no property of the file
        std::cerr << "生成记录 " + path.string() + " 已损坏：" + describe_for_log(error) + "\n";
    }
    table.keep(*identity, facts);
    return facts;
}

/// A journal whose new content lies on disk already. It is written before the data lock is taken: one with
/// results inside takes as long as everybody else would have to wait.
class StagedJournal {
public:
    StagedJournal(const AppState& state, const std::filesystem::path& path, Json& journal)
        : facts_(describe(path, journal))
        , file_(stage(state, path, journal))
    {
    }

    void commit(const DataLock& lock)
    {
        require_data_folder(lock.state()); // it may have been staged in its place, and then has no name there
        const FileIdentity identity = file_.commit();
        lock.state().shared<FactTable>().keep(identity, std::move(facts_));
    }

private:
    static StagedFile stage(const AppState& state, const std::filesystem::path& path, Json& journal)
    {
        const LongTexts texts(journal);
        const std::string json = json_value_to_string(journal);
        require_data_folder(state);
        return {path, texts.pieces(json)};
    }

    JournalFacts facts_;
    StagedFile file_;
};

/// Writes the journal and what belongs to it, unless `is_current` says that it is out of date by now.
void write(
    AppState& state, const std::filesystem::path& path, Json& journal,
    const std::function<bool()>& is_current = [] { return true; })
{
    StagedJournal staged(state, path, journal);
    const DataLock lock(state);
    if (!is_current()) return;
    staged.commit(lock);
    try {
        upsert_call_log(lock, journal);
    } catch (const InternalError& error) {
        // It only counts, and must not hold up what was paid.
        std::cerr << "无法记录调用：" + describe_for_log(error) + "\n";
    }
    if (get_json_flag(journal, "legacyPendingDownloads")) write_pending_downloads_file(lock, journal);
    if (get_json_member(journal, "legacyH3Id").is_string()) update_legacy_h3_task(lock, journal);
    forget_unwritten(state, path);
}

/// By the key that tells their entries apart.
bool has_more(const Json& newer, const Json& older, const char* list, const char* key)
{
    const Json& known = get_json_array(older, list);
    return std::ranges::any_of(get_json_array(newer, list), [&](const Json& entry) {
        return std::ranges::none_of(known, [&](const Json& other) {
            return json_equal(get_json_member(other, key), get_json_member(entry, key));
        });
    });
}

bool knows_more(const Json& newer, const Json& older)
{
    constexpr const char* orders = "nativeSubmissionIndices";
    if (!is_journal_of(newer, get_json_str(older, "userId"), get_json_str(older, "requestId"))) return false;
    // A task may be noted before its order, which is sent only when the journal has got its name.
    const bool is_answer = json_equal(get_json_member(newer, orders), get_json_member(older, orders));
    return has_more(newer, older, "outputs", "index")
        || (is_answer && has_more(newer, older, "tasks", "taskId"));
}

}

std::filesystem::path resolve_journal_path(
    const AppState& state, std::string_view user_id, std::string_view request_id)
{
    if (!is_request_id(request_id)) throw ApiError(400, "生成任务标识无效");
    // The disk is not asked: it may be away while the journal is in memory.
    return state.data_root / data_names::journal(hash_id_pair(user_id, request_id));
}

std::optional<Json> load_generation_journal(
    const AppState& state, std::string_view user_id, std::string_view request_id)
{
    const auto path = resolve_journal_path(state, user_id, request_id);
    Json journal;
    try {
        journal = read_journal(state, path);
    } catch (const InternalError& error) {
        if (is_not_found_error(error)) return std::nullopt;
        throw;
    }
    if (!is_journal_of(journal, user_id, request_id) || !has_lists(journal)) {
        throw ApiError(400, "生成恢复记录无效，原文件已保留");
    }
    return journal;
}

Json read_journal(const AppState& state, const std::filesystem::path& path)
{
    if (const SharedJson unwritten = find_unwritten(state, path)) return *unwritten;
    try {
        return read_json_guarded(path);
    } catch (const InternalError& error) {
        if (is_not_found_error(error)) require_data_folder(state);
        throw;
    }
}

void write_generation_journal(AppState& state, Json& journal)
{
    const std::string& user_id = require_str_field(journal, "userId");
    write(state, resolve_journal_path(state, user_id, require_str_field(journal, "requestId")), journal);
}

bool save_generation_journal(AppState& state, Json& journal)
{
    try {
        write_generation_journal(state, journal);
        return true;
    } catch (const InternalError& error) {
        if (!error.code()) throw; // no matter of the disk
        std::cerr << "生成记录暂时无法写入，已保留在内存中：" + describe_for_log(error) + "\n";
    }
    const auto path
        = resolve_journal_path(state, get_json_str(journal, "userId"), get_json_str(journal, "requestId"));
    const auto kept = std::make_shared<const Json>(journal);
    // With the lock, so that no older state is put into its place meanwhile.
    const DataLock lock(state);
    keep_unwritten(state, path, kept, [&state, path, kept] {
        Json copy = *kept; // others may read the journal meanwhile
        write(state, path, copy, [&] { return find_unwritten(state, path) == kept; });
    });
    return false;
}

void write_new_journal(const DataLock& lock, const std::filesystem::path& path, Json& journal)
{
    StagedJournal(lock.state(), path, journal).commit(lock);
    forget_unwritten(lock.state(), path);
}

Json new_journal(std::string_view user_id, std::string_view request_id)
{
    const std::string now = format_now_rfc3339();
    return {{"version", 1}, {"key", hash_id_pair(user_id, request_id)}, {"instance", process_instance_id()},
        {"userId", user_id}, {"requestId", request_id}, {"generationId", new_uuid()}, {"submittedAt", now},
        {"updatedAt", now}, {"state", "running"}, {"errors", Json::array()}, {"outcomeUnknown", false},
        {"outputs", Json::array()}, {"tasks", Json::array()}, {"inputAssets", Json::array()}};
}

const std::string& process_instance_id()
{
    static const std::string id = new_uuid();
    return id;
}

std::string journal_media_kind(const Json& journal)
{
    const Json& kind = get_json_member(journal, "mediaKind");
    return kind.is_string() ? kind : "image";
}

bool is_output_delivered(const Json& output)
{
    return get_json_member(output, "provisionalPath").is_string()
        || get_json_member(output, "savedAsset").is_object();
}

bool is_output_undelivered(const Json& output)
{
    return get_json_member(output, "pendingImageUrl").is_string() && !is_output_delivered(output);
}

bool is_left_out(const Json& output)
{
    const bool is_no_result = get_json_flag(output, "isCover") || get_json_flag(output, "isCopy");
    return is_no_result && get_json_member(output, "pendingImageUrl").is_null();
}

bool is_journal_interrupted(const Json& journal)
{
    const Json& outputs = get_json_member(journal, "outputs");
    const Json& tasks = get_json_member(journal, "tasks");
    const std::string& state = get_json_str(journal, "state");
    if (!outputs.is_array() || !outputs.empty() || !tasks.is_array() || state == "finalized") return false;
    if (std::ranges::any_of(tasks, may_task_deliver)) return false;
    const bool is_in_doubt
        = std::ranges::any_of(tasks, [](const Json& task) { return task.contains("doubt"); });
    return is_in_doubt || get_json_flag(journal, "outcomeUnknown")
        || (state == "running" && std::ranges::none_of(tasks, is_known_task));
}

bool is_journal_unsent(const Json& journal)
{
    return get_json_str(journal, "state") == "running" && !get_json_flag(journal, "submissionStarted")
        && !get_json_flag(journal, "regeneration")
        && get_json_str(journal, "instance") != process_instance_id();
}

bool remove_unsent_journal(const DataLock& lock, const Json& journal)
{
    const auto path = data_path(lock.state(), data_names::journal(get_json_str(journal, "key")));
    if (!identify_file(path) || !is_journal_unsent(read_journal(lock.state(), path))) return false;
    std::error_code failure;
    const bool is_removed = std::filesystem::remove(path, failure);
    if (failure) throw InternalError(failure);
    return is_removed;
}

void finish_journal_writes(const DataLock& lock)
{
    const auto folder = lock.state().data_root / data_names::journals;
    std::error_code failure;
    for (std::filesystem::directory_iterator entry(folder, failure), end; !failure && entry != end;
        entry.increment(failure)) {
        const std::string name = entry->path().filename();
        const std::string_view target = find_final_name(name);
        if (!target.ends_with(".json")) continue;
        try {
            if (knows_more(read_json_guarded(entry->path()), read_json_guarded(folder / target)))
                std::filesystem::rename(entry->path(), folder / target);
        } catch (const std::exception&) {
            // Only a part was written, or the disk refuses.
        }
    }
}

std::optional<JournalFacts> find_journal_facts(const AppState& state, const std::filesystem::path& path)
{
    return find_facts(state, path, [&] { return read_json_guarded(path); });
}

std::optional<JournalFacts> find_request_journal_facts(
    const AppState& state, std::string_view user_id, std::string_view request_id)
{
    if (!is_request_id(request_id)) return std::nullopt;
    return find_journal_facts(state, resolve_journal_path(state, user_id, request_id));
}

std::optional<JournalFacts> find_known_journal(
    const AppState& state, std::string_view user_id, const std::string& generation_id)
{
    const auto path = state.shared<FactTable>().path_of(generation_id);
    if (path.empty()) return std::nullopt;
    auto facts = find_journal_facts(state, path);
    const bool fits = facts && facts->generation_id == generation_id && facts->user_id == user_id;
    return fits ? std::move(facts) : std::nullopt;
}

std::vector<JournalFacts> list_journal_facts(const AppState& state, std::string_view folder)
{
    const auto root = data_path(state, folder);
    const DataFolder journals(root);
    std::vector<std::string> names = journals.names();
    std::erase_if(names, [](const std::string& name) { return !is_job_record_name(name); });
    std::ranges::sort(names);

    // After a start all of them have to be read, and each takes milliseconds on a slow disk.
    std::vector<std::optional<JournalFacts>> found(names.size());
    run_in_parallel(names.size(), 200, [&](std::size_t begin, std::size_t end) {
        for (std::size_t i = begin; i < end; ++i)
            found[i] = find_facts(state, root / names[i], [&] { return journals.read_json(names[i]); });
    });
    std::vector<JournalFacts> all;
    all.reserve(names.size());
    for (auto& facts : found) {
        if (facts) all.push_back(std::move(*facts));
    }
    return all;
}

void read_all_journals(const AppState& state)
{
    struct Reading {
        std::mutex mutex;
        bool is_done = false;
    };
    auto& reading = state.shared<Reading>();
    const std::lock_guard lock(reading.mutex);
    if (reading.is_done) return;
    try {
        for (const std::string_view folder : {data_names::journals, data_names::older_video_journals})
            list_journal_facts(state, folder);
        reading.is_done = true;
    } catch (const InternalError&) {
        // Whoever can't do without them is told so then.
    }
}
