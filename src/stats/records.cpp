/*
 * Turns a window of days into records that can be counted. read_record_texts reads the files of
 * the day folders while the caller holds the data lock; parse_records, which takes no lock, later
 * parses and checks the texts. Both share the work among threads that each write their own places
 * of a vector sized beforehand, so results keep the order of the listing without a mutex.
 * find_record_day then gives the index under which a record counts.
 */
#include "stats/records.h"

#include <algorithm>

#include "base/error.h"
#include "base/ids.h"
#include "base/parallel.h"
#include "store/data_folder.h"
#include "store/files.h"

namespace {

using namespace std::chrono_literals;

/// Reading or parsing so many small files pays for a thread of its own.
constexpr std::size_t files_of_a_thread = 200;

// Borrows its parts: the folder is an element of the vector given to list_record_files, which must
// stay unchanged while these are in use.
struct RecordFile {
    const DataFolder* folder;
    const std::string* name;
};

std::vector<RecordFile> list_record_files(const std::vector<DataFolder>& folders)
{
    std::vector<RecordFile> files;
    for (const DataFolder& folder : folders) {
        for (const std::string& name : folder.names()) {
            if (is_record_name(name)) files.push_back({&folder, &name});
        }
    }
    return files;
}

RecordText read_record_text(const RecordFile& file)
{
    // Cuts at the first dot, so "abc.json" gives the id "abc".
    RecordText record{file.name->substr(0, file.name->find('.')), std::nullopt};
    try {
        record.text = file.folder->read_json_text(*file.name);
    } catch (const InternalError& error) {
        if (!error.code()) throw; // not a refusal of the operating system, but a link
    }
    return record;
}

// Null stands for a text that is absent, does not parse or fails the check, and parse_records
// counts these. Otherwise the record comes back as the check has altered it.
Json parse_record(const RecordText& file, RecordCheck check)
{
    if (!file.text) return nullptr;
    try {
        Json record = parse_json(*file.text);
        if (check(record, file.id)) return record;
    } catch (const InternalError&) {
        // Damaged.
    }
    return nullptr;
}

// Counts bytes, not characters: a limit of 160 has room for 53 characters of three bytes.
bool has_length(const std::string& text, std::size_t most)
{
    return !text.empty() && text.size() <= most;
}

// One refused counter is enough. cachedInputTokens is left out because validate_token_usage_record
// puts 0 in its place.
bool has_invalid_usage_counter(const Json& record)
{
    constexpr const char* counters[] = {"inputTokens", "outputTokens", "totalTokens", "durationMs"};
    return !std::ranges::all_of(
        counters, [&](const char* key) { return as_count(get_json_member(record, key)).has_value(); });
}

bool is_attempt(const Json& attempt)
{
    return get_json_member(attempt, "url").is_string();
}

}

DayWindow build_day_window(std::int64_t days, TimePoint now)
{
    DayWindow window;
    // For 3 days this goes back 48, 24 and 0 hours, which gives the ascending order that find_day
    // needs. With 0 days or fewer the window is empty.
    for (std::int64_t back = days - 1; back >= 0; --back) window.push_back(format_log_day(now - back * 24h));
    return window;
}

std::optional<std::size_t> find_day(const DayWindow& window, std::string_view day)
{
    // Binary search works because such dates sort as text just as they do in time. A day before
    // the window stops at index 0 and fails the comparison; one after it reaches the end.
    const auto found = std::ranges::lower_bound(window, day);
    if (found == window.end() || *found != day) return std::nullopt;
    return found - window.begin();
}

std::optional<std::size_t> find_record_day(const DayWindow& window, const Json& record)
{
    const auto started = parse_rfc3339(get_json_str(record, "startedAt"));
    return started ? find_day(window, format_log_day(*started)) : std::nullopt;
}

std::vector<RecordText> read_record_texts(
    const DataLock& lock, std::string_view folder, const DayWindow& window)
{
    std::vector<DataFolder> folders;
    for (const std::string& day : window) {
        folders.emplace_back(data_path(lock.state(), std::string(folder) + "/" + day));
    }
    // The list points into `folders`, so it is made only after the last folder was added.
    const std::vector<RecordFile> files = list_record_files(folders);
    std::vector<RecordText> texts(files.size());
    run_in_parallel(files.size(), files_of_a_thread, [&](std::size_t begin, std::size_t end) {
        for (std::size_t i = begin; i < end; ++i) texts[i] = read_record_text(files[i]);
    });
    return texts;
}

UsageRecords parse_records(const std::vector<RecordText>& files, RecordCheck check)
{
    UsageRecords usage;
    usage.records.resize(files.size());
    run_in_parallel(files.size(), files_of_a_thread, [&](std::size_t begin, std::size_t end) {
        for (std::size_t i = begin; i < end; ++i) usage.records[i] = parse_record(files[i], check);
    });
    // Runs after all threads are done. Of 5 files with 2 nulls, 3 records remain in order and
    // `unreadable` is 2; from here on an index in `records` need not match one in `files`.
    usage.unreadable = std::erase_if(usage.records, [](const Json& record) { return record.is_null(); });
    return usage;
}

bool validate_call_log_record(Json& record, std::string_view)
{
    constexpr std::string_view known[]
        = {"running", "success", "partial", "failed", "interrupted", "unknown", "pending-download"};
    const std::string& status = get_json_str(record, "status");
    const Json& attempts = get_json_member(record, "attempts");
    // An empty list of attempts passes, but a single attempt without a text `url` refuses the
    // whole record.
    return get_json_member(record, "id").is_string() && get_json_member(record, "startedAt").is_string()
        && get_json_member(record, "errors").is_array() && attempts.is_array()
        && std::ranges::all_of(attempts, is_attempt) && std::ranges::find(known, status) != std::end(known);
}

bool validate_token_usage_record(Json& record, std::string_view id)
{
    const Json& name = get_json_member(record, "modelName");
    const auto started = parse_rfc3339(get_json_str(record, "startedAt"));
    // The order matters: is_string must come before get_ref, which throws for another type.
    const bool sound = get_json_str(record, "id") == id && has_length(get_json_str(record, "userId"), 160)
        && has_length(get_json_str(record, "modelId"), 200) && name.is_string()
        && name.get_ref<const std::string&>().size() <= 200 && started && !has_invalid_usage_counter(record);
    if (!sound) return false;

    // These dereferences rely on has_invalid_usage_counter having accepted the counters above.
    const std::uint64_t input = *as_count(record["inputTokens"]), output = *as_count(record["outputTokens"]);
    const std::uint64_t cached = as_count(get_json_member(record, "cachedInputTokens")).value_or(0);
    // Keeps cached input within input, and the total no lower than its parts: input 100, cached
    // 150, output 20 and total 90 become cached 100 and total 120.
    record["cachedInputTokens"] = std::min(cached, input);
    record["totalTokens"] = std::max(*as_count(record["totalTokens"]), input + output);
    // One form for all times lets write_calls in tokens.cpp sort them as text.
    record["startedAt"] = format_utc_rfc3339_millis(*started);
    return true;
}
