#include "profile.h"

#include <algorithm>
#include <vector>

#include "base/text.h"
#include "base/time.h"
#include "models/records.h"
#include "new_api/relay.h"
#include "store/app_data.h"
#include "store/files.h"
#include "support/places.h"

namespace {

/// A provider as the user enters it, and which models he has there.
struct Provider {
    const char* id;
    const char* name;
    std::vector<std::string_view> models; // how their names begin
};

// Both at addresses of their own.
constexpr const char* google = "demo-google";
constexpr const char* new_api = "demo-new-api";

const Provider providers[] = {
    {"demo-openai", "OpenAI", {"gpt-"}}, {google, "Google Gemini", {"gemini-3"}},
    {"demo-volcengine", "火山方舟", {"doubao-seedream-"}},
    {"demo-dashscope", "阿里云百炼", {"qwen-image-2", "wan2.7-image", "wanx2.1-", "image-out-painting"}},
    {"demo-flux", "Black Forest Labs", {"flux-2-"}}, {"demo-minimax", "MiniMax", {"MiniMax-H3", "speech-"}},
    {"demo-relay", "中转站", {"sora-2", "kling_4_5", "doubao-seedance-2-5", "deepseek-"}},
    {new_api, "New API 中转站", {}}, // add_relay_models
};

/// Null for a model that no service plays.
const Provider* find_provider(const Json& model)
{
    if (get_json_str(model, "protocol") == "minimax-h3-image") return nullptr;
    const std::string& name = get_json_str(model, "upstreamModelId");
    const auto found = std::ranges::find_if(providers, [&](const Provider& provider) {
        return std::ranges::any_of(
            provider.models, [&](std::string_view begin) { return name.starts_with(begin); });
    });
    return found == std::end(providers) ? nullptr : &*found;
}

/// The built-in models, and what none of them does: DashScope's pictures, the canvas's own tools, films of a
/// service in OpenAI's form, and writing down what is said.
Json list_models()
{
    Json models = build_builtin_model_list();
    const auto add = [&](Json model) {
        if (!model.contains("upstreamModelId")) model["upstreamModelId"] = model["id"];
        model.update({{"builtin", false}, {"description", ""}});
        models.push_back(std::move(model));
    };
    add({{"id", "qwen-image-2.0"}, {"kind", "image"}, {"series", "qwen"}, {"label", "Qwen Image 2.0"},
        {"protocol", "dashscope-native-image"}, {"resolutions", {"1K", "2K"}}, {"extra", Json::object()}});
    add({{"id", "sora-2"}, {"kind", "video"}, {"series", "video-other"}, {"label", "Sora 2"},
        {"protocol", "openai-chat-completions-video-stream"}, {"resolutions", {"4s", "8s", "12s"}},
        {"extra", {{"upstreamPath", "/v1/videos"}}}});
    add({{"id", "wan2.7-image-pro"}, {"kind", "image"}, {"series", "wan"}, {"label", "Wan 2.7 Image Pro"},
        {"protocol", "dashscope-native-image"}, {"resolutions", {"1K", "2K", "4K"}},
        {"extra", Json::object()}});
    const auto add_tool = [&](const char* id, const char* name, const char* label, const char* protocol) {
        add({{"id", id}, {"upstreamModelId", name}, {"kind", "image"}, {"series", "image-tools"},
            {"label", label}, {"protocol", protocol}, {"resolutions", {"1K"}}, {"extra", Json::object()}});
    };
    add_tool("wanx2.1-imageedit", "wanx2.1-imageedit", "万相局部修改", "dashscope-image-inpaint");
    add_tool("dashscope-outpaint", "image-out-painting", "百炼扩图", "dashscope-image-outpaint");
    add({{"id", "gpt-transcribe"}, {"kind", "audio"}, {"series", "other"}, {"label", "GPT Transcribe"},
        {"protocol", "openai-audio-transcriptions"}, {"resolutions", Json::array()},
        {"extra", {{"serviceKind", "transcription"}}}});
    return models;
}

std::string address_of(const std::string& provider_id, const std::string& base_url)
{
    const std::string host = provider_id == google ? "google.localhost"
        : provider_id == new_api                   ? relay_host
                                                   : "127.0.0.1";
    return replace_all(base_url, "127.0.0.1", host);
}

/// What the page makes of the names in the relay's list, but for models that another provider has.
void add_relay_models(Json& models, Json& routes)
{
    const Json chosen
        = parse_json(read_file(support::source_dir() + "/tests/support/ai_services/new_api/chosen.json"));
    for (const auto& [name, changes] : chosen.items()) {
        Json model = changes[0];
        const std::string id = model.value("id", name);
        if (routes.contains(id)) continue;
        model["routes"][0]["connectionId"] = new_api;
        routes[id] = std::move(model["routes"]);
        if (Json* const known = find_by_id(models, id)) {
            (*known)["enabled"] = true;
            continue;
        }
        model.erase("routes");
        model.update({{"id", id}, {"builtin", false}, {"description", ""}, {"enabled", true}});
        models.push_back(std::move(model));
    }
}

Json make_settings(const std::string& base_url)
{
    Json models = list_models(), routes = Json::object(), connections = Json::array();
    for (const Provider& provider : providers) {
        connections.push_back(
            {{"id", provider.id}, {"name", provider.name}, {"baseUrl", address_of(provider.id, base_url)},
                {"apiKey", std::string(provider.id) + "-key"}, {"authMode", "bearer"}, {"enabled", true}});
    }
    for (Json& model : models) {
        const Provider* const provider = find_provider(model);
        model["enabled"] = provider != nullptr;
        if (!provider) continue;
        Json route{{"connectionId", provider->id}};
        if (model["kind"] == "image") route["imagePricesYuan"] = {{"1K", 0.2}, {"2K", 0.35}, {"4K", 0.6}};
        routes[get_json_str(model, "id")] = Json::array({std::move(route)});
    }
    add_relay_models(models, routes);
    return {{"version", 2}, {"connections", std::move(connections)}, {"models", std::move(models)},
        {"routes", std::move(routes)}, {"updatedAt", format_now_rfc3339()}};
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
            const std::string& id = get_json_str(connection, "id");
            if (id.starts_with("demo")) connection["baseUrl"] = address_of(id, base_url);
        }
    }
    save_app_data(lock, std::move(document));
}
