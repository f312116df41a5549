#include <future>

#include <gtest/gtest.h>

#include "providers/submit.h"
#include "providers/video.h"
#include "records/running.h"
#include "support/photos.h"
#include "support/refusal.h"
#include "support/route.h"
#include "support/server.h"
#include "support/state.h"
#include "support/wait.h"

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
        R"({"aspectRatio":"16:9","nativeOptions":{"videoInputMode":"references"}})", 1,
        R"({"target":"/api/minimax/v2/video_generation","json":{"model":"h3","resolution":"768P","duration":6,
            "ratio":"16:9","seed":8,"note":"8 a","content":[{"type":"text","text":"海浪"},
                {"type":"image_url","role":"reference_image","image_url":{"url":"data:image/png;base64,QQ=="}},
                {"type":"video_url","role":"reference_video","video_url":{"url":"data:video/mp4;base64,Vg=="}}]}})"},
    {"chat", R"({"upstreamPath":"/v1/chat/completions","model":"s"})", R"({"resolution":"10s"})", 1,
        R"({"target":"/v1/chat/completions","json":{"model":"s","stream":true,"messages":[{"role":"user",
            "content":[{"type":"text","text":"海浪\n画幅比例：auto\n时长：10 秒"},
                {"type":"image_url","image_url":{"url":"data:image/png;base64,QQ=="}}]}]}})"},
    {"videos",
        R"({"protocol":"openai-chat-completions-video-stream","model":"sora","videoV1VideoReferenceField":"clip",
            "videoV1FrameFieldMode":"sora-start-end"})",
        R"({"resolution":"ss","aspectRatio":"9:16","nativeOptions":{"videoQuality":"1080P"}})", 3,
        R"({"target":"/v1/videos","json":{"model":"sora","prompt":"海浪","seconds":"6","size":"720x1280",
            "start_frame":{"image_url":"data:image/png;base64,QQ=="},"end_frame":{"image_url":"data:image/png;base64,Qg=="},
            "image_urls":[{"image_url":"data:image/png;base64,Qw=="}],"clip":{"video_url":"data:video/mp4;base64,Vw=="}}})"},
    {"openai", R"({"model":"sora"})", R"({"resolution":"5s","aspectRatio":"16:9"})", 1,
        R"({"target":"/v1/videos","json":{"model":"sora","prompt":"海浪","seconds":"5","size":"1280x720",
            "input_reference":"data:image/png;base64,QQ==","images":["data:image/png;base64,QQ=="]}})"},
    {"kling by another name", R"({"model":"Kling_2",
            "videoV1ExtraFormFields":[{"enabled":true,"key":"mode","value":"std"}]})",
        R"({"resolution":"5","aspectRatio":"9:16","nativeOptions":{"videoQuality":"2K"}})", 6,
        R"({"target":"/v1/videos","json":{"model":"Kling_2","prompt":"海浪","seconds":"5","size":"1440x2560",
            "input_reference":"QQ==","image_tail":"Qg==","images":["QQ==","Qg=="],"mode":"std",
            "image_list":[{"image":"Qw=="},{"image":"RA=="},{"image":"RQ=="},{"image":"Rg=="}]}})"},
    {"kling form", R"({"model":"m","videoV1FrameFieldMode":"kling-image-tail","videoV1Multipart":true,
            "videoV1VideoReferenceField":"clip",
            "videoV1ExtraFormFields":[{"enabled":true,"key":"size","value":"1"},{"enabled":true,"key":"mode","value":"std"}]})",
        R"({"resolution":"5s","aspectRatio":"16:9","nativeOptions":{"videoQuality":"480P"}})", 3,
        R"({"target":"/v1/videos","parts":[{"name":"mode","text":"pro"},{"name":"model","text":"m"},{"name":"prompt","text":"海浪"},
            {"name":"seconds","json":5},{"name":"size","text":"848x480"},
            {"name":"input_reference","fileName":"a.png","contentType":"image/png","text":"A"},
            {"name":"image_tail","fileName":"a.png","contentType":"image/png","text":"B"},
            {"name":"image_list","json":[{"image":"Qw=="}]},
            {"name":"clip","fileName":"w.mp4","contentType":"video/mp4","text":"W"},{"name":"mode","text":"std"}]})"},

    // Where each maker's relays look for what the user gave.
    {"sora", R"({"model":"sora-2-pro"})", R"({"resolution":"默认","aspectRatio":"3:4"})", 1,
        R"({"target":"/v1/videos","json":{"model":"sora-2-pro","prompt":"海浪","seconds":"4","size":"720x1280",
            "input_reference":"data:image/png;base64,QQ=="}})"},
    {"veo", R"({"model":"veo-3.1-generate-preview"})", R"({"resolution":"默认"})", 0,
        R"({"target":"/v1/videos","json":{"model":"veo-3.1-generate-preview","prompt":"海浪","seconds":"6","duration":6,
            "size":"1280x720"}})"},
    {"veo of resellers", R"({"model":"veo3.1-fast"})", R"({"resolution":"默认","aspectRatio":"9:16"})", 2,
        R"({"target":"/v1/videos","parts":[{"name":"model","text":"veo3.1-fast"},{"name":"prompt","text":"海浪"},
            {"name":"seconds","json":8},{"name":"size","text":"720x1280"},
            {"name":"input_reference","fileName":"a.png","contentType":"image/png","text":"A"},
            {"name":"input_reference","fileName":"a.png","contentType":"image/png","text":"B"}]})"},
    {"kling", R"({"model":"kling-v3","videoV1Multipart":true})",
        R"({"resolution":"10s","aspectRatio":"1:1"})", 2,
        R"({"target":"/v1/videos","json":{"model":"kling-v3","prompt":"海浪","seconds":"10","duration":10,
            "size":"1024x1024","mode":"pro","input_reference":"QQ==","image":"QQ==","image_tail":"Qg==",
            "metadata":{"image_tail":"Qg=="}}})"},
    {"vidu", R"({"model":"viduq3-pro","videoV1Multipart":true})",
        R"({"resolution":"默认","aspectRatio":"16:9"})", 3,
        R"({"target":"/v1/videos","json":{"model":"viduq3-pro","prompt":"海浪","size":"720p",
            "input_reference":"data:image/png;base64,QQ==","input_reference_end":"data:image/png;base64,Qg==",
            "images":["data:image/png;base64,QQ==","data:image/png;base64,Qg==","data:image/png;base64,Qw=="]}})"},
    {"hailuo", R"({"model":"MiniMax-Hailuo-2.3","videoV1Multipart":true,
            "videoV1ExtraFormFields":[{"enabled":true,"key":"metadata","value":"{\"prompt_optimizer\":false}"}]})",
        R"({"resolution":"6s","aspectRatio":"16:9"})", 1,
        R"({"target":"/v1/videos","json":{"model":"MiniMax-Hailuo-2.3","prompt":"海浪","seconds":"6","duration":6,
            "size":"768P","input_reference":"data:image/png;base64,QQ==",
            "metadata":{"first_frame_image":"data:image/png;base64,QQ==","prompt_optimizer":false}}})"},
    {"seedance", R"({"protocol":"seedance2-openai-video-stream","model":"doubao-seedance-2-0-260128"})",
        R"({"resolution":"默认","aspectRatio":"2:3"})", 1,
        R"({"target":"/v1/videos","json":{"model":"doubao-seedance-2-0-260128","prompt":"海浪","seconds":"6",
            "size":"720x1280","metadata":{"ratio":"3:4"},"input_reference":"data:image/png;base64,QQ==",
            "images":["data:image/png;base64,QQ=="]}})"},
    {"seedance at a typed path",
        R"({"protocol":"seedance2-openai-video-stream","model":"s","upstreamPath":"/v1/video/generations"})",
        R"({"resolution":"5s"})", 0,
        R"({"target":"/v1/video/generations","json":{"model":"s","prompt":"海浪","seconds":"5","size":"1280x720"}})"},
    {"wan from words", R"({"model":"wan2.6-t2v","videoV1Multipart":true})",
        R"({"resolution":"默认","aspectRatio":"9:16"})", 0,
        R"({"target":"/v1/videos","json":{"model":"wan2.6-t2v","prompt":"海浪","size":"720*1280"}})"},
    {"wan from a frame", R"({"model":"wan2.5-i2v-preview"})", R"({"resolution":"10s","aspectRatio":"9:16"})",
        1,
        R"({"target":"/v1/videos","json":{"model":"wan2.5-i2v-preview","prompt":"海浪","seconds":"10","duration":10,
            "size":"720P","input_reference":"data:image/png;base64,QQ==","images":["data:image/png;base64,QQ=="]}})"},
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
        // Whether there are tasks for films is asked first.
        if (a.name == std::string("seedance")) services.answer({{"json", {{"status", "queued"}}}});
        services.answer({{"json", {{"id", a.name}}}});
        EXPECT_EQ(submit_generation_upstream(files, state, make_route(services.origin(), route), journal),
            Json({{"id", a.name}}));
        const Json request = services.requests().back(), expected = parse_json(a.request);
        for (const char* key : {"target", "json", "parts"}) {
            EXPECT_EQ(request.value(key, Json()), expected.value(key, Json())) << key;
        }
    }
}

