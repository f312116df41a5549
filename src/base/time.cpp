#include "base/time.h"

#include <charconv>
#include <cstdint>
#include <cstdio>
#include <vector>

#include "base/text.h"

namespace {

using namespace std::chrono;

std::uint64_t next_version_part(std::string_view part)
{
    if (part.starts_with('+')) part.remove_prefix(1);
    std::uint64_t number = 0;
    const auto [end, error] = std::from_chars(part.data(), part.data() + part.size(), number);
    return error == std::errc() && end == part.data() + part.size() ? number : 0;
}

std::vector<std::uint64_t> collect_version_parts(std::string_view version)
{
    while (version.starts_with('v')) version.remove_prefix(1);
    std::vector<std::uint64_t> parts;
    for (const auto part : split(version, '.')) {
        if (parts.size() == 3) break;
        parts.push_back(next_version_part(part));
    }
    return parts;
}

/// Reads `digits` digits at the front of `text` and removes them.
std::optional<int> take_number(std::string_view& text, std::size_t digits)
{
    if (text.size() < digits) return std::nullopt;
    int number = 0;
    for (const char c : text.substr(0, digits)) {
        if (c < '0' || c > '9') return std::nullopt;
        number = number * 10 + (c - '0');
    }
    text.remove_prefix(digits);
    return number;
}

bool take_one_of(std::string_view& text, std::string_view letters)
{
    if (text.empty() || letters.find(text.front()) == std::string_view::npos) return false;
    text.remove_prefix(1);
    return true;
}

}

std::string format_utc_rfc3339_millis(TimePoint time)
{
    const auto day = floor<days>(time);
    const year_month_day date{day};
    const hh_mm_ss clock(floor<milliseconds>(time) - day);
    char text[40];
    std::snprintf(text, sizeof text, "%04d-%02u-%02uT%02d:%02d:%02d.%03dZ", int(date.year()),
        unsigned(date.month()), unsigned(date.day()), int(clock.hours().count()),
        int(clock.minutes().count()), int(clock.seconds().count()), int(clock.subseconds().count()));
    return text;
}

std::string format_now_rfc3339()
{
    return format_utc_rfc3339_millis(system_clock::now());
}

std::optional<TimePoint> parse_rfc3339(std::string_view text)
{
    const auto y = take_number(text, 4);
    if (!y || !take_one_of(text, "-")) return std::nullopt;
    const auto m = take_number(text, 2);
    if (!m || !take_one_of(text, "-")) return std::nullopt;
    const auto d = take_number(text, 2);
    if (!d || !take_one_of(text, "Tt ")) return std::nullopt;
    const auto hour = take_number(text, 2);
    if (!hour || !take_one_of(text, ":")) return std::nullopt;
    const auto minute = take_number(text, 2);
    if (!minute || !take_one_of(text, ":")) return std::nullopt;
    const auto second = take_number(text, 2);
    const year_month_day date{year(*y), month(*m), day(*d)};
    if (*y < 1678 || *y > 2261) return std::nullopt; // beyond what the clock can hold
    if (!second || !date.ok() || *hour > 23 || *minute > 59 || *second > 60) return std::nullopt;

    nanoseconds fraction{0};
    if (take_one_of(text, ".")) {
        nanoseconds unit = 100ms;
        if (text.empty() || text.front() < '0' || text.front() > '9') return std::nullopt;
        for (; !text.empty() && text.front() >= '0' && text.front() <= '9';
            text.remove_prefix(1), unit /= 10) {
            fraction += unit * (text.front() - '0');
        }
    }
    minutes offset{0};
    if (!take_one_of(text, "Zz")) {
        const bool west = text.starts_with('-');
        if (!take_one_of(text, "+-")) return std::nullopt;
        const auto hours_off = take_number(text, 2);
        if (!hours_off || !take_one_of(text, ":")) return std::nullopt;
        const auto minutes_off = take_number(text, 2);
        if (!minutes_off || *hours_off > 23 || *minutes_off > 59) return std::nullopt;
        offset = hours(*hours_off) + minutes(*minutes_off);
        if (west) offset = -offset;
    }
    if (!text.empty()) return std::nullopt;
    return sys_days(date) + hours(*hour) + minutes(*minute) + seconds(*second)
        + duration_cast<system_clock::duration>(fraction) - offset;
}

std::string format_log_day(TimePoint time)
{
    return format_utc_rfc3339_millis(time + 8h).substr(0, 10);
}

std::strong_ordering compare_versions(std::string_view left, std::string_view right)
{
    return collect_version_parts(left) <=> collect_version_parts(right);
}
