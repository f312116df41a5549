/*
 * Asks serve_web_ui for pages, files and addresses that do not exist, and checks status, headers
 * and body. Pages get a script with the origin and the token put in before </head>, while files
 * come unchanged from the embedded table. In development mode the requests go on to the server
 * named by LUMETRA_VITE_ORIGIN, for which a local server stands in.
 */
#include "server/interface_files.h"

#include <cstdlib>

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include "base/resources.h"
#include "support/local_server.h"
#include "support/request.h"

namespace {

using testing::HasSubstr;
using testing::Not;

constexpr auto connection
    = R"(<script>window.__LUMETRA__={"development":false,"origin":"http://127.0.0.1:1",)"
      R"("token":"a\u003c/script>"};</script></head>)";

class Interface : public testing::Test {
protected:
    Interface()
    {
        state.origin = "http://127.0.0.1:1";
        state.session_token = "a</script>";
    }

    http::Response answer(const std::string& path, const std::string& method = "GET")
    {
        const http::Headers headers{{"x-canvas-desktop-token", state.session_token}};
        return serve_web_ui(state, support::make_request(method, path, headers));
    }

    AppState state;
};

std::string body(const http::Response& response)
{
    return std::get<std::string>(response.body);
}

TEST_F(Interface, AnswersPageAddressesWithThePage)
{
    // Whatever is neither a file nor below "/api/" is a page, so "/api" without the slash is one
    // too. The dot in "?id=a.b" belongs to the query and does not make the address a file name.
    for (const char* path : {"/", "/settings", "/index.html", "//index.html", "/assets", "/assets/", "/api",
             "/playground/ai-edit?id=a.b"}) {
        const auto page = answer(path);
        EXPECT_EQ(page.status, 200) << path;
        EXPECT_EQ(page.headers.get("content-type"), "text/html") << path;
        EXPECT_EQ(page.headers.get("cache-control"), "no-store") << path;
        EXPECT_THAT(body(page), HasSubstr(connection)) << path;
    }
}

TEST_F(Interface, ServesFilesAsTheyAre)
{
    std::vector<std::string> types;
    // The table ends with an entry whose name is null. The page itself is skipped, as it is never
    // sent as it stands in the table.
    for (const EmbeddedFile* file = page_files; file->name; ++file) {
        if (std::string_view(file->name) == "index.html") continue;
        const auto response = answer("/" + std::string(file->name));
        EXPECT_EQ(response.status, 200) << file->name;
        EXPECT_EQ(body(response), file->content()) << file->name;
        EXPECT_EQ(response.headers.get("cache-control"), "private, max-age=3600");
        types.emplace_back(*response.headers.get("content-type"));
    }
    // Also fails when the table is empty, in which case the loop would have checked nothing.
    EXPECT_THAT(types, testing::IsSupersetOf({"text/javascript", "text/css", "image/svg+xml"}));
}

TEST_F(Interface, RefusesWhatIsNeitherFileNorPage)
{
    // Below "/api/" the refusal is JSON for any method shown here. Elsewhere it has no body, and a
    // missing file gives 404 instead of the page, so that a browser does not take HTML for a
    // script.
    const struct {
        const char *method, *path;
        int status;
        std::string body;
    } cases[] = {
        {"POST", "/api/nope", 404, R"({"error":"接口不存在"})"},
        {"GET", "/api/", 404, R"({"error":"接口不存在"})"},
        {"POST", "/", 405, ""},
        {"GET", "/assets/missing.js", 404, ""},
        {"GET", "/ICON.SVG", 404, ""},
    };
    for (const auto& c : cases) {
        const auto response = answer(c.path, c.method);
        EXPECT_EQ(response.status, c.status) << c.path;
        EXPECT_EQ(body(response), c.body) << c.path;
    }
}

TEST_F(Interface, ForwardsPagesToTheDevelopmentServer)
{
    support::LocalServer vite([](http::Request& request) -> http::Response {
        // This answer contains "</head>" too, but is no HTML, so it must come through untouched,
        // with its status.
        if (request.target() == "/src/main.tsx?t=1") return http::bytes(201, "text/javascript", "a</head>");
        return {200, {{"content-type", "text/html; charset=utf-8"}, {"x-other", "1"}}, "b</head></head>"};
    });
    setenv("LUMETRA_VITE_ORIGIN", vite.url("").c_str(), 1);
    // The variable is set, but the embedded page is still served as long as the state is not in
    // development mode.
    EXPECT_THAT(body(answer("/")), HasSubstr("<div id=\"root\">")) << "only in development mode";

    state.development = true;
    const auto script = answer("/src/main.tsx?t=1");
    EXPECT_EQ(script.status, 201);
    EXPECT_EQ(body(script), "a</head>");
    const auto page = answer("/settings");
    EXPECT_FALSE(page.headers.get("x-other"));
    // The script goes in before both "</head>" of the answer "b</head></head>".
    EXPECT_THAT(
        body(page), testing::MatchesRegex("b<script>.*\"development\":true.*</head><script>.*</head>"));

    // Nothing listens there. The variable is read again for each request, so the change works at
    // once.
    setenv("LUMETRA_VITE_ORIGIN", "http://127.0.0.1:1", 1);
    EXPECT_EQ(answer("/").status, 502);
    // Without the variable the embedded page returns, even in development mode. The environment
    // belongs to the whole process, so a value left here would reach other tests.
    unsetenv("LUMETRA_VITE_ORIGIN");
    EXPECT_THAT(body(answer("/")), HasSubstr("<div id=\"root\">"));
}

}
