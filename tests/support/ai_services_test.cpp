#include <gtest/gtest.h>

#include "base/hash.h"
#include "image/encode.h"
#include "support/server.h"

namespace {

TEST(AiServices, AnswerAsToldAndKeepWhatArrived)
{
    support::AiServices services;
    services.answer({{"path", "/v1/tasks"}, {"status", 429}, {"json", {{"message", "满"}}}});
    services.answer({{"text", "half"}, {"breaksOff", true}});

    EXPECT_THROW(http::send({.url = services.origin() + "/picture.png"}), http::CallError);
    const std::vector<http::FormField> fields{
        {"prompt", "山"}, {"image", std::string("\x89PNG\0", 5), "a \"b\".png", "image/png"}};
    const auto answer
        = http::send({.method = "POST", .url = services.origin() + "/v1/tasks", .body = fields});
    EXPECT_EQ(answer.status, 429);
    EXPECT_EQ(parse_json(answer.body), Json({{"message", "满"}}));
    EXPECT_EQ(http::send({.url = services.origin() + "/v1/tasks"}).status, 404);

    const Json requests = services.requests();
    ASSERT_EQ(requests.size(), 3);
    EXPECT_EQ(requests[0]["target"], "/picture.png");
    EXPECT_EQ(requests[1]["parts"],
        Json({{{"name", "prompt"}, {"text", "山"}},
            {{"name", "image"}, {"fileName", "a %22b%22.png"}, {"contentType", "image/png"},
                {"base64", "iVBORwA="}}}));
}

/// An order as JSON; `key` is the header that holds the key.
http::Answer order(const support::AiServices& services, const std::string& path, const char* key, Json body,
    const char* async = nullptr)
{
    http::Headers headers{{"content-type", "application/json"}};
    headers.add(key, std::string(key) == "Authorization" ? "Bearer sk-secret" : "sk-secret");
    if (async) headers.add("X-DashScope-Async", async);
    return http::send({.method = "POST",
        .url = services.origin() + path,
        .headers = headers,
        .body = json_value_to_string(body)});
}

TEST(AiServices, RefuseWhatTheRealOnesRefuse)
{
    const support::AiServices services;
    const std::string picture = base64_encode(encode_jpeg(Image(600, 400, 0x808080FF), 90));
    const std::string small = base64_encode(encode_jpeg(Image(300, 200, 0x808080FF), 90));
    const std::string clear = base64_encode(encode_png(Image(600, 400, 0x80808000)));
    const auto openai = [](const Json& changes) {
        Json body{{"model", "gpt-image-2"}, {"prompt", "一座雪山"}};
        body.update(changes);
        return body;
    };
    const auto google = [](const Json& config) {
        return Json{{"contents", {{{"role", "user"}, {"parts", {{{"text", "一座雪山"}}}}}}},
            {"generationConfig", {{"imageConfig", config}}}};
    };
    const auto dashscope = [](const char* model, const char* size, const Json& image = nullptr) {
        Json content = Json::array({{{"text", "一座雪山"}}});
        if (!image.is_null()) content.push_back({{"image", image}});
        return Json{{"model", model}, {"input", {{"messages", {{{"role", "user"}, {"content", content}}}}}},
            {"parameters", {{"size", size}}}};
    };
    const auto seedream = [](const Json& changes) {
        Json body{{"model", "doubao-seedream-5-0-pro-260628"}, {"prompt", "一座雪山"}, {"size", "1K"}};
        body.update(changes);
        return body;
    };
    const std::string jpeg = "data:image/jpeg;base64,", png = "data:image/png;base64,";
    const char* const openai_path = "/v1/images/generations";
    const char* const google_path = "/v1beta/models/gemini-3-pro-image:generateContent";
    const char* const qwen_path = "/api/v1/services/aigc/multimodal-generation/generation";
    const char* const wan_path = "/api/v1/services/aigc/image-generation/generation";
    const char* const seedream_path = "/api/v3/images/generations";
    const char* const bearer = "Authorization";
    const struct {
        const char* path;
        const char* key;
        Json body;
        int status;
        const char* words; // that the answer holds
        const char* async = nullptr;
    } cases[] = {
        {openai_path, bearer, openai({{"size", "1024x1024"}}), 200, "b64_json"},
        {openai_path, "x-api-key", openai(Json::object()), 401, "invalid_api_key"},
        {openai_path, bearer, openai({{"response_format", "b64_json"}}), 400, "unknown_parameter"},
        {openai_path, bearer, openai({{"size", "4096x3072"}}), 400, "\"param\":\"size\""},
        {openai_path, bearer, openai({{"size", "3840x2880"}}), 400, "\"param\":\"size\""},
        {openai_path, bearer, openai({{"model", "gpt-image-1"}, {"size", "1152x896"}}), 400, "size"},
        {openai_path, bearer, openai({{"background", "transparent"}, {"output_format", "jpeg"}}), 400,
            "format"},

        {google_path, "x-goog-api-key", google({{"aspectRatio", "4:3"}, {"imageSize", "1K"}}), 200,
            "inlineData"},
        {google_path, "x-goog-api-key", google({{"aspectRatio", "4032:3024"}}), 400, "INVALID_ARGUMENT"},
        {google_path, "x-goog-api-key", google({{"imageSize", "1k"}}), 400, "INVALID_ARGUMENT"},

        {qwen_path, bearer, dashscope("qwen-image-2.0", "1024*1024", jpeg + picture), 200, "\"image\""},
        {qwen_path, bearer, dashscope("qwen-image-2.0", "1024*1024", jpeg + small), 400, "InvalidParameter"},
        {qwen_path, bearer, dashscope("qwen-image-plus", "1024*1024"), 400, "InvalidParameter"},
        {qwen_path, bearer, dashscope("qwen-image-edit", "1024*1024", jpeg + picture), 400,
            "InvalidParameter"},
        {wan_path, bearer, dashscope("wan2.7-image-pro", "1K"), 403, "AccessDenied"},
        {wan_path, bearer, dashscope("wan2.7-image-pro", "4K", jpeg + picture), 400, "size", "enable"},
        {wan_path, bearer, dashscope("wan2.7-image-pro", "1K", png + clear), 400, "alpha", "enable"},

        {seedream_path, bearer, seedream({{"image", jpeg + picture}}), 200, "b64_json"},
        {seedream_path, bearer, seedream({{"image", {jpeg + picture, png + clear}}}), 200, "b64_json"},
        {seedream_path, bearer, seedream({{"size", "auto"}}), 400, "InvalidParameter"},
        {seedream_path, bearer, seedream({{"size", "4096x4096"}}), 400, "InvalidParameter"},
        {seedream_path, bearer,
            seedream({{"image", jpeg + picture}, {"layer_decomposition", true}, {"size", "1024x1024"}}), 400,
            "InvalidParameter"},

        {"/v1/flux-2-pro", "x-key", {{"prompt", "山"}, {"width", 1024}, {"height", 768}}, 200, "polling_url"},
        {"/v1/flux-2-pro", "x-key", {{"prompt", "山"}, {"width", 1000}, {"height", 768}}, 422, "multiple_of"},
        {"/v1/flux-2-pro", "x-key", {{"prompt", "山"}, {"input_image", jpeg + picture}}, 422, "input_image"},
        {"/v1/flux-2-pro", bearer, {{"prompt", "山"}}, 403, "Not authenticated"},
    };
    for (const auto& row : cases) {
        const http::Answer answer = order(services, row.path, row.key, row.body, row.async);
        const std::string body = json_value_to_string(row.body).substr(0, 200);
        EXPECT_EQ(answer.status, row.status) << row.path << body << answer.body.substr(0, 300);
        EXPECT_NE(answer.body.find(row.words), std::string::npos) << body << answer.body.substr(0, 300);
    }
}

}
