#include "assistant/plan.h"

#include <gtest/gtest.h>

#include "assistant/contract.h"
#include "assistant/plan_shape.h"
#include "base/ids.h"
#include "base/text.h"
#include "support/folder.h"
#include "support/places.h"
#include "support/refusal.h"

namespace {

const std::string stored_id = "0b8f2c1e-6f1d-4a52-9c53-2d8f4b7c1a90";

Json plan(const Json& members)
{
    Json value{{"reply", "好"}};
    value.update(members);
    return value;
}

Json parse(const std::string& text, const Json& dataflow = Json::object())
{
    return parse_workflow_reply(text, dataflow);
}

bool passes(const std::string& text)
{
    const std::string refusal = refusal_of([&] { parse(text); });
    EXPECT_TRUE(refusal.empty() || refusal == "502  AI 返回的工作流无效，请重新发送") << refusal;
    return refusal.empty();
}

Json repeat(const Json& element, int count)
{
    return Json(Json::array_t(count, element));
}

/// What models put around their plans and into them.
TEST(WorkflowPlan, IsTheSameHoweverItIsDressed)
{
    const std::string bare = R"({"reply":"画\n一只猫","nodes":[{"id":"cat","kind":"ai-image-openai",)"
                             R"("prompt":"猫","aspectRatio":"16:9","quantity":2}],"run":["cat"]})";
    const Json expected = parse(bare);
    ASSERT_EQ(expected["nodes"][0]["quantity"], 2);
    const auto with = [&](const char* from, const char* to) { return replace_all(bare, from, to); };
    const std::string cases[] = {
        " " + bare + "\u3000",
        "```JSON\n" + bare + "\n```\n",
        "```json\n" + bare,
        "好的，我来画：\n" + bare + "\n需要修改请告诉我。{笑}",
        R"(草稿：{"reply":"画狗","run":[]} 不对，应该是：)" + bare,
        R"({"result":)" + bare + "}",
        "[" + bare + "]",
        with("\\n", "\n"),
        with("\"nodes\"", "// 节点\n\"nodes\"") + " // 完",
        with("\"run\"", "/* {\"reply\":1} */ \"run\""),
        with("\"cat\"]", "\"cat\",],"),
        with("[{", "[,{"),
        with("\"run\"", "\"mood\":1,\"links\":null,\"run\""),
        with("\"prompt\"", "\"title\":null,\"seed\":7,\"prompt\""),
        with(":2}", ":\"2\"}"),
        with("16:9", "1920x1080"),
    };
    for (const std::string& text : cases) {
        ASSERT_TRUE(passes(text)) << text;
        EXPECT_EQ(parse(text), expected) << text;
    }

    EXPECT_EQ(parse("你好，想画什么？"), parse(R"({"reply":"你好，想画什么？"})"));
    for (const char* words : {R"(提示词：{"主体":"茶山"})", "公式是 {主体} + {风格}", R"({"主体":"茶山"})"})
        EXPECT_EQ(parse(words)["reply"], words);
    const Json question
        = parse(R"({"reply":"先问","questions":[{"id":1,"prompt":"?","options":["甲","乙"]}]})");
    EXPECT_EQ(question["questions"][0],
        Json({{"id", "1"}, {"prompt", "?"}, {"multiple", false},
            {"options", {{{"label", "甲"}}, {{"label", "乙"}}}}}));

    // It says nothing of its own before it has seen them.
    for (const char* text : {R"({"look":["a"]})", R"({"reply":"","look":["a"]})"})
        EXPECT_EQ(parse(text)["look"], Json({"a"})) << text;

    for (const char* text : {"{\"reply\":\"  \"}", "{}", "", "好的 {", R"({"reply":"好","nodes":[{"id":"a")"})
        EXPECT_FALSE(passes(text)) << text;
    EXPECT_FALSE(passes(std::string(100'000, '{')));
}

TEST(WorkflowPlan, TakesTheNearestValueThatACardCanHave)
{
    const Json dataflow{{"nodes", {{{"id", "old"}, {"kind", "ai-image-openai"}}}}};
    const struct {
        const char* id;
        Json aspect_ratio;
        Json quantity;
        Json expected; // both, as far as the plan names them
        bool is_adjusted;
    } cases[] = {
        {"new", "21:9", 9, {{"aspectRatio", "16:9"}, {"quantity", 4}}, true},
        {"new", "4：5", 0, {{"aspectRatio", "3:4"}, {"quantity", 1}}, true},
        {"new", "竖版", "两张", Json::object(), true},
        {"new", "AUTO", "3", {{"aspectRatio", "auto"}, {"quantity", 3}}, false},
        {"old", "21:9", 9, Json::object(), true},
        {"old", "3:2", 4, {{"aspectRatio", "3:2"}, {"quantity", 4}}, false},
    };
    for (const auto& [id, aspect_ratio, quantity, expected, is_adjusted] : cases) {
        const Json node{
            {"id", id}, {"kind", "ai-image-openai"}, {"aspectRatio", aspect_ratio}, {"quantity", quantity}};
        const Json found = parse(plan({{"nodes", {node}}}).dump(), dataflow);
        Json values = found["nodes"][0];
        values.erase("id");
        values.erase("kind");
        EXPECT_EQ(values, expected) << node;
        EXPECT_EQ(found.value("adjusted", false), is_adjusted) << node;
    }
}

TEST(WorkflowPlan, HasAllItsListsAfterwards)
{
    const Json lists{{"look", Json::array()}, {"questions", Json::array()}, {"crops", Json::array()},
        {"nodes", Json::array()}, {"links", Json::array()}, {"run", Json::array()},
        {"comparisons", Json::array()}, {"deleteNodes", Json::array()}, {"deleteLinks", Json::array()},
        {"notes", Json::array()}, {"groups", Json::array()}};
    EXPECT_EQ(parse(R"({"reply":" 好 "})"), plan(lists));

    const Json rect{{"x", 0.5}, {"y", 0}, {"width", 0.5}, {"height", 1}};
    const Json given = plan({{"crops", {{{"id", "c"}, {"sourceNodeId", stored_id}, {"rect", rect}}}},
        {"comparisons", {{{"sourceNodeId", "a"}, {"resultNodeId", "b"}, {"resultAssetIndex", 2.0}}}},
        {"groups",
            {{{"action", "upsert"}, {"id", "g"}, {"memberIds", {"a", "b"}}, {"title", " 组\u3000"}}}}});
    const Json checked = parse(given.dump());
    EXPECT_EQ(checked["crops"][0]["assetIndex"], 0);
    EXPECT_EQ(checked["comparisons"][0]["sourceAssetIndex"], 0);
    EXPECT_EQ(checked["comparisons"][0]["resultAssetIndex"].dump(), "2.0");
    EXPECT_EQ(checked["groups"][0]["title"], "组");
}

/// The page reads the same file, and refuses the whole answer where the two differ.
TEST(WorkflowPlan, HasTheShapeThatThePageTakes)
{
    for (const Json& example :
        parse_json(file_text(support::source_dir() + "/tests/assistant/plan_shapes.json"))) {
        const Json& whole = example["plan"];
        const auto takes = [&](const std::string& place, const Json& value) {
            Json plan = whole;
            plan.at(Json::json_pointer(place)) = value;
            return fit_plan_shape(plan);
        };
        Json fitted = whole;
        EXPECT_TRUE(fit_plan_shape(fitted));
        EXPECT_EQ(fitted, whole) << "a field is unknown";

        for (const auto& [place, limits] : example["limits"].items()) {
            const Json& present = whole.at(Json::json_pointer(place));
            const int least = limits[0], most = limits[1];
            for (const int size : {least - 1, least, most, most + 1}) {
                if (size < 0 && !present.is_number()) continue;
                const Json value = present.is_number() ? Json(size)
                    : present.is_string()              ? Json(std::string(size, 'a'))
                                                       : repeat(present[0], size);
                EXPECT_EQ(takes(place, value), size >= least && size <= most) << place << " " << size;
            }
        }
        for (const auto& [place, values] : example["refused"].items()) {
            for (const Json& value : values) EXPECT_FALSE(takes(place, value)) << place << " " << value;
        }
    }
}

TEST(WorkflowPlan, KeepsItsLimits)
{
    const auto crop = [](Json changes, double width) {
        Json value{{"id", "c"}, {"sourceNodeId", stored_id},
            {"rect", {{"x", 0}, {"y", 0}, {"width", width}, {"height", 1}}}};
        value.update(changes);
        return plan({{"crops", {value}}});
    };
    const auto node = [](Json changes) {
        Json value{{"id", "n"}, {"kind", "text-display"}};
        value.update(changes);
        return plan({{"nodes", {value}}});
    };
    const auto question = [](Json more) {
        Json value = plan({{"questions",
            {{{"id", "q"}, {"prompt", "?"}, {"multiple", true}, {"options", repeat({{"label", "a"}}, 2)}}}}});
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
        {crop(none, 1e-310), false},
        {crop({{"assetIndex", 2.0}}, 1), true},
        {crop({{"sourceNodeId", "{" + stored_id + "}"}}, 1), true},
        {node({{"kind", "mask-editor"}, {"title", ""}, {"quantity", 4}, {"aspectRatio", "2:3"}}), true},
        {node({{"title", repeat("a", 1)}}), false},
        {plan({{"run", {"new"}}}), true},
        {question({{"nodes", {some_node}}}), false},
        {question({{"plan", steps}, {"wireStyle", "rounded"}}), true},
    };
    for (const auto& [value, expected] : cases) EXPECT_EQ(passes(value.dump()), expected) << value;
}

TEST(WorkflowPlan, AListOfChoicesBecomesAQuestion)
{
    const auto ask = [](const std::string& reply, const Json& more = Json::object()) {
        Json value{{"reply", reply}};
        value.update(more);
        const Json checked = parse(value.dump());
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
    for (const Json& kind : contract["kinds"]) {
        const std::string name = kind;
        EXPECT_NE(instructions.find(name), std::string::npos) << name;
        const char* const ports = name.starts_with("ai-image-") ? "ai-image-openai" : name.c_str();
        EXPECT_FALSE(get_json_array(contract["ports"], ports).empty()) << name << " can't be wired";
    }
    for (const char* gap : {"{kinds}", "{createKinds}", "{longestPrompt}"})
        EXPECT_EQ(instructions.find(gap), std::string::npos) << gap;
}

}
