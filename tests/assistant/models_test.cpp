#include "assistant/models.h"

#include <gtest/gtest.h>

namespace {

/// "kind resolution" of each entry.
std::string list(const Json& model)
{
    std::string text;
    for (const Json& entry : list_workflow_models({{"modelConfigs", {model}}}, Json::array())) {
        EXPECT_EQ(entry["modelId"], model.value("id", Json()));
        text += get_json_str(entry, "kind") + " " + get_json_str(entry, "defaultResolution") + ";";
    }
    return text;
}

TEST(WorkflowModels, EachRunsInItsKindOfNode)
{
    const struct {
        Json model;
        const char* entries;
    } cases[] = {
        {{{"series", "wan"}}, "ai-image-openai 1K;"},
        {{{"series", "other"}, {"resolutions", {"2K", "4K"}}}, "ai-image-openai 2K;"},
        {{{"series", "flux"}, {"defaultResolution", ""}}, "ai-image-flux ;"},
        {{{"series", "flux"}, {"enabled", false}}, ""},
        {{{"series", "wan"}, {"providerProtocol", "dashscope-image-outpaint"}}, ""},
        {{{"series", "flux"}, {"canvasFeatured", false}}, ""},
        {{{"series", "flux"}, {"capabilities", {"video"}}}, ""},
        {{{"series", "flux"}, {"capabilities", Json::array()}}, "ai-image-flux 1K;"},
        {{{"series", "seedance-2.5"}, {"mediaKind", "video"}}, "ai-video-dreamina 1K;"},
        {{{"series", "x"}, {"mediaKind", "video"}}, "ai-video-minimax 1K;"},
        {{{"label", "Hailuo 与 Seedance"}, {"mediaKind", "video"}},
            "ai-video-minimax 1K;ai-video-dreamina 1K;"},
        {{{"label", "Other"}, {"mediaKind", "video"}}, ""},
    };
    for (const auto& [model, entries] : cases) EXPECT_EQ(list(model), entries) << model;

    const Json effective{{{"id", "m"}, {"series", "kling"}}};
    EXPECT_EQ(
        list_workflow_models({{"apiSettingsV2", Json::object()}, {"modelConfigs", {{{"series", "flux"}}}}},
            effective)[0]["kind"],
        "ai-image-kling");
}

TEST(WorkflowModels, OlderOnesAreToldByProtocolAndNames)
{
    const struct {
        const char* protocol;
        const char* upstream_id;
        const char* label;
        const char* series; // empty: offers nothing
    } cases[] = {
        {"BFL-flux2-image", "", "", "flux"},
        {"google-interactions-image", "gpt-image-1", "", "nano-banana"},
        {"dashscope-native-image", "qwen-image-plus", "", "qwen"},
        {"dashscope-native-image", "Wan2.5", "", ""},
        {"", "uni-1-pro", "", "luma"},
        {"", "ad-edit-2.5-pro", "", "adai"},
        {"", "ad--edit", "", ""},
        {"", "bad-edit", "", ""},
        {"fal-ai-x", "Qwen\u2003-Image", "", "qwen"},
        {"fal-ai-x", "banana", "", ""},
        {"", "", "Mid Journey", "midjourney"},
        {"", "mjv6", "", "midjourney"},
        {"", "x mj7", "", "midjourney"},
        {"", "mj 7", "", ""},
        {"", "", "香蕉", "nano-banana"},
        {"", "", "即梦 4", "seedream"},
        {"", "h3-image", "", "minimax"},
        {"", "ah3", "", ""},
        {"", "", "智能扩图", ""},
        {"", "image super-resolution 2", "", ""},
        {"", "gpt-image-1", "", "openai"},
        {"", "my image-2", "", "openai"},
        {"", "image--2", "", ""},
        {"openai-v1-images", "", "", "openai"},
        {"openai-v1-images", "x", "", ""},
    };
    for (const auto& [protocol, upstream_id, label, series] : cases) {
        const Json model{{"id", ""}, {"providerProtocol", protocol}, {"protocol", "bfl-flux2-image"},
            {"upstreamModelId", upstream_id}, {"label", label}};
        const std::string expected = *series ? std::string("ai-image-") + series + " 1K;" : "";
        EXPECT_EQ(list(model), expected) << model;
    }
}

}
