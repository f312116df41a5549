/*
 * Keeps queued answers and received requests for tests, and translates both between HTTP and JSON.
 * The handlers behind /control fill, read and clear one Script that AppState shares, while
 * describe_request turns a request into its record and play turns a queued answer into a response.
 * Each Script method locks the same mutex and hands out copies, so callers use them without the
 * lock. As that mutex is not recursive, these methods must not call each other.
 */
#include "script.h"

#include <algorithm>
#include <chrono>
#include <fstream>
#include <thread>

#include <sys/mman.h>

#include "base/hash.h"
#include "base/text.h"
#include "image/decode.h"
#include "store/state.h"
#include "support/request.h"

namespace {

// JSON is tried first, so a body of 12 is recorded as the number 12 and not as text. Text counts
// only when make_valid_utf8 leaves it unchanged; other bytes go into Base64, as a JSON string
// could not hold them unharmed.
Json describe_content(const std::string& content)
{
    try {
        return {{"json", parse_json(content)}};
    } catch (const InternalError&) {
        if (make_valid_utf8(content) == content) return {{"text", content}};
        return {{"base64", base64_encode(content)}};
    }
}

/// A file that is shorter than announced makes the server close the connection in the middle. It
/// lies in memory and stays there until this program ends.
http::Body broken_off(const std::string& content)
{
    // The descriptor stays open, as the path under /proc/self/fd leads to the memory only until it
    // is closed.
    const std::string path = "/proc/self/fd/" + std::to_string(::memfd_create("broken-off", MFD_CLOEXEC));
    std::ofstream(path, std::ios::binary) << content;
    // Five bytes of content are announced as six, and the sixth can never be read.
    return http::FileSlice{path, 0, content.size() + 1};
}

http::Response post_answer(AppState& state, const http::Request& request)
{
    state.shared<Script>().queue(request.json());
    return http::json(200, Json::object());
}

http::Response get_requests(AppState& state, const http::Request&)
{
    return http::json(200, {{"requests", state.shared<Script>().requests()}});
}

/// Pictures give way to their sizes.
Json shorten(const Json& value)
{
    if (value.is_structured()) {
        // Works on a copy at every depth, so the value passed in keeps its pictures.
        Json result = value;
        for (Json& member : result) member = shorten(member);
        return result;
    }
    const auto* const text = value.get_ptr<const std::string*>();
    if (!text || text->size() < 100) return value;
    // Without a comma, find gives npos and adding 1 wraps to 0: the whole text is tried and substr
    // cannot throw.
    const std::size_t begin = text->starts_with("data:") ? text->find(',') + 1 : 0;
    const auto bytes = base64_decode(std::string_view(*text).substr(begin));
    if (!bytes || image_media_type(*bytes).empty()) return value;
    const ImageSize size = read_image_size(*bytes, UINT64_MAX);
    return {{"picture", {size.width, size.height}}};
}

http::Response get_orders(AppState& state, const http::Request& request)
{
    // Only the presence of the parameter counts, whatever its value.
    const bool only_last = request.query("last").has_value();
    return http::json(200, {{"orders", shorten(state.shared<Script>().orders(only_last))}});
}

http::Response get_paid(AppState& state, const http::Request&)
{
    return http::json(200, {{"paid", shorten(state.shared<Script>().paid())}});
}

http::Response forget_all(AppState& state, const http::Request&)
{
    state.shared<Script>().forget();
    return http::json(200, Json::object());
}

}

void Script::queue(Json answer)
{
    const std::lock_guard lock(mutex_);
    answers_.push_back(std::move(answer));
}

