/*
 * Answers requests for content with regard to the copy or the part that the client already holds.
 * Conditions on the client's copy are checked first; when they leave something to send, add_body
 * chooses between the whole, one range and a refusal. What identifies the state, an entity tag or
 * a date, is sent out as a header and later compared with what the client returns in If-Range.
 * Headers that are unreadable count as absent.
 */
#include "http/ranges.h"

#include <algorithm>

#include <Poco/DateTimeFormat.h>
#include <Poco/DateTimeFormatter.h>
#include <Poco/DateTimeParser.h>

#include "base/number.h"
#include "base/text.h"

namespace http {

namespace {

// Both ends belong to the range, counted from zero. parse_range returns it with first <= last <
// total, on which cut_out relies.
struct Range {
    std::uint64_t first;
    std::uint64_t last;
};

/// The header's value, unless it has characters that no sound header has.
std::optional<std::string_view> readable_header(const Headers& headers, std::string_view name)
{
    const auto value = headers.get(name);
    return value && is_header_text(*value) ? value : std::nullopt;
}

// Makes W/"a" and "a" equal, as If-None-Match asks for the weak comparison.
std::string_view without_weak_mark(std::string_view tag)
{
    while (tag.starts_with("W/")) tag.remove_prefix(2);
    return tag;
}

bool client_has(std::string_view known_tags, std::string_view entity_tag)
{
    return std::ranges::any_of(split(known_tags, ','), [&](std::string_view entry) {
        const std::string_view tag = trim(entry);
        // A lone star stands for whatever state there is.
        return tag == "*" || without_weak_mark(tag) == without_weak_mark(entity_tag);
    });
}

/// Nothing for what is malformed, lies outside or asks for several ranges.
std::optional<Range> parse_range(std::string_view value, std::uint64_t total)
{
    constexpr std::string_view unit = "bytes=";
    const std::size_t dash = value.find('-');
    // Empty content has no last byte to name, and total - 1 below would wrap around.
    if (!value.starts_with(unit) || dash == std::string_view::npos || total == 0) return std::nullopt;
    const std::string_view begin = value.substr(unit.size(), dash - unit.size());
    const std::string_view end = value.substr(dash + 1);

    const auto last = parse_u64(end);
    // An empty end is allowed and means up to the last byte; an end that is there but is no number
    // is malformed.
    if (!last && !end.empty()) return std::nullopt;
    if (begin.empty()) {
        if (last.value_or(0) == 0) return std::nullopt;
        // Without a beginning, the number counts bytes from the end: "bytes=-500" gives 1500 to
        // 1999 of 2000 bytes, and 0 to 299 of 300. The minimum keeps the subtraction from
        // wrapping.
        return Range{total - std::min(*last, total), total - 1};
    }
    const auto first = parse_u64(begin);
    // A beginning that cannot be read becomes total, which lies behind every possible end and so
    // fails the check below. An end past the content is cut down: of 1000 bytes, "bytes=900-5000"
    // gives 900 to 999, while "bytes=1000-" gives nothing.
    const Range range{first.value_or(total), std::min(last.value_or(total - 1), total - 1)};
    return range.first <= range.last ? std::optional(range) : std::nullopt;
}

Body cut_out(const Body& body, const Range& range)
{
    const std::uint64_t length = range.last - range.first + 1;
    if (const auto* text = std::get_if<std::string>(&body)) return text->substr(range.first, length);
    if (const auto* shared = std::get_if<std::shared_ptr<const std::string>>(&body))
        return (*shared)->substr(range.first, length);
    const auto& file = std::get<FileSlice>(body);
    // The slice may itself begin inside its file, so the range is counted from the slice's own
    // offset: 10 to 19 of a slice at 100 starts at 110 and has length 10.
    return FileSlice{file.path, file.offset + range.first, length};
}

/// The range that is asked for, else the whole. `state` is what If-Range names while the client's part still
/// fits.
void add_body(const Headers& request, Body body, std::string_view state, Response& response)
{
    const auto asked = readable_header(request, "range");
    const auto only_if = readable_header(request, "if-range");
    // When the state has changed, a part would not fit what the client holds, so it gets the whole
    // under the status already set. The comparison is by exact text, for dates too.
    if (!asked || (only_if && *only_if != state)) {
        response.body = std::move(body);
        return;
    }
    const std::uint64_t total = body_size(body);
    const auto range = parse_range(*asked, total);
    if (!range) {
        response.status = 416;
        response.headers.add("content-range", "bytes */" + std::to_string(total));
        return;
    }
    response.status = 206;
    response.headers.add("content-range",
        "bytes " + std::to_string(range->first) + "-" + std::to_string(range->last) + "/"
            + std::to_string(total));
    response.body = cut_out(body, *range);
}

std::optional<Poco::Timestamp> read_date(const Headers& request, std::string_view name)
{
    const auto text = readable_header(request, name);
    Poco::DateTime date;
    int zone = 0;
    // A date that cannot be parsed makes its condition count as absent rather than failing the
    // request.
    if (!text
        || !Poco::DateTimeParser::tryParse(
            Poco::DateTimeFormat::HTTP_FORMAT, std::string(*text), date, zone)) {
        return std::nullopt;
    }
    return date.timestamp();
}

}

Response serve_file_range(const Headers& request, Content content)
{
    // Built before the conditions are checked, so a 304 carries the entity tag and the cache
    // policy as well.
    Response response{200,
        {{"content-type", content.type}, {"etag", content.entity_tag}, {"cache-control", "private, no-cache"},
            {"accept-ranges", "bytes"}, {"x-content-type-options", "nosniff"}},
        {}};
    if (content.attachment_name) {
        response.headers.add(
            "content-disposition", "attachment; filename=\"" + *content.attachment_name + "\"");
    }
    const auto known_tags = readable_header(request, "if-none-match");
    // This comes before the range: a client that has the current state gets no body, even if it
    // asked for a part.
    if (known_tags && client_has(*known_tags, content.entity_tag)) {
        response.status = 304;
        return response;
    }
    add_body(request, std::move(content.body), content.entity_tag, response);
    return response;
}

Response serve_dated_file(
    const Headers& request, FileSlice file, std::string type, std::chrono::system_clock::time_point changed)
{
    // HTTP dates know whole seconds only. With a fraction left in, the file would seem newer than
    // the very date the client got from here, and neither condition would see them as equal.
    const Poco::Timestamp second
        = std::chrono::system_clock::to_time_t(changed) * Poco::Timestamp::resolution();
    const std::string date = Poco::DateTimeFormatter::format(second, Poco::DateTimeFormat::HTTP_FORMAT);
    Response response{
        200, {{"content-type", std::move(type)}, {"last-modified", date}, {"accept-ranges", "bytes"}}, {}};
    // The demand for an older state is checked first, so a request that fails it gets 412 whatever
    // If-Modified-Since says.
    if (const auto oldest = read_date(request, "if-unmodified-since"); oldest && second > *oldest) {
        response.status = 412;
    } else if (const auto known = read_date(request, "if-modified-since"); known && second <= *known) {
        response.status = 304;
    } else {
        // If-Range is compared with the same text that went out as last-modified.
        add_body(request, std::move(file), date, response);
    }
    return response;
}

}
