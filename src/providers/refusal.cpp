#include "providers/refusal.h"

#include <algorithm>
#include <span>

#include "base/text.h"

namespace {

/// Where services put their words, those that name the reason first.
constexpr const char* text_places[]
    = {"/output/message", "/error/message", "/base_resp/status_msg", "/data/error/message",
        "/task/error/message", "/data/0/error/message", "/output/results/0/message", "/data/fail_reason",
        "/fail_reason", "/errors/0/message", "/message", "/msg", "/error", "/detail", "/detail/0/msg"};

constexpr const char* code_places[] = {"/error/code", "/error/type", "/code", "/output/code",
    "/data/error/code", "/task/error/code", "/data/0/error/code", "/output/results/0/code"};

/// Parts of the codes for refused words and pictures, in lower case.
constexpr std::string_view content_marks[] = {"moderation", "content_policy", "sensitivecontent",
    "sensitive_words", "datainspection", "data_inspection", "content_filter", "content filter",
    "content exists risk", "considered high risk", "usage policy", "ipinfringement", "敏感内容"};

/// The codes of MiniMax for what may neither go in nor come out; its texts end with them, too.
constexpr std::string_view minimax_content_codes[] = {"1026", "1027"};

constexpr int minimax_unclear_codes[] = {1000, 1001, 1013, 1024, 1033};
constexpr int minimax_account_codes[] = {1002, 1004, 1008, 1039, 2049, 2053, 2056};

/// Why a candidate of Google has no picture. Others, such as "STOP", say nothing about it.
constexpr std::string_view held_back[]
    = {"IMAGE_SAFETY", "IMAGE_PROHIBITED_CONTENT", "IMAGE_RECITATION", "IMAGE_OTHER", "NO_IMAGE", "SAFETY",
        "RECITATION", "PROHIBITED_CONTENT", "SPII", "BLOCKLIST", "LANGUAGE", "OTHER", "MAX_TOKENS"};

/// What services and relays answer before any work begins. Others of this kind, such as 408 and 499, also
/// come from proxies that gave up waiting for it.
constexpr int refusals[]
    = {400, 401, 402, 403, 404, 405, 406, 407, 410, 411, 413, 414, 415, 422, 429, 431, 451};

/// Cloudflare's own, when no connection to the service behind it came about. Its others, such as 520, 522 and
/// 524, may come after the order was handed on.
constexpr int unreached[] = {521, 523, 525, 526};

/// Codes of relays that said no themselves, or give the money back since no maker took the order.
constexpr std::string_view free_codes[]
    = {"convert_request_failed", "build_request_failed", "sensitive_words_detected", "model_price_error",
        "count_token_failed", "invalid_request", "get_channel_failed"};

/// Of these, what the relay couldn't hand on as it was ordered.
constexpr std::string_view order_codes[] = {"build_request_failed", "invalid_request"};

/// Statuses that speak of the key, the money, the model or the path; 429 also of too many orders.
constexpr int connection_statuses[] = {401, 402, 403, 404, 405, 407, 410, 429};

/// How servers begin to say that nothing takes orders at a path, in lower case. A maker's own 404, say for an
/// unknown model, has other words.
constexpr std::string_view missing_path_words[] = {"invalid url", "unknown request url", "cannot post /",
    "cannot get /", "route post:", "route get:", "no route matched", "no static resource",
    "the requested url was not found"};

/// Some say of a key or of money with a 400, in these words or codes.
constexpr std::string_view account_marks[] = {"api key not valid", "api_key_invalid", "arrearage", "billing"};

bool names_refused_content(const std::string& text)
{
    const std::string lower = ascii_lower(text);
    const auto is_in_text = [&](std::string_view mark) { return lower.find(mark) != std::string::npos; };
    return std::ranges::any_of(content_marks, is_in_text)
        || std::ranges::any_of(minimax_content_codes, [&](std::string_view code) {
               return text == code || text.ends_with("(" + std::string(code) + ")");
           });
}

bool has_minimax_code(const Json& reply, std::span<const int> codes)
{
    const Json& code = get_json_member(get_json_member(reply, "base_resp"), "status_code");
    return std::ranges::any_of(codes, [&](int known) { return code == known; });
}

bool says_something(const Json& error)
{
    if (error.is_string()) return error != "";
    const Json& code = get_json_member(error, "code");
    const bool has_code = code.is_number() ? code != 0 : code.is_string() && code != "" && code != "0";
    return has_code || find_failure_text(error);
}

/// Whether a relay has nobody to ask. Many of them give no code with it.
bool lacks_channel(const Json& reply)
{
    const std::string& code = get_json_str(get_json_member(reply, "error"), "code");
    if (!code.empty()) return code == "model_not_found";
    const std::string* const text = find_failure_text(reply);
    return text && text->find("无可用渠道") != std::string::npos;
}

/// Whether each picture of an answer failed, and nothing else is in it.
bool has_only_failed_pictures(const Json& reply)
{
    const Json& pictures = get_json_array(reply, "data");
    return !pictures.empty() && std::ranges::all_of(pictures, [](const Json& picture) {
        return picture.size() == 1 && picture.contains("error");
    });
}

std::string with_words(std::string reason, const std::string& code, const std::string& words)
{
    reason += "（" + code + "）";
    return words.empty() ? reason : reason + "：" + words;
}

}

