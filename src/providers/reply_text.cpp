#include "providers/reply_text.h"

#include <algorithm>

#include "base/text.h"

namespace {

/// The parts of the messages of the Responses API, joined. Some models think aloud in messages of their own;
/// once one of them is marked as the final answer, only such messages count.
std::string join_messages(const Json& output, std::string_view part_type, const char* key)
{
    const bool has_final = std::ranges::any_of(
        output, [](const Json& element) { return get_json_str(element, "phase") == "final_answer"; });
    std::string text;
    for (const Json& element : output) {
        const std::string& phase = get_json_str(element, "phase");
        if (get_json_str(element, "type") != "message" || phase == "commentary") continue;
        if (has_final && phase != "final_answer") continue;
        for (const Json& part : get_json_array(element, "content")) {
            if (get_json_str(part, "type") == part_type) text += get_json_str(part, key);
        }
    }
    return text;
}

const Json& first_choice(const Json& answer)
{
    static const Json none;
    const Json& choices = get_json_array(answer, "choices");
    return choices.empty() ? none : choices[0];
}

std::string read_chat_text(const Json& answer)
{
    const Json& content = get_json_member(get_json_member(first_choice(answer), "message"), "content");
    if (content.is_string()) return content;
    std::string text;
    if (content.is_array()) {
        for (const Json& part : content) text += get_json_str(part, "text");
    }
    return text.empty() ? get_json_str(answer, "streamContent") : text;
}

bool is_last_event(const std::string& type)
{
    return type == "response.completed" || type == "response.incomplete" || type == "response.failed";
}

/// The whole answer, which a stream of the Responses API repeats in its last event; null without one.
const Json& find_last_response(const Json& answer)
{
    static const Json none;
    const Json& events = get_json_array(answer, "events");
    for (auto event = events.rbegin(); event != events.rend(); ++event) {
        if (is_last_event(get_json_str(*event, "type"))) return get_json_member(*event, "response");
    }
    return none;
}

/// The messages of a stream as they were finished one by one, else the pieces of its text. Some services
/// leave them out of the last event.
std::string join_events(const Json& events)
{
    Json output = Json::array();
    std::string pieces;
    for (const Json& event : events) {
        const std::string& type = get_json_str(event, "type");
        if (type == "response.output_item.done") output.push_back(get_json_member(event, "item"));
        if (type == "response.output_text.delta") pieces += get_json_str(event, "delta");
    }
    std::string text = join_messages(output, "output_text", "text");
    return text.empty() ? pieces : text;
}

std::string read_text(const Json& answer)
{
    const Json& output_text = get_json_member(answer, "output_text");
    if (output_text.is_string()) return output_text;

    std::string text = join_messages(get_json_array(answer, "output"), "output_text", "text");
    if (text.empty()) text = read_chat_text(answer);
    const Json& last = find_last_response(answer);
    if (text.empty() && last.is_object()) text = read_text(last);
    return text.empty() ? join_events(get_json_array(answer, "events")) : text;
}

/// Thoughts stand between "<think>" and "</think>"; of some models only the end arrives. Without an end all
/// of it is thought.
std::string_view without_thoughts(std::string_view text)
{
    const std::string lower = ascii_lower(text);
    const std::size_t begin = lower.find("<think"), end = lower.find("</think");
    if (end == std::string::npos) return begin == 0 ? std::string_view() : text;
    // Words may speak of the tags themselves.
    if (begin != 0 && begin < end) return text;
    const std::size_t closed = text.find('>', end);
    if (closed == std::string::npos) return {};
    return without_thoughts(trim(text.substr(closed + 1)));
}

}

std::string extract_model_reply_text(const Json& answer)
{
    std::string text = read_text(answer);
    // GLM puts its final answer into a box.
    for (const char* mark : {"<|begin_of_box|>", "<|end_of_box|>"})
        text = replace_all(std::move(text), mark, "");
    return std::string(without_thoughts(trim(text)));
}

std::string extract_model_refusal(const Json& answer)
{
    std::string refusal = join_messages(get_json_array(answer, "output"), "refusal", "refusal");
    refusal += get_json_str(get_json_member(first_choice(answer), "message"), "refusal");
    for (const Json& event : get_json_array(answer, "events")) {
        refusal += get_json_str(get_json_member(first_choice(event), "delta"), "refusal");
        if (get_json_str(event, "type") == "response.refusal.done") refusal += get_json_str(event, "refusal");
    }
    if (refusal.empty()) {
        const Json& last = find_last_response(answer);
        if (last.is_object()) return extract_model_refusal(last);
    }
    return std::string(trim(refusal));
}

bool is_model_reply_cut_off(const Json& answer, bool has_end_mark)
{
    const auto is_cut = [](const Json& choice) {
        constexpr std::string_view reasons[] = {"length", "content_filter", "sensitive", "network_error",
            "insufficient_system_resource", "aborted"};
        return std::ranges::find(reasons, get_json_str(choice, "finish_reason")) != std::end(reasons);
    };
    if (get_json_str(answer, "status") == "incomplete" || is_cut(first_choice(answer))) return true;
    if (!answer.contains("events")) return false;

    const Json& last = find_last_response(answer);
    if (last.is_object()) return is_model_reply_cut_off(last, true);
    bool has_ended = has_end_mark;
    for (const Json& event : get_json_array(answer, "events")) {
        const Json& choice = first_choice(event);
        if (is_cut(choice)) return true;
        has_ended = has_ended || get_json_member(choice, "finish_reason").is_string();
    }
    return !has_ended;
}
