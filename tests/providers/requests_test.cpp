#include <span>

#include <gtest/gtest.h>

#include "base/error.h"
#include "base/hash.h"
#include "image/decode.h"
#include "image/encode.h"
#include "providers/answers.h"
#include "providers/call.h"
#include "providers/fetch.h"
#include "providers/fit_pictures.h"
#include "providers/output_size.h"
#include "providers/outputs.h"
#include "providers/submit.h"
#include "support/photos.h"
#include "support/route.h"
#include "support/server.h"
#include "support/state.h"

namespace {

/// References are "A", "B", … as PNG: "QQ==", "Qg==", "Qw==", "RA==".
GenerationFiles make_files(int references, bool mask)
{
    GenerationFiles files;
    for (int i = 0; i < references; ++i) files.references.push_back(make_file(std::string(1, char('A' + i))));
    if (mask) files.mask = make_file("M");
    return files;
}

struct Case {
    const char* name;
    const char* route;
    const char* journal; // besides the prompt
    int references;
    bool mask;
    const char* request; // its target and body, and the headers that matter
};

const Case cases[] = {
    {"generation", R"({"protocol":"openai-v1-images-generations","model":"m"})",
        R"({"aspectRatio":"16:9","resolution":"2K"})", 0, false,
        R"({"target":"/v1/images/generations","headers":{"authorization":"Bearer sk-secret"},
            "json":{"model":"m","prompt":"一座山","size":"2736x1536","quality":"auto","n":1,
                "response_format":"b64_json"}})"},
    {"generation without background", R"({"upstreamPath":"/images","model":"m"})",
        R"({"nativeOptions":{"imageQuality":"high","imageBackground":"transparent"}})", 0, false,
        R"({"target":"/images","json":{"model":"m","prompt":"一座山","size":"auto","quality":"high","n":1,
            "response_format":"b64_json","background":"transparent","output_format":"png"}})"},
    {"edit of one", R"({"upstreamPath":"/v1/images/generations","model":"m"})",
        R"({"nativeOutputSize":"7x9"})", 1, true,
        R"({"target":"/v1/images/edits","parts":[{"name":"model","text":"m"},{"name":"prompt","text":"一座山"},
            {"name":"n","json":1},{"name":"size","text":"7x9"},{"name":"quality","text":"auto"},
            {"name":"image","fileName":"reference-0.png","contentType":"image/png","text":"A"},
            {"name":"mask","fileName":"mask.png","contentType":"image/png","text":"M"}]})"},
    {"edit of two", R"({"model":"m"})", R"({"nativeOptions":{"imageBackground":"transparent"}})", 2, false,
        R"({"target":"/v1/images/edits","parts":[{"name":"model","text":"m"},{"name":"prompt","text":"一座山"},
            {"name":"n","json":1},{"name":"size","text":"auto"},{"name":"quality","text":"auto"},
            {"name":"background","text":"transparent"},{"name":"output_format","text":"png"},
            {"name":"image[]","fileName":"reference-0.png","contentType":"image/png","text":"A"},
            {"name":"image[]","fileName":"reference-1.png","contentType":"image/png","text":"B"}]})"},
    {"chat", R"({"protocol":"openai-v1-chat-image","model":"m"})", "{}", 2, false,
        R"({"target":"/v1/chat/completions","json":{"model":"m","stream":false,"messages":[{"role":"user",
            "content":[{"type":"text","text":"一座山"},
                {"type":"image_url","image_url":{"url":"data:image/png;base64,QQ=="}},
                {"type":"image_url","image_url":{"url":"data:image/png;base64,Qg=="}}]}]}})"},
    {"responses", R"({"protocol":"openai-v1-responses-image","model":"m","responsesModelId":"main"})", "{}",
        1, false,
        R"({"target":"/v1/responses","json":{"model":"main","store":false,"stream":false,
            "input":[{"role":"user","content":[{"type":"input_text","text":"一座山"},
                {"type":"input_image","image_url":"data:image/png;base64,QQ=="}]}],
            "tools":[{"type":"image_generation","model":"m","size":"auto","quality":"auto","action":"edit",
                "output_format":"png"}],"tool_choice":{"type":"image_generation"}}})"},
    {"generateContent", R"({"protocol":"google-v1beta-image","model":"a/b c"})",
        R"({"aspectRatio":"3:2","resolution":"2K"})", 1, false,
        R"({"target":"/v1beta/models/a%2Fb+c:generateContent","json":{
            "contents":[{"role":"user","parts":[{"text":"一座山"},
                {"inlineData":{"mimeType":"image/png","data":"QQ=="}}]}],
            "generationConfig":{"responseModalities":["TEXT","IMAGE"],
                "imageConfig":{"imageSize":"2K","aspectRatio":"3:2"}}}})"},
    {"interactions", R"({"protocol":"google-interactions-image","model":"m"})", "{}", 1, false,
        R"({"target":"/v1beta/interactions","headers":{"api-revision":"2026-05-20"},"json":{"model":"m",
            "input":[{"type":"text","text":"一座山"},{"type":"image","data":"QQ==","mime_type":"image/png"}],
            "response_format":{"type":"image","delivery":"inline","image_size":"1K"}}})"},
    {"dashscope at once", R"({"protocol":"dashscope-native-image","model":"qwen-image-2.0"})",
        R"({"resolution":"2K"})", 1, false,
        R"({"target":"/api/v1/services/aigc/multimodal-generation/generation",
            "headers":{"x-dashscope-async":null},"json":{"model":"qwen-image-2.0",
            "input":{"messages":[{"role":"user","content":[{"image":"data:image/png;base64,QQ=="},
                {"text":"一座山"}]}]},"parameters":{"size":"2048*2048","n":1,"watermark":false}}})"},
    {"dashscope task", R"({"protocol":"dashscope-native-image","model":"WAN2.7-Image-Pro"})",
        R"({"resolution":"4K"})", 0, false,
        R"({"target":"/api/v1/services/aigc/image-generation/generation",
            "headers":{"x-dashscope-async":"enable"},"json":{"model":"WAN2.7-Image-Pro",
            "input":{"messages":[{"role":"user","content":[{"text":"一座山"}]}]},
            "parameters":{"size":"4K","n":1,"watermark":false}}})"},
    {"dashscope task of older models",
        R"({"protocol":"dashscope-native-image","model":"wan2.5-t2i-preview"})",
        R"({"aspectRatio":"16:9","resolution":"1K"})", 0, false,
        R"({"target":"/api/v1/services/aigc/text2image/image-synthesis",
            "headers":{"x-dashscope-async":"enable"},"json":{"model":"wan2.5-t2i-preview",
            "input":{"prompt":"一座山"},"parameters":{"size":"1760*992","n":1,"watermark":false}}})"},
    {"dashscope edit", R"({"protocol":"dashscope-image-inpaint","model":"m","upstreamPath":"/other"})", "{}",
        1, true,
        R"({"target":"/api/v1/services/aigc/image2image/image-synthesis",
            "headers":{"x-dashscope-async":"enable"},"json":{"model":"m","input":{
                "function":"description_edit_with_mask","prompt":"一座山",
                "base_image_url":"data:image/png;base64,QQ==","mask_image_url":"data:image/png;base64,TQ=="},
            "parameters":{"n":1,"watermark":false}}})"},
    {"seedream layers", R"({"protocol":"volcengine-seedream-image","model":"ep-1","id":"seedream-5.5"})",
        R"({"aspectRatio":"4:3","resolution":"2K","nativeOptions":{"imageOperation":"layers","layerMaxImages":"+12"}})",
        1, false,
        R"({"target":"/api/v3/images/generations","json":{"model":"ep-1","prompt":"一座山","size":"2K",
            "response_format":"b64_json","watermark":false,"image":"data:image/png;base64,QQ==",
            "layer_decomposition":true,"layer_decomposition_options":{"max_images":12}}})"},
    {"seedream", R"({"protocol":"volcengine-seedream-image","model":"m"})",
        R"({"nativeOptions":{"imageBackground":"transparent"}})", 2, false,
        R"({"target":"/api/v3/images/generations","json":{"model":"m","prompt":"一座山","size":"1K",
            "response_format":"b64_json","watermark":false,"background":"transparent","output_format":"png",
            "image":["data:image/png;base64,QQ==","data:image/png;base64,Qg=="]}})"},
    {"flux", R"({"protocol":"bfl-flux2-image","model":"flux 2"})",
        R"({"aspectRatio":"21:9","resolution":"1K"})", 2, false,
        R"({"target":"/v1/flux+2","headers":{"x-key":"sk-secret","authorization":null},"json":{
            "prompt":"一座山","width":1536,"height":656,"input_image":"QQ==","input_image_2":"Qg=="}})"},
    {"minimax", R"({"protocol":"minimax-h3-image","model":"m"})",
        R"({"aspectRatio":"1:1","resolution":"8K"})", 0, false,
        R"({"target":"/v1/images/generations","json":{"model":"m","prompt":"一座山","n":1,
            "response_format":"url","size":"auto","aspect_ratio":"1:1","area":"4K"}})"},
    {"minimax edit", R"({"protocol":"minimax-h3-image","model":"m"})", R"({"nativeOutputSize":"1500x1000"})",
        1, false,
        R"({"target":"/v1/images/edits","json":{"model":"m","prompt":"一座山","n":1,"response_format":"url",
            "size":"1440x960","images":[{"image_url":"data:image/png;base64,QQ=="}]}})"},
    {"minimax in a shape that is no whole number", R"({"protocol":"minimax-h3-image","model":"m"})",
        R"({"aspectRatio":"1:1.414","resolution":"1K"})", 0, false,
        R"({"target":"/v1/images/generations","json":{"model":"m","prompt":"一座山","n":1,
            "response_format":"url","size":"832x1184"}})"},
    {"apimart", R"({"protocol":"apimart-v1-async-image","model":"gpt-image-1"})", R"({"resolution":"2K"})", 0,
        false,
        R"({"target":"/v1/images/generations","json":{"model":"gpt-image-1","prompt":"一座山","size":"1:1",
            "resolution":"2k","n":1,"nsfw_check":false,"quality":"auto"}})"},
    {"apimart, the shape of a photo", R"({"protocol":"apimart-v1-async-image","model":"flux-2-pro"})",
        R"({"aspectRatio":"4032:3024","resolution":"2K"})", 0, false,
        R"({"target":"/v1/images/generations","json":{"model":"flux-2-pro","prompt":"一座山","size":"4:3",
            "resolution":"2K","n":1,"nsfw_check":false}})"},
};

