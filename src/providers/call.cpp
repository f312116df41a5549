#include "providers/call.h"

#include <charconv>
#include <optional>

#include "base/number.h"
#include "base/text.h"
#include "base/url.h"
#include "http/orders.h"
#include "providers/makers.h"
#include "providers/protocols.h"
#include "providers/refusal.h"
#include "providers/unpack.h"

namespace {

constexpr std::uint64_t max_answer_bytes = 128 * 1024 * 1024;
constexpr std::size_t max_shown_characters = 500;
constexpr std::chrono::hours longest_order{24};
constexpr std::chrono::minutes longest_silence{10};
constexpr std::chrono::seconds longest_silent_question{60};
constexpr std::chrono::seconds longest_look_for_path{10};

/// "/v1", "/v1beta" or "/api/v3" at the beginning of a path; empty without.
std::string_view leading_version(std::string_view path)
{
    const std::size_t begin = path.starts_with("/api/v") ? 4 : 0;
    const std::size_t end = std::min(path.find('/', begin + 1), path.size());
    const std::string_view segment = path.substr(begin, end - begin);
    const bool is_version
        = segment.size() > 2 && segment.starts_with("/v") && segment[2] >= '0' && segment[2] <= '9';
    return is_version ? path.substr(0, end) : "";
}

/// The charge that a hosted service reports in its headers; null when it reports none.
Json read_billing_info(const http::Headers& headers)
{
    const auto number = [&](std::string_view name) { return parse_u64(headers.get(name).value_or("")); };
    const auto ledger_id = number("x-lumetra-ledger-id");
    if (!ledger_id) return nullptr;
    Json info{{"ledgerTxId", std::to_string(*ledger_id)}};
    if (const auto points = number("x-lumetra-cost-points")) {
        info["costPoints"] = *points;
    } else if (const auto cents = number("x-lumetra-cost-cents")) {
        info["costCents"] = *cents;
    } else {
        return nullptr;
    }
    return info;
}

/// The number in an escape "\uXXXX" of a JSON text; 0 where none stands.
unsigned read_escape(std::string_view json, std::size_t at)
{
    const std::string_view escape = json.substr(std::min(at, json.size()), 6);
    if (escape.size() < 6 || !escape.starts_with("\\u")) return 0;
    unsigned unit = 0;
    const char* const end = escape.data() + escape.size();
    return std::from_chars(escape.data() + 2, end, unit, 16).ptr == end ? unit : 0;
}

/// Puts U+FFFD in the place of half characters, be they escaped or not.
std::string replace_half_characters(std::string json)
{
    json = make_valid_utf8(std::move(json));
    const auto is_first = [](unsigned unit) { return unit >= 0xD800 && unit < 0xDC00; };
    const auto is_second = [](unsigned unit) { return unit >= 0xDC00 && unit < 0xE000; };
    for (std::size_t at = 0; (at = json.find('\\', at)) != std::string::npos;) {
        const unsigned unit = read_escape(json, at);
        const bool is_whole = is_first(unit) && is_second(read_escape(json, at + 6));
        if (!is_whole && (is_first(unit) || is_second(unit))) json.replace(at, 6, "\\ufffd");
        at += is_whole ? 12 : 2;
    }
    return json;
}

/// Some relays cut texts anywhere. What is left of a character must not cost the result beside it.
std::optional<Json> parse_cut_json(std::string_view text)
{
    try {
        return parse_json(text);
    } catch (const InternalError&) {
    }
    try {
        return parse_json(replace_half_characters(std::string(text)));
    } catch (const InternalError&) {
        return std::nullopt;
    }
}

/// Takes what the event adds to the answer's text.
std::string take_delta(Json& event)
{
    if (get_json_array(event, "choices").empty()) return {};
    Json& choice = event["choices"][0];
    std::string text = get_json_str(get_json_member(choice, "delta"), "content");
    if (!text.empty()) choice["delta"].erase("content");
    return text;
}

/// {"events", "streamContent"} from the "data:" lines of a stream; nothing without a usable event. The text
/// of the answer stands only in "streamContent": its pieces would show halves of addresses.
std::optional<Json> read_event_stream(std::string body)
{
    const std::string text = make_valid_utf8(std::move(body));
    Json events = Json::array();
    std::string content;
    for (std::string_view line : split(text, '\n')) {
        if (!line.starts_with("data:")) continue;
        line = trim(line.substr(5));
        if (line == "[DONE]") continue;
        std::optional<Json> event = parse_cut_json(line);
        if (!event) continue;
        content += take_delta(*event);
        events.push_back(std::move(*event));
    }
    if (events.empty()) return std::nullopt;
    return Json{{"events", std::move(events)}, {"streamContent", std::move(content)}};
}

/// A value takes some 30 times the memory of its text. Pictures in Base64 have none of these characters.
bool has_too_many_values(std::string_view body)
{
    constexpr std::ptrdiff_t max_values = 1'000'000;
    return std::ranges::count_if(body, [](char c) { return c == ',' || c == '{' || c == '['; }) > max_values;
}

/// Some relays keep the connection open with lines like ": PING", also before plain JSON.
std::string_view without_signs_of_life(std::string_view body)
{
    body = trim(body);
    while (body.starts_with(':')) body = trim(body.substr(std::min(body.find('\n'), body.size())));
    return body;
}

std::optional<Json> parse_reply(std::string body)
{
    if (has_too_many_values(body)) throw ApiError(502, "上游响应超过大小限制");
    std::optional<Json> reply = parse_cut_json(without_signs_of_life(body));
    return reply ? std::move(reply) : read_event_stream(std::move(body));
}

/// Some relays close the connection after the last event of a stream without ending the answer.
http::Answer send_whole(http::Call call)
{
    try {
        return http::send(std::move(call));
    } catch (http::CallError& error) {
        if (!trim(error.arrived.body).ends_with("[DONE]")) throw;
        return std::move(error.arrived);
    }
}

/// A question with a limit for its silence is asked once more without it: its connection may have died with
/// the network that it was made in.
http::Answer ask(http::Call question)
{
    try {
        return send_whole(question);
    } catch (const http::CallError& error) {
        if (question.silence.count() == 0 || error.failure != http::CallError::Failure::timeout) throw;
    }
    question.silence = {};
    return send_whole(std::move(question));
}

[[noreturn]] void throw_refusal(
    const http::Answer& answer, const Json& reply, const UpstreamRoute& route, std::string_view refused_by)
{
    const int status = answer.status;
    std::string message = std::string(refused_by) + " HTTP " + std::to_string(status) + "：";
    if (has_moved(answer)) {
        const std::string target(answer.headers.get("location").value_or(""));
        throw Unavailable(
            message + "接口地址已变更，请在“模型与服务”中改为 " + show_upstream_text(target, route));
    }
    const bool is_content = is_content_refusal(reply);
    if (is_content) message += "内容未通过审核：";
    const std::string* const text = find_failure_text(reply);
    // Some tunnels say so when they have lost the service, which may have taken the order.
    const bool is_lost = status == 404 && !text && answer.silence > longest_look_for_path;
    const char* const wordless = status == 413 ? "服务不接受这么大的文件"
        : status == 404 && !is_lost            ? "服务没有这个接口，请核对接口地址"
                                               : "服务暂不可用";
    message += text ? show_upstream_text(*text, route) : wordless;
    if (is_lost || !is_free_failure(status, reply))
        throw UnclearFailure(502, message, error_code::upstream_uncertain);
    if (is_content) throw ContentRefusal(400, message, error_code::upstream_rejected);
    if (status == 413) throw TooLarge(400, message, error_code::upstream_rejected);
    if (is_missing_path(status, reply)) throw MissingPath(message);

    if (!route.hosted && is_failure_of_connection(status, reply)) throw Unavailable(message, status);
    const bool own_status
        = route.hosted && (status == 402 || status == 404 || status == 410 || status == 422);
    throw ApiError(own_status ? status : 400, message, error_code::upstream_rejected);
}

}

