#include <gtest/gtest.h>

#include "providers/submit.h"
#include "support/refusal.h"
#include "support/route.h"
#include "support/server.h"
#include "support/state.h"

namespace {

struct Case {
    const char* name;
    const char* route;
    const char* journal; // besides the prompt
    int images;
    const char* request;
};

const Case cases[] = {
    {"minimax frames",
        R"({"protocol":"minimax-v2-video-generation","model":"h3","videoMaxReferenceImages":5})",
        R"({"resolution":"10s","aspectRatio":"16:9","nativeOptions":{"videoQuality":"2K"}})", 3,
        R"({"target":"/v2/video_generation","json":{"model":"h3","resolution":"2K","duration":10,"ratio":"adaptive",
            "content":[{"type":"text","text":"海浪"},
                {"type":"image_url","role":"first_frame","image_url":{"url":"data:image/png;base64,QQ=="}},
                {"type":"image_url","role":"last_frame","image_url":{"url":"data:image/png;base64,Qg=="}}]}})"},
    {"minimax references",
        R"({"upstreamPath":"/api/minimax/v2/video_generation","model":"h3","videoMaxReferenceImages":1,
            "videoV1ExtraFormFields":[{"enabled":true,"key":"seed","value":"8"},{"enabled":true,"key":"note","value":"8 a"},
                {"enabled":true,"key":"ratio","value":"1:1"},{"enabled":"true","key":"no","value":"1"}]})",
        R"({"aspectRatio":"16:9","nativeOptions":{"videoInputMode":"references"}})", 2,
        R"({"target":"/api/minimax/v2/video_generation","json":{"model":"h3","resolution":"768P","duration":6,
            "ratio":"16:9","seed":8,"note":"8 a","content":[{"type":"text","text":"海浪"},
                {"type":"image_url","role":"reference_image","image_url":{"url":"data:image/png;base64,QQ=="}},
                {"type":"video_url","role":"reference_video","video_url":{"url":"data:video/mp4;base64,Vg=="}}]}})"},
    {"chat", R"({"upstreamPath":"/v1/chat/completions","model":"s"})", "{}", 1,
        R"({"target":"/v1/chat/completions","json":{"model":"s","stream":true,"messages":[{"role":"user",
            "content":[{"type":"text","text":"海浪\n画幅比例：auto"},
                {"type":"image_url","image_url":{"url":"data:image/png;base64,QQ=="}}]}]}})"},
    {"videos",
        R"({"protocol":"openai-chat-completions-video-stream","model":"sora","videoV1VideoReferenceField":"clip",
            "videoV1FrameFieldMode":"sora-start-end","videoMaxReferenceImages":3})",
        R"({"resolution":"ss","aspectRatio":"9:16","nativeOptions":{"videoQuality":"1080P"}})", 3,
        R"({"target":"/v1/videos","json":{"model":"sora","prompt":"海浪","seconds":"6","size":"720x1280",
            "start_frame":{"image_url":"data:image/png;base64,QQ=="},"end_frame":{"image_url":"data:image/png;base64,Qg=="},
            "image_urls":[{"image_url":"data:image/png;base64,Qw=="}],"clip":{"video_url":"data:video/mp4;base64,Vw=="}}})"},
    {"openai", R"({"model":"sora"})", R"({"resolution":"5s"})", 1,
        R"({"target":"/v1/videos","json":{"model":"sora","prompt":"海浪","seconds":"5","size":"1280x720",
            "input_reference":"data:image/png;base64,QQ==","images":["data:image/png;base64,QQ=="]}})"},
    {"kling", R"({"model":"Kling-V2","videoMaxReferenceImages":20,
            "videoV1ExtraFormFields":[{"enabled":true,"key":"mode","value":"std"}]})",
        R"({"resolution":"5","aspectRatio":"9:16","nativeOptions":{"videoQuality":"2K"}})", 7,
        R"({"target":"/v1/videos","json":{"model":"Kling-V2","prompt":"海浪","seconds":"5","size":"1440x2560",
            "input_reference":"QQ==","image_tail":"Qg==","images":["QQ==","Qg=="],"mode":"std",
            "image_list":[{"image":"Qw=="},{"image":"RA=="},{"image":"RQ=="},{"image":"Rg=="}]}})"},
    {"kling form", R"({"model":"m","videoV1FrameFieldMode":"kling-image-tail","videoV1Multipart":true,
            "videoMaxReferenceImages":3,"videoV1VideoReferenceField":"clip",
            "videoV1ExtraFormFields":[{"enabled":true,"key":"size","value":"1"},{"enabled":true,"key":"mode","value":"std"}]})",
        R"({"resolution":"5s","nativeOptions":{"videoQuality":"480P"}})", 3,
        R"({"target":"/v1/videos","parts":[{"name":"model","text":"m"},{"name":"prompt","text":"海浪"},
            {"name":"seconds","json":5},{"name":"size","text":"848x480"},
            {"name":"input_reference","fileName":"a.png","contentType":"image/png","text":"A"},
            {"name":"image_tail","fileName":"a.png","contentType":"image/png","text":"B"},{"name":"mode","text":"pro"},
            {"name":"image_list","json":[{"image":"Qw=="}]},
            {"name":"clip","fileName":"w.mp4","contentType":"video/mp4","text":"W"},{"name":"mode","text":"std"}]})"},
};

