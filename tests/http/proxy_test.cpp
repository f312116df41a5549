#include "http/proxy.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include "http/client.h"
#include "support/local_server.h"

namespace {

/// Without what the machine itself says about proxies.
class Proxy : public testing::Test {
protected:
    Proxy() { forget(); }
    ~Proxy() override
    {
        forget();
        http::set_desktop_proxy({});
    }

    static void forget()
    {
        for (const char* name :
            {"http_proxy", "https_proxy", "HTTPS_PROXY", "all_proxy", "ALL_PROXY", "no_proxy", "NO_PROXY"}) {
            ::unsetenv(name);
        }
    }
};

TEST_F(Proxy, ComesFromTheEnvironmentAndElseFromTheDesktop)
{
    std::string asked;
    http::set_desktop_proxy([&](const std::string& origin) {
        asked = origin;
        return "socks://127.0.0.1:1080";
    });
    EXPECT_EQ(http::find_proxy("https://services.example/v1?key=secret"), "socks5h://127.0.0.1:1080");
    EXPECT_EQ(asked, "https://services.example");
    ::setenv("all_proxy", "SOCKS5://127.0.0.1:7891", 1);
    EXPECT_EQ(http::find_proxy("https://services.example/"), "socks5h://127.0.0.1:7891");
    ::setenv("https_proxy", "http://127.0.0.1:7890", 1);
    EXPECT_EQ(http::find_proxy("https://services.example/"), "http://127.0.0.1:7890");

    for (const char* own : {"http://127.0.0.1:8123/", "http://127.1.2.3/", "http://localhost:11434/v1",
             "http://[::1]:8188/", "https://LOCALHOST/"}) {
        EXPECT_EQ(http::find_proxy(own), "") << own;
    }
    EXPECT_NE(http::find_proxy("https://127.0.0.1.services.example/"), "");
}

TEST_F(Proxy, CarriesTheCallsToTheOutside)
{
    support::LocalServer proxy([](http::Request& request) {
        return http::text(200, "for " + std::string(*request.headers().get("host")));
    });
    support::LocalServer model([](http::Request&) { return http::text(200, "the model itself"); });
    http::set_desktop_proxy([&](const std::string&) { return proxy.url(""); });
    EXPECT_EQ(http::send({.url = "http://services.example/v1"}).body, "for services.example");
    EXPECT_EQ(http::send({.url = model.url("/v1")}).body, "the model itself");
    ::setenv("no_proxy", "services.example", 1);
    EXPECT_THROW(http::send({.url = "http://services.example/v1"}), http::CallError);
}

}