/// In OpenAI's form, of which relays hand on to each maker only a part.
const Case relay_cases[] = {
    {"dall-e", R"({"model":"dall-e-3"})", R"({"aspectRatio":"16:9","resolution":"2K"})", 0, false,
        R"({"target":"/v1/images/generations","json":{"model":"dall-e-3","prompt":"一座山","quality":"auto",
            "n":1,"response_format":"b64_json","size":"1792x1024"}})"},
    {"imagen", R"({"model":"imagen-4.0-generate-001"})", R"({"aspectRatio":"3:2","resolution":"1K"})", 0,
        false,
        R"({"target":"/v1/images/generations","json":{"model":"imagen-4.0-generate-001","prompt":"一座山",
            "quality":"auto","n":1,"response_format":"b64_json","size":"4:3"}})"},
    {"nano banana", R"({"model":"nano-banana-2"})", R"({"aspectRatio":"3:2","resolution":"2K"})", 1, false,
        R"({"target":"/v1/images/edits","parts":[{"name":"model","text":"nano-banana-2"},
            {"name":"prompt","text":"一座山"},{"name":"n","json":1},{"name":"size","text":"2K"},
            {"name":"aspect_ratio","text":"3:2"},{"name":"quality","text":"auto"},
            {"name":"image","fileName":"reference-0.png","contentType":"image/png","text":"A"}]})"},
    {"flux kontext", R"({"model":"flux-kontext-pro"})", R"({"aspectRatio":"16:9","resolution":"1K"})", 0,
        false,
        R"({"target":"/v1/images/generations","json":{"model":"flux-kontext-pro","prompt":"一座山",
            "quality":"auto","n":1,"response_format":"b64_json","size":"16:9","aspect_ratio":"16:9"}})"},
    {"seedream", R"({"model":"doubao-seedream-4-5-251128"})", R"({"resolution":"1K"})", 2, false,
        R"({"target":"/v1/images/generations","json":{"model":"doubao-seedream-4-5-251128","prompt":"一座山",
            "size":"2K","response_format":"b64_json","watermark":false,
            "image":["data:image/png;base64,QQ==","data:image/png;base64,Qg=="]}})"},
    {"qwen", R"({"model":"qwen-image-plus"})", R"({"resolution":"1K"})", 0, false,
        R"({"target":"/v1/images/generations","json":{"model":"qwen-image-plus","prompt":"一座山","n":1,
            "size":"1328x1328"}})"},
    {"wan with a picture", R"({"model":"wan2.7-image"})", R"({"resolution":"2K"})", 1, false,
        R"({"target":"/v1/images/generations","json":{"model":"wan2.7-image","prompt":"一座山","n":1,
            "size":"2K","input":{"messages":[{"role":"user","content":[
                {"image":"data:image/png;base64,QQ=="},{"text":"一座山"}]}]},
            "parameters":{"size":"2K","n":1,"watermark":false}}})"},
};

