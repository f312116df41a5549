#include "providers/ask_model.h"

#include <iostream>

#include "base/text.h"
#include "image/decode.h"
#include "providers/call.h"
#include "providers/learned.h"
#include "providers/refusal.h"
#include "providers/reply_text.h"
#include "providers/unpack.h"
#include "records/canvas_text.h"
#include "records/token_usage.h"

namespace {

constexpr std::uint64_t max_answer_bytes = 128 * 1024 * 1024;

constexpr std::chrono::minutes longest_blindness{15};

constexpr const char* lost_reply = "没有收到完整的回复，可能已经扣费；重新发送会再次付费";

/// How a connection wants to be asked.
struct Manner {
    bool is_chat = false; // at /v1/chat/completions
    bool is_streamed = false;
    bool is_free_form = false; // without `text.format`
    bool is_uncounted = false; // without the usage at the end of a stream of chat completions
    /// Until then without pictures. Not for ever: a relay may ask another maker for the model next time.
    std::chrono::steady_clock::time_point blind_until;

    bool is_blind() const { return std::chrono::steady_clock::now() < blind_until; }
    bool operator==(const Manner&) const = default;
};

/// "stream", but not as a part of "upstream".
bool speaks_of_streams(std::string_view text)
{
    constexpr std::string_view word = "stream";
    for (std::size_t at = text.find(word); at != text.npos; at = text.find(word, at + 1)) {
        if (at == 0 || !is_alphanumeric(text[at - 1])) return true;
    }
    return false;
}

/// Whether words or pictures were refused for what they say or show: they must not be sent again in another
/// manner. Some services put the whole answer of another one into their own, so any part of it counts.
bool refuses_content(const http::Answer& answer)
{
    return (answer.status == 400 || answer.status == 422) && is_content_refusal({{"message", answer.body}});
}

/// Said of models that only read, by each service in words of its own. Other answers have such words, too:
/// those of gateways that gave up waiting, when the order may be paid, and of models that see fewer pictures.
bool takes_no_pictures(const http::Answer& answer)
{
    constexpr int statuses[] = {400, 404, 422, 501};
    if (std::ranges::find(statuses, answer.status) == std::end(statuses) || is_web_page(answer.headers)
        || refuses_content(answer))
        return false;
    const std::string text = ascii_lower(answer.body);
    if (contains_any(text,
            {"expected `text`", "content.type", "item type in content", "not a vlm", "not a multimodal"}))
        return true;
    return contains_any(text, {"image", "multimodal", "图片", "图像"})
        && contains_any(text, {"support", "enabled", "不支持"})
        && !contains_any(
            text, {"too many", "up to", "at most", "more than", "maximum", "exceed", "最多", "多张", "超过"});
}

/// Whether the pictures of an order may be why it was refused, free of charge: some models see no more than
/// one, and some gateways take no more than 1 MB. Zhipu says of its models that only read no more than that a
/// parameter is wrong.
bool may_take_no_pictures(const http::Answer& answer)
{
    return (answer.status == 400 || answer.status == 413 || answer.status == 422) && !refuses_content(answer);
}

/// In which manner to ask again after a refusal; the same one when that would not help.
Manner learn_from(const http::Answer& answer, Manner manner)
{
    if (answer.status < 400 || refuses_content(answer)) return manner;
    const std::string text = ascii_lower(answer.body);
    if (answer.status == 404 || answer.status == 405 || answer.status == 501
        || contains_any(text, {"convert_request_failed", "messages is required"})) {
        manner.is_chat = true;
    } else if (answer.status == 400
        && contains_any(text, {"json_object", "text.format", "response_format", "json mode"})) {
        manner.is_free_form = true;
    } else if (manner.is_chat && manner.is_streamed && !manner.is_uncounted
        && (answer.status == 400 || answer.status == 422)
        && (speaks_of_streams(text) || contains_any(text, {"include_usage"}))) {
        manner.is_uncounted = true;
    } else if (answer.status == 400 && speaks_of_streams(text)) {
        manner.is_streamed = true;
    }
    return manner;
}

Json as_chat_part(const Json& part)
{
    if (get_json_str(part, "type") == "input_image")
        return {{"type", "image_url"}, {"image_url", {{"url", part["image_url"]}}}};
    return {{"type", "text"}, {"text", part["text"]}};
}

/// All but the first ones.
void hide_pictures(Json& order, int shown = 0)
{
    for (Json& message : order["input"]) {
        if (!message["content"].is_array()) continue;
        for (Json& part : message["content"]) {
            if (get_json_str(part, "type") == "input_image" && shown-- <= 0)
                part = {{"type", "input_text"}, {"text", "（这里有一张附图，但你看不到它的内容）"}};
        }
    }
}

/// An order of the Responses API as one for chat completions.
Json as_chat_order(const Json& order)
{
    Json messages = Json::array({{{"role", "system"}, {"content", order["instructions"]}}});
    for (const Json& message : order["input"]) {
        Json content = message["content"];
        if (content.is_array()) {
            for (Json& part : content) part = as_chat_part(part);
        }
        messages.push_back({{"role", message["role"]}, {"content", std::move(content)}});
    }
    Json chat{{"messages", std::move(messages)}};
    if (order.contains("text")) chat["response_format"] = order["text"]["format"];
    return chat;
}

bool shows_pictures(const JsonBody& order)
{
    return contains_any(json_value_to_string(order.value["input"]), {"\"input_image\""});
}

/// The answer to one order. Of a stream that breaks off, what has come: its words are paid.
http::Answer send_order(JsonBody order, const UpstreamRoute& route, Manner manner)
{
    if (manner.is_blind()) hide_pictures(order.value);
    if (manner.is_free_form) order.value.erase("text");
    if (manner.is_chat) {
        order.value = as_chat_order(order.value);
    } else {
        order.value["store"] = false;
    }
    order.value["model"] = route.upstream_model_id;
    order.value["stream"] = manner.is_streamed;
    if (manner.is_chat && manner.is_streamed && !manner.is_uncounted)
        order.value["stream_options"] = {{"include_usage", true}};

    const char* const path = manner.is_chat ? "/v1/chat/completions" : "/v1/responses";
    http::Call call{.method = "POST", .url = join_api_url(route.base, path), .paid = true};
    call.headers.add("Content-Type", "application/json");
    apply_route_headers(call, route);
    call.body = order.stream();
    http::Answer answer;
    std::string body;
    AnswerUnpacker unpacker(max_answer_bytes, [&](std::string_view piece) { body += piece; });
    call.on_head = [&](int status, const http::Headers&) { answer.status = status; };
    call.on_data = [&](std::string_view piece) {
        unpacker.take(piece);
        return true;
    };
    try {
        answer = send_upstream(std::move(call), upstream_uncertain_error(lost_reply));
    } catch (const ApiError&) {
        if (answer.status != 200 || !contains_any(body, {"data:"})) throw;
    }
    answer.body = std::move(body);
    return answer;
}

/// What the service says of its failure inside an answer with status 200, or of an event of it.
std::string find_failure(const Json& answer)
{
    const std::string* const text = find_json_text(
        answer, {"/error/message", "/response/error/message", "/error", "/message", "/base_resp/status_msg"});
    if (text && !text->empty()) return *text;
    for (const Json& event : get_json_array(answer, "events")) {
        std::string failure = find_failure(event);
        if (!failure.empty()) return failure;
    }
    return {};
}

std::string read_words(const Json& answer, const UpstreamRoute& route, bool has_end_mark)
{
    std::string refusal = extract_model_refusal(answer);
    if (!refusal.empty()) throw ModelRefusal(std::move(refusal));

    std::string words = extract_model_reply_text(answer);
    const std::string failure = find_failure(answer);
    if (!failure.empty() && (words.empty() || get_json_str(answer, "status") == "failed"))
        throw ApiError(502, show_upstream_text(failure, route));
    if (is_model_reply_cut_off(answer, has_end_mark)) {
        throw ApiError(
            502, words.empty() ? "AI 回复未完成，请减少本次操作后重试" : "AI 回复未完成：\n" + words);
    }
    if (words.empty()) throw ApiError(502, "AI 未返回文本");
    if (count_code_points(words) > longest_canvas_text) {
        throw ApiError(
            502, "AI 回复超过 " + std::to_string(longest_canvas_text) + " 字，无法放入画布：\n" + words);
    }
    return words;
}

struct Reply {
    Json answer;
    bool has_end_mark;
};

/// An order in one manner, and what came of it.
struct Attempt {
    Manner manner;
    http::Answer answer;
};

/// Asks again for as long as the refusals tell how.
Attempt send_as_told(const JsonBody& order, const UpstreamRoute& route, Manner manner)
{
    for (;;) {
        http::Answer answer = send_order(order, route, manner);
        const Manner other = route.hosted ? manner : learn_from(answer, manner);
        if (other == manner) return {manner, std::move(answer)};
        manner = other;
    }
}

/// Many a maker has only some models at /v1/responses, or wants more of each message there, and says so in
/// words of his own.
Attempt try_in_chat(const JsonBody& order, const UpstreamRoute& route, Attempt last)
{
    const bool is_refused = last.answer.status == 400 || last.answer.status == 422;
    if (!is_refused || last.manner.is_chat || route.hosted || refuses_content(last.answer)) return last;
    Attempt chat = send_as_told(order, route, {.is_chat = true});
    // Where he knows no such chat either, the first refusal tells more.
    return chat.answer.status == 404 ? std::move(last) : std::move(chat);
}

/// Some models see no more than one.
Attempt try_with_one_picture(const JsonBody& order, const UpstreamRoute& route, Attempt last)
{
    if (last.manner.is_blind() || takes_no_pictures(last.answer) || !may_take_no_pictures(last.answer))
        return last;
    JsonBody first = order;
    hide_pictures(first.value, 1);
    return first.value == order.value ? std::move(last) : send_as_told(first, route, last.manner);
}

/// Models that only read refuse them.
Attempt try_without_pictures(const JsonBody& order, const UpstreamRoute& route, Attempt last)
{
    if (!shows_pictures(order) || last.manner.is_blind()) return last;
    const bool says_so = takes_no_pictures(last.answer);
    if (!says_so && !may_take_no_pictures(last.answer)) return last;
    Manner blind = last.manner;
    blind.blind_until = std::chrono::steady_clock::now() + longest_blindness;
    Attempt unseen = send_as_told(order, route, blind);
    // What it did not say may have been something else.
    if (!says_so || unseen.answer.status >= 300) unseen.manner = last.manner;
    return unseen;
}

/// The reply to the first order that the connection takes: in the manner of the last one, in a chat, or
/// without the pictures.
Reply send_in_its_manner(AppState& state, const UpstreamRoute& route, const JsonBody& order, Sight sight)
{
    auto& manners = state.shared<Learned<Manner>>();
    Manner known = manners.find(route);
    const bool must_see = sight == Sight::needed && shows_pictures(order);
    if (must_see) known.blind_until = {};
    Attempt last = send_as_told(order, route, known);
    last = try_in_chat(order, route, std::move(last));
    // Only now, as some services take pictures in chats and nowhere else.
    if (!must_see) {
        last = try_with_one_picture(order, route, std::move(last));
        last = try_without_pictures(order, route, std::move(last));
    } else if (takes_no_pictures(last.answer)) {
        manners.keep(route, last.manner);
        throw upstream_rejected_error("所选模型不能识别图片，请换用支持图片的模型");
    }

    auto& [manner, answer] = last;
    const bool has_end_mark = trim(answer.body).ends_with("[DONE]");
    // A gateway that gave up waiting for the whole answer waits for a stream.
    const bool is_impatient = answer.status == 504 || answer.status == 524;
    if (is_impatient) manner.is_streamed = true;
    // A connection that refuses the manner it once answered in is asked in the usual one next time.
    manners.keep(route, answer.status < 300 || is_impatient ? manner : Manner());
    return {read_upstream_response(std::move(answer), route), has_end_mark};
}

}

std::string ask_model(AppState& state, const Json& canvas, const UpstreamRoute& route, JsonBody order,
    Sight sight, std::chrono::steady_clock::time_point started)
{
    const auto [answer, has_end_mark]
        = order_without_task(lost_reply, [&] { return send_in_its_manner(state, route, order, sight); });

    const auto duration
        = std::chrono::duration_cast<std::chrono::milliseconds>(std::chrono::steady_clock::now() - started);
    try {
        record_token_usage(state, canvas, {route.upstream_model_id, route.hosted, duration}, answer);
    } catch (const InternalError& error) {
        // The answer is paid, with its record or without.
        std::cerr << "无法记录模型用量：" + error.full_text() + "\n";
    }
    return read_words(answer, route, has_end_mark);
}

Json make_picture_part(JsonBody& order, std::string picture)
{
    const std::string type(image_media_type(picture));
    const auto bytes = std::make_shared<const std::string>(std::move(picture));
    return {{"type", "input_image"}, {"image_url", order.data_url({.content_type = type, .bytes = bytes})}};
}
