#include "media/audio_edit.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include "base/ids.h"
#include "media/audio_edit_spec.h"
#include "records/canvas_assets.h"
#include "support/canvas.h"
#include "support/media.h"
#include "support/refusal.h"

namespace {

namespace fs = std::filesystem;
using testing::StartsWith;

/// A canvas with a sound of three seconds, each at its own level, and a node that edits it.
struct RenderAudioEdit : testing::Test {
    RenderAudioEdit() { support::install_media_tools(state); }

    Json put_sound(const std::string& bytes, const char* type = "audio/wav")
    {
        return store_canvas_asset(state, canvas, bytes, type);
    }

    static Json segment(const Json& asset, double from, double to, double gain = 1)
    {
        return {{"sourceAssetId", asset["id"]}, {"inPoint", from}, {"outPoint", to}, {"gain", gain},
            {"fadeIn", 0}, {"fadeOut", 0}};
    }

    /// The canvas with a node that edits the sound. `segments` is one or a list of them.
    Json with_edit(const Json& asset, const Json& segments, double duration = 3) const
    {
        const Json node{{"id", "node"}, {"assetId", asset["id"]},
            {"audioEdit",
                {{"version", 1}, {"sourceDuration", duration},
                    {"segments", segments.is_object() ? Json::array({segments}) : segments}}}};
        return merge_json_values(canvas, {{"state", {{"dataflow", {{"nodes", {node}}}}}}});
    }

    std::string refusal(const Json& edited, const Json& asset, const char* revision = nullptr)
    {
        const AudioEditRequest request{
            "node", asset["id"], revision ? std::optional<std::string>(revision) : std::nullopt};
        return refusal_of([&] { render_audio_edit(state, edited, request); });
    }

