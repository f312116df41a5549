/*
 * Picks a fixed or planned reply from the instructions and the words of the last message. The
 * checks run in order: the instructions, the heading of a canvas, the wish for a prompt, and at
 * last a reply that quotes the user. Only the canvas branch looks at earlier messages, too, and
 * hands them to plan_workflow.
 */
#include "talker.h"

#include <vector>

#include "base/text.h"
#include "workflow_plan.h"

namespace {

/// A message without its pictures.
std::string read_words(const Json& message)
{
    // Content is either plain text or a list of parts; of a list only the first part with text
    // counts.
    const Json& content = get_json_member(message, "content");
    if (content.is_string()) return content;
    for (const Json& part : content) {
        if (part.contains("text")) return part["text"];
    }
    return "";
}

// Keeps the order, as plan_workflow takes the last entry for the current wish and may join the one
// before it to a chosen style.
std::vector<std::string> list_wishes(const Json& messages)
{
    std::vector<std::string> wishes;
    for (const Json& message : messages) {
        if (get_json_str(message, "role") == "user") wishes.push_back(read_words(message));
    }
    return wishes;
}

}

std::string talk(const std::string& instructions, const Json& messages)
{
    if (instructions.starts_with("识别蒙版")) return "白瓷碗";
    const std::string words = read_words(messages.back());
    if (words.find("画布上下文（仅数据）：") != std::string::npos)
        return plan_workflow(list_wishes(messages));
    if (words.find("反推出") != std::string::npos) {
        if (contains_any(words, {"英文", "English"})) {
            return "Layered misty mountains at dawn, soft ink-wash gradients, a pale sky with a small "
                   "vermilion"
                   " sun, minimal composition, generous empty space, quiet and warm light";
        }
        return "晨雾中层叠的远山，水墨般柔和的渐变，淡色天空中一轮朱红的小太阳，极简构图，大面积留白，光线安"
               "静温暖";
    }
    // The quote is cut by code points, so no character of several bytes is split.
    return "这是演示里的回答，没有连接真正的模型。你说的是：“"
        + std::string(first_code_points(trim(words), 60))
        + "”。\n\n可以先试试：\n- 在画布上添加“AI 生图”，写一句提示词，然后运行\n- "
          "把生成的图片连到下一个节点，继续修改";
}
