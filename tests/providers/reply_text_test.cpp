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

    std::string long_text;
    for (int i = 0; i < 80'001; ++i) long_text += "长";
    EXPECT_EQ(extract_model_reply_text({{"choices", chat(long_text)}}).size(), 80'000 * 3u);
    EXPECT_EQ(extract_model_reply_text({{"output_text", long_text}}).size(), 80'001 * 3u);
}

}
