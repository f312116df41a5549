#include "models/legacy/configs.h"

#include <gtest/gtest.h>

#include "support/errors.h"

namespace {

TEST(LegacyRecords, EveryFieldGetsItsOneForm)
{
    struct Case {
        const char* field;
        const char* stored; // null: the record has no such field
        const char* result; // null: the field is removed
    };
    const Case cases[] = {
        {"label", nullptr, R"("")"},
        {"label", "null", "null"},
        {"protocol", nullptr, R"("google-v1beta-image")"},
        {"protocol", R"(" x\u3000")", R"("x")"},
        {"upstreamModelId", R"("  ")", "null"},
        {"baseUrl", R"(" https://a.example ")", R"("https://a.example")"},
        {"authMode", R"("bearer")", R"("bearer")"},
        {"authMode", R"(" bearer")", "null"},
        {"authMode", R"("api-key")", "null"},
        {"mediaKind", R"("Video")", R"("image")"},
        {"resolutions", nullptr, R"(["1K"])"},
        {"resolutions", "[]", "[]"},
        {"resolutions", R"([1,"2K"])", R"(["2K"])"},
        {"resolutions", R"("[\"2K\",\"4K\"]")", R"(["2K","4K"])"},
        {"resolutions", R"("[]")", R"(["1K"])"},
        {"resolutions", R"("2K")", R"(["1K"])"},
        {"capabilities", R"(["video","VIDEO","audio",3])", R"(["video","audio"])"},
        {"capabilities", R"(["paint"])", R"(["image"])"},
        {"sortOrder", "2.7", "2"},
        {"sortOrder", "-1.5", "-2"},
        {"sortOrder", R"("3")", "0"},
        {"sortOrder", "1e300", "9223372036854775807"},
        {"sortOrder", "-1e300", "-9223372036854775808"},
        {"sortOrder", "18446744073709551615", "9223372036854775807"},
        {"maxReferenceImages", "-1", "null"},
        {"maxReferenceImages", "-0.5", "null"},
        {"maxReferenceImages", "4.9", "4"},
        {"videoMaxReferenceImages", "-3", "-3"},
        {"pricePerImageYuan", "5", "5.0"},
        {"pricePerImageYuan", R"("5")", "null"},
        {"imagePricesYuan", "3", "{}"},
        {"imagePricesYuan", R"({"1K":1})", R"({"1K":1})"},
        {"enabled", R"("false")", "true"},
        {"enabled", "false", "false"},
        {"videoV1Multipart", "1", "false"},
        {"workbenchEnabled", R"("yes")", nullptr},
        {"workbenchEnabled", "false", "false"},
        {"videoV1ExtraFormFields", R"([{"key":" k ","value":5,"more":1},{"key":" "},"k"])",
            R"([{"enabled":true,"key":"k","more":1,"value":"5"}])"},
        {"videoV1ExtraFormFields", R"("[{\"key\":\"k\",\"enabled\":false}]")",
            R"([{"enabled":false,"key":"k","value":""}])"},
        {"createdAt", R"("")", R"("")"},
        {"someday", "[1]", "[1]"},
    };
    for (const auto& [field, stored, result] : cases) {
        SCOPED_TRACE(std::string(field) + " " + (stored ? stored : "missing"));
        Json record = {{"id", " a "}};
        if (stored) record[field] = parse_json(stored);
        const Json config = normalize_legacy_model_config(record);
        EXPECT_EQ(config["id"], "a");
        EXPECT_EQ(config.contains(field), result != nullptr);
        if (result) {
            EXPECT_EQ(json_value_to_string(get_json_member(config, field)), result);
        }
        EXPECT_TRUE(json_equal(normalize_legacy_model_config(config), config));
    }
}

TEST(LegacyRecords, AdaiModelsHaveOneProtocol)
{
    const auto protocol = [](const char* id) {
        return normalize_legacy_model_config({{"id", id}, {"protocol", "other"}})["protocol"];
    };
    EXPECT_EQ(protocol("adai-x"), "adai-v3-async-image");
    EXPECT_EQ(protocol("adai"), "other");
}

TEST(LegacyRecords, RefusesWhatHasNoId)
{
    for (const char* record : {R"({"id":" "})", R"({"id":5})", "{}", "[]", R"("id")"}) {
        EXPECT_EQ(error_of([&] { normalize_legacy_model_config(parse_json(record)); }),
            "本机模型配置格式无效，原数据已保留")
            << record;
    }
}

}
