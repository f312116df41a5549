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
    EXPECT_EQ(extract_video_poster(state, video, MediaTools::if_installed), std::nullopt);
    EXPECT_THAT(refusal_of([&] { extract_video_poster(state, video, MediaTools::required); }),
        StartsWith("503 MEDIA_TOOLS_REQUIRED"));
    support::wait_for_media_tools(state);

    const auto take = [&](const char* name) {
        return std::async(std::launch::async,
            [&, name] { return extract_video_poster(state, state.folder / name, MediaTools::if_installed); });
    };
    auto one = take("a.mp4"), other = take("b.mp4");
    const auto poster = one.get();
    ASSERT_TRUE(poster);
    EXPECT_EQ(read_image_size(*poster, 10'000).width, 64u);
    EXPECT_EQ(other.get(), poster);
    const fs::path kept = posters / (sha256_hex(bytes) + ".jpg");
    EXPECT_EQ(file_text(kept), *poster);
    EXPECT_TRUE(fs::is_empty(state.data_root / "media-temp"));

    put_file(kept, poster->substr(0, 200));
    EXPECT_EQ(extract_video_poster(state, video, MediaTools::required), poster);
    EXPECT_EQ(file_text(kept), *poster);
    fs::remove_all(state.data_root / "media-tools");
    EXPECT_EQ(extract_video_poster(state, video, MediaTools::required), poster);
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
