#pragma once

#include "base/ids.h"
#include "base/json.h"

/// The members of app-data.json that a history of this many works fills.
inline Json make_history(std::size_t works)
{
    Json generations = Json::array(), assets = Json::array();
    for (std::size_t i = 0; i < works; ++i) {
        const std::string id = new_uuid();
        generations.push_back({{"id", id}, {"userId", new_uuid()}, {"modelId", "openai-image"},
            {"prompt", "极简产品摄影，奶油白陶瓷杯，浅灰背景，窗边的柔和自然光。"}, {"aspectRatio", "16:9"},
            {"resolution", "2K"}, {"quantity", 1}, {"status", "success"},
            {"createdAt", "2026-12-06T00:00:00.000Z"}, {"completedAt", "2026-12-06T00:00:40.000Z"}});
        for (const char* kind : {"input", "output"}) {
            assets.push_back({{"id", new_uuid()}, {"generationId", id}, {"kind", kind}, {"sortOrder", 0},
                {"filePath", "generated/" + id + ".png"}, {"mimeType", "image/png"}, {"width", 2048},
                {"height", 1152}, {"createdAt", "2026-12-06T00:00:40.000Z"}});
        }
    }
    return {{"generations", std::move(generations)}, {"assets", std::move(assets)}};
}
