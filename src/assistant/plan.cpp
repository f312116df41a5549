#include "assistant/plan.h"

#include "assistant/choice_question.h"
#include "assistant/loose_json.h"
#include "assistant/plan_shape.h"
#include "assistant/plan_values.h"
#include "base/error.h"
#include "base/text.h"

namespace {

/// The last whole object with a "reply" that lies in no other such: what stands before it are drafts. Words
/// alone are a reply that changes nothing, also when they hold a prompt in the form of JSON.
Json find_plan(std::string_view text)
{
    std::size_t at = text.find('{');
    if (at == text.npos) return {{"reply", text}};
    if (!contains_any(text, {"\"reply\"", "\"nodes\"", "\"run\""})) {
        const auto object = read_loose_object(text.substr(at));
        if (object && !object->value.empty()) return {{"reply", text}};
    }
    Json plan;
    while (at != text.npos) {
        auto object = read_loose_object(text.substr(at));
        const bool is_plan = object && object->value.contains("reply");
        at = text.find('{', at + (is_plan ? object->size : 1));
        if (is_plan) plan = std::move(object->value);
    }
    return plan;
}

}

Json parse_workflow_reply(std::string_view text, const Json& dataflow)
{
    Json plan = find_plan(text);
    fit_plan_values(plan, dataflow);
    if (!fit_plan_shape(plan) || (!plan["questions"].empty() && has_canvas_operations(plan))) {
        throw ApiError(502, "AI 返回的工作流无效，请重新发送");
    }
    add_choice_question(plan);
    return plan;
}
