#include "workflow_plan.h"

#include "base/json.h"
#include "base/text.h"

namespace {

/// The default model of the canvas for pictures, else the first one.
Json choose_image_model(const Json& context)
{
    const std::string& wanted = get_json_str(get_json_member(context, "modelDefaults"), "image");
    Json chosen;
    for (const Json& model : get_json_array(context, "models")) {
        if (!get_json_str(model, "kind").starts_with("ai-image-")) continue;
        if (chosen.is_null() || get_json_str(model, "modelId") == wanted) chosen = model;
    }
    return chosen;
}

/// A picture node, with the first attached picture as its reference.
Json draw(const std::string& words, const Json& context, const Json& model)
{
    Json plan{{"reply", "好的，已经新建生图节点并开始生成。"}, {"run", {"picture"}},
        {"nodes",
            {{{"id", "picture"}, {"kind", model["kind"]}, {"modelId", model["modelId"]}, {"prompt", words},
                {"title", first_code_points(words, 12)}, {"aspectRatio", "auto"}, {"quantity", 1}}}}};
    const Json& references = get_json_array(context, "imageReferences");
    if (references.empty()) return plan;
    for (const Json& node : get_json_array(context, "nodes")) {
        if (node["id"] != references[0]["nodeId"]) continue;
        const bool shows = get_json_str(node, "kind") == "image-display";
        plan["links"] = {{{"from", {{"nodeId", node["id"]}, {"portId", shows ? "output" : "images"}}},
            {"to", {{"nodeId", "picture"}, {"portId", "reference"}}}}};
    }
    return plan;
}

Json ask_for_style()
{
    return {{"reply", "先确定一下风格。"},
        {"questions",
            {{{"id", "style"}, {"prompt", "想要哪种风格？"}, {"multiple", false},
                {"options",
                    {{{"label", "写实摄影"}, {"recommended", true}}, {{"label", "水彩插画"}},
                        {{"label", "极简线稿"}}}}}}}};
}

}

std::string plan_workflow(const std::string& order)
{
    const std::string words(trim(order.substr(0, order.find("\n请仅返回"))));
    constexpr std::string_view heading = "画布上下文（仅数据）：";
    const Json context = parse_json(std::string_view(order).substr(order.rfind(heading) + heading.size()));
    const Json model = choose_image_model(context);
    Json plan{{"reply", "这是演示里的画布助手。试试说“画一只猫”，或者问问有哪些风格。"}};
    if (contains_any(words, {"风格"})) {
        plan = ask_for_style();
    } else if (contains_any(words, {"画", "生成"}) && !model.is_null()) {
        plan = draw(words, context, model);
    }
    return json_value_to_string(plan);
}
