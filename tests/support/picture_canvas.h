#pragma once

#include <algorithm>
#include <string>
#include <utility>
#include <vector>

#include <gtest/gtest.h>

#include "assistant/routes.h"
#include "edits/routes.h"
#include "http/router.h"
#include "image/decode.h"
#include "image/encode.h"
#include "records/canvas_assets.h"
#include "support/canvas.h"
#include "support/models.h"
#include "support/request.h"

/// A canvas with one picture of 40 × 30: grey, half transparent, with a white square of 10 × 10 at (5, 5).
/// Requests go to the edits and to the assistant.
struct PictureCanvas : testing::Test {
    CanvasState state;
    http::Router router;
    Json canvas = state.put_canvas();
    Json source = put(picture(40));

    PictureCanvas()
    {
        router.add(edits_routes());
        router.add(assistant_routes());
        place({});
    }

    static Image picture(std::uint32_t width)
    {
        Image image(width, 30, 0x50505080);
        for (std::uint32_t y = 5; y < 15; ++y) std::fill_n(image.at(5, y), 40, std::uint8_t(255));
        return image;
    }

    /// Stores an asset and returns its id.
    Json put(const Image& image)
    {
        return save_edit_asset(state, canvas, encode_png(image), "image/png")["id"];
    }

    /// The picture lies on the canvas with these further keys.
    void place(const Json& more)
    {
        Json item = {{"id", "item"}, {"assetId", source}};
        item.update(more.is_null() ? Json::object() : more);
        canvas["state"]["items"] = {item};
        write_canvas(DataLock(state), canvas);
    }

    /// Models as make_model_settings makes them; `names` are what they are called at the services.
    void use_models(const std::string& origin, const std::vector<std::pair<std::string, std::string>>& models,
        const std::vector<std::string>& names = {})
    {
        const DataLock lock(state);
        Json data = *load_app_data(lock);
        data["apiSettingsV2"] = make_model_settings(origin, models);
        for (std::size_t i = 0; i < names.size(); ++i) {
            data["apiSettingsV2"]["models"][i]["upstreamModelId"] = names[i];
        }
        save_app_data(lock, std::move(data));
    }

    std::size_t count_assets() const
    {
        const auto folder = state.data_root / "ai-canvases" / canvas["id"].get<std::string>() / "assets";
        return std::distance(std::filesystem::directory_iterator(folder), {}) / 2;
    }

    /// The status and the body of the answer.
    std::pair<int, Json> post(const std::string& operation, Json body)
    {
        if (body.is_object()) {
            if (!body.contains("sourceItemId")) body["sourceItemId"] = "item";
            if (!body.contains("sourceAssetId")) body["sourceAssetId"] = source;
        }
        const std::string path = "/api/ai-canvases/" + canvas["id"].get<std::string>() + "/" + operation;
        http::Request request
            = support::make_request("POST", path, {{"Content-Type", "application/json"}}, body.dump());
        const http::Response response = router.handle(state, request);
        return {response.status, parse_json(std::get<std::string>(response.body))};
    }

    Image result(const Json& asset_id)
    {
        return decode_image_limited(read_edit_asset(state, canvas, asset_id.get<std::string>()).bytes);
    }
};
