#include "media/recording.h"

#include <gtest/gtest.h>

#include "support/media.h"
#include "support/state.h"

namespace {

/// The lines of ffprobe for some of a file's facts.
std::string facts_of(const std::string& bytes, const std::string& name, const std::string& entries)
{
    const TemporaryFolder folder;
    put_file(folder / name, bytes);
    const std::string command = "ffprobe -v error -show_entries " + entries + " -of csv=p=0 '"
        + (folder / name).string() + "' > '" + (folder / "facts").string() + "'";
    EXPECT_EQ(std::system(command.c_str()), 0);
    return file_text(folder / "facts");
}

const std::string source = "-f lavfi -i testsrc=s=64x48:r=25:d=6 -f lavfi -i sine=d=6 ";

TEST(Recording, WithoutAnIndexGetsOne)
{
    TestState state;
    const std::string fragments
        = support::make_media(
            source + "-c:v libx264 -g 25 -c:a aac -movflags frag_keyframe+empty_moov+default_base_moof",
            "a.mp4"),
        live = support::make_media(source + "-c:v libvpx -c:a libopus -live 1", "a.webm");
    {
        const support::NoMediaTools none(state);
        EXPECT_EQ(repack_recording(state, fragments), std::nullopt);
    }

    const struct {
        const char* name;
        const std::string& bytes;
    } cases[] = {{"a.mp4", fragments}, {"a.webm", live}};
    for (const auto& [name, bytes] : cases) {
        const auto whole = repack_recording(state, bytes);
        ASSERT_TRUE(whole) << name;
        EXPECT_NEAR(std::stod(facts_of(*whole, name, "format=duration")), 6, 0.1) << name;
        const std::string packets = "stream=nb_read_packets -count_packets";
        EXPECT_EQ(facts_of(*whole, name, packets), facts_of(bytes, name, packets)) << name;
        EXPECT_EQ(repack_recording(state, *whole), std::nullopt) << "once is enough";
    }
    EXPECT_EQ(repack_recording(state, support::make_video("1")), std::nullopt);
    EXPECT_EQ(repack_recording(state, support::make_wav({1})), std::nullopt);
    EXPECT_EQ(repack_recording(state, fragments.substr(0, 2000)), std::nullopt);
    EXPECT_TRUE(std::filesystem::is_empty(state.data_root / "media-temp"));
}

TEST(Recording, WithoutAPictureIsASound)
{
    const std::string voice = "-f lavfi -i sine=d=1 ";
    const std::tuple<std::string, const char*, const char*> cases[] = {
        {voice + "-c:a libopus -live 1", "a.webm", "audio/webm"},
        {voice + "-c:a aac -metadata title='a video diary'", "a.mp4", "audio/mp4"},
        {source + "-c:v libvpx -c:a libopus", "a.webm", "video/mp4"},
        {source + "-c:v mjpeg -c:a libopus -f matroska", "a.webm", "video/mp4"},
        {source + "-c:v libx264 -c:a aac", "a.mp4", "video/mp4"},
        {source + "-c:v libx264 -an", "a.mp4", "video/mp4"},
        {voice + "-c:a pcm_s16le", "a.wav", "video/mp4"},
    };
    for (const auto& [recording, name, type] : cases)
        EXPECT_EQ(type_of_recording(support::make_media(recording, name), "video/mp4"), type) << recording;
    EXPECT_EQ(type_of_recording(support::make_media(voice, "a.mov"), "video/quicktime"), "video/quicktime");
}

TEST(Recording, KeepsItsOriginToItself)
{
    const std::pair<const char*, const char*> cases[] = {
        {"a.mov", "-metadata location=+31.2304+121.4737/"},
        {"a.mp4",
            "-metadata com.apple.quicktime.location.ISO6709=+31.2304+121.4737/ "
            "-movflags +use_metadata_tags+faststart"},
    };
    for (const auto& [name, place] : cases) {
        std::string film
            = support::make_media(source + "-c:v libx264 -c:a aac -metadata title=Home " + place, name);
        const std::string before = film, packets = "packet=pts,size,data_hash -show_data_hash crc32";
        ASSERT_NE(film.find("+31.2304"), film.npos);
        hide_origin(film);
        EXPECT_EQ(film.find("+31.2304"), film.npos);
        EXPECT_EQ(film.find("Home"), film.npos);
        EXPECT_EQ(facts_of(film, name, packets), facts_of(before, name, packets));
    }
    std::string text = "no film at all";
    hide_origin(text);
    EXPECT_EQ(text, "no film at all");
}

}
