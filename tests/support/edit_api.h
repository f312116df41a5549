#pragma once

#include <cstdlib>

#include "base/ids.h"
#include "edits/routes.h"
#include "image/decode.h"
#include "image/encode.h"
#include "records/canvas_assets.h"
#include "support/canvas_api.h"
#include "support/models.h"
#include "support/server.h"

/// The edits of a canvas with one picture as its layer. The models lead to the stand-in.
struct EditApi : CanvasApi {
    EditApi()
    {
        router.add(edits_routes());
        for (const std::string& variable : services.secure_environment()) {
            const std::size_t end = variable.find('=');
            setenv(variable.substr(0, end).c_str(), variable.substr(end + 1).c_str(), 1);
        }
        Json settings = make_model_settings(services.secure_origin(),
            {{"painter", "openai-v1-images-generations"}, {"masker", "dashscope-image-inpaint"},
                {"expander", "dashscope-image-outpaint"}, {"hidden", "openai-v1-images-generations"}});
        settings["models"][2]["upstreamModelId"] = "image-out-painting";
        settings["models"][3]["extra"] = {{"canvasEnabled", false}};
        put_data({{"apiSettingsV2", settings}});
    }
    ~EditApi()
    {
        for (const char* variable : {"SSL_CERT_FILE", "LUMETRA_PROVIDER_HOSTS"}) unsetenv(variable);
    }

    /// Something to recognise in every place.
    static Image picture(std::uint32_t width, std::uint32_t height)
    {
        Image image(width, height);
        for (std::uint32_t y = 0; y < height; ++y) {
            for (std::uint32_t x = 0; x < width; ++x) {
                const std::uint8_t colour[] = {std::uint8_t(40 + x * 150 / width),
                    std::uint8_t(60 + y * 150 / height), std::uint8_t((x / 16 + y / 16) % 2 * 60 + 90), 255};
                std::copy_n(colour, 4, image.at(x, y));
            }
        }
        return image;
    }

    /// A new canvas with the picture, and `changes` of its layer.
    void put_picture(const Image& image, const Json& changes = Json::object())
    {
        canvas = state.put_canvas();
        source
            = {{"id", new_uuid()}, {"kind", "image"}, {"x", 100}, {"y", 50}, {"width", 400}, {"height", 300},
                {"visible", true}, {"sourceWidth", image.width()}, {"sourceHeight", image.height()},
                {"assetId", save_edit_asset(state, canvas, encode_png(image), "image/png")["id"]}};
        source.update(changes);
        put_layers(Json::array({source}));
    }

    void put_layers(const Json& layers)
    {
        Json changed = stored(canvas);
        changed["state"]["items"] = layers;
        write_canvas(DataLock(state), changed);
    }

    /// The body that reserves an edit of the layer.
    Json order(const Json& changes = Json::object()) const
    {
        Json body{{"requestId", new_uuid()}, {"sourceItemId", source["id"]},
            {"sourceAssetId", source["assetId"]}, {"revision", 0}, {"instruction", "加上大海"},
            {"operation", "改图"}, {"modelId", "painter"}, {"localSelection", false},
            {"fuseMaterial", false}};
        body.update(changes);
        return body;
    }

    Answer post(const std::string& path, const Json& body = nullptr)
    {
        return send("POST", path_of(canvas) + "/" + path, body);
    }
    Answer get(const std::string& path) { return send("GET", path_of(canvas) + "/" + path); }

    Image decode(const Json& asset_id)
    {
        return decode_image_limited(read_edit_asset(state, canvas, asset_id.get<std::string>()).bytes);
    }

    std::size_t count_files(const char* folder) const
    {
        const auto path = state.data_root / "ai-canvases" / get_json_str(canvas, "id") / folder;
        if (!std::filesystem::exists(path)) return 0;
        return std::size_t(std::distance(std::filesystem::directory_iterator(path), {}));
    }

    /// How often something was sent to a path of the services.
    std::size_t count_calls(std::string_view path)
    {
        const Json requests = services.requests();
        return std::size_t(std::ranges::count_if(requests,
            [&](const Json& request) { return get_json_str(request, "target").starts_with(path); }));
    }

    support::AiServices services;
    Json canvas;
    Json source;
};