/// Models of the catalog have always been ordered in a chat, those from a relay's list as tasks.
TEST(Videos, OfSeedanceAreOrderedWhereTheRelaySellsThem)
{
    struct Case {
        Json about_tasks;
        const char* catalog;
        const char* list;
    };
    const char* const chat = "/v1/chat/completions";
    const char* const tasks = "/v1/videos";
    const Case answers[] = {
        {{{"status", 404}, {"json", {{"error", {{"message", "Invalid URL"}}}}}}, chat, tasks},
        {{{"text", "<html>"}, {"headers", {{"content-type", "text/html"}}}}, chat, chat},
        {{{"status", 400}, {"json", {{"code", "task_not_exist"}}}}, tasks, tasks},
        {{{"status", 404}, {"json", {{"error", {{"message", "Video with id '0' not found."}}}}}}, chat,
            tasks},
        {{{"breaksOff", true}, {"times", 2}}, chat, tasks},
    };
    support::AiServices services;
    TestState state;
    for (const Case& a : answers) {
        for (const bool is_of_catalog : {true, false}) {
            const UpstreamRoute route = make_route(services.origin(),
                {{"protocol", "seedance2-openai-video-stream"}, {"mediaKind", "video"},
                    {"isPerhapsInChat", is_of_catalog}});
            Json about_tasks = a.about_tasks;
            about_tasks["path"] = "/v1/videos/0";
            services.answer(about_tasks);
            services.answer({{"json", {{"id", "x"}}}});
            submit_generation_upstream({}, state, route, {{"prompt", "海浪"}});
            EXPECT_EQ(services.orders().size(), 1u) << a.about_tasks;
            EXPECT_EQ(services.last_order()["target"], is_of_catalog ? a.catalog : a.list) << a.about_tasks;
            services.forget();
        }
    }

    // A task would begin and end the film with them.
    const UpstreamRoute route = make_route(services.origin(),
        {{"protocol", "seedance2-openai-video-stream"}, {"mediaKind", "video"}, {"isPerhapsInChat", true}});
    EXPECT_EQ(count_film_pictures(route).references, 2u);
    services.answer({{"json", {{"id", "x"}}}});
    submit_generation_upstream(make_files(2), state, route,
        {{"prompt", "海浪"}, {"nativeOptions", {{"videoInputMode", "references"}}}});
    EXPECT_EQ(services.last_order()["target"], chat);

    // Most relays sell it as a task only, and say of the chat no more than this.
    services.answer({{"status", 500},
        {"json", {{"error", {{"message", "not implemented"}, {"code", "convert_request_failed"}}}}}});
    services.answer({{"path", "/v1/videos/0"}, {"status", 400}, {"json", {{"code", "task_not_exist"}}}});
    const auto refuse = [&] {
        return refusal_of([&] {
            submit_generation_upstream(make_files(2), state, route,
                {{"prompt", "海浪"}, {"nativeOptions", {{"videoInputMode", "references"}}}});
        });
    };
    const std::string refusal = refuse();
    EXPECT_NE(refusal.find("请把图像改接到“首帧”和“尾帧”"), std::string::npos) << refusal;
    services.answer({{"status", 404}, {"json", {{"detail", "Not Found"}}}});
    EXPECT_EQ(refuse(),
        "400 UPSTREAM_REJECTED "
        "该中转站只接受首帧和尾帧，此次未发送收费请求；请把图像改接到“首帧”和“尾帧”");
    services.answer({{"status", 402}, {"json", {{"message", "余额不足"}}}});
    EXPECT_EQ(refuse(), "400 UPSTREAM_REJECTED AI 接口 HTTP 402：余额不足");
}

