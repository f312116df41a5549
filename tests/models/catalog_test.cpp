#include "models/catalog.h"

#include <gtest/gtest.h>

namespace {

TEST(Catalog, FindsTheSeriesOfAVideoModelByItsName)
{
    const std::pair<const char*, const char*> cases[] = {
        {"MINIMAX-H3", "minimax-h3"},
        {" Kling_4_5\u3000", "kling-form"},
        {"fal-ai/pika/v2.2/text-to-video", "video-pika"},
        {"some-relay/Veo3.1-Pro", "video-veo"},
        {"wan2.5-i2v-plus", "video-wan"},
        {"wan2.5-image", ""},
        {"kling-v2-image-to-video", "kling-form"},
        {"hailuo-02", "video-hailuo"},
        {"sora_video2-landscape", "video-sora"},
        {"sora_image", ""},
        {"kling-2.6", "kling-form"},
        {"kling-tts", ""},
        {"vidu1.5", "video-vidu"},
        {"S2V-01", "video-hailuo"},
        {"dreamina-seedance-2-0", "seedance-2.5"},
        {"wan2.2-animate-move", "video-wan"},
        {"runwayml-gen4_turbo-10", "video-runway"},
        {"imagen-4.0-generate-001", ""},
        {"hailuo-3", "minimax-h3"},
        {"veo3-audio", ""},
        {"gpt-image-2", ""},
        {"", ""},
    };
    for (const auto& [text, series] : cases) EXPECT_EQ(find_video_preset(text), series) << text;
}

TEST(Catalog, DetectsTheSeriesOfAVideoRecord)
{
    const std::pair<const char*, const char*> cases[] = {
        {R"({"protocol": "minimax-v2-video-generation", "videoFamily": "seedance"})", "minimax-h3"},
        {R"({"videoFamily": "seedance", "id": "veo3"})", "seedance-2.5"},
        {R"({"videoFamily": "Seedance", "id": "veo3"})", "video-veo"},
        {R"({"videoV1FrameFieldMode": "kling_image_tail", "quickPreset": "muse"})", "kling-form"},
        {R"({"quickPreset": "muse", "upstreamModelId": "veo3"})", "muse"},
        {R"({"label": "Muse 2", "upstreamModelId": "veo3"})", "muse"},
        {R"({"label": "Vidu Q3", "id": "x", "upstreamModelId": "y"})", "video-vidu"},
        {R"({"label": "museum"})", ""},
        {"3", ""},
    };
    for (const auto& [record, series] : cases) {
        EXPECT_EQ(detect_video_family(parse_json(record)), series) << record;
    }
}

TEST(Catalog, HiddenIdsCompareLooselyAndRetiredOnesExactly)
{
    EXPECT_TRUE(is_hidden_image_version_id(" Gemini-3-Pro-Image-Preview "));
    EXPECT_FALSE(is_hidden_image_version_id("gemini-3-pro-image"));
    EXPECT_TRUE(is_retired_catalog_model_id("sora-v3-pro"));
    EXPECT_FALSE(is_retired_catalog_model_id("Sora-v3-pro"));
}

}
