#include "providers/refusal.h"

#include <gtest/gtest.h>

namespace {

TEST(ContentRefusals, AreKnownByTheirCodes)
{
    const std::pair<const char*, bool> cases[] = {
        {R"({"error":{"code":"moderation_blocked","type":"image_generation_user_error"}})", true},
        {R"({"error":{"code":"InputImageSensitiveContentDetected"}})", true},
        {R"({"code":"DataInspectionFailed","message":"x"})", true},
        {R"({"error":{"code":"data_inspection_failed","message":"x"}})", true},
        {R"({"error":{"message":"Content Exists Risk"}})", true},
        {R"({"error":{"code":"content_filter","message":"filtered due to the prompt"}})", true},
        {R"({"error":{"message":"your prompt was flagged as potentially violating our usage policy"}})",
            true},
        {R"({"data":[{"error":{"code":"1027"}}]})", true},
        {R"({"base_resp":{"status_code":1026}})", true},
        {R"x({"error":{"message":"invalid params, sensitive (1026)","http_code":"400"}})x", true},
        {R"({"candidates":[{"finishReason":"IMAGE_SAFETY"}]})", true},
        {R"({"candidates":[{"finishReason":"OTHER"}]})", true},
        {R"({"candidates":[{"finishReason":"STOP"}]})", false},
        {R"({"error":{"code":"sensitive_words_detected"}})", true},
        {R"({"error":{"code":"model_not_found","message":"无可用渠道"}})", false},
        {R"({"error":{"code":"invalid_value","param":"size"}})", false},
    };
    for (const auto& [text, is_content] : cases)
        EXPECT_EQ(is_content_refusal(parse_json(text)), is_content) << text;
}

}