TEST(Videos, OfSeedanceAreOrderedInAChatWhereOnlyOtherFilmsAreTasks)
{
    support::AiServices services;
    TestState state;
    const UpstreamRoute route = make_route(
        services.origin(), {{"protocol", "seedance2-openai-video-stream"}, {"mediaKind", "video"}});
    const std::pair<int, Json> refusals[]
        = {{400, {{"code", "invalid_api_platform"}, {"message", "invalid api platform: 1"}}},
            {404, {{"code", "fail_to_fetch_task"}, {"message", R"({"detail":"Not Found"})"}}},
            {404, {{"error", "Not Found"}, {"message", "Cannot POST /v1/videos"}}},
            {404, {{"error", "Not Found"}, {"message", "Route POST:/v1/videos not found"}}},
            {404, {{"message", "no Route matched with those values"}}}, {404, {{"error", "not found"}}},
            {405, {{"detail", "Method Not Allowed"}}}};
    for (const auto& [status, refusal] : refusals) {
        services.answer({{"path", "/v1/videos/0"}, {"status", 400}, {"json", {{"code", "task_not_exist"}}}});
        services.answer({{"path", "/v1/videos"}, {"status", status}, {"json", refusal}});
        services.answer({{"path", "/v1/chat/completions"}, {"json", {{"id", "x"}}}});
        submit_generation_upstream({}, state, route, {{"prompt", "海浪"}});
        EXPECT_EQ(services.last_order()["target"], "/v1/chat/completions") << refusal;
        services.forget();
    }
}