void expect_to_arrive(std::span<const Case> cases)
{
    support::AiServices services;
    TestState state;
    for (const Case& a : cases) {
        SCOPED_TRACE(a.name);
        Json journal = parse_json(a.journal);
        journal["prompt"] = "一座山";
        GenerationFiles files = make_files(a.references, a.mask);
        services.answer({{"json", {{"id", a.name}}}});
        const Json reply = submit_generation_upstream(
            files, state, make_route(services.origin(), parse_json(a.route)), journal);
        EXPECT_EQ(reply, Json({{"id", a.name}}));

        const Json request = services.requests().back();
        const Json expected = parse_json(a.request);
        for (const char* key : {"target", "json", "parts"}) {
            EXPECT_EQ(request.value(key, Json()), expected.value(key, Json())) << key;
        }
        for (const auto& [name, value] : get_json_object(expected, "headers").items()) {
            EXPECT_EQ(request["headers"].value(name, Json()), value) << name;
        }
    }
    EXPECT_EQ(services.requests().size(), std::size(cases));
}

TEST(Requests, ArriveAsEachProtocolWantsThem)
{
    expect_to_arrive(cases);
}

TEST(Requests, ArriveAsRelaysHandThemOn)
{
    expect_to_arrive(relay_cases);
}

/// Untold, APIMart makes a square of every photo.
TEST(Requests, TellTheShapeOfAPhotoWhereNoneIsChosen)
{
    for (const char* model : {"gemini-3-pro-image", "flux-2-pro"}) {
        const UpstreamRoute route
            = make_route("", {{"protocol", "apimart-v1-async-image"}, {"model", model}});
        GenerationFiles files{.references = {make_file(support::make_photo(120, 90), "image/jpeg")}};
        Json journal{{"aspectRatio", "auto"}, {"resolution", "1K"}};
        fit_pictures(files, route, journal);
        EXPECT_EQ(choose_ordered_size(route, journal).shape, "4:3") << model;
    }
}

