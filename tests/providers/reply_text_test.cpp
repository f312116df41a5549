#include "providers/reply_text.h"

#include <gtest/gtest.h>

namespace {

Json message(const char* text, const char* phase = nullptr)
{
    Json value{{"type", "message"}, {"content", {{{"type", "output_text"}, {"text", text}}}}};
    if (phase) value["phase"] = phase;
    return value;
}

Json chat(Json content)
{
    return {{{"message", {{"content", std::move(content)}}}}};
}

Json completed(const char* text)
{
    return {{"type", "response.completed"}, {"response", {{"output", {message(text)}}}}};
}

TEST(ReplyText, IsFoundInEveryFormOfAnswer)
{
    const Json thinking{{"type", "reasoning"}, {"content", {{{"type", "output_text"}, {"text", "思"}}}}};
    const Json refusal{
        {"type", "message"}, {"content", {{{"type", "refusal"}, {"text", "x"}}, {{"type", "output_text"}}}}};
    const struct {
        Json answer;
        std::string text;
    } cases[] = {
        {{{"output_text", " 好\u3000"}, {"output", {message("b")}}}, "好"},
        {{{"output_text", "  "}, {"output", {message("b")}}}, ""},
        {{{"output", {message(" a "), thinking, refusal, message("b ")}}}, "a b"},
        {{{"output", {message("a", "commentary"), message("b")}}}, "b"},
        {{{"output", {message("a"), message("b", "final_answer")}}, {"streamContent", "c"}}, "b"},
        {{{"output", {thinking}}, {"choices", chat(" d ")}}, "d"},
        {{{"choices", chat("")}, {"streamContent", "c"}}, ""},
        {{{"choices", chat("")}, {"streamContent", "c"}, {"events", {completed("e")}}}, "e"},
        {{{"choices", chat(nullptr)}, {"streamContent", " c "}}, "c"},
        {{{"events", {completed("e"), completed("f"), {{"type", "other"}}}}, {"streamContent", ""}}, "f"},
        {{{"events", {completed("e"), {{"type", "response.completed"}}}}}, ""},
        {Json::array({"a"}), ""},
    };
    for (const auto& [answer, text] : cases) EXPECT_EQ(extract_model_reply_text(answer), text) << answer;
}

TEST(ReplyText, LeavesThoughtsOut)
{
    const std::pair<const char*, const char*> cases[] = {
        {"<think> The user wants… </think> 清晨的港口", "清晨的港口"},
        {"<THINKING>a</Thinking>\n<think>b</think>好", "好"},
        {"先想一想\n</think>\n\n好", "好"},
        {"<think>a</think>\n<|begin_of_box|>陶瓷杯<|end_of_box|>", "陶瓷杯"},
        {"<think>{\"reply\":\"好\"}", ""},
        {"先想一想</think>", ""},
        {"把想法写在 <think> 和 </think> 之间", "把想法写在 <think> 和 </think> 之间"},
    };
    for (const auto& [text, words] : cases)
        EXPECT_EQ(extract_model_reply_text({{"output_text", text}}), words);
}

TEST(ReplyText, IsJoinedFromAStreamWhoseLastEventHasNone)
{
    const auto delta
        = [](const char* text) { return Json{{"type", "response.output_text.delta"}, {"delta", text}}; };
    const Json last{{"type", "response.completed"}, {"response", {{"output", Json::array()}}}};
    EXPECT_EQ(extract_model_reply_text({{"events", {delta("清晨"), delta("的港口"), last}}}), "清晨的港口");
    const auto item
        = [](const Json& value) { return Json{{"type", "response.output_item.done"}, {"item", value}}; };
    EXPECT_EQ(extract_model_reply_text({{"events",
                  {delta("想"), item(message("想", "commentary")), delta("好"), item(message("好")), last}}}),
        "好");
}

TEST(ReplyText, TellsRefusalsAndWhatWasCutOff)
{
    const Json part{{"type", "refusal"}, {"refusal", "不能画"}};
    const Json refused{{"output", {{{"type", "reasoning"}}, {{"type", "message"}, {"content", {part}}}}}};
    const auto piece = [](const Json& delta, const Json& reason) {
        return Json{{"choices", {{{"delta", delta}, {"finish_reason", reason}}}}};
    };
    for (const Json& answer : {refused, Json{{"choices", {{{"message", {{"refusal", "不能画"}}}}}}},
             Json{{"events", {{{"type", "response.completed"}, {"response", refused}}}}},
             Json{{"events", {piece({{"refusal", "不能"}}, nullptr), piece({{"refusal", "画"}}, "stop")}}}})
        EXPECT_EQ(extract_model_refusal(answer), "不能画") << answer;
    EXPECT_EQ(extract_model_refusal({{"output", {message("好")}}}), "");

    const Json half = piece({{"content", "半"}}, nullptr);
    const struct {
        Json answer;
        bool is_cut_off;
    } cases[] = {
        {{{"status", "completed"}, {"output", {message("好")}}}, false},
        {{{"status", "incomplete"}}, true},
        {{{"choices", {{{"message", {{"content", "半"}}}, {"finish_reason", "length"}}}}}, true},
        {{{"choices", {{{"message", {{"content", "半"}}}, {"finish_reason", "sensitive"}}}}}, true},
        {{{"choices", {{{"message", {{"content", "好"}}}, {"finish_reason", "stop"}}}}}, false},
        {{{"events", {completed("好")}}}, false},
        {{{"events", {{{"type", "response.incomplete"}, {"response", {{"status", "incomplete"}}}}}}}, true},
        {{{"events", {half, piece(Json::object(), "stop")}}}, false},
        {{{"events", {half, piece(Json::object(), "length")}}}, true},
        {{{"events", {half}}}, true},
    };
    for (const auto& [answer, is_cut_off] : cases)
        EXPECT_EQ(is_model_reply_cut_off(answer, false), is_cut_off) << answer;
    EXPECT_FALSE(is_model_reply_cut_off({{"events", {half}}}, true));
}

}