TEST(Videos, OfSeedanceAreNotOrderedInAChatOnceTheUserHasStopped)
{
    support::AiServices services;
    TestState state;
    const UpstreamRoute route = make_route(
        services.origin(), {{"protocol", "seedance2-openai-video-stream"}, {"mediaKind", "video"}});
    const OrderingRequest running(state, "k");
    services.answer({{"path", "/v1/videos/0"}, {"status", 400}, {"json", {{"code", "task_not_exist"}}}});
    services.answer({{"path", "/v1/videos"}, {"status", 405}, {"delayMs", 500}});
    auto refusal = std::async(std::launch::async, [&] {
        return refusal_of(
            [&] { submit_generation_upstream({}, state, route, {{"key", "k"}, {"prompt", "海浪"}}); });
    });
    support::wait_until([&] { return services.orders().size() == 1; });
    stop_ordering(state, "k");
    EXPECT_EQ(refusal.get(), "400 UPSTREAM_REJECTED 请求已取消，未提交生成");
    EXPECT_EQ(services.orders().size(), 1u);
}

/// The catalog knows the path of one service, and lists name none.
TEST(Videos, OfMinimaxAreOrderedAtThePathThatTheAddressHas)
{
    support::AiServices services;
    const std::string own = "/v2/", metaso = "/api/minimax/v2/";
    const struct {
        std::string named, there;
    } cases[] = {{metaso, metaso}, {metaso, own}, {own, metaso}, {own, own}, {own, ""}, {metaso, ""}};
    for (const auto& [named, there] : cases) {
        for (const std::string& place : {own, metaso}) {
            const Json missing{{"error", {{"message", "Invalid URL (GET " + place + ")"}}}};
            const Json unknown{{"error", {{"message", "task not found"}}}};
            services.answer({{"path", place + "query/video_generation/0"}, {"status", 404},
                {"json", place == there ? unknown : missing}});
        }
        const auto path = find_minimax_video_path(make_route(services.origin(),
            {{"protocol", "minimax-v2-video-generation"}, {"upstreamPath", named + "video_generation"}}));
        EXPECT_EQ(path.value_or(""), there.empty() ? "" : there + "video_generation") << named << there;
        services.forget();
    }
}