TEST(Requests, EnlargeAPictureUntilItHasTheResolution)
{
    support::AiServices services;
    TestState state;
    services.answer({{"json", {{"id", "t"}}}, {"times", 2}});
    const UpstreamRoute route
        = make_route(services.origin(), {{"protocol", "dashscope-image-super-resolution"}});
    for (const auto& [resolution, factor] : {std::pair("1K", 2), {"4K", 4}}) {
        GenerationFiles files{.references = {make_file(encode_png(Image(1100, 800, 0xFF)))}};
        submit_generation_upstream(files, state, route, {{"prompt", "放大"}, {"resolution", resolution}});
        EXPECT_EQ(services.requests().back()["json"]["parameters"]["upscale_factor"], factor);
    }
}

struct Refusal {
    const char* route;
    const char* journal;
    int references;
    const char* message;
};

const Refusal refusals[] = {
    {R"({"protocol":"openai-v1-images-edits"})", "{}", 0,
        "暂不支持模型协议 openai-v1-images-edits，此次未发送收费请求"},
    {R"({"protocol":"openai-v1-responses-image","responsesModelId":""})", "{}", 0,
        "请先配置 Responses 主模型 ID"},
    {R"({"protocol":"dashscope-native-image","model":"wan2.7-image-pro"})", R"({"resolution":"4K"})", 1,
        "该百炼模型或操作不支持 4K 输出"},
    {R"({"protocol":"dashscope-native-image"})", R"({"nativeOutputSize":"7x"})", 0, "图片尺寸无效"},
    {R"({"protocol":"dashscope-image-edit"})", "{}", 2, "万相编辑需要一张底图，修改要求最多 800 字符"},
    {R"({"protocol":"dashscope-image-outpaint"})", "{}", 1, "请使用画布扩图操作"},
    {R"({"protocol":"volcengine-seedream-image"})", "{}", 11, "当前 Seedream 支持 1K / 2K，参考图最多 10 张"},
    {R"({"protocol":"bfl-flux2-image"})", R"({"resolution":"4K"})", 0,
        "FLUX.2 最多支持约 400 万像素，请选择 1K 或 2K"},
    {R"({"protocol":"bfl-flux2-image","model":"flux-2-klein-9b"})", "{}", 5,
        "该 FLUX.2 模型最多支持 4 张参考图"},
    {R"({"model":"imagen-4.0-generate-001"})", "{}", 1,
        "该模型或接口不支持参考图，此次未发送收费请求，请选择其他模型"},
    {R"({"model":"grok-imagine-image"})", "{}", 1,
        "该模型或接口不支持参考图，此次未发送收费请求，请选择其他模型"},
    {R"({"model":"doubao-seedream-5-5"})", R"({"nativeOptions":{"imageOperation":"layers"}})", 1,
        "中转接口不支持拆分图层，此次未发送收费请求，请改用火山方舟的接口"},
    {R"({"model":"flux-2-pro"})", R"({"resolution":"4K"})", 0,
        "FLUX.2 最多支持约 400 万像素，请选择 1K 或 2K"},
    {R"({"protocol":"adai-v3-async-image","model":"fun-7"})", "{}", 0,
        "ADAI 支持 auto / ad-edit-2.5-pro / fun-1 / fun-24 / fun-25 / fun-32"},
    {R"({"protocol":"adai-v3-async-image"})", "{}", 4, "ADAI 最多支持 3 张参考图"},
};