std::string join_api_url(std::string_view base, std::string_view path)
{
    if (auto url = find_url_at_maker(base, path)) return std::move(*url);
    base = trim_end(base, '/');
    const std::string_view own = leading_version(path);
    const std::string_view last = base.substr(std::min(base.rfind('/'), base.size()));
    if (!own.empty()) {
        const bool has_version = leading_version(last) == last;
        // Google's address for clients of OpenAI ends like this.
        if (base.ends_with(own) || (own == "/v1" && (has_version || base.ends_with("/v1beta/openai"))))
            path.remove_prefix(own.size());
        else if (has_version)
            base.remove_suffix(last.size());
    }
    if (base.ends_with("/api/minimax") && path.starts_with("/api/minimax/")) path.remove_prefix(12);
    path.remove_prefix(std::min(path.find_first_not_of('/'), path.size()));
    return std::string(base).append("/").append(path);
}

std::string route_url(const UpstreamRoute& route, std::string_view default_path)
{
    return join_api_url(route.base, route_upstream_path_or(route, default_path));
}

void apply_route_headers(http::Call& call, const UpstreamRoute& route)
{
    if (route.hosted) {
        call.headers.add("Authorization", "Bearer " + route.api_key);
        call.headers.add("X-Client-Request-Id", route.request_id);
        return;
    }
    const ProviderProtocol& protocol = find_provider_protocol(route.protocol);
    if (protocol.version_header) call.headers.add(protocol.version_header, protocol.version);
    for (const auto& [name, value] : route.auth_headers) call.headers.add(name, value);
}