TEST(Videos, ThatAMakerSellsInNoKnownFormAreRefusedUnsent)
{
    TestState state;
    const UpstreamRoute route = make_route("https://dashscope.aliyuncs.com",
        {{"protocol", "openai-chat-completions-video-stream"}, {"mediaKind", "video"}});
    EXPECT_EQ(refusal_of([&] { submit_generation_upstream({}, state, route, {{"prompt", "海浪"}}); }),
        "400 UPSTREAM_REJECTED 程序不能直接向该服务商订购这个视频模型，此次未发送收费请求；请通过中转站使用");
}

TEST(Videos, HaveTheShapeOfTheirFirstFrameUnlessOneIsChosen)
{
    support::AiServices services;
    TestState state;
    GenerationFiles files;
    files.references = {make_file(support::make_photo(90, 160), "image/jpeg")};
    for (const char* model : {"sora-2", "of-an-unknown-maker"}) {
        services.answer({{"json", {{"id", "t"}}}});
        submit_generation_upstream(files, state,
            make_route(services.origin(), {{"model", model}, {"mediaKind", "video"}}),
            {{"prompt", "海浪"}, {"aspectRatio", "auto"}});
        EXPECT_EQ(services.requests().back()["json"]["size"], "720x1280") << model;
    }
}

TEST(Videos, AreRefusedWithPicturesThatWouldGetLost)
{
    const auto refusal = [](const Json& route, std::size_t pictures) {
        return refusal_of([&] { check_film_pictures(make_route("https://a.test", route), pictures); });
    };
    const std::string needs_one = "400  当前模型由图像生成视频，请先接入一张图像";
    const std::string takes_none
        = "400  当前模型只由文字生成视频，不接受图像；请移除图像，或换用图生视频模型";
    const auto takes = [](int limit, int given) {
        return "400  当前模型最多接入 " + std::to_string(limit) + " 张视频输入图像，当前为 "
            + std::to_string(given) + " 张";
    };
    EXPECT_EQ(refusal({{"model", "wan2.6-i2v"}}, 0), needs_one);
    EXPECT_EQ(refusal({{"model", "wan2.6-i2v"}}, 1), "");
    EXPECT_EQ(refusal({{"model", "wan2.6-t2v"}}, 1), takes_none);
    EXPECT_EQ(refusal({{"model", "sora-2"}}, 2), takes(1, 2));
    EXPECT_EQ(refusal({{"model", "new-film"}}, 2), "");
    EXPECT_EQ(refusal({{"model", "new-film"}}, 3), takes(2, 3));
    EXPECT_EQ(refusal({{"model", "new-film"}, {"videoMaxReferenceImages", 14}}, 7), takes(6, 7));
    EXPECT_EQ(refusal({{"model", "h3"}, {"protocol", "minimax-v2-video-generation"}}, 9), "");
}

TEST(Videos, AreOfferedInTheShapesAndWithThePicturesThatReachTheirMaker)
{
    const auto offer = [](const std::string& model, const std::string& path) {
        const UpstreamRoute route
            = make_route("https://a.test", {{"model", model}, {"upstreamPath", "/v1/" + path}});
        std::string shapes;
        for (const auto& [width, height] : list_film_shapes(route))
            shapes += std::to_string(width) + ":" + std::to_string(height) + " ";
        return shapes + std::to_string(count_film_pictures(route).references);
    };
    EXPECT_EQ(offer("kling-v3", "videos"), "16:9 9:16 1:1 0");
    EXPECT_EQ(offer("kling-v3", "chat/completions"), "16:9 9:16 1:1 2");
    EXPECT_EQ(offer("viduq3-pro", "videos"), "3");
    EXPECT_EQ(offer("viduq3-pro", "chat/completions"), "16:9 9:16 2");
    EXPECT_EQ(offer("of-an-unknown-maker", "videos"), "16:9 9:16 0");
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
