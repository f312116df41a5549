/*
 * Sends made-up requests through guard_local_request, with an inner handler that gives a fixed
 * answer or throws, and checks who gets past it. A request can prove itself by a token header, a
 * cookie or a token in the address, and the tables show which of them counts for which method and
 * path. The other tests look at the headers put on an answer that passed and at the count of
 * active requests. The cookie comes from a guarded answer itself, through sent_cookie, as its
 * value differs from the token.
 */
#include "server/guard.h"

#include <gtest/gtest.h>

#include "support/request.h"

namespace {

const std::string token(64, 'a');
// As long as the token and different only in the last character, so a comparison that stops early
// would let it pass.
const std::string wrong = std::string(63, 'a') + "b";

struct TestedState : AppState {
    TestedState()
    {
        origin = "http://127.0.0.1:51234";
        session_token = token;
    }
};

http::Response guard(AppState& state, const std::string& method, const std::string& target,
    http::Headers headers, const http::Response& inner = http::text(200, ""))
{
    auto request = support::make_request(method, target, std::move(headers));
    return guard_local_request(state, request, [&](http::Request&) { return inner; });
}

/// The value of the cookie that every answer sets.
std::string sent_cookie()
{
    // A state of its own is enough: the value is accepted by other TestedStates too, since they
    // have the same origin and token.
    TestedState state;
    const auto response = guard(state, "GET", "/", {{"x-canvas-desktop-token", token}});
    const std::string cookie(response.headers.get("set-cookie").value());
    // Takes what lies between the first "=" and the first ";". In "lumetra_session_51234=abc;
    // Path=/" these are at 21 and 25, which gives 3 characters from 22.
    return cookie.substr(cookie.find('=') + 1, cookie.find(';') - cookie.find('=') - 1);
}

TEST(Guard, TheCookieOpensOnlyWhatBrowsersLoadByThemselves)
{
    // With the cookie alone, pages and the addresses of pictures and other files open by GET or
    // HEAD. Other API addresses stay shut, even if "assets" stands elsewhere in the path, as in
    // jobs/assets/2.
    const struct {
        const char *method, *target;
        bool passes;
    } cases[] = {
        {"GET", "/assets/index.js", true},
        {"HEAD", "/settings", true},
        {"GET", "/api/assets/1?thumb=1", true},
        {"GET", "/api/ai-canvases/1/assets/2", true},
        {"GET", "/api/shared-library/asset/3", true},
        {"GET", "/api/ai-canvases/1/jobs/2/diagnostics/sent", true},
        {"GET", "/api/ai-canvases/1/jobs/2/diagnostics", false},
        {"GET", "/api/ai-canvases/1/jobs/assets/2", false},
        {"GET", "/api/ai-canvases/1", false},
        {"GET", "/api/settings/export", false},
        {"GET", "/api/shared-library/items", false},
        {"POST", "/", false},
        {"DELETE", "/api/ai-canvases/1/assets/2", false},
    };
    // Browsers do not keep cookies apart by port, so the port is part of the name.
    const std::string cookie = "lumetra_session_51234=" + sent_cookie();
    TestedState state;
    for (const auto& [method, target, passes] : cases) {
        EXPECT_EQ(guard(state, method, target, {{"cookie", cookie}}).status, passes ? 200 : 403) << target;
    }
}

TEST(Guard, LetsOnlyTheOwnPageThrough)
{
    const std::pair<std::string, std::string> header{"X-Canvas-Desktop-Token", token};
    const auto cookie
        = [](const std::string& value) { return std::pair<std::string, std::string>("Cookie", value); };
    // A cookie named after another port does not count, and the token itself is no valid cookie
    // value. Spaces around a cookie are ignored, and a second one of the same name with a wrong
    // value does no harm.
    const std::string own = "lumetra_session_51234=";
    const std::string pass = sent_cookie();
    // A wrong host, origin or fetch site refuses a request in spite of the right token. A token
    // header goes before the rest: an empty one is refused although cookie and address would do.
    // The token in the address is decoded (%61 is "a"), its first occurrence counts, it makes up
    // for an outdated cookie, and it works for GET and HEAD but not for POST.
    const struct {
        std::string method, target;
        http::Headers headers;
        bool passes;
    } cases[] = {
        {"GET", "/", {header}, true},
        {"GET", "/",
            {header, {"host", "127.0.0.1:51234"}, {"origin", "http://127.0.0.1:51234"},
                {"sec-fetch-site", "same-origin"}},
            true},
        {"GET", "/", {header, {"host", "localhost:51234"}}, false},
        {"GET", "/", {header, {"host", ""}}, false},
        {"GET", "/", {header, {"host", "\x80"}}, true},
        {"GET", "/", {header, {"origin", "http://127.0.0.1:51235"}}, false},
        {"GET", "/", {header, {"sec-fetch-site", "cross-site"}}, false},

        {"GET", "/", {}, false},
        {"GET", "/", {{"x-canvas-desktop-token", wrong}}, false},
        {"GET", "/", {{"x-canvas-desktop-token", token + "a"}}, false},
        {"GET", "/?desktopToken=" + token, {{"x-canvas-desktop-token", ""}, cookie(own + pass)}, false},
        {"GET", "/", {{"x-canvas-desktop-token", "\x80"}, cookie(own + pass)}, true},

        {"GET", "/", {cookie("a=1;  " + own + pass + " ; " + own + wrong)}, true},
        {"GET", "/?desktopToken=" + token, {cookie(own + "of-the-last-start")}, true},
        {"GET", "/", {cookie("lumetra_session_51235=" + pass)}, false},
        {"GET", "/", {cookie(own + token)}, false},

        {"GET", "/?a=b&desktopToken=%61" + token.substr(1) + "&desktopToken=", {cookie("a=1")}, true},
        {"HEAD", "/?desktopToken=" + token, {}, true},
        {"POST", "/?desktopToken=" + token, {}, false},
    };
    TestedState state;
    for (const auto& c : cases) {
        const auto response = guard(state, c.method, c.target, c.headers);
        std::string shown = c.method + " " + c.target;
        for (const auto& [name, value] : c.headers) shown += "\n" + name + ": " + value;
        EXPECT_EQ(response.status, c.passes ? 200 : 403) << shown;
        // Whichever way a request proves itself, its answer renews the cookie. A refused one gets
        // none.
        EXPECT_EQ(response.headers.get("set-cookie").has_value(), c.passes) << shown;
    }
    // With no token set, an empty header would equal it, and must still be refused.
    state.session_token.clear();
    EXPECT_EQ(guard(state, "GET", "/", {{"x-canvas-desktop-token", ""}}).status, 403);
}

TEST(Guard, StampsEveryAnswerThatPassed)
{
    TestedState state;
    // The inner answer brings two headers that the guard sets as well. Its own values must replace
    // them, not stand beside them, and the status stays.
    const http::Response inner{500, {{"X-Frame-Options", "ALLOW"}, {"set-cookie", "a=1"}}, {}};
    const auto response = guard(state, "GET", "/", {{"x-canvas-desktop-token", token}}, inner);
    EXPECT_EQ(response.status, 500);
    const std::vector<std::pair<std::string, std::string>> expected{
        {"set-cookie", "lumetra_session_51234=" + sent_cookie() + "; Path=/; HttpOnly; SameSite=Strict"},
        {"referrer-policy", "no-referrer"},
        {"x-content-type-options", "nosniff"},
        {"x-frame-options", "DENY"},
    };
    // Round brackets matter: in braces the two iterators would become the elements of the vector.
    EXPECT_EQ(std::vector(response.headers.begin(), response.headers.end()), expected);
}

TEST(Guard, CountsWorkUntilItsEndHoweverItEnds)
{
    TestedState state;
    // Says whether the request was counted while the inner handler ran. As the handler throws, the
    // check for 0 afterwards also shows that the count is taken back on that way out.
    const auto counted = [&](const std::string& path) {
        auto request = support::make_request("GET", path, {{"x-canvas-desktop-token", token}});
        std::uint64_t during = 0;
        const auto failing = [&](http::Request&) -> http::Response {
            during = state.active_requests;
            throw std::runtime_error("broken");
        };
        EXPECT_THROW(guard_local_request(state, request, failing), std::runtime_error);
        EXPECT_EQ(state.active_requests, 0);
        return during == 1;
    };
    for (const char* path : {"/api/generate", "/api/desktop/health/x", "/api/"})
        EXPECT_TRUE(counted(path)) << path;
    // The exceptions are exact paths: "/api/desktop/health/x" above is counted again, and "/api/"
    // in a query does not make a request count.
    for (const char* path :
        {"/", "/api", "/api/desktop/health", "/api/desktop/activity", "/api/desktop/media?x=/api/"}) {
        EXPECT_FALSE(counted(path)) << path;
    }
}

}
