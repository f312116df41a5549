#pragma once

#include <chrono>
#include <compare>
#include <optional>
#include <string>
#include <string_view>

using TimePoint = std::chrono::system_clock::time_point;

/// RFC 3339 in UTC with three fraction digits (cut, not rounded) and "Z": sorts as plain text.
std::string format_utc_rfc3339_millis(TimePoint time);
std::string format_now_rfc3339();

/// Any RFC 3339 text; nothing when it is none.
std::optional<TimePoint> parse_rfc3339(std::string_view text);

/// The date in UTC+8, "2026-01-31": names the day folders of logs.
std::string format_log_day(TimePoint time);

/// Compares "v1.2.10" and "1.2.3" by their first three numbers. What is no number counts as 0, and
/// of two that agree the one with fewer parts is smaller.
std::strong_ordering compare_versions(std::string_view left, std::string_view right);
