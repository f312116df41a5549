#pragma once

#include <cstddef>
#include <cstdint>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "base/json.h"
#include "base/time.h"
#include "store/state.h"

/// What the statistics count: one small file for each call to an outside service, in folders named by day.

/// Calendar days in UTC+8 such as "2026-01-31", oldest first, today last.
using DayWindow = std::vector<std::string>;

DayWindow build_day_window(std::int64_t days, TimePoint now = std::chrono::system_clock::now());

/// The place of a day in the window.
std::optional<std::size_t> find_day(const DayWindow& window, std::string_view day);

/// The place of the record's `startedAt`, whatever folder its file lies in.
std::optional<std::size_t> find_record_day(const DayWindow& window, const Json& record);

struct RecordText {
    std::string id; // the name of the file
    std::optional<std::string> text; // nothing when the file cannot be read
};

/// The files of the window's days below `folder`. They are parsed later, since others wait for the lock.
/// Throws InternalError for a folder that cannot be listed and for a link in the place of a file.
std::vector<RecordText> read_record_texts(
    const DataLock& lock, std::string_view folder, const DayWindow& window);

/// Says whether a record can be counted, and brings it into the form in which it is.
using RecordCheck = bool (*)(Json& record, std::string_view id);

bool validate_call_log_record(Json& record, std::string_view id);
bool validate_token_usage_record(Json& record, std::string_view id);

struct UsageRecords {
    std::vector<Json> records; // in the order of their files
    std::uint64_t unreadable = 0; // files without a sound record
};

UsageRecords parse_records(const std::vector<RecordText>& files, RecordCheck check);
