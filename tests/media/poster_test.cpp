#include "media/poster.h"

#include <future>

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include "base/hash.h"
#include "image/decode.h"
#include "support/media.h"
#include "support/refusal.h"
#include "support/state.h"

namespace {

namespace fs = std::filesystem;
using testing::AllOf;
using testing::StartsWith;

struct VideoPoster : testing::Test {
    TestState state;
    const fs::path video = state.folder / "a.mp4";
    const fs::path posters = state.data_root / "media-posters";
};

TEST_F(VideoPoster, ShowsAFrameAndIsMadeOnceForAllCopies)
{
    const std::string bytes = support::make_video("0.2"); // only the last attempt finds a frame
    put_file(video, bytes);
    put_file(state.folder / "b.mp4", bytes);
    {
        const support::NoMediaTools none(state);
        EXPECT_EQ(extract_video_poster(state, video, MediaTools::if_installed), std::nullopt);
        EXPECT_THAT(refusal_of([&] { extract_video_poster(state, video, MediaTools::required); }),
            StartsWith("503 MEDIA_TOOLS_REQUIRED"));
        support::wait_for_media_tools(state);
    }

    const auto take = [&](const char* name) {
        return std::async(std::launch::async,
            [&, name] { return extract_video_poster(state, state.folder / name, MediaTools::if_installed); });
    };
    auto one = take("a.mp4"), other = take("b.mp4");
    const auto poster = one.get();
    ASSERT_TRUE(poster);
    EXPECT_EQ(read_image_size(*poster, 10'000).width, 64u);
    EXPECT_EQ(other.get(), poster);
    const fs::path kept = posters / (sha256_hex(bytes) + "-2.jpg");
    EXPECT_EQ(file_text(kept), *poster);
    EXPECT_TRUE(fs::is_empty(state.data_root / "media-temp"));

    put_file(kept, poster->substr(0, 200));
    EXPECT_EQ(extract_video_poster(state, video, MediaTools::required), poster);
    EXPECT_EQ(file_text(kept), *poster);
    const support::NoMediaTools none(state);
    EXPECT_EQ(extract_video_poster(state, video, MediaTools::required), poster);
}

TEST_F(VideoPoster, ShowsFilmsOfAllKindsInTheirShape)
{
    state.data_root = state.folder / "100%d/%03d 素材";
    support::install_media_tools(state);
    const struct {
        const char* film;
        std::uint32_t width, height;
    } cases[] = {
        {"-frames:v 1", 64, 48},
        {"-frames:v 2", 64, 48},
        {"-t 2 -vf setsar=2", 128, 48},
        {"-t 2 -vf setsar=1/2", 32, 48},
    };
    for (const auto& [film, width, height] : cases) {
        put_file(video,
            support::make_media(
                "-f lavfi -i testsrc=s=64x48:r=25 -c:v libx264 " + std::string(film), "a.mp4"));
        const auto poster = extract_video_poster(state, video, MediaTools::required);
        ASSERT_TRUE(poster) << film;
        const ImageSize size = read_image_size(*poster, 10'000);
        EXPECT_EQ(std::pair(size.width, size.height), std::pair(width, height)) << film;
    }
}

/// The colour in the middle of a film's poster.
struct PosterColour : VideoPoster {
    PosterColour() { support::install_media_tools(state); }

    std::vector<int> of(const std::string& arguments)
    {
        put_file(video, support::make_media(arguments, "a.mp4"));
        const auto poster = extract_video_poster(state, video, MediaTools::required);
        if (!poster) return {};
        const Image picture = decode_image_limited(*poster);
        const std::uint8_t* const pixel = picture.at(picture.width() / 2, picture.height() / 2);
        return {pixel[0], pixel[1], pixel[2]};
    }

    static auto near(int red, int green, int blue)
    {
        const auto about = [](int value) { return AllOf(testing::Ge(value - 8), testing::Le(value + 8)); };
        return testing::ElementsAre(about(red), about(green), about(blue));
    }
};

TEST_F(PosterColour, IsThatOfTheFilm)
{
    const std::string orange
        = "-f lavfi -i color=0xC86414:s=64x48:r=25:d=1 -vf \"format=gbrp,scale=out_color_matrix=bt709:"
          "out_range=tv,format=yuv444p,setparams=color_primaries=bt709:color_trc=bt709:colorspace=bt709:"
          "range=tv";
    const auto with_light = [&](const std::string& transfer) {
        return orange + ",zscale=t=linear:npl=203,format=gbrpf32le,zscale=p=2020,zscale=t=" + transfer
            + ":m=2020_ncl:r=tv:npl=203,format=yuv420p10le\" -c:v libx265 -x265-params log-level=none "
              "-color_primaries bt2020 -colorspace bt2020nc -color_trc "
            + transfer;
    };
    const std::string usual = orange + ",format=yuv420p\" -c:v libx264 -colorspace bt709";
    EXPECT_THAT(of(usual), near(200, 100, 20));
    EXPECT_THAT(of(with_light("arib-std-b67")), near(200, 100, 20));
    EXPECT_THAT(of(with_light("smpte2084")), near(200, 100, 20));
}

TEST_F(PosterColour, IsSeenWhereAFilmFadesIn)
{
    const std::string film = " -c:v libx264 -pix_fmt yuv420p",
                      white = "-f lavfi -i color=white:s=64x48:r=25:d=12 -vf fade=in:st=";
    EXPECT_THAT(of(white + "0:d=2.5" + film), near(255, 255, 255));
    EXPECT_THAT(of(white + "5:d=2" + film), near(255, 255, 255));
    EXPECT_THAT(of("-f lavfi -i color=black:s=64x48:r=25:d=4" + film), near(0, 0, 0));
}

TEST_F(VideoPoster, AreMadeAFewAtATimeAndOnlyForWhoeverWaits)
{
    support::install_media_tools(state);
    const std::string film = support::make_video("1");
    std::vector<std::future<std::string>> work;
    for (int i = 0; i < 12; ++i) {
        const fs::path copy = state.folder / (std::to_string(i) + ".mp4");
        put_file(copy, film + char(i));
        work.push_back(std::async(std::launch::async, [this, copy, waits = i % 3 > 0] {
            return refusal_of([&] {
                EXPECT_TRUE(extract_video_poster(state, copy, MediaTools::required, [=] { return !waits; }));
            });
        }));
    }
    std::ptrdiff_t most = 0;
    for (std::size_t i = 0; i < work.size(); ++i) {
        while (work[i].wait_for(std::chrono::milliseconds(5)) != std::future_status::ready) {
            std::error_code ignored;
            most = std::max(
                most, std::distance(fs::directory_iterator(state.data_root / "media-temp", ignored), {}));
        }
        EXPECT_EQ(work[i].get(), i % 3 > 0 ? "" : "499  请求已取消");
    }
    EXPECT_GE(most, 1);
    EXPECT_LE(most, 3);
    EXPECT_EQ(std::distance(fs::directory_iterator(posters), {}), 8);
}

TEST_F(VideoPoster, IsLeftOutWhereNoneCanBeTaken)
{
    support::install_media_tools(state);
    put_file(video, "no video");
    EXPECT_EQ(extract_video_poster(state, video, MediaTools::required), std::nullopt);
    EXPECT_THAT(refusal_of([&] { extract_video_poster(state, video / "b", MediaTools::required); }),
        StartsWith("400  视频无法读取"));
    EXPECT_FALSE(fs::exists(posters));
    EXPECT_TRUE(fs::is_empty(state.data_root / "media-temp"));
}

}
