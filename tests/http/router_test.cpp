#include "http/router.h"

#include <gtest/gtest.h>

#include "store/state.h"
#include "support/request.h"

namespace {

using http::Request;
using http::Response;

/// Answers with its name and the path parameters that it knows.
http::Handler named(const std::string& name, std::vector<std::string> parameters = {})
{
    return [=](AppState&, const Request& request) {
        std::string text = name;
        for (const std::string& parameter : parameters) text += " " + request.path(parameter);
        return http::text(200, text);
    };
}

std::string answer(const http::Router& router, const std::string& method, const std::string& path)
{
    AppState state;
    Request request = support::make_request(method, path);
    const Response response = router.handle(state, request);
    return std::to_string(response.status) + " " + std::get<std::string>(response.body);
}

TEST(Router, FindsTheRouteOfAPath)
{
    http::Router router;
    router.add({{"GET", "/api/canvases/{id}", named("read", {"id"})},
        {"DELETE", "/api/canvases/{id}", named("delete", {"id"})},
        {"GET", "/api/canvases/{id}/assets/{asset_id}", named("asset", {"id", "asset_id"})},
        {"POST", "/api/canvases/import", named("import")}});
    router.add(
        {{"GET", "/api/canvases/published", named("published")}, {"GET", "/api/canvases", named("list")}});
    router.set_fallback(named("fallback"));

    const struct {
        const char *method, *path, *answer;
    } cases[] = {
        {"GET", "/api/canvases", "200 list"},
        {"GET", "/api/canvases/published?x=1", "200 published"},
        {"HEAD", "/api/canvases/7", "200 read 7"},
        {"DELETE", "/api/canvases/%E5%B1%B1%2F1", "200 delete 山/1"},
        {"GET", "/api/canvases/7/assets/9", "200 asset 7 9"},
        {"GET", "/api/canvases/import", "405 "},
        {"PUT", "/api/canvases/7", "405 "},
        {"GET", "/api/canvases/%FF", "400 Invalid UTF-8 in the path"},
        {"GET", "/api/canvases/", "200 fallback"},
        {"PUT", "/api/canvases/7/", "200 fallback"},
        {"GET", "/api/Canvases", "200 fallback"},
    };
    for (const auto& c : cases) EXPECT_EQ(answer(router, c.method, c.path), c.answer) << c.method << c.path;
    EXPECT_THROW(router.add({{"GET", "/api/canvases", named("again")}}), std::logic_error);
}

TEST(Router, TurnsFailuresIntoAnswers)
{
    const auto throwing
        = [](auto error) { return [=](AppState&, const Request&) -> Response { throw error; }; };
    const InternalError internal("外层", InternalError("内层"));
    constexpr auto hidden = http::InternalFailures::hidden, shown = http::InternalFailures::shown;
    http::Router router;
    router.add({
        {"GET", "/api", throwing(ApiError(409, "已变化")), 0, hidden},
        {"GET", "/coded", throwing(ApiError(503, "缺少工具", error_code::media_tools_required)), 0, shown},
        {"GET", "/uncoded", throwing(ApiError(400, "无效")), 0, shown},
        {"GET", "/hidden", throwing(internal), 0, hidden},
        {"GET", "/shown", throwing(internal), 0, shown},
        {"GET", "/refused", throwing(http::Refusal{422, "no"}), 0, hidden},
    });
    EXPECT_EQ(answer(router, "GET", "/api"), R"(409 {"error":"已变化"})");
    EXPECT_EQ(answer(router, "GET", "/coded"), R"(503 {"code":"MEDIA_TOOLS_REQUIRED","error":"缺少工具"})");
    EXPECT_EQ(answer(router, "GET", "/uncoded"), R"(400 {"error":"无效"})");
    EXPECT_EQ(answer(router, "GET", "/shown"), R"(400 {"error":"外层: 内层"})");
    EXPECT_EQ(answer(router, "GET", "/refused"), "422 no");

    testing::internal::CaptureStderr();
    EXPECT_EQ(
        answer(router, "GET", "/hidden"), R"(500 {"error":"本机数据无法读取或保存，请检查数据文件及权限"})");
    EXPECT_EQ(testing::internal::GetCapturedStderr(), "本机数据操作失败: 外层: 内层\n");
}

TEST(Router, ChecksTheFormOfBodies)
{
    http::Router router;
    router.add({{"POST", "/json",
                    [](AppState&, const Request& request) { return http::json(200, request.json()); }, 8},
        {"POST", "/optional", [](AppState&, const Request& request) {
             return http::json(200, request.optional_json().value_or("none"));
         }}});
    const auto status = [&](const char* path, http::Headers headers, const char* body) {
        AppState state;
        Request request("POST", path, std::move(headers), std::make_shared<support::TextBody>(body));
        return router.handle(state, request).status;
    };
    const http::Headers json{{"Content-Type", "application/json; charset=utf-8"}};
    EXPECT_EQ(status("/json", json, "{\"a\":12}"), 200);
    EXPECT_EQ(status("/json", json, "{\"a\":123}"), 413);
    EXPECT_EQ(status("/json", json, "{\"a\""), 400);
    EXPECT_EQ(status("/json", {}, "{}"), 415);
    EXPECT_EQ(status("/json", {{"content-type", "text/plain"}}, "{}"), 415);
    EXPECT_EQ(status("/optional", {}, "{broken"), 200);
    EXPECT_EQ(status("/optional", {{"content-type", "text/plain"}}, "{}"), 415);
}

}
