#include "assistant/turn.h"

#include <random>

#include "assistant/plan.h"
#include "base/hash.h"
#include "base/text.h"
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
        Json({{"input", messages}, {"model", "talker"}, {"store", false}, {"stream", false},
            {"instructions", "你是画布中的 AI 助手。请用简体中文简洁回答用户问题。"}}));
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
    const Json wide = put(Image(10'000, 2'500, 0xFF0000FF)); // as much as a large camera gives
    ASSERT_EQ(post("assistant", say("看", {{"imageAssetIds", {source, wide}}})).first, 200);
    const Json content = last_order()["input"][0]["content"];
    ASSERT_EQ(content.size(), 3u);
    EXPECT_EQ(content[0], Json({{"type", "input_text"}, {"text", "看"}}));
    const std::string url = content[2]["image_url"];
    ASSERT_TRUE(url.starts_with("data:image/png;base64,"));
    const Image sent = decode_image_limited(*base64_decode(url.substr(url.find(',') + 1)));
    EXPECT_EQ(sent.width(), 1536u);
    EXPECT_EQ(sent.height(), 1536u);
    EXPECT_EQ(sent.at(1535, 1535)[0], 255);
}

/// A picture of 2 MB would take seconds to send, and Claude refuses more than 5 MB in Base64.
TEST_F(AssistantTurn, PicturesThatAreLargeAsPngTravelAsJpegOnWhite)
{
    std::mt19937 random;
    for (const std::uint32_t grainy_rows : {500, 1536}) {
        Image grain(1536, 1536, 0);
        for (std::uint32_t y = 0; y < grainy_rows; ++y) {
            for (std::uint32_t x = 100; x < 1536; ++x) {
                const std::uint32_t noise = random();
                const std::uint8_t colours[]{
                    std::uint8_t(noise), std::uint8_t(noise >> 8), std::uint8_t(noise >> 16), 255};
                std::ranges::copy(colours, grain.at(x, y));
            }
        }
        ASSERT_EQ(post("assistant", say("看", {{"imageAssetIds", {put(grain)}}})).first, 200);
        const std::string url = last_order()["input"][0]["content"][1]["image_url"];
        ASSERT_TRUE(url.starts_with("data:image/jpeg;base64,")) << url.substr(0, 40);
        EXPECT_LT(url.size(), 5'000'000u);
        const Image sent = decode_image_limited(*base64_decode(url.substr(url.find(',') + 1)));
        EXPECT_GT(sent.at(20, 400)[0], 250);
    }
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
    EXPECT_FALSE(order.contains("max_output_tokens"));
    EXPECT_EQ(order["text"], Json({{"format", {{"type", "json_object"}}}}));
    const std::string text = order["input"][0]["content"][0]["text"];
    const std::string before = "画一只猫\n请仅返回符合画布工作流约定的 json 对象。\n画布上下文（仅数据）：";
    ASSERT_TRUE(text.starts_with(before)) << text;
    EXPECT_EQ(parse_json(text.substr(before.size()))["imageReferences"].size(), 1u);
    EXPECT_NE(
        get_json_str(order, "instructions").find("\n优先使用画布上下文 modelDefaults 中对应类别的默认模型；"),
        std::string::npos);

    const std::string earlier = repeat("字", 100'000);
    const Json messages{{{"role", "user"}, {"content", "甲"}}, {{"role", "assistant"}, {"content", earlier}},
        {{"role", "user"}, {"content", "有哪些风格"}}};
    ASSERT_EQ(post("assistant", {{"messages", messages}, {"workflow", Json::object()}}).first, 200);
    EXPECT_TRUE(last_order()["input"][2]["content"].is_array());
    EXPECT_EQ(last_order()["input"][1]["content"], "{\"reply\":\"" + earlier + "\"}");
}

TEST_F(AssistantTurn, BadAnswersEachHaveTheirMessage)
{
    const Json refusal{{"type", "refusal"}, {"refusal", "不能画"}};
    const struct {
        Json answer;
        bool plans;
        Json error;
    } cases[] = {
        {{{"output_text", "半"}, {"status", "incomplete"}}, false, {{"error", "AI 回复未完成：\n半"}}},
        {{{"status", "incomplete"}}, true, {{"error", "AI 回复未完成，请减少本次操作后重试"}}},
        {{{"output_text", " "}}, false, {{"error", "AI 未返回文本"}}},
        {{{"output_text", "<think>{\"reply\":\"好\"}"}}, true, {{"error", "AI 未返回文本"}}},
        {{{"output_text", "{好的"}}, true, {{"error", "AI 返回的工作流无效，请重新发送"}}},
        {{{"status", "failed"}, {"error", {{"message", "内容违规"}}}}, true, {{"error", "内容违规"}}},
        {{{"output", {{{"type", "message"}, {"content", {refusal}}}}}}, true,
            {{"error", "不能画"}, {"code", "MODEL_REFUSED"}}},
    };
    const Json before = *read_canvas_file(state, canvas["id"].get<std::string>());
    for (auto [answer, plans, error] : cases) {
        std::filesystem::remove_all(state.data_root / "token-usage");
        answer["usage"] = Json::object();
        services.answer({{"json", answer}});
        const Json more = plans ? Json{{"workflow", Json::object()}} : Json::object();
        EXPECT_EQ(post("assistant", say("画", more)), (std::pair<int, Json>(502, error)));
        EXPECT_TRUE(std::filesystem::exists(state.data_root / "token-usage"));
    }
    EXPECT_EQ(*read_canvas_file(state, canvas["id"].get<std::string>()), before);
}

/// No task is there that one could restore.
TEST_F(AssistantTurn, ALostAnswerMayBePaid)
{
    const char* const lost = "没有收到完整的回复，可能已经扣费；重新发送会再次付费";
    const std::pair<Json, std::string> cases[] = {
        {{{"text", "{"}, {"breaksOff", true}}, lost},
        {{{"text", "what"}}, lost},
        {{{"status", 503}}, "AI 接口 HTTP 503：服务暂不可用"},
        {{{"text", "<p>"}, {"headers", {{"content-type", "text/html"}}}},
            "上游返回的是网页：接口地址可能有误，请在“模型与服务”中核对"},
    };
    for (const auto& [answer, error] : cases) {
        services.answer(answer);
        EXPECT_EQ(post("assistant", say("画", Json::object())),
            (std::pair<int, Json>(502, {{"code", "UPSTREAM_UNCERTAIN"}, {"error", error}})));
    }
}

/// The targets of all requests, one a line.
std::string targets(const Json& requests)
{
    std::string text;
    for (const Json& request : requests) text += get_json_str(request, "target") + "\n";
    return text;
}

TEST_F(AssistantTurn, RelaysAreAskedInTheirOwnWay)
{
    use_models(services.origin(),
        {{"deepseek-flash", "openai-responses"}, {"gpt-5.5-codex", "openai-responses"},
            {"painter", "openai-v1-images-generations"}});
    const auto draw = [&](const char* model) {
        services.forget();
        const auto [status, answer] = post("assistant",
            say("画一只猫", {{"workflow", Json::object()}, {"imageAssetIds", {source}}, {"modelId", model}}));
        EXPECT_EQ(status, 200) << answer;
        EXPECT_EQ(parse_json(get_json_str(answer, "reply"))["run"], Json::array({"picture"}));
    };
    const std::string responses = "/v1/responses\n", chat = "/v1/chat/completions\n";
    draw("deepseek-flash");
    EXPECT_EQ(targets(services.requests()), responses + chat);
    const Json order = last_order();
    EXPECT_EQ(order["messages"][0]["role"], "system");
    EXPECT_EQ(order["messages"][1]["content"][1]["type"], "image_url");
    EXPECT_EQ(order["response_format"], Json({{"type", "json_object"}}));
    draw("deepseek-flash");
    EXPECT_EQ(targets(services.requests()), chat);

    draw("gpt-5.5-codex");
    EXPECT_EQ(targets(services.requests()), responses + responses);
    draw("gpt-5.5-codex");
    EXPECT_EQ(targets(services.requests()), responses);

    services.forget();
    services.answer({{"status", 400}, {"json", {{"error", {{"message", "Unknown: text.format"}}}}}});
    EXPECT_EQ(post("assistant", say("画一只猫", {{"workflow", Json::object()}, {"modelId", "gpt-5.5-codex"}}))
                  .first,
        200);
    EXPECT_FALSE(last_order().contains("text"));

    services.forget();
    services.answer({{"status", 400}, {"times", 2},
        {"json", {{"error", {{"message", "bad"}, {"type", "upstream_error"}}}}}});
    EXPECT_EQ(post("assistant", say("你好", {{"modelId", "gpt-5.5-codex"}})).first, 400);
    EXPECT_EQ(targets(services.requests()), responses + chat);
}

/// DeepSeek refuses pictures, and with them whatever the user says of the selected one.
TEST_F(AssistantTurn, AModelThatOnlyReadsPlansWithoutThePictures)
{
    const Json refusal{{"message",
        "Failed to deserialize the JSON body into the target type: messages[1]: unknown variant `image_url`, "
        "expected `text` at line 1 column 62797"}};
    const Json looks{{"imageAssetIds", {source}}};
    Json plans = looks;
    plans["workflow"] = Json::object();
    const auto sends_picture
        = [&] { return contains_any(json_value_to_string(last_order()), {"data:image"}); };

    const auto refuse = [&](const Json& error, int times) {
        services.forget();
        services.answer({{"status", 400}, {"times", times}, {"json", {{"error", error}}}});
    };
    refuse(refusal, 2);
    EXPECT_EQ(post("assistant", say("这张图调亮", plans)).first, 200);
    EXPECT_FALSE(sends_picture());
    EXPECT_EQ(post("assistant", say("你好")).first, 200);
    EXPECT_EQ(post("assistant", say("再亮一点", plans)).first, 200);
    EXPECT_FALSE(sends_picture());
    EXPECT_EQ(services.requests().size(), 5u);

    refuse(refusal, 2);
    const auto [status, answer] = post("assistant", say("描述这张图", looks));
    EXPECT_EQ(status, 400) << "a description of nothing";
    EXPECT_EQ(answer["error"], "所选模型不能识别图片，请换用支持图片的模型");

    refuse({{"code", "1210"}, {"message", "API 调用参数有误，请检查文档。"}}, 1);
    EXPECT_EQ(post("assistant", say("画一只猫", plans)).first, 200) << "it does not say what is wrong";
    EXPECT_FALSE(sends_picture());

    refuse(refusal, 1);
    const Json beside = merge_json_values(looks, {{"areImagesBeside", true}});
    EXPECT_EQ(post("assistant", say("“雪”怎么写？", beside)).first, 200) << "a picture is only selected";
    EXPECT_FALSE(sends_picture());

    const char* const limit = "Too many images provided. This model supports up to 5 images";
    refuse({{"message", limit}}, 2);
    EXPECT_EQ(post("assistant", say("比一比", looks)).first, 400) << "it sees fewer of them";

    const char* const values = "Invalid value: 'input_image'. Supported values are: 'text' and 'image_url'.";
    refuse({{"message", values}}, 1);
    for (int i = 0; i < 2; ++i) {
        EXPECT_EQ(post("assistant", say("调亮", plans)).first, 200);
        EXPECT_TRUE(sends_picture()) << "it sees them in chats";
    }
}

/// Selected pictures and the last results go along with every wish, whatever it speaks of.
TEST_F(AssistantTurn, AWishIsHeardAlsoWhereAModelTakesFewerPicturesThanGoAlong)
{
    const Json beside{{"imageAssetIds", {source, source}}, {"areImagesBeside", true}};
    const Json plans = merge_json_values(beside, {{"workflow", Json::object()}});
    const auto sent_pictures = [&] {
        int count = 0;
        const std::string order = json_value_to_string(last_order());
        for (std::size_t at = 0; (at = order.find("data:image", at)) != order.npos; ++at) ++count;
        return count;
    };
    for (const auto& [status, words] : {std::pair(400, "At most 1 image(s) may be provided in one request."),
             std::pair(413, "Request Entity Too Large")}) {
        for (const Json& more : {beside, plans}) {
            const Json refusal{{"status", status}, {"json", {{"message", words}}}};
            services.forget();
            for (const char* path : {"/v1/responses", "/v1/chat/completions"})
                services.answer(merge_json_values(refusal, {{"path", path}}));
            EXPECT_EQ(post("assistant", say("画一只猫", more)).first, 200) << words;
            EXPECT_EQ(sent_pictures(), 1);

            services.forget();
            services.answer(merge_json_values(refusal, {{"times", 2}}));
            EXPECT_EQ(post("assistant", say("再画一只", more)).first, 200) << words;
            EXPECT_EQ(sent_pictures(), 0);
            EXPECT_EQ(post("assistant", say("谢谢", more)).first, 200);
            EXPECT_EQ(sent_pictures(), 2) << "another relay may take them";
        }
    }
}

TEST_F(AssistantTurn, RefusedContentIsNotSentAgain)
{
    const Json looks{{"imageAssetIds", {source}}, {"workflow", Json::object()}};
    for (const char* words :
        {"The response was filtered (content_filter). Image support: https://help.example",
            "Input image data_inspection_failed, not supported. Upstream, stream",
            "系统检测到输入或生成内容可能包含不安全或敏感内容"}) {
        services.forget();
        services.answer({{"status", 400}, {"json", {{"error", {{"message", words}}}}}});
        const std::string error = get_json_str(post("assistant", say("调亮", looks)).second, "error");
        EXPECT_NE(error.find("内容未通过审核"), error.npos) << error;
        EXPECT_EQ(services.requests().size(), 1u);
    }
}

/// Such an answer may be paid, and the next one would end in the same way.
TEST_F(AssistantTurn, WhereAGatewayGaveUpWaitingTheNextAnswerIsStreamed)
{
    services.answer({{"status", 524}, {"headers", {{"content-type", "text/html"}}},
        {"text", "<title>images.example | 524</title><a href=\"https://cloudflare.com/support\">here</a>"}});
    const Json looks{{"imageAssetIds", {source}}, {"workflow", Json::object()}};
    EXPECT_EQ(post("assistant", say("调亮", looks)).second["code"], "UPSTREAM_UNCERTAIN");
    EXPECT_EQ(services.requests().size(), 1u);
    EXPECT_EQ(post("assistant", say("你好")).first, 200);
    EXPECT_EQ(last_order()["stream"], true);
}

/// Alibaba's words of Qwen-VL, and those of Volcengine for the second turn of every conversation.
TEST_F(AssistantTurn, WhatAMakerTakesOnlyInChatsIsAskedThere)
{
    const Json unsupported{{"code", "InvalidParameter"}, {"message", "Unsupported model: 'talker'"}};
    services.answer({{"status", 400}, {"json", unsupported}});
    EXPECT_EQ(post("assistant", say("你好")).first, 200);
    EXPECT_EQ(post("assistant", say("你好")).first, 200);
    const std::string responses = "/v1/responses\n", chat = "/v1/chat/completions\n";
    EXPECT_EQ(targets(services.requests()), responses + chat + chat);

    use_models(services.origin(), {{"doubao", "openai-responses"}, {"gpt-5.5-pro", "openai-responses"}});
    const Json missing{{"message", "The request failed because it is missing `input.status` parameter"}};
    services.forget();
    services.answer({{"status", 400}, {"json", {{"error", missing}}}});
    EXPECT_EQ(post("assistant", say("你好", {{"modelId", "doubao"}})).first, 200);
    EXPECT_EQ(targets(services.requests()), responses + chat);

    services.answer({{"status", 400}, {"json", {{"error", {{"message", "too long"}}}}}});
    services.answer({{"status", 404}, {"json", {{"error", {{"message", "not a chat model"}}}}}});
    const std::string error
        = get_json_str(post("assistant", say("你好", {{"modelId", "gpt-5.5-pro"}})).second, "error");
    EXPECT_NE(error.find("too long"), error.npos) << error;
}

TEST_F(AssistantTurn, AStreamIsAskedForItsUsageWhereTheServiceTellsIt)
{
    use_models(services.origin(), {{"deepseek-flash", "openai-responses"}});
    const auto refuse = [&](int status, const char* words) {
        services.answer({{"status", status}, {"json", {{"error", {{"message", words}}}}}});
    };
    refuse(404, "Invalid URL");
    refuse(400, "stream must be set to true");
    services.answer({{"text",
        "data: {\"choices\":[{\"delta\":{\"content\":\"早\"}}]}\n\n"
        "data: {\"choices\":[],\"usage\":{\"prompt_tokens\":7,\"completion_tokens\":2}}\n\ndata: "
        "[DONE]\n\n"}});
    EXPECT_EQ(post("assistant", say("早")).second, Json({{"reply", "早"}}));
    EXPECT_EQ(last_order()["stream_options"], Json({{"include_usage", true}}));
    EXPECT_TRUE(std::filesystem::exists(state.data_root / "token-usage"));

    services.forget();
    refuse(422, "extra fields not permitted: body.stream_options");
    for (int i = 0; i < 2; ++i) EXPECT_EQ(post("assistant", say("早")).first, 200);
    EXPECT_FALSE(last_order().contains("stream_options"));
    EXPECT_EQ(services.requests().size(), 3u); // the second time it is known
}

TEST_F(AssistantTurn, AStreamThatBreaksOffShowsItsWords)
{
    const std::string events = "data: {\"choices\":[{\"delta\":{\"content\":\"清晨的\"}}]}\n\n";
    const std::pair<int, Json> half{502, {{"error", "AI 回复未完成：\n清晨的"}}};
    services.answer({{"text", events}});
    EXPECT_EQ(post("assistant", say("写")), half);
    services.answer({{"text", events}, {"breaksOff", true}});
    EXPECT_EQ(post("assistant", say("写")), half);
    const char* const packed = "H4sIAAAAAAACA0pJLEm0UqhWSs7Iz0xOLVayiq5WSknNKUlUsgIK5ueVpOaVKFkpPdvR+"
                               "mzmiuezWpRqa2NrubgAAAAA//8="; // without its end
    services.answer({{"base64", packed}});
    EXPECT_EQ(post("assistant", say("写")), half);
    services.answer({{"text", events + "data: [DONE]\n"}});
    EXPECT_EQ(post("assistant", say("写")).second, Json({{"reply", "清晨的"}}));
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
        {say(repeat("字", 100'001)), 400, bad_messages},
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
    EXPECT_EQ(post("assistant", say(repeat("字", 100'000), {{"modelId", 5}})).first, 200);

    use_models(services.origin(), {});
    EXPECT_EQ(post("assistant", say("a", {{"imageAssetIds", "x"}})).first, 503);
}

}
