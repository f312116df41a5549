#include "providers/outputs.h"

#include <gmock/gmock.h>

#include "base/hash.h"
#include "providers/call.h"
#include "providers/fetch.h"
#include "support/refusal.h"
#include "support/route.h"
#include "support/server.h"

namespace {

TEST(Outputs, AreFoundInRepliesOfEveryShape)
{
    struct Case {
        const char* kind;
        const char* reply;
        std::vector<std::string> refs;
    };
    const Case cases[] = {
        {"image",
            R"({"data":[{"b64_json":"QQ==","url":"https://a.b/1"},{"url":"https://a.b/2"},{"url":"https://a.b/2"}]})",
            {"data:image/png;base64,QQ==", "https://a.b/2"}},
        {"image",
            R"({"data":[{"b64_json":"","url":"https://a.b/1"},{"b64_json":"data:image/webp;base64,Qg=="},
                {"b64_json":"https://a.b/3"}]})",
            {"https://a.b/1", "data:image/webp;base64,Qg==", "https://a.b/3"}},
        {"image",
            R"({"output":[{"type":"image_generation_call","result":"QQ=="},{"type":"message","result":"Qg=="}]})",
            {"data:image/png;base64,QQ=="}},
        {"image",
            R"({"candidates":[{"content":{"parts":[{"text":"好"},{"inlineData":{"mimeType":"image/webp","data":"QQ=="}},
                {"inline_data":{"mime_type":"image/jpeg","data":"Qg=="}},{"inlineData":1,"inline_data":{"data":"Qw=="}}]}}]})",
            {"data:image/webp;base64,QQ==", "data:image/jpeg;base64,Qg=="}},
        {"image",
            R"({"choices":[{"message":{"content":"看 ![图](https://a.b/c.jpg). 和 (https://a.b/d) data:image/png;base64,QQ==，"}}]})",
            {"https://a.b/c.jpg", "data:image/png;base64,QQ=="}},
        {"image",
            R"({"input":{"image":"data:image/png;base64,QQ=="},"metadata":["https://a.b/1.png"],"usage":"https://a.b/2.png",
                "polling_url":"https://a.b/3.png","input_assets":["https://a.b/4.png"],"z":"https://a.b/5.png;"})",
            {"https://a.b/5.png"}},
        // Addresses in a prompt that the service repeats
        {"image",
            R"({"data":[{"revised_prompt":"like https://a.b/1.png","url":"https://a.b/2"}],"output":{"results":[
                {"orig_prompt":"https://a.b/3.png","actual_prompt":"https://a.b/4.png","url":"https://a.b/5"}]},
                "result":{"prompt":"https://a.b/6.png","sample":"https://a.b/7"}})",
            {"https://a.b/2", "https://a.b/5", "https://a.b/7"}},
        {"video", R"({"error":{"message":"https://a.b/1.mp4"},"fail_reason":"https://a.b/2.mp4",
                "choices":[{"delta":{"reasoning_content":"https://a.b/3.mp4"}}]})",
            {}},
        {"video",
            R"({"text":"https://a.b/1.png https://a.b/2.mp4 https://a.b/videos/3","video_url":{"url":"https://a.b/4"}})",
            {"https://a.b/2.mp4", "https://a.b/videos/3", "https://a.b/4"}},
        // Drafts
        {"image",
            R"({"candidates":[{"content":{"parts":[{"thought":true,"inlineData":{"data":"QQ=="}},
                {"thought":true,"text":"https://a.b/1.png"},{"inlineData":{"data":"Qg=="}}]}}]})",
            {"data:image/png;base64,Qg=="}},
        {"image",
            R"({"events":[{"type":"image_generation.partial_image","b64_json":"QQ=="},
                {"type":"image_generation.completed","b64_json":"Qg=="}]})",
            {"data:image/png;base64,Qg=="}},
        // Addresses as a relay sees them itself
        {"video",
            R"({"url":"/f/1","video_url":{"url":"http://localhost:3000/f/2?a=b"},"image_url":"https://a.b/3"})",
            {"https://a.b/3", "https://relay.test:81/f/1", "https://relay.test:81/f/2?a=b"}},
        {"image", R"({"url":"//cdn.test/1.png"})", {"https://cdn.test/1.png"}},
        {"video",
            R"x({"content":"<video src='http://0.0.0.0:8000/f/1'></video> ![](http://relay.test/f/2)"})x",
            {"https://relay.test:81/f/1", "https://relay.test:81/f/2"}},
        {"image", R"({"steps":[{"type":"model_output","content":[{"type":"text","text":"https://a.b/1.png"},
                {"type":"image","data":"QQ==","mime_type":"image/jpeg"}]},
                {"type":"thought","content":[{"type":"image","data":"Qg=="}]}],"url":"https://a.b/2"})",
            {"data:image/jpeg;base64,QQ=="}},
        {"image", R"({"steps":[],"url":"https://a.b/2"})", {}},
        {"video", R"({"steps":[],"url":"https://a.b/2"})", {"https://a.b/2"}},
    };
    for (const auto& [kind, text, refs] : cases) {
        Json reply = parse_json(text);
        EXPECT_EQ(extract_output_refs(reply, kind, "https://relay.test:81/v1"), refs) << text;
    }
}

