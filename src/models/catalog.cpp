#include "models/catalog.h"

#include <algorithm>
#include <array>

#include "base/resources.h"
#include "base/text.h"

namespace {

constexpr std::array<std::string_view, 4> hidden_image_versions{
    "gemini-3.1-flash-image-preview",
    "gemini-3-pro-image-preview",
    "midjourney-v8.2-hd",
    "midjourney-v8.2-draft",
};

struct VideoFamily {
    std::string_view series;
    std::array<std::string_view, 6> prefixes; // of a model id without separators
};

constexpr VideoFamily video_families[] = {
    {"video-veo", {"veo"}},
    {"seedance-2.5", {"doubaoseedance", "seedance", "dreaminaseedance"}},
    {"kling-form", {"kling"}},
    {"minimax-h3", {"minimaxh3", "hailuo3", "h3max"}},
    {"video-hailuo", {"minimaxhailuo", "hailuo", "t2v01", "i2v01", "s2v01"}},
    {"video-wan", {"happywan", "wan3"}},
    {"video-happyhorse", {"happyhorse"}},
    {"video-vidu", {"vidu"}},
    {"video-grok", {"grokimaginevideo", "grokimagine15", "grokvideo"}},
    {"video-runway", {"runway", "gen4", "gen3a", "aleph2"}},
    {"video-pixverse", {"pixverse"}},
    {"video-luma", {"lumaray", "lumavideo", "ray2", "ray3", "rayflash"}},
    {"video-omni", {"geminiomni"}},
    {"video-cogvideo", {"cogvideo"}},
    {"video-hunyuan", {"hunyuanvideo"}},
    {"video-pika", {"pika2", "pikav2"}},
    {"video-sora", {"sora", "officialsora"}},
    {"muse", {"musevideo", "videomuse"}},
};

bool names_muse(std::string_view text)
{
    return text == "muse" || text.starts_with("muse-") || text.starts_with("muse ")
        || contains_any(text, {"video-muse", "muse-video", "muse video"});
}

}

const Json& builtin_catalog() noexcept
{
    static const Json catalog = parse_json(resource_text("models/catalog.json"));
    return catalog;
}

bool is_hidden_image_version_id(std::string_view id)
{
    return std::any_of(hidden_image_versions.begin(), hidden_image_versions.end(),
        [id = trim(id)](std::string_view hidden) { return equal_ignoring_ascii_case(id, hidden); });
}

bool is_retired_catalog_model_id(std::string_view id)
{
    const Json& retired = get_json_array(builtin_catalog(), "retiredModelIds");
    return std::any_of(retired.begin(), retired.end(),
        [id](const Json& entry) { return entry.get_ref<const std::string&>() == id; });
}

std::string_view find_video_preset(std::string_view text)
{
    const std::string key = ascii_lower(trim(text));
    if (key.empty()) return {};
    for (const Json& row : get_json_array(builtin_catalog(), "videoModels")) {
        if (equal_ignoring_ascii_case(get_json_str(row, "upstreamModelId"), key)) {
            return get_json_str(row, "quickPreset");
        }
    }
    if (contains_any(key, {"/pika/"}) && key.ends_with("-to-video")) return "video-pika";

    std::string name = key.substr(key.rfind('/') + 1);
    std::erase_if(name, [](char c) { return c == '-' || c == '_' || c == '.' || c == ' '; });
    if (contains_any(name, {"audio", "tts", "embedding"})) return {};
    if (contains_any(name, {"image"}) && !contains_any(name, {"imagetovideo"})) return {};

    // The tasks tell Wan's video models from its image models.
    if (name.starts_with("wan")
        && contains_any(name, {"t2v", "i2v", "r2v", "v2v", "s2v", "kf2v", "video", "animate", "vace"})) {
        return "video-wan";
    }
    for (const VideoFamily& family : video_families) {
        for (const std::string_view prefix : family.prefixes) {
            if (!prefix.empty() && name.starts_with(prefix)) return family.series;
        }
    }
    return {};
}

std::string_view detect_video_family(const Json& record)
{
    const std::string& protocol = get_json_str(record, "protocol");
    if (protocol == "minimax-v2-video-generation") return "minimax-h3";
    if (protocol == "seedance2-openai-video-stream") return "seedance-2.5";
    if (get_json_str(record, "videoFamily") == "seedance") return "seedance-2.5";
    if (get_json_str(record, "videoV1FrameFieldMode") == "kling_image_tail") return "kling-form";
    if (get_json_str(record, "quickPreset") == "muse") return "muse";
    for (const char* key : {"id", "label", "upstreamModelId", "videoFamily"}) {
        if (names_muse(ascii_lower(get_json_str(record, key)))) return "muse";
    }
    for (const char* key : {"upstreamModelId", "id", "label"}) {
        const std::string_view series = find_video_preset(get_json_str(record, key));
        if (!series.empty()) return series;
    }
    return {};
}
