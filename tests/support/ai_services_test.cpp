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

/// What its makers have no place for gets lost on the way, and the result is paid all the same.
TEST(AiServices, PlayARelayThatDropsPicturesInSilence)
{
    support::AiServices services;
    const std::string origin
        = "http://relay.localhost" + services.origin().substr(services.origin().rfind(':'));
    const std::string jpeg = encode_jpeg(Image(600, 400, 0x808080FF), 90);
    const std::string photo = "data:image/jpeg;base64," + base64_encode(jpeg);
    const char *const pictures = "/v1/images/generations", *const edits = "/v1/images/edits",
                      *const films = "/v1/videos";
    enum Paid { nothing, without_photo, with_photo };
    const struct {
        const char* path;
        const char* model;
        Json fields; // null for a form with the photo
        int status;
        Paid paid;
    } cases[] = {
        {pictures, "doubao-seedream-4-5-251128", {{"size", "2K"}, {"image", photo}}, 200, with_photo},
        {edits, "doubao-seedream-4-5-251128", nullptr, 200, without_photo},
        {edits, "qwen-image-2.0", nullptr, 200, with_photo},
        {pictures, "qwen-image-2.0", {{"image", photo}}, 200, without_photo},
        {pictures, "qwen-image-2.0", {{"size", "auto"}}, 400, nothing},
        {pictures, "claude-opus-4-6", Json::object(), 500, nothing},
        {pictures, "nobody-has-it", Json::object(), 503, nothing},
        {"/v1/t2a_v2", "speech-2.6-hd", Json::object(), 404, nothing},
        {"/v2/video_generation", "MiniMax-H3", Json::object(), 200, nothing}, // a web page
        {films, "kling-v3", {{"duration", 3}, {"images", {photo}}}, 200, without_photo},
        {films, "sora-2", {{"seconds", "4"}, {"input_reference", photo}}, 200, with_photo},
        {films, "sora-2", {{"seconds", "6"}}, 400, nothing},
    };
    for (const auto& row : cases) {
        http::Call call{.method = "POST",
            .url = origin + row.path,
            .headers = {{"Authorization", "Bearer sk-secret"}},
            .body = std::vector<http::FormField>{
                {"model", row.model}, {"prompt", "山"}, {"image", jpeg, "a.jpg", "image/jpeg"}}};
        if (!row.fields.is_null()) {
            Json order = row.fields;
            order.update({{"model", row.model}, {"prompt", "山"}});
            call.headers.add("content-type", "application/json");
            call.body = json_value_to_string(order);
        }
        EXPECT_EQ(http::send(std::move(call)).status, row.status) << row.path << " " << row.model;
        const std::string paid = services.paid().dump();
        const bool has_photo = paid.find("\"picture\"") != std::string::npos;
        EXPECT_EQ(paid == "[]" ? nothing
                : has_photo    ? with_photo
                               : without_photo,
            row.paid)
            << row.path << " " << row.model << " " << paid;
        services.forget();
    }
}

}
