#include "assistant/plan.h"

#include "assistant/choice_question.h"
#include "assistant/loose_json.h"
#include "assistant/plan_shape.h"
#include "assistant/plan_values.h"
#include "base/error.h"
#include "base/text.h"

namespace {

/// Whether a text without a plan was meant to be one: it names what plans consist of, or breaks off.
bool was_to_be_plan(std::string_view text)
{
    const std::size_t opened = text.rfind('{'), closed = text.rfind('}');
    if (opened == text.npos) return false;
    return closed == text.npos || opened > closed || trim(text) == "{}"
        || contains_any(text, {"\"reply\"", "\"questions\"", "\"nodes\"", "\"run\""});
}

/// The last whole object with a "reply" that lies in no other such: what stands before it are drafts. Words
/// alone are a reply that changes nothing, whatever signs they hold. Who has to see pictures first may have
/// nothing to say yet.
Json find_plan(std::string_view text)
{
    Json plan;
    for (std::size_t at = text.find('{'); at != text.npos;) {
        auto object = read_loose_object(text.substr(at));
        if (object && !get_json_array(object->value, "look").empty()
            && get_trimmed_str(object->value, "reply").empty()) {
            object->value["reply"] = "我先看看图片。";
        }
        const bool is_plan = object && object->value.contains("reply");
        at = text.find('{', at + (is_plan ? object->size : 1));
        if (is_plan) plan = std::move(object->value);
    }
    if (plan.is_null() && !was_to_be_plan(text)) return {{"reply", text}};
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
