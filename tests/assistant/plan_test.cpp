#include "assistant/plan.h"

#include <gtest/gtest.h>

#include "assistant/contract.h"
#include "base/ids.h"
#include "support/refusal.h"

namespace {

const std::string stored_id = "0b8f2c1e-6f1d-4a52-9c53-2d8f4b7c1a90";

Json plan(const Json& members)
{
    Json value{{"reply", "好"}};
    value.update(members);
    return value;
}

bool passes(const std::string& text)
{
    const std::string refusal = refusal_of([&] { parse_workflow_reply(text); });
    EXPECT_TRUE(refusal.empty() || refusal == "502  AI 返回的工作流无效，请重新发送") << refusal;
    return refusal.empty();
}

Json repeat(const Json& element, int count)
{
    return Json(Json::array_t(count, element));
}

TEST(WorkflowPlan, IsFoundInsideWhatModelsPutAroundIt)
{
    const struct {
        const char* text;
        bool passes;
    } cases[] = {
        {" {\"reply\":\"好\"}\u3000", true},
        {"<THINK>{}</Think> \n{\"reply\":\"好\"}", true},
        {"<thinking>a</think>```JSON\n{\"reply\":\"好\"}\n```\n", true},
        {"```{\"reply\":\"好\"}```", true},
        {"<think>{\"reply\":\"好\"}", false},
        {"```json\n{\"reply\":\"好\"}", false},
        {"好的：```json\n{\"reply\":\"好\"}\n```", false},
        {"{\"reply\":\"好\"}```", false},
        {"{\"reply\":\"  \"}", false},
        {"{\"reply\":\"好\",\"mood\":1}", false},
        {"[\"reply\"]", false},
        {"{}", false},
        {"", false},
    };
    for (const auto& [text, expected] : cases) EXPECT_EQ(passes(text), expected) << text;
    EXPECT_FALSE(passes(std::string(5000, '[')));
}

TEST(WorkflowPlan, HasAllItsListsAfterwards)
{
    const Json lists{{"questions", Json::array()}, {"crops", Json::array()}, {"nodes", Json::array()},
        {"links", Json::array()}, {"run", Json::array()}, {"comparisons", Json::array()},
        {"deleteNodes", Json::array()}, {"deleteLinks", Json::array()}, {"notes", Json::array()},
        {"groups", Json::array()}};
    EXPECT_EQ(parse_workflow_reply(R"({"reply":" 好 "})"), plan(lists));

    const Json rect{{"x", 0.5}, {"y", 0}, {"width", 0.5}, {"height", 1}};
    const Json given = plan({{"crops", {{{"id", "c"}, {"sourceNodeId", stored_id}, {"rect", rect}}}},
        {"comparisons", {{{"sourceNodeId", "a"}, {"resultNodeId", "b"}, {"resultAssetIndex", 2.0}}}},
        {"groups",
            {{{"action", "upsert"}, {"id", "g"}, {"memberIds", {"a", "b"}}, {"title", " 组\u3000"}}}}});
    const Json checked = parse_workflow_reply(given.dump());
    EXPECT_EQ(checked["crops"][0]["assetIndex"], 0);
    EXPECT_EQ(checked["comparisons"][0]["sourceAssetIndex"], 0);
    EXPECT_EQ(checked["comparisons"][0]["resultAssetIndex"].dump(), "2.0");
    EXPECT_EQ(checked["groups"][0]["title"], "组");
}

TEST(WorkflowPlan, KeepsItsLimits)
{
    const auto crop = [](Json changes, double x, double width) {
        Json value{{"id", "c"}, {"sourceNodeId", stored_id},
            {"rect", {{"x", x}, {"y", 0}, {"width", width}, {"height", 1}}}};
        value.update(changes);
        return plan({{"crops", {value}}});
    };
    const auto node = [](Json changes) {
        Json value{{"id", "n"}, {"kind", "text-display"}};
        value.update(changes);
        return plan({{"nodes", {value}}});
    };
    const auto note = [](double width) {
        return plan({{"notes",
            {{{"action", "upsert"}, {"id", "n"}, {"text", ""}, {"x", 0}, {"y", 0}, {"width", width}}}}});
    };
    const auto question = [](int options, Json more = Json::object()) {
        Json value = plan({{"questions",
            {{{"id", "q"}, {"prompt", "?"}, {"multiple", true},
                {"options", repeat({{"label", "a"}}, options)}}}}});
        value.update(more);
        return value;
    };
    const Json none = Json::object();
    const Json some_node{{"id", "n"}, {"kind", "ai-tts"}};
    const Json steps{{"title", "t"}, {"steps", {{{"id", "1"}, {"label", "a"}}}}};
    const struct {
        Json plan;
        bool passes;
    } cases[] = {
        {crop(none, 0.7, 0.3), true},
        {crop(none, 0.8, 0.2000001), false},
        {crop(none, 1, 0.1), false},
        {crop(none, 0, 0), false},
        {crop(none, 0, 1e-310), false},
        {crop({{"assetIndex", 2.0}}, 0, 1), true},
        {crop({{"assetIndex", 2.5}}, 0, 1), false},
        {crop({{"sourceNodeId", "new"}}, 0, 1), false},
        {crop({{"sourceNodeId", "{" + stored_id + "}"}}, 0, 1), true},
        {node({{"kind", "mask-editor"}, {"title", ""}, {"quantity", 4}, {"aspectRatio", "2:3"}}), true},
        {node({{"kind", "image-prompt-extract"}}), false},
        {node({{"title", nullptr}}), false},
        {node({{"quantity", 0}}), false},
        {node({{"aspectRatio", "21:9"}}), false},
        {node({{"position", {{"x", 1}}}}), false},
        {node({{"position", {{"x", 1}, {"y", -1'000'000}}}}), true},
        {plan({{"nodes", repeat(some_node, 8)}}), true},
        {plan({{"nodes", repeat(some_node, 9)}}), false},
        {plan({{"nodes", nullptr}}), false},
        {plan({{"run", {"new"}}}), true},
        {plan({{"deleteNodes", {"new"}}}), false},
        {plan({{"deleteLinks", {stored_id}}}), true},
        {note(80), true},
        {note(79), false},
        {plan({{"notes", {{{"action", "delete"}, {"id", stored_id}}}}}), true},
        {plan({{"notes", {{{"action", "delete"}, {"id", "n"}}}}}), false},
        {plan({{"groups", {{{"action", "upsert"}, {"id", "g"}, {"memberIds", {"a"}}}}}}), false},
        {question(2), true},
        {question(1), false},
        {question(6), false},
        {question(2, {{"nodes", {some_node}}}), false},
        {question(2, {{"plan", steps}, {"wireStyle", "rounded"}}), true},
        {plan({{"plan", nullptr}}), false},
        {plan({{"wireStyle", "straight"}}), false},
    };
    for (const auto& [value, expected] : cases) EXPECT_EQ(passes(value.dump()), expected) << value;
}

TEST(WorkflowPlan, AListOfChoicesBecomesAQuestion)
{
    const auto ask = [](const std::string& reply, const Json& more = Json::object()) {
        Json value{{"reply", reply}};
        value.update(more);
        const Json checked = parse_workflow_reply(value.dump());
        std::string text = checked["reply"];
        for (const Json& question : checked["questions"]) {
            for (const Json& option : question["options"]) text += "|" + get_json_str(option, "label");
        }
        return text;
    };
    EXPECT_EQ(ask("请选择风格：\r\n1. **写实**：自然光影\n2、水彩\n\n3) 线稿\n"),
        "请选择风格：|写实：自然光影|水彩|线稿");
    EXPECT_EQ(ask("1）选择甲\n2）乙"), "请选择一个方向。|选择甲|乙");

    const std::string list = "请选择：\n1. 甲\n2. 乙";
    EXPECT_EQ(ask(list + "\n说明"), "请选择：|甲|乙");
    const Json nodes{{"nodes", {{{"id", "n"}, {"kind", "ai-tts"}}}}};
    EXPECT_EQ(ask(list, nodes), list);
    EXPECT_EQ(ask(list, {{"wireStyle", "bezier"}}), list);
    for (const char* text :
        {"请选择：\n1. 甲\n2. 乙\n4. 丙", "请选择：\n1. 甲\n说明\n2. 乙", "请选择：\n1. 甲",
            "步骤：\n1. 甲\n2. 乙", "请选择：\n1. 甲\n2. ****", "请选择 ```：\n1. 甲\n2. 乙"}) {
        EXPECT_EQ(ask(text), text);
    }
}

TEST(WorkflowContract, TellsTheModelWhichKindsThereAre)
{
    const Json& contract = load_workflow_contract();
    const std::string& instructions = get_json_str(contract, "instructions");
    EXPECT_EQ(contract["kinds"].size(), 23u);
    EXPECT_EQ(contract["createKinds"].size(), 19u);
    EXPECT_EQ(std::ranges::count(instructions, '\n'), 22);
    EXPECT_NE(instructions.find("可用 kind：ai-chat、ai-image-openai、"), std::string::npos);
    EXPECT_EQ(instructions.find("{kinds}"), std::string::npos);
}

}
