#include <gtest/gtest.h>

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

}
