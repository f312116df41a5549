#include "nodes/media_actions.h"

#include <gmock/gmock.h>

#include "image/decode.h"
#include "image/encode.h"
#include "nodes/routes.h"
#include "records/canvas_assets.h"
#include "support/canvas_api.h"
#include "support/media.h"

namespace {

namespace fs = std::filesystem;

struct MediaActions : CanvasApi {
    MediaActions() { router.add(nodes_routes()); }

    Json put(const std::string& bytes, const char* type)
    {
        return store_canvas_asset(state, canvas, bytes, type);
    }

    Answer act(const char* action, const Json& asset, Json body = Json::object())
    {
        body["action"] = action;
        if (asset.is_object()) body["assetId"] = asset["id"];
        return send("POST", path_of(canvas) + "/media", body);
    }

    std::string result(const Answer& answer)
    {
        return file_text(canvas_asset_path(state, answer.body["asset"]));
    }

    std::size_t count_assets() const
    {
        const auto folder = state.data_root / "ai-canvases" / get_json_str(canvas, "id") / "assets";
        return std::distance(fs::directory_iterator(folder), {}) / 2;
    }

    const Json canvas = state.put_canvas();
};

Json rect(const Json& x, double y, double width, double height)
{
    return {{"rect", {{"x", x}, {"y", y}, {"width", width}, {"height", height}}}};
}

TEST_F(MediaActions, CropCutsFractionsOut)
{
    Image image(101, 101, 0x0000FFFF);
    image.at(50, 50)[0] = 255;
    const Json picture = put(encode_png(image), "image/png");
    const Answer answer = act("crop", picture, rect(0.5, 0.5, 0.5, 0.5));
    ASSERT_EQ(answer.status, 200) << answer.body;
    EXPECT_EQ(answer.body["width"], 51);
    const Image part = decode_image_limited(result(answer));
    EXPECT_EQ(part.height(), 51u);
    EXPECT_EQ(part.at(0, 0)[0], 255);

    EXPECT_EQ(act("crop", picture, rect(0, 0.999, 0.000001, 0.001)).body["width"], 1);
    EXPECT_EQ(act("crop", picture, rect(0.6, 0, 0.4000000099, 1)).status, 200);
    EXPECT_EQ(act("crop", picture, rect(0.6, 0, 0.400001, 1)), refusal(400, "裁切范围无效"));
}

TEST_F(MediaActions, CropsBeginAtTheVeryPixelThatWasMeant)
{
    constexpr int side = 101; // of which 47 parts of 101 are a little less than 47 pixels
    Image image(side, 1, 0x000000FF);
    for (int x = 0; x < side; ++x) image.at(x, 0)[0] = std::uint8_t(x);
    const Json picture = put(encode_png(image), "image/png");
    for (int x = 0; x < side; ++x) {
        const Answer pixel = act("crop", picture, rect(double(x) / side, 0, 1.0 / side, 1));
        EXPECT_EQ(decode_image_limited(result(pixel)).at(0, 0)[0], x);
    }
}

TEST_F(MediaActions, WandSelectsConnectedColours)
{
    Image image(20, 16, 0x808080FF);
    for (std::uint32_t y = 0; y < 16; ++y) image.at(10, y)[0] = 0; // a wall
    image.at(0, 0)[1] = 0x80 + 20;
    const Answer answer = act("wand", put(encode_png(image), "image/png"), {{"x", 3}, {"y", 3}});
    ASSERT_EQ(answer.status, 200) << answer.body;
    EXPECT_EQ(answer.body["width"], 20);
    EXPECT_EQ(answer.body["height"], 16);
    const std::string png = result(answer);
    EXPECT_EQ(png[25], 0) << "one grey channel";
    const Image mask = decode_image_limited(png);
    EXPECT_EQ(mask.at(0, 0)[0], 255);
    EXPECT_EQ(mask.at(10, 0)[0], 0);
    EXPECT_EQ(mask.at(11, 0)[0], 0);
}

TEST_F(MediaActions, TrimStoresTheRangeOfSoundsAndVideos)
{
    const Json sound = put(support::make_wav({1000, 2000, 3000, 4000}), "audio/x-wav");
    const Json range{{"start", 1}, {"end", 3.0}};
    const Answer clip = act("trim", sound, range);
    ASSERT_EQ(clip.status, 200) << clip.body;
    EXPECT_EQ(clip.body["asset"]["mimeType"], "audio/wav");
    EXPECT_EQ(support::levels_of(result(clip)), (std::vector<std::int16_t>{2000, 3000}));

    const Json video = put(support::make_video("2"), "video/mp4");
    const Answer part = act("trim", video, {{"start", 0.5}, {"end", 1.5}});
    ASSERT_EQ(part.status, 200) << part.body;
    EXPECT_EQ(part.body["asset"]["mimeType"], "video/mp4");
    const fs::path probe = state.folder / "length";
    const std::string command = "ffprobe -v error -show_entries format=duration -of csv=p=0 '"
        + canvas_asset_path(state, part.body["asset"]).string() + "' > '" + probe.string() + "'";
    ASSERT_EQ(std::system(command.c_str()), 0);
    EXPECT_NEAR(std::stod(file_text(probe)), 1, 0.05);

    const Json recording
        = put(support::make_media("-f lavfi -i sine=d=2 -c:a libopus", "a.webm"), "audio/webm");
    EXPECT_EQ(act("trim", recording, {{"start", 0.5}, {"end", 1.5}}).status, 200);

    // A range behind the end gives a file without content.
    const std::size_t assets = count_assets();
    for (const Json& source : {sound, video}) {
        EXPECT_EQ(act("trim", source, {{"start", 8}, {"end", 9}}), refusal(400, "截取结果为空，请检查范围"));
    }
    EXPECT_THAT(get_json_str(act("trim", put("mp3", "audio/mpeg"), range).body, "error"),
        testing::StartsWith("音视频处理失败："));
    EXPECT_EQ(count_assets(), assets + 1);
    EXPECT_TRUE(fs::is_empty(state.data_root / "media-temp"));
}

TEST_F(MediaActions, TrimIsExactToTheFrame)
{
    support::install_media_tools(state);
    // Frame N has the brightness 16 + 4 N. Only the first picture is whole, and the sides are odd.
    const Json film
        = put(support::make_media("-f lavfi -i color=s=63x47:r=25:d=2 "
                                  "-vf geq=lum=16+4*N:cb=128:cr=128,scale=63:47 -c:v libvpx -g 250 -b:v 2M",
                  "a.webm"),
            "video/webm");
    const Answer clip = act("trim", film, {{"start", 1.2}, {"end", 1.4}});
    ASSERT_EQ(clip.status, 200) << clip.body;
    const std::string path = canvas_asset_path(state, clip.body["asset"]);
    const std::string frames = support::make_media("-i '" + path + "' -pix_fmt yuv420p", "frames.yuv");
    constexpr std::size_t frame_bytes = 64 * 48 * 3 / 2;
    ASSERT_EQ(frames.size(), 5 * frame_bytes);
    for (int i = 0; i < 5; ++i) {
        EXPECT_NEAR(std::uint8_t(frames[i * frame_bytes + 64 * 24]), 16 + 4 * (30 + i), 1) << i;
    }
}

TEST_F(MediaActions, AFrameOfAnHdrFilmHasTheColoursOfPictures)
{
    support::install_media_tools(state);
    // White from the frame at 0.48 s on.
    const std::string film = "-f lavfi -i color=black:s=64x48:r=25:d=1 "
                             "-vf \"geq=lum='if(gte(N,12),235,16)':cb=128:cr=128,format=yuv420p";
    const Json usual = put(support::make_media(film + "\" -c:v libx264", "a.mp4"), "video/mp4");
    EXPECT_EQ(act("frame", usual, {{"time", 0.5}}), (Answer{200, {{"asset", nullptr}}}));

    const Json hdr = put(support::make_media(film
                                 + "10le,setparams=color_primaries=bt2020:colorspace=bt2020nc:"
                                   "color_trc=arib-std-b67\" -c:v libx265 -x265-params log-level=none",
                             "a.mov"),
        "video/quicktime");
    for (const auto& [time, white] : {std::pair(0.46, false), {0.47, false}, {0.49, true}, {0.0, false}}) {
        const Answer frame = act("frame", hdr, {{"time", time}});
        ASSERT_EQ(frame.status, 200) << frame.body;
        const Image picture = decode_image_limited(result(frame));
        EXPECT_EQ(picture.at(32, 24)[0] > 127, white) << time;
    }
    EXPECT_EQ(act("frame", hdr, {{"time", -1}}), refusal(400, "视频时间无效"));
}

TEST_F(MediaActions, RefusalsStoreNothing)
{
    const Json picture = put(encode_png(Image(20, 20, 0xFF)), "image/png"), video = put("mp4", "video/mp4"),
               sound = put("mp3", "audio/mpeg");
    const auto range
        = [](const Json& start, const Json& end) { return Json{{"start", start}, {"end", end}}; };
    const char *bad_rect = "裁切范围无效", *bad_range = "截取范围无效", *bad_action = "素材操作参数无效";
    const struct {
        const char* action;
        Json asset, body;
        int status;
        const char* error;
    } cases[] = {
        {"", picture, {}, 400, "参数 action 无效"},
        {"Crop", picture, {}, 400, bad_action},
        {"Crop", nullptr, {}, 400, "参数 assetId 无效"},
        {"Crop", {{"id", "a"}}, {}, 404, "素材不存在"},
        {"crop", video, {}, 400, "裁切操作需要图像"},
        {"crop", picture, {}, 400, bad_rect},
        {"crop", picture, rect(1, 0, 1, 1), 400, bad_rect},
        {"crop", picture, rect(0, 0, 0, 1), 400, bad_rect},
        {"crop", picture, rect("0", 0, 1, 1), 400, bad_rect},
        {"crop", picture, rect(0, -0.1, 1, 1), 400, bad_rect},
        {"wand", sound, {}, 400, "选区操作需要图像"},
        {"wand", picture, {{"x", 1.0}, {"y", 1}}, 400, "参数 x 无效"},
        {"wand", picture, {{"x", 20}, {"y", 1}}, 400, "魔棒参数无效"},
        {"trim", picture, range(0, 1), 400, bad_action},
        {"trim", sound, range(2, 2), 400, bad_range},
        {"trim", sound, range(-1, 2), 400, bad_range},
        {"trim", sound, range(0, 86'400.5), 400, bad_range},
        {"trim", sound, range("0", 1), 400, bad_range},
    };
    const std::size_t assets = count_assets();
    for (const auto& [action, asset, body, status, error] : cases) {
        EXPECT_EQ(act(action, asset, body.is_null() ? Json::object() : body), refusal(status, error)) << body;
    }
    EXPECT_EQ(count_assets(), assets);
    const support::NoMediaTools none(state);
    EXPECT_EQ(act("trim", sound, range(0, 86'400)).status, 503);
}

}
