#include "profile.h"

#include <algorithm>

#include "base/time.h"
#include "models/records.h"
#include "store/app_data.h"

namespace {

constexpr const char* connection_id = "demo";

bool is_played(const Json& model)
{
    constexpr std::string_view protocols[] = {"openai-v1-images-generations", "dashscope-native-image",
        "dashscope-image-inpaint", "dashscope-image-outpaint", "volcengine-seedream-image",
        "minimax-v2-video-generation", "minimax-t2a", "openai-responses", "openai-audio-transcriptions"};
    return std::ranges::find(protocols, get_json_str(model, "protocol")) != std::end(protocols);
}

/// The built-in models, and what none of them does: pictures by task, the canvas's own tools, and writing
/// down what is said.
Json list_models()
{
    Json models = build_builtin_model_list();
    const auto add = [&](Json model) {
        model.update({{"upstreamModelId", model["id"]}, {"builtin", false}, {"description", ""}});
        models.push_back(std::move(model));
    };
    add({{"id", "wan2.7-image-pro"}, {"kind", "image"}, {"series", "wan"}, {"label", "Wan 2.7 Image Pro"},
        {"protocol", "dashscope-native-image"}, {"resolutions", {"1K", "2K", "4K"}},
        {"extra", Json::object()}});
    const auto add_tool = [&](const char* id, const char* label, const char* protocol) {
        add({{"id", id}, {"kind", "image"}, {"series", "image-tools"}, {"label", label},
            {"protocol", protocol}, {"resolutions", {"1K"}}, {"extra", Json::object()}});
    };
    add_tool("wanx2.1-imageedit", "万相局部修改", "dashscope-image-inpaint");
    add_tool("dashscope-outpaint", "百炼扩图", "dashscope-image-outpaint");
    add({{"id", "gpt-transcribe"}, {"kind", "audio"}, {"series", "other"}, {"label", "GPT Transcribe"},
        {"protocol", "openai-audio-transcriptions"}, {"resolutions", Json::array()},
        {"extra", {{"serviceKind", "transcription"}}}});
    return models;
}

Json make_settings(const std::string& base_url)
{
    Json models = list_models(), routes = Json::object();
    for (Json& model : models) {
        model["enabled"] = is_played(model);
        if (!is_played(model)) continue;
        Json route{{"connectionId", connection_id}};
        if (model["kind"] == "image") route["imagePricesYuan"] = {{"1K", 0.2}, {"2K", 0.35}, {"4K", 0.6}};
        routes[get_json_str(model, "id")] = Json::array({std::move(route)});
    }
    return {{"version", 2},
        {"connections",
            {{{"id", connection_id}, {"name", "演示服务"}, {"baseUrl", base_url}, {"apiKey", "demo-key"},
                {"authMode", "bearer"}, {"enabled", true}}}},
        {"models", std::move(models)}, {"routes", std::move(routes)}, {"updatedAt", format_now_rfc3339()}};
}

}

void set_up_profile(const std::string& profile, const std::string& base_url)
{
    AppState state;
    state.data_root = std::filesystem::absolute(profile) / "data";
    const DataLock lock(state);
    Json document = *load_app_data(lock);
    if (!document.contains("apiSettingsV2")) {
        document["apiSettingsV2"] = make_settings(base_url);
    } else {
        for (Json& connection : document["apiSettingsV2"]["connections"]) {
            if (connection["id"] == connection_id) connection["baseUrl"] = base_url;
        }
    }
    save_app_data(lock, std::move(document));
}
