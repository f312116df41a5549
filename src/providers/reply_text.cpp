#include "providers/reply_text.h"

#include <algorithm>

#include "base/text.h"

namespace {

constexpr std::size_t most_characters = 80'000;

/// The messages of the Responses API. Some models think aloud in messages of their own; once one of them is
/// marked as the final answer, only such messages count.
std::string join_messages(const Json& output)
{
    const bool has_final = std::ranges::any_of(
        output, [](const Json& element) { return get_json_str(element, "phase") == "final_answer"; });
    std::string text;
    for (const Json& element : output) {
        const std::string& phase = get_json_str(element, "phase");
        if (get_json_str(element, "type") != "message" || phase == "commentary") continue;
        if (has_final && phase != "final_answer") continue;
        for (const Json& part : get_json_array(element, "content")) {
            if (get_json_str(part, "type") == "output_text") text += get_json_str(part, "text");
        }
    }
    return text;
}

std::string read_chat_text(const Json& answer)
{
    const Json& choices = get_json_array(answer, "choices");
    if (!choices.empty()) {
        const Json& content = get_json_member(get_json_member(choices[0], "message"), "content");
        if (content.is_string()) return content;
    }
    return get_json_str(answer, "streamContent");
}

/// A stream repeats the whole answer in its last event.
std::string read_completed_text(const Json& events)
{
    for (auto event = events.rbegin(); event != events.rend(); ++event) {
        if (get_json_str(*event, "type") == "response.completed") {
            return extract_model_reply_text(get_json_member(*event, "response"));
        }
    }
    return {};
}

}

std::string extract_model_reply_text(const Json& answer)
{
    const Json& output_text = get_json_member(answer, "output_text");
    if (output_text.is_string()) return get_trimmed_str(output_text);

    std::string text = join_messages(get_json_array(answer, "output"));
    if (text.empty()) text = read_chat_text(answer);
    if (text.empty()) text = read_completed_text(get_json_array(answer, "events"));
    return std::string(first_code_points(trim(text), most_characters));
}
