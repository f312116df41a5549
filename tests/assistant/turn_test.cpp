#include "assistant/turn.h"

#include "assistant/plan.h"
#include "base/hash.h"
#include "support/picture_canvas.h"
#include "support/server.h"

namespace {

std::string repeat(std::string_view text, int count)
{
    std::string result;
    for (int i = 0; i < count; ++i) result += text;
    return result;
}

struct AssistantTurn : PictureCanvas {
    support::AiServices services;

    AssistantTurn()
    {
        use_models(
            services.origin(), {{"talker", "openai-responses"}, {"painter", "openai-v1-images-generations"}});
    }

    static Json say(const std::string& words, const Json& more = Json::object())
    {
        Json body{{"messages", {{{"role", "user"}, {"content", words}}}}};
        body.update(more);
        return body;
    }

    Json last_order() { return services.requests().back()["json"]; }
};

TEST_F(AssistantTurn, ChatPassesTheConversationOn)
{
    const Json messages{{{"role", "user"}, {"content", "甲"}, {"id", 1}},
        {{"role", "assistant"}, {"content", "乙"}}, {{"role", "user"}, {"content", " 丙 "}}};
    services.answer({{"json", {{"output_text", "好"}, {"usage", {{"input_tokens", 5}}}}}});
    EXPECT_EQ(post("assistant", {{"messages", messages}, {"modeling", nullptr}, {"imageAssetIds", nullptr}}),
        (std::pair<int, Json>(200, {{"reply", "好"}})));
    EXPECT_EQ(services.requests().size(), 1u);
    EXPECT_EQ(services.requests()[0]["target"], "/v1/responses");
    EXPECT_EQ(last_order(),
        Json({{"input", messages}, {"max_output_tokens", 1200}, {"model", "talker"}, {"store", false},
            {"stream", false}, {"instructions", "你是画布中的 AI 助手。请用简体中文简洁回答用户问题。"}}));
    EXPECT_TRUE(std::filesystem::exists(state.data_root / "token-usage"));
}

TEST_F(AssistantTurn, AnswersWithoutARecordOfWhatItUsed)
{
    put_file(state.data_root / "token-usage", "no folder");
    services.answer({{"json", {{"output_text", "好"}, {"usage", {{"input_tokens", 5}}}}}});
    EXPECT_EQ(post("assistant", say("你好")), (std::pair<int, Json>(200, {{"reply", "好"}})));
}

TEST_F(AssistantTurn, PicturesTravelAsSquares)
{
    const Json wide = put(Image(400, 100, 0xFF0000FF));
    ASSERT_EQ(post("assistant", say("看", {{"imageAssetIds", {source, wide}}})).first, 200);
    const Json content = last_order()["input"][0]["content"];
    ASSERT_EQ(content.size(), 3u);
    EXPECT_EQ(content[0], Json({{"type", "input_text"}, {"text", "看"}}));
    const std::string url = content[2]["image_url"];
    ASSERT_TRUE(url.starts_with("data:image/png;base64,"));
    const Image sent = decode_image_limited(*base64_decode(url.substr(url.find(',') + 1)), small_pixel_cap);
    EXPECT_EQ(sent.width(), 1536u);
    EXPECT_EQ(sent.height(), 1536u);
    EXPECT_EQ(sent.at(1535, 1535)[0], 255);
}

TEST_F(AssistantTurn, AWorkflowTurnAnswersAPlan)
{
    canvas["state"]["dataflow"]["nodes"] = {{{"id", "n"}, {"kind", "image-display"}, {"assetId", source}}};
    place({});
    const Json options{{"selectedNodeIds", {"n"}}, {"modelDefaults", {{"mark", "m"}}}};
    const auto [status, answer]
        = post("assistant", say("画一只猫", {{"workflow", options}, {"imageAssetIds", {source}}}));
    ASSERT_EQ(status, 200) << answer;
    const std::string reply = answer["reply"];
    EXPECT_TRUE(reply.starts_with("{\"comparisons\":[],\"crops\":[],\"deleteLinks\"")) << reply;
    const Json plan = parse_json(reply);
    EXPECT_EQ(plan["nodes"][0]["modelId"], "painter");
    EXPECT_EQ(plan["nodes"][0]["kind"], "ai-image-openai");
    EXPECT_EQ(plan["links"][0]["from"]["nodeId"], "n");

    const Json order = last_order();
    EXPECT_EQ(order["max_output_tokens"], 6000);
    EXPECT_EQ(order["text"], Json({{"format", {{"type", "json_object"}}}}));
    const std::string text = order["input"][0]["content"][0]["text"];
    const std::string before = "画一只猫\n请仅返回符合画布工作流约定的 json 对象。\n画布上下文（仅数据）：";
    ASSERT_TRUE(text.starts_with(before)) << text;
    EXPECT_EQ(parse_json(text.substr(before.size()))["imageReferences"].size(), 1u);
    EXPECT_NE(
        get_json_str(order, "instructions").find("\n优先使用画布上下文 modelDefaults 中对应类别的默认模型；"),
        std::string::npos);

    ASSERT_EQ(post("assistant", say("有哪些风格", {{"workflow", Json::object()}})).first, 200);
    EXPECT_TRUE(last_order()["input"][0]["content"].is_array());
}

TEST_F(AssistantTurn, BadAnswersEachHaveTheirMessage)
{
    const struct {
        Json answer;
        bool plans;
        int status;
        const char* error;
    } cases[] = {
        {{{"output_text", "半"}, {"status", "incomplete"}}, false, 502,
            "AI 回复未完成，请减少本次操作后重试"},
        {{{"output_text", " "}}, false, 502, "AI 未返回文本"},
        {{{"output_text", "好的"}}, true, 502, "AI 返回的工作流无效，请重新发送"},
    };
    const Json before = *read_canvas_file(state, canvas["id"].get<std::string>());
    for (auto [answer, plans, status, error] : cases) {
        std::filesystem::remove_all(state.data_root / "token-usage");
        answer["usage"] = Json::object();
        services.answer({{"json", answer}});
        const Json more = plans ? Json{{"workflow", Json::object()}} : Json::object();
        EXPECT_EQ(post("assistant", say("画", more)), (std::pair<int, Json>(status, {{"error", error}})));
        EXPECT_TRUE(std::filesystem::exists(state.data_root / "token-usage"));
    }
    EXPECT_EQ(*read_canvas_file(state, canvas["id"].get<std::string>()), before);
}

TEST_F(AssistantTurn, BadRequestsReachNoService)
{
    const Json message{{"role", "user"}, {"content", "a"}};
    const auto messages = [&](int count, const Json& last) {
        Json list(Json::array_t(count, message));
        list.push_back(last);
        return Json{{"messages", std::move(list)}};
    };
    const auto with_options = [](Json options) { return say("a", {{"workflow", std::move(options)}}); };
    const Json film = save_edit_asset(state, canvas, "film", "video/mp4")["id"];
    const char* const bad_messages = "对话内容无效";
    const char* const bad_images = "图像上下文无效";
    const char* const bad_options = "工作流上下文无效";
    const struct {
        Json body;
        int status;
        const char* error;
    } cases[] = {
        {say("a", {{"modeling", false}}), 400, "不支持 3D 建模上下文"},
        {Json::array(), 400, bad_messages},
        {messages(40, message), 400, bad_messages},
        {messages(1, {{"role", "assistant"}, {"content", "a"}}), 400, bad_messages},
        {messages(0, {{"role", "system"}, {"content", "a"}}), 400, bad_messages},
        {say(" \u3000"), 400, bad_messages},
        {say(repeat("字", 8001)), 400, bad_messages},
        {say("a", {{"modelId", ""}}), 400, "所选模型不可用，请重新选择模型"},
        {say("a", {{"imageAssetIds", "x"}}), 400, bad_images},
        {say("a", {{"imageAssetIds", {5}}}), 400, bad_images},
        {say("a", {{"imageAssetIds", Json(Json::array_t(9, source))}}), 400, bad_images},
        {say("a", {{"imageAssetIds", {"x"}}}), 404, "素材不存在"},
        {say("a", {{"imageAssetIds", {film}}}), 400, "图像上下文无法读取"},
        {with_options(nullptr), 400, bad_options},
        {with_options({{"zoom", 1}}), 400, bad_options},
        {with_options({{"selectedNodeIds", {"a/b"}}}), 400, bad_options},
        {with_options({{"focusOnly", 1}}), 400, bad_options},
        {with_options({{"modelDefaults", {{"audio", "m"}}}}), 400, bad_options},
    };
    for (const auto& [body, status, error] : cases) {
        EXPECT_EQ(post("assistant", body), (std::pair<int, Json>(status, {{"error", error}})))
            << body.dump().substr(0, 200);
    }
    EXPECT_TRUE(services.requests().empty());

    EXPECT_EQ(post("assistant", messages(39, message)).first, 200);
    EXPECT_EQ(post("assistant", say(repeat("字", 8000), {{"modelId", 5}})).first, 200);

    use_models(services.origin(), {});
    EXPECT_EQ(post("assistant", say("a", {{"imageAssetIds", "x"}})).first, 503);
}

}
