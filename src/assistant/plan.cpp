#include "assistant/plan.h"

#include <optional>

#include "assistant/choice_question.h"
#include "assistant/plan_shape.h"
#include "base/error.h"
#include "base/text.h"

namespace {

constexpr std::string_view fence = "```";

/// The JSON text without the model's thoughts before it and the code fence around it. Nothing when one of
/// them does not end.
std::optional<std::string_view> unwrap(std::string_view text)
{
    text = trim(text);
    if (equal_ignoring_ascii_case(text.substr(0, 6), "<think")) {
        constexpr std::string_view end = "</think>";
        const std::size_t found = ascii_lower(text).find(end);
        if (found == std::string_view::npos) return std::nullopt;
        text = trim(text.substr(found + end.size()));
    }
    if (text.starts_with(fence)) {
        text.remove_prefix(fence.size());
        if (equal_ignoring_ascii_case(text.substr(0, 4), "json")) text.remove_prefix(4);
        text = trim(text);
        if (!text.ends_with(fence)) return std::nullopt;
        text = trim(text.substr(0, text.size() - fence.size()));
    }
    return text;
}

Json read_json(std::string_view text)
{
    try {
        return parse_json(text);
    } catch (const InternalError&) {
        return nullptr;
    }
}

}

Json parse_workflow_reply(std::string_view text)
{
    const auto json = unwrap(text);
    Json plan = json ? read_json(*json) : Json();
    if (!fit_plan_shape(plan) || (!plan["questions"].empty() && has_canvas_operations(plan))) {
        throw ApiError(502, "AI 返回的工作流无效，请重新发送");
    }
    add_choice_question(plan);
    return plan;
}
