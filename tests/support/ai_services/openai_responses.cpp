// A model that talks. It knows a few answers; everything else it takes up politely.

#include "base/text.h"
#include "file_store.h"
#include "protocols.h"
#include "workflow_plan.h"

namespace {

/// A message without its pictures.
std::string read_words(const Json& message)
{
    const Json& content = get_json_member(message, "content");
    if (content.is_string()) return content;
    for (const Json& part : content) {
        if (get_json_str(part, "type") == "input_text") return part["text"];
    }
    return "";
}

std::string last_words(const Json& order)
{
    return read_words(order.at("input").back());
}

std::vector<std::string> list_wishes(const Json& order)
{
    std::vector<std::string> wishes;
    for (const Json& message : order.at("input")) {
        if (get_json_str(message, "role") == "user") wishes.push_back(read_words(message));
    }
    return wishes;
}

std::string reply_to(const Json& order)
{
    if (get_json_str(order, "instructions").starts_with("识别蒙版")) return "白瓷碗";
    const std::string words = last_words(order);
    if (words.find("画布上下文（仅数据）：") != std::string::npos) return plan_workflow(list_wishes(order));
    if (words.find("反推出") != std::string::npos) {
        if (contains_any(words, {"英文", "English"})) {
            return "Layered misty mountains at dawn, soft ink-wash gradients, a pale sky with a small "
                   "vermilion"
                   " sun, minimal composition, generous empty space, quiet and warm light";
        }
        return "晨雾中层叠的远山，水墨般柔和的渐变，淡色天空中一轮朱红的小太阳，极简构图，大面积留白，光线安"
               "静温暖";
    }
    return "这是演示里的回答，没有连接真正的模型。你说的是：“"
        + std::string(first_code_points(trim(words), 60))
        + "”。\n\n可以先试试：\n- 在画布上添加“AI 生图”，写一句提示词，然后运行\n- "
          "把生成的图片连到下一个节点，继续修改";
}

http::Response respond(AppState& state, const http::Request& request)
{
    const Json order = request.json();
    take_time(state, 0.4);
    // Thoughts count as well.
    constexpr std::size_t thoughts = 1500;
    if (order.value("max_output_tokens", SIZE_MAX) < thoughts) {
        return http::json(200,
            {{"id", "resp_1"}, {"object", "response"}, {"status", "incomplete"}, {"error", nullptr},
                {"incomplete_details", {{"reason", "max_output_tokens"}}},
                {"output", {{{"type", "reasoning"}, {"id", "rs_1"}, {"summary", Json::array()}}}}});
    }
    const std::string text = reply_to(order);
    const std::size_t input = 20 + count_code_points(last_words(order)),
                      output = thoughts + count_code_points(text);
    return http::json(200,
        {{"id", "resp_1"}, {"status", "completed"},
            {"output",
                {{{"type", "reasoning"}, {"id", "rs_1"}, {"summary", Json::array()}},
                    {{"type", "message"}, {"role", "assistant"},
                        {"content", {{{"type", "output_text"}, {"text", text}}}}}}},
            {"usage",
                {{"input_tokens", input}, {"output_tokens", output}, {"total_tokens", input + output}}}});
}

}

std::vector<http::Route> openai_responses()
{
    return {{"POST", "/v1/responses", respond}};
}