std::optional<Json> Script::take(std::string_view path)
{
    const std::lock_guard lock(mutex_);
    // An answer without a path falls back to the requested one and so fits any request. The oldest
    // fit wins: a general answer queued earlier goes before a specific one queued later.
    const auto found = std::ranges::find_if(
        answers_, [&](const Json& answer) { return answer.value("path", std::string(path)) == path; });
    if (found == answers_.end()) return std::nullopt;
    Json answer = *found;
    const int times = answer.value("times", 1);
    // The copy was taken before, so its own count is still the old one. With times 3 the entry is
    // left with 2, then with 1, and is erased at the third call; 0 or less also serves once.
    if (times > 1)
        (*found)["times"] = times - 1;
    else
        answers_.erase(found);
    return answer;
}

void Script::record(Json request)
{
    const std::lock_guard lock(mutex_);
    requests_.push_back(std::move(request));
}

Json Script::requests()
{
    const std::lock_guard lock(mutex_);
    return requests_;
}

Json Script::orders(bool only_last)
{
    const std::lock_guard lock(mutex_);
    Json orders = Json::array();
    for (const Json& request : requests_) {
        if (request["method"] == "GET") continue;
        // Clearing before each push leaves the newest order alone in the list, even when GET
        // requests came after it.
        if (only_last) orders.clear();
        orders.push_back(request);
    }
    return orders;
}

void Script::record_paid(Json order)
{
    const std::lock_guard lock(mutex_);
    paid_.push_back(std::move(order));
}

Json Script::paid()
{
    const std::lock_guard lock(mutex_);
    return paid_;
}

void Script::forget()
{
    const std::lock_guard lock(mutex_);
    // Unused answers go as well, or they would reply to the first fitting request of the next
    // test.
    answers_.clear();
    requests_.clear();
    paid_.clear();
}

std::vector<http::Route> control_routes()
{
    return {
        {"POST", "/control/answers", post_answer},
        {"GET", "/control/requests", get_requests},
        {"GET", "/control/orders", get_orders},
        {"GET", "/control/paid", get_paid},
        {"DELETE", "/control", forget_all},
    };
}

Json describe_request(const http::Request& request, const std::string& body)
{
    Json result{{"method", request.method()}, {"target", request.target()}, {"headers", Json::object()}};
    for (const auto& [name, value] : request.headers()) {
        // Lower case makes a header findable however the client spelled it; of repeated names the
        // last value stays. JSON text has to be UTF-8, which header bytes need not be.
        result["headers"][ascii_lower(name)] = make_valid_utf8(value);
    }
    if (!request.has_form()) {
        if (!body.empty()) result.update(describe_content(body));
        return result;
    }
    // The parts are read from a second request, built around the body that the caller has already
    // read.
    const auto copy = support::make_request(request.method(), request.target(), request.headers(), body);
    const auto form = copy.form();
    while (auto* part = form->next()) {
        Json description = describe_content(*part->read(UINT64_MAX));
        description["name"] = part->name;
        if (part->file_name) description["fileName"] = *part->file_name;
        if (part->content_type) description["contentType"] = *part->content_type;
        // The first part creates the list, so a form without parts has no such member.
        result["parts"].push_back(std::move(description));
    }
    return result;
}

http::Response play(const Json& answer)
{
    // Blocks the calling thread, so the whole delay passes before the response is built.
    std::this_thread::sleep_for(std::chrono::milliseconds(answer.value("delayMs", 0)));
    std::string content;
    std::string type = "application/octet-stream";
    // When several are given, json wins over text and text over base64; with none of them the body
    // is empty.
    if (answer.contains("json")) {
        content = json_value_to_string(answer["json"]);
        type = "application/json";
    } else if (answer.contains("text")) {
        content = answer["text"];
        type = "text/plain; charset=utf-8";
    } else if (answer.contains("base64")) {
        content = base64_decode(get_json_str(answer, "base64")).value();
    }
    http::Response response = http::bytes(answer.value("status", 200), type, content);
    // Replaces only the body; status and type stay as they were set.
    if (answer.value("breaksOff", false)) response.body = broken_off(content);
    for (const auto& [name, value] : get_json_object(answer, "headers").items()) {
        response.headers.set(name, value);
    }
    return response;
}