TEST(Outputs, AreFoundAmongWords)
{
    const struct {
        std::string words;
        std::vector<std::string> refs;
    } cases[] = {
        {"<video src='https://a.b/v/1?Id=x&amp;Expires=2' controls></video>",
            {"https://a.b/v/1?Id=x&Expires=2"}},
        {"```html\n<video controls src=\"https://a.b/v/(1)\"></video>\n```", {"https://a.b/v/(1)"}},
        {"<a href='https://a.b/1'>1</a> <img alt='' SRC=https://a.b/2>", {"https://a.b/2"}},
        {"![Generated](https://a.b/1) [more](https://a.b/2) [film](https://a.b/3.mp4)",
            {"https://a.b/1", "https://a.b/3.mp4"}},
        {"![image](data:image/png;base64,QQ==)", {"data:image/png;base64,QQ=="}},
        {"![image](data:image/png;base64,QUFB\nQQ==) 好", {"data:image/png;base64,QUFB\nQQ=="}},
        {"视频链接：https://a.b/1.mp4。**https://a.b/2.mp4** |https://a.b/3.mp4|",
            {"https://a.b/1.mp4", "https://a.b/2.mp4", "https://a.b/3.mp4"}},
        {"看“https://a.b/图/1.mp4”, then https://a.b/2.mp4.", {"https://a.b/图/1.mp4", "https://a.b/2.mp4"}},
        {"https://a.b/play?film=https://c.d/1.mp4", {"https://a.b/play?film=https://c.d/1.mp4"}},
        {"[观看](https://a.b/1.mp4) | [下载](https://a.b/download/1.mp4)",
            {"https://a.b/1.mp4", "https://a.b/download/1.mp4"}}, // only the files tell whether they are one
        {"生成失败，请看 https://a.b/help", {}},
    };
    for (const auto& [words, refs] : cases) {
        Json reply{{"choices", {{{"message", {{"content", words}}}}}}};
        EXPECT_EQ(extract_output_refs(reply, "video", ""), refs) << words;
    }
}

TEST(Outputs, OfAStreamAreReadOnce)
{
    const auto event
        = [](const char* delta) { return R"(data: {"choices":[{"delta":)" + std::string(delta) + "}]}\n\n"; };
    Json reply = read_upstream_response(
        {200, {},
            event(R"({"content":"看 https://a.b/1.png"})") + event(R"({"content":"?key=2 好"})")
                + event(R"({"images":[{"image_url":{"url":"https://a.b/3"}}]})"),
            ""},
        make_route(""));
    EXPECT_THAT(extract_output_refs(reply, "image", ""),
        testing::UnorderedElementsAre("https://a.b/1.png?key=2", "https://a.b/3"));
}

TEST(Outputs, AreSearchedToALimitedDepthAndNumber)
{
    Json many, deep = "https://a.b/c.png";
    for (int i = 0; i < 500; ++i) many.push_back("https://a.b/" + std::to_string(i) + ".png");
    EXPECT_EQ(extract_output_refs(many, "image", "").size(), 101u);

    for (int i = 0; i < 25; ++i) deep = Json::array({deep});
    EXPECT_EQ(extract_output_refs(deep, "image", "").size(), 0u);
    EXPECT_EQ(extract_output_refs(deep[0], "image", "").size(), 1u);
}

TEST(FetchResult, DecodesDataAndFetchesAddresses)
{
    support::AiServices services;
    const std::string picture = "\x89PNG\r\n\x1A\n\xFF", base64 = base64_encode(picture);
    services.answer({{"path", "/%E5%9B%BE%201.png"}, {"base64", base64}});
    std::vector<std::uint64_t> steps;
    EXPECT_EQ(fetch_result_bytes(services.origin() + "/图 1.png", 9, nullptr,
                  [&](std::uint64_t received, std::optional<std::uint64_t> total) {
                      steps.insert(steps.end(), {received, total.value_or(0)});
                  }),
        picture);
    EXPECT_THAT(steps, testing::ElementsAre(0, 9, 9, 9));
    EXPECT_EQ(fetch_result_bytes("data:image/png;base64," + base64, 9), picture);
    EXPECT_EQ(fetch_result_bytes("data:image/png;base64,-_\r\n8", 9), "\xFB\xFF");

    services.answer({{"path", "/long"}, {"text", "0123456789"}});
    services.answer({{"path", "/refused"}, {"status", 403}, {"text", "0123456789"}});
    services.answer({{"path", "/broken"}, {"text", "0123"}, {"breaksOff", true}});
    const std::string cases[][2] = {
        {"data:image/png;base64", "结果数据无效"},
        {"data:image/png,QQ==", "结果数据超过限制"},
        {"data:image/png;base64," + std::string(20, 'Q'), "结果数据超过限制"},
        {"data:image/png;base64,Q", "结果 Base64 无效"},
        {"ftp://a.b/c", "结果地址无效"},
        {"http://me@127.0.0.1/", "结果地址无效"},
        {"http://127.0.0.1:1/", "结果下载失败，已保留原任务供恢复"},
        {services.origin() + "/long", "结果文件超过大小限制"},
        {services.origin() + "/refused", "结果下载失败，已保留原任务供恢复"},
        {services.origin() + "/broken", "结果下载中断，已保留原任务供恢复"},
    };
    for (const auto& [ref, message] : cases) {
        EXPECT_EQ(refusal_of([&] { fetch_result_bytes(ref, 9); }), "502  " + message) << ref;
    }
}

}
