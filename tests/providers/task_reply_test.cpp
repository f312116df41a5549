#include "providers/task_reply.h"

#include <gtest/gtest.h>

#include "support/route.h"

namespace {

TEST(TaskReply, IsReadInTheFormOfEveryProvider)
{
    struct Case {
        const char* reply;
        std::optional<std::string> id;
        std::string status;
        bool failed;
        std::string error;
    };
    const std::string no_text = "上游任务失败";
    const Case cases[] = {
        {R"({"output":{"task_id":"a","task_status":"FAILED","message":"坏"},"id":"b","message":"other"})",
            "a", "failed", true, "坏"},
        {R"({"data":[{"task_id":"a"}],"status":"Content Moderated"})", "a", "content moderated", true,
            no_text},
        {R"({"data":{"id":"a","status":"succeeded"}})", "a", "succeeded", false, no_text},
        {R"({"id":7,"task":{"status":"moderated"}})", std::nullopt, "moderated", false, no_text},
        {R"({"id":"","base_resp":{"status_code":1004,"status_msg":"key sk-secret"},"status":"Success"})", "",
            "success", true, "key [已隐藏]"},
        {R"({"base_resp":{"status_code":0}})", std::nullopt, "", false, no_text},
        {R"({"base_resp":{"status_code":1.0}})", std::nullopt, "", false, no_text},
        {R"({"error":{"message":"一"},"message":"二"})", std::nullopt, "", false, "一"},
        {"[]", std::nullopt, "", false, no_text},
    };
    const UpstreamRoute route = make_route("");
    for (const auto& [text, id, status, failed, error] : cases) {
        const Json reply = parse_json(text);
        EXPECT_EQ(extract_upstream_task_id(reply), id) << text;
        EXPECT_EQ(extract_upstream_task_status(reply), status) << text;
        EXPECT_EQ(is_upstream_task_failed(reply), failed) << text;
        EXPECT_EQ(extract_upstream_error_text(reply, route), error) << text;
    }
}

TEST(TaskReply, AddressesOfTasksAndResults)
{
    EXPECT_TRUE(is_only_query_id({{"a", "1"}, {"id", "t"}}, "t"));
    EXPECT_FALSE(is_only_query_id({{"id", "t"}, {"id", "t"}}, "t"));
    EXPECT_FALSE(is_only_query_id({{"id", "u"}}, "t"));
    EXPECT_FALSE(is_only_query_id({}, "t"));

    EXPECT_EQ(build_interactions_url(make_route("https://a.b/v1beta/")), "https://a.b/v1beta/interactions");
    EXPECT_EQ(build_interactions_url(make_route("https://a.b")), "https://a.b/v1/interactions");

    EXPECT_TRUE(adai_result_url("upload/1.png").ends_with("/upload/1.png"));
    EXPECT_TRUE(adai_result_url("upload/1.png").starts_with("https://"));
    EXPECT_EQ(adai_result_url("uploads/1.png"), "uploads/1.png");

    const Json item{{"url", ""}, {"cos_url", "c"}, {"download_url", "d"}, {"id", "i"}};
    EXPECT_EQ(adai_item_url(item), "c");
    EXPECT_EQ(adai_preview_url(item), "c");
    EXPECT_EQ(adai_item_url(""), "");
    EXPECT_EQ(adai_preview_url(""), std::nullopt);
    EXPECT_EQ(adai_item_url(nullptr), std::nullopt);
    EXPECT_EQ(
        adai_item_ids({item, "text", {{"id", 7}}, {{"id", "j"}}}), (std::vector<std::string>{"i", "j"}));
    EXPECT_TRUE(adai_item_ids(nullptr).empty());
}

}