TEST(Requests, ThatNoProviderCanServeAreRefusedBeforeAnythingIsSent)
{
    support::AiServices services;
    TestState state;
    for (const auto& [route, journal_text, references, message] : refusals) {
        Json journal = parse_json(journal_text);
        journal["prompt"] = "一座山";
        GenerationFiles files = make_files(references, false);
        try {
            submit_generation_upstream(
                files, state, make_route(services.origin(), parse_json(route)), journal);
            ADD_FAILURE() << route;
        } catch (const ApiError& error) {
            EXPECT_EQ(error.message(), message);
            EXPECT_EQ(error.code(), error_code::upstream_rejected) << route;
        }
    }
    EXPECT_EQ(services.requests().size(), 0u);
}

/// Without a scripted answer the services work: this goes all the way from the order to the picture.
TEST(Requests, BringPicturesAtOnceAndByTask)
{
    support::AiServices services;
    TestState state;
    GenerationFiles files;
    Json journal{{"prompt", "一座山"}, {"nativeOutputSize", "1024x768"}};
    const auto size_of = [](const std::string& ref) {
        const ImageSize size = read_image_size(fetch_result_bytes(ref, 8 << 20));
        return std::to_string(size.width) + "x" + std::to_string(size.height);
    };
    const UpstreamRoute at_once = make_route(services.origin());
    Json reply = submit_generation_upstream(files, state, at_once, journal);
    const auto refs = extract_output_refs(reply, "image", services.origin());
    ASSERT_EQ(refs.size(), 1u);
    EXPECT_EQ(size_of(refs[0]), "1024x768");

    files.references = {make_file(fetch_result_bytes(refs[0], 8 << 20))};
    reply = submit_generation_upstream(files, state, at_once, journal);
    EXPECT_EQ(size_of(extract_output_refs(reply, "image", services.origin()).at(0)), "1024x768");

    files = {};
    const UpstreamRoute by_task
        = make_route(services.origin(), {{"protocol", "dashscope-native-image"}, {"model", "wan2.7-image"}});
    const auto id
        = extract_upstream_task_id(by_task, submit_generation_upstream(files, state, by_task, journal));
    ASSERT_TRUE(id);
    const std::string url = join_api_url(by_task.base, "/api/v1/tasks/" + *id);
    reply = get_upstream_json(url, by_task);
    EXPECT_EQ(size_of(extract_output_refs(reply, "image", services.origin()).at(0)), "1024x768");
}

}