bool is_too_long(const ApiError& refusal)
{
    return dynamic_cast<const TooLarge*>(&refusal)
        || (refusal.code() == error_code::upstream_rejected
            && contains_any(
                ascii_lower(refusal.message()), {"longer than", "too long", "too large", "过长", "过大"}));
}

const std::string* find_failure_text(const Json& reply)
{
    for (const char* place : text_places) {
        const std::string* const text = find_json_text(reply, {place});
        if (text && !trim(*text).empty()) return text;
    }
    return nullptr;
}

bool has_upstream_error(const Json& reply)
{
    return says_something(get_json_member(reply, "error"))
        || std::ranges::any_of(get_json_array(reply, "events"), has_upstream_error);
}

std::optional<std::string> explain_held_back(const Json& reply)
{
    const Json& feedback = get_json_member(reply, "promptFeedback");
    const std::string& block = get_json_str(feedback, "blockReason");
    if (!block.empty())
        return with_words("提示词未通过审核", block, get_json_str(feedback, "blockReasonMessage"));
    for (const Json& candidate : get_json_array(reply, "candidates")) {
        const std::string& reason = get_json_str(candidate, "finishReason");
        if (std::ranges::find(held_back, reason) != std::end(held_back))
            return with_words("图片未通过审核或没有生成", reason, get_json_str(candidate, "finishMessage"));
    }
    return std::nullopt;
}

bool is_free_failure(int status, const Json& reply)
{
    if (std::ranges::find(refusals, status) != std::end(refusals)) return true;
    if (std::ranges::find(unreached, status) != std::end(unreached)) return true;
    const std::string* const code = find_json_text(reply, {"/error/code", "/code"});
    if (code && std::ranges::find(free_codes, *code) != std::end(free_codes)) return true;
    const std::string& google_status = get_json_str(get_json_member(reply, "error"), "status");
    if (status == 500) return google_status == "INTERNAL" || has_only_failed_pictures(reply);
    return status == 503 && (google_status == "UNAVAILABLE" || lacks_channel(reply));
}

bool is_unclear_failure(const Json& reply)
{
    return has_minimax_code(reply, minimax_unclear_codes);
}

bool is_account_refused(const Json& reply)
{
    return has_minimax_code(reply, minimax_account_codes);
}

bool is_missing_path(int status, const Json& reply)
{
    const std::string& code = get_json_str(reply, "code");
    if (code == "invalid_api_platform") return true; // new-api, of films
    if (status == 405) return true; // of servers that look for a file there
    const std::string* const text = find_failure_text(reply);
    if (code == "fail_to_fetch_task" && text && text->starts_with('{')) {
        try {
            return is_missing_path(status, parse_json(*text)); // the whole answer of the service behind it
        } catch (const InternalError&) {
            return false;
        }
    }
    if (status != 404 || !text) return status == 404;
    const std::string words = ascii_lower(*text);
    return words == "not found" || std::ranges::any_of(missing_path_words, [&](std::string_view beginning) {
        return words.starts_with(beginning);
    });
}

bool is_failure_of_connection(int status, const Json& reply)
{
    const std::string* const code = find_json_text(reply, {"/error/code", "/code"});
    if (code && std::ranges::find(order_codes, *code) != std::end(order_codes)) return false;
    if (status >= 500 || std::ranges::find(connection_statuses, status) != std::end(connection_statuses))
        return true;
    const std::string* const text = find_failure_text(reply);
    const std::string words = ascii_lower((code ? *code : "") + " " + (text ? *text : ""));
    return std::ranges::any_of(
        account_marks, [&](std::string_view mark) { return words.find(mark) != std::string::npos; });
}

bool is_content_refusal(const Json& reply)
{
    if (explain_held_back(reply)) return true;
    const Json& status = get_json_member(get_json_member(reply, "base_resp"), "status_code");
    if (status.is_number_integer() && names_refused_content(status.dump())) return true;
    const auto is_refusal = [&](const char* place) {
        const std::string* const code = find_json_text(reply, {place});
        return code && names_refused_content(*code);
    };
    const std::string* const text = find_failure_text(reply);
    return std::ranges::any_of(code_places, is_refusal) || (text && names_refused_content(*text))
        || std::ranges::any_of(get_json_array(reply, "events"), is_content_refusal);
}
