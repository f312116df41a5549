#include "media/audio_edit_spec.h"

#include <gtest/gtest.h>

#include "support/errors.h"

namespace {

const Json segment{
    {"sourceAssetId", "x"}, {"inPoint", 0}, {"outPoint", 5}, {"gain", 1}, {"fadeIn", 0}, {"fadeOut", 0}};

/// Of one segment or a list of them.
Json edit(const Json& segments, Json duration = 10)
{
    return {{"version", 1}, {"sourceDuration", std::move(duration)},
        {"segments", segments.is_object() ? Json::array({segments}) : segments}};
}

Json changed(const Json& changes)
{
    Json result = segment;
    result.update(changes);
    return result;
}

TEST(AudioEdit, HasTheRevisionOfThePage)
{
    EXPECT_EQ(audio_edit_revision(edit({segment})), "41c4ff99");
    // From the page's own hash over JSON.stringify.
    const Json odd = changed({{"sourceAssetId", "声𠮷\""}, {"inPoint", 1.5e-7}, {"outPoint", 12.50},
        {"gain", 1.0}, {"fadeIn", 1e-7}, {"fadeOut", -0.0}, {"fadeInStart", 0.000001}, {"other", 1}});
    EXPECT_EQ(audio_edit_revision(edit({odd, segment}, 3600.0)), "d0ea545d");
    EXPECT_EQ(error_of([] { audio_edit_revision(edit({changed({{"fadeInStart", nullptr}})})); }),
        "音频片段参数无效");
    EXPECT_EQ(error_of([] { audio_edit_revision(edit(nullptr)); }), "音频片段无效");
}

TEST(AudioEdit, IsCheckedBeforeItIsMade)
{
    const char *bad = "音频片段参数无效", *none = "音频片段无效", *duration = "音频时长无效";
    Json newer = edit({segment}), decimal = edit({segment});
    newer["version"] = 2;
    decimal["version"] = 1.0;
    const std::pair<Json, const char*> cases[] = {
        {edit({segment}), ""},
        {edit(Json::array()), none},
        {edit(Json(65, segment)), none},
        {edit(Json(64, segment)), ""},
        {edit({segment}, 0.009), duration},
        {edit({segment}, 86'400.5), duration},
        {edit({segment}, "10"), duration},
        {newer, "音频版本无效"},
        {decimal, "音频版本无效"},
        {edit({segment, changed({{"sourceAssetId", "y"}})}), "音频来源无效"},
        {edit({changed({{"inPoint", 5}})}), bad},
        {edit({changed({{"inPoint", 5 - 1e-9}})}), bad},
        {edit({changed({{"inPoint", -1}})}), bad},
        {edit({changed({{"inPoint", "0"}})}), bad},
        {edit({changed({{"gain", 2.01}})}), bad},
        {edit({changed({{"outPoint", 10.0000005}})}), ""},
        {edit({changed({{"outPoint", 10.00001}})}), bad},
        {edit({changed({{"fadeIn", 10}})}), ""},
        {edit({changed({{"fadeIn", 10.5}})}), bad},
        {edit({changed({{"fadeInStart", 0.5}})}), bad},
        {edit({changed({{"fadeInStart", nullptr}})}), ""},
        {edit({changed({{"fadeOut", 5.5}})}), bad},
        {edit({changed({{"fadeOut", 5.5}, {"fadeOutEnd", 6}})}), ""},
        {edit({changed({{"fadeOutEnd", 4}})}), bad},
        {edit({changed({{"fadeOutEnd", 11}})}), bad},
        {edit({changed({{"outPoint", 0.009}})}), "保留区间过短，至少需要 0.01 秒"},
    };
    for (const auto& [value, error] : cases) {
        EXPECT_EQ(error_of([&] { validate_audio_edit(value, "x"); }), error) << value;
    }
    EXPECT_EQ(validate_audio_edit(edit({segment, changed({{"inPoint", 2.5}})}), "x"), 7.5);
}

TEST(AudioEdit, BecomesAFilterGraph)
{
    const Json first = changed({{"inPoint", 0.5}, {"outPoint", 3}, {"fadeIn", 0.25}});
    const Json second = changed({{"inPoint", 5}, {"outPoint", 8.0}, {"gain", 0.8}, {"fadeOut", 1}});
    const std::string source = "[0:a]asetpts=N/SR/TB,pan=stereo|FL<FL+0.7*FC+0.7*BL+0.7*SL|"
                               "FR<FR+0.7*FC+0.7*BR+0.7*SR,aresample=44100,apad=pad_dur=0.1,asplit=";
    EXPECT_EQ(build_audio_edit_graph(edit({first, second})),
        source
            + "2[s0][s1];[s0]afade=t=in:st=0.5:d=0.25,afade=t=out:st=2.995:d=0.005,atrim=start=0.5:end=3,"
              "asetpts=PTS-STARTPTS,volume=1[c0]"
              ";"
              "[s1]afade=t=out:st=7:d=1,afade=t=in:st=5:d=0.005,atrim=start=5:end=8,asetpts=PTS-STARTPTS,"
              "volume=0.8[c1];"
              "[c0][c1]concat=n=2:v=0:a=1[out]");
    const Json cut[] = {changed({{"outPoint", 2.5}}), changed({{"inPoint", 2.5}})};
    EXPECT_EQ(build_audio_edit_graph(edit({cut[0], cut[1]})).find("afade"), std::string::npos)
        << "one goes on where the other ends";
    const Json faded = changed({{"inPoint", 1e-7}, {"gain", 1.0}, {"fadeIn", 1}, {"fadeInStart", 0},
        {"fadeOut", 2}, {"fadeOutEnd", 6}});
    EXPECT_EQ(build_audio_edit_graph(edit({faded})),
        source
            + "1[s0];[s0]afade=t=in:st=0:d=1,afade=t=out:st=4:d=2,atrim=start=0.0000001:end=5,"
              "asetpts=PTS-STARTPTS,volume=1.0[c0];[c0]concat=n=1:v=0:a=1[out]");
}

}
