#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include "support/server.h"

namespace {

using testing::HasSubstr;

TEST(Start, ServesThePageAndTheHealthBehindTheGuard)
{
    const support::Server server;
    const auto health = server.get("/api/desktop/health");
    EXPECT_EQ(health.status, 200);
    EXPECT_EQ(health.body, R"({"app":"marvellum-desktop","runtime":"native"})");

    const auto page = server.get("/settings");
    EXPECT_EQ(page.status, 200);
    EXPECT_THAT(page.body, HasSubstr("window.__LUMETRA__={"));

    const auto refused = http::send({.url = server.origin() + "/api/desktop/health"});
    EXPECT_EQ(refused.status, 403);
    EXPECT_EQ(refused.body, R"({"error":"此服务仅供本机画布软件使用"})");
}

}