Json post_upstream_json(const std::string& url, JsonBody body, const UpstreamRoute& route, bool async_task)
{
    http::Call call{.method = "POST", .url = url, .paid = true};
    call.headers.add("Content-Type", "application/json");
    apply_route_headers(call, route);
    if (async_task) call.headers.add("X-DashScope-Async", "enable");
    call.body = body.stream();
    return read_upstream_response(
        send_upstream(
            std::move(call), upstream_uncertain_error("AI 服务连接失败或超时，请恢复原任务，避免重复提交")),
        route);
}

Json post_upstream_form(const std::string& url, std::vector<http::FormField> fields,
    const UpstreamRoute& route, const ApiError& unanswered)
{
    http::Call call{.method = "POST", .url = url, .body = std::move(fields), .paid = true};
    apply_route_headers(call, route);
    return read_upstream_response(send_upstream(std::move(call), unanswered), route);
}

Json get_upstream_json(const std::string& url, const UpstreamRoute& route)
{
    http::Call call{.url = url, .silence = longest_silent_question};
    apply_route_headers(call, route);
    http::Answer answer = send_upstream(std::move(call), ApiError(502, "任务暂时无法查询，请稍后恢复原任务"));
    // The page takes the 404 of an order for a wrong address or model.
    const char* const refused_by = answer.status == 404 ? "任务不存在或已过期" : "AI 接口";
    return read_upstream_response(std::move(answer), route, refused_by);
}

bool has_moved(const http::Answer& answer)
{
    if (answer.status == 301 || answer.status == 307 || answer.status == 308) return true;
    return answer.status == 302 && answer.url.starts_with("http:")
        && answer.headers.get("location") == "https:" + answer.url.substr(5);
}

http::Answer send_upstream(http::Call call, const ApiError& unanswered)
{
    // Addresses are kept as the user typed them; the client wants them encoded.
    if (const auto url = parse_http_url(call.url)) call.url = url->text();
    call.max_bytes = max_answer_bytes;
    if (call.paid && call.silence.count() == 0) {
        call.timeout = std::max<std::chrono::milliseconds>(call.timeout, longest_order);
        call.silence = longest_silence;
    }
    const bool is_paid = call.paid; // uploads before an order are, too
    const bool is_order = is_paid && unanswered.code() != error_code::upstream_rejected;
    try {
        http::Answer answer = call.paid ? send_whole(std::move(call)) : ask(std::move(call));
        answer.body = unpack_answer(std::move(answer.body), max_answer_bytes);
        return answer;
    } catch (const http::CallError& error) {
        using Failure = http::CallError::Failure;
        if (is_paid && (error.failure == Failure::unreachable || error.failure == Failure::bad_request)) {
            if (!is_order) throw Unavailable(unanswered.message());
            throw Unavailable(http::are_orders_stopped()
                    ? "程序已关闭，此次未发送收费请求"
                    : "无法连接 AI 服务，此次未发送收费请求，请检查网络和接口地址");
        }
        if (!error.head_arrived) throw unanswered;
        if (error.failure == Failure::too_large) {
            throw ApiError(502, "上游响应超过大小限制");
        }
        throw upstream_uncertain_error("上游响应中断，请恢复原任务，避免重复提交");
    }
}

Json read_upstream_response(http::Answer answer, const UpstreamRoute& route, std::string_view refused_by)
{
    const bool success = answer.status >= 200 && answer.status <= 299;
    std::optional<Json> reply = parse_reply(std::move(answer.body));
    if (!success) throw_refusal(answer, reply.value_or(nullptr), route, refused_by);
    if (!reply && is_web_page(answer.headers)) {
        throw UnclearFailure(502, "上游返回的是网页：接口地址可能有误，请在“模型与服务”中核对",
            error_code::upstream_uncertain);
    }
    if (!reply) throw upstream_uncertain_error("上游未返回有效 JSON 或流式结果，请恢复原任务");

    if (reply->is_object()) {
        // Only a hosted service may say what was charged, and only in its headers.
        reply->erase("_billing");
        const Json billing = route.hosted ? read_billing_info(answer.headers) : nullptr;
        if (!billing.is_null()) (*reply)["_billing"] = billing;
    }
    return std::move(*reply);
}

bool is_web_page(const http::Headers& headers)
{
    return ascii_lower(headers.get("content-type").value_or("")).starts_with("text/html");
}

std::string redact_api_key(std::string text, std::string_view key)
{
    return key.empty() ? text : replace_all(std::move(text), key, "[已隐藏]");
}

std::string show_upstream_text(std::string text, const UpstreamRoute& route)
{
    text = redact_api_key(std::move(text), route.api_key);
    for (const std::string& key : route.former_keys) text = redact_api_key(std::move(text), key);
    return std::string(first_code_points(text, max_shown_characters));
}

ApiError upstream_rejected_error(std::string message)
{
    return {400, std::move(message), error_code::upstream_rejected};
}

ApiError upstream_uncertain_error(std::string message)
{
    return {502, std::move(message), error_code::upstream_uncertain};
}