    CanvasState state;
    const Json canvas = state.put_canvas();
    const Json sound = put_sound(support::make_wav({1000, 2000, 3000}));
    const fs::path cache = state.data_root / "ai-canvases" / get_json_str(canvas, "id") / "audio-cache";
};

TEST_F(RenderAudioEdit, PlaysTheKeptRangesInTheirOrderAndKeepsThem)
{
    const Json edited = with_edit(sound, {segment(sound, 2, 3), segment(sound, 0, 1, 0.5)});
    const Json& edit = edited["state"]["dataflow"]["nodes"][0]["audioEdit"];
    const AudioEditRequest request{"node", sound["id"], audio_edit_revision(edit)};
    const RenderedAudio audio = render_audio_edit(state, edited, request);
    EXPECT_EQ(audio.wav, cache / (audio.key + ".wav"));
    EXPECT_EQ(support::levels_of(file_text(audio.wav)), (std::vector<std::int16_t>{3000, 500}));
    EXPECT_TRUE(fs::is_empty(state.data_root / "media-temp"));

    // The second time no tool is needed.
    const support::NoMediaTools none(state);
    EXPECT_EQ(render_audio_edit(state, edited, request).key, audio.key);
    put_file(audio.wav, std::string(44, ' '));
    EXPECT_THAT(refusal(edited, sound), StartsWith("503 MEDIA_TOOLS_REQUIRED"));
}

TEST_F(RenderAudioEdit, IsAsLoudAsItsSourceAndDoesNotClick)
{
    // At the joint a tone would jump from its peak to the opposite one.
    const Json tone = put_sound(
        support::make_media("-f lavfi -i \"aevalsrc=0.5*cos(2*PI*100*t):s=44100:d=2\" -ac 1", "a.wav"));
    const Json edited = with_edit(tone, {segment(tone, 0, 1), segment(tone, 1.005, 2)}, 2);
    const std::string wav
        = file_text(render_audio_edit(state, edited, {"node", tone["id"], std::nullopt}).wav);
    const auto sample = [&](std::size_t frame) {
        const std::size_t at = wav.find("data") + 8 + 4 * frame;
        return std::int16_t(std::uint8_t(wav[at]) | std::uint8_t(wav[at + 1]) << 8);
    };
    int loudest = 0, steepest = 0;
    for (std::size_t i = 1; i < 87'000; ++i) {
        loudest = std::max(loudest, std::abs(sample(i)));
        steepest = std::max(steepest, std::abs(sample(i) - sample(i - 1)));
    }
    EXPECT_NEAR(loudest, 16'384, 50);
    EXPECT_LT(steepest, 500);
}

TEST_F(RenderAudioEdit, KeepsTheNewestThreeStatesOfEachSound)
{
    const Json other = put_sound(support::make_wav({1000}));
    const auto render = [&](const Json& asset, double end) {
        const Json edited = with_edit(asset, segment(asset, 0, end));
        return render_audio_edit(state, edited, {"node", asset["id"], std::nullopt}).wav;
    };
    std::vector<fs::path> files{render(other, 0.5)};
    for (const double end : {0.1, 0.2, 0.3, 0.4, 0.5}) files.push_back(render(sound, end));
    std::vector<bool> kept;
    for (const fs::path& file : files) kept.push_back(fs::exists(file));
    EXPECT_EQ(kept, (std::vector<bool>{true, false, false, true, true, true}));
}

/// Each as long as a browser says, which is not always what the file holds.
TEST_F(RenderAudioEdit, PlaysFilesOfAllKindsToTheirEnd)
{
    const auto tone = [](const char* seconds, const char* more, const char* name) {
        return support::make_media("-f lavfi -i sine=d=" + std::string(seconds) + " " + more, name);
    };
    const std::string piece = tone("0.5", "-b:a 128k", "a.mp3");
    std::string joined;
    for (int i = 0; i < 12; ++i) joined += piece;
    const struct {
        std::string bytes;
        const char* type;
        double seconds;
        int segments;
    } cases[] = {
        {tone("5", "", "a.mp3"), "audio/mpeg", 5.042, 2}, // with the silence that the encoder has added
        {joined, "audio/mpeg", 6, 1},
        {tone("4", "-ar 8000", "a.wav"), "audio/wav", 4, 64},
        {tone("4", "-ar 16000", "a.wav"), "audio/x-wav", 4, 63},
        {tone("3", "-c:a libopus", "a.webm"), "audio/webm", 3, 3},
    };
    for (const auto& [bytes, type, seconds, count] : cases) {
        const Json asset = put_sound(bytes, type);
        Json segments = Json::array();
        for (int i = 0; i < count; ++i) {
            segments.push_back(segment(asset, seconds * i / count, seconds * (i + 1) / count));
        }
        const Json edited = with_edit(asset, segments, seconds);
        const RenderedAudio audio = render_audio_edit(state, edited, {"node", asset["id"], std::nullopt});
        EXPECT_NEAR(double(fs::file_size(audio.wav)) / 176'400, seconds, 0.002) << type << " " << count;
    }
}

TEST_F(RenderAudioEdit, RefusalsKeepNothing)
{
    const Json edited = with_edit(sound, {segment(sound, 0, 1)});
    const char* const changed = "400  音频编辑版本已变化，请重试";
    EXPECT_EQ(refusal(canvas, sound), changed);
    EXPECT_EQ(refusal(edited, sound, "0"), changed);
    const Json long_edit = with_edit(sound, {segment(sound, 2, 5)}, 5);
    EXPECT_EQ(refusal(long_edit, sound), "400  原音频不足以生成所选片段，请重新打开编辑器");
    EXPECT_EQ(refusal(with_edit(sound, {segment(sound, 0, 3044)}, 3044), sound),
        "400  输出音频超过 512 MB，请缩短保留区间");
    const Json picture = put_sound("png", "image/png"), broken = put_sound("mp3", "audio/mpeg"),
               missing{{"id", new_uuid()}};
    EXPECT_EQ(refusal(with_edit(picture, {segment(picture, 0, 1)}), picture), "400  原音频无法读取");
    EXPECT_EQ(refusal(with_edit(missing, {segment(missing, 0, 1)}), missing), "404  素材不存在");
    EXPECT_THAT(
        refusal(with_edit(broken, {segment(broken, 0, 1)}), broken), StartsWith("400  音视频处理失败："));
    EXPECT_TRUE(fs::is_empty(state.data_root / "media-temp"));
    EXPECT_FALSE(fs::exists(cache));

    // Deleted while ffmpeg runs.
    const auto delete_canvas = [&] {
        fs::remove(state.canvas_file(canvas));
        return false;
    };
    EXPECT_EQ(refusal_of([&] {
        render_audio_edit(state, edited, {"node", sound["id"], std::nullopt}, delete_canvas);
    }),
        "404  画布不存在");
    EXPECT_FALSE(fs::exists(cache));
}

}