GenerationFiles make_files(int images)
{
    GenerationFiles files;
    for (int i = 0; i < images; ++i) files.references.push_back(make_file(std::string(1, char('A' + i))));
    files.form_files = files.references;
    files.form_files.push_back(make_file("V", "video/mp4", "v.mp4", "referenceVideos"));
    files.form_files.push_back(make_file("X", "application/octet-stream", "x", "referenceVideos"));
    files.form_files.push_back(make_file("W", "video/mp4", "w.mp4", "videoReference"));
    return files;
}

TEST(Videos, AreOrderedInTheFormOfTheRoute)
{
    support::AiServices services;
    TestState state;
    for (const Case& a : cases) {
        SCOPED_TRACE(a.name);
        Json journal = parse_json(a.journal), route = parse_json(a.route);
        journal["prompt"] = "海浪";
        route["mediaKind"] = "video";
        GenerationFiles files = make_files(a.images);
        services.answer({{"json", {{"id", a.name}}}});
        EXPECT_EQ(submit_generation_upstream(files, state, make_route(services.origin(), route), journal),
            Json({{"id", a.name}}));
        const Json request = services.requests().back(), expected = parse_json(a.request);
        for (const char* key : {"target", "json", "parts"}) {
            EXPECT_EQ(request.value(key, Json()), expected.value(key, Json())) << key;
        }
    }
}

TEST(Videos, ThatMinimaxCannotTakeAreRefusedUnsent)
{
    support::AiServices services;
    TestState state;
    const UpstreamRoute route = make_route(
        services.origin(), {{"protocol", "minimax-v2-video-generation"}, {"mediaKind", "video"}});
    const Json journal{{"prompt", "海浪"}};

    GenerationFiles files = make_files(0);
    for (int i = 0; i < 3; ++i) files.form_files.push_back(files.form_files.front());
    EXPECT_EQ(refusal_of([&] { submit_generation_upstream(files, state, route, journal); }),
        "400 UPSTREAM_REJECTED MiniMax H3 最多支持 3 个参考视频和 3 个参考音频");
    files = {};
    files.references = {make_file(std::string(50 << 20, 'A'))};
    EXPECT_EQ(refusal_of([&] { submit_generation_upstream(files, state, route, journal); }),
        "400 UPSTREAM_REJECTED MiniMax H3 单次请求不能超过 64 MB");
    EXPECT_EQ(services.requests().size(), 0u);
}

}
