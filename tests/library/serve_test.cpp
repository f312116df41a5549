#include "base/hash.h"
#include "library_api.h"

namespace {

TEST_F(LibraryApi, MediaAndThumbnailsAreServed)
{
    const std::string hash = sha256_hex("0123456789"), path = "asset/" + hash;
    put_file(root / "assets" / (hash + ".mp4"), "0123456789");
    put_file(root / "thumbs" / (hash + ".webp"), "thumbnail");
    const http::Response video = anna.request("GET", path + "?ext=mp4&desktopToken=x");
    EXPECT_EQ(video.status, 200);
    EXPECT_EQ(video.headers.get("content-type"), "video/mp4");
    EXPECT_EQ(video.headers.get("cache-control"), std::nullopt);
    EXPECT_EQ(std::get<http::FileSlice>(video.body).length, 10u);
    const http::Response part = anna.request("GET", path + "?ext=mp4", {{"range", "bytes=2-4"}});
    EXPECT_EQ(part.status, 206);
    EXPECT_EQ(std::get<http::FileSlice>(part.body).offset, 2u);

    const http::Response thumbnail = anna.request("GET", path + "?thumb=1&ext=exe");
    EXPECT_EQ(thumbnail.headers.get("content-type"), "image/webp");
    EXPECT_EQ(std::get<std::string>(thumbnail.body), "thumbnail");

    const std::string missing = "asset/" + std::string(64, 'a') + "?ext=png";
    EXPECT_EQ(anna.request("GET", missing).status, 404);
    EXPECT_EQ(http::body_size(anna.request("GET", missing).body), 0u);
}

TEST_F(LibraryApi, NothingElseIsServed)
{
    const std::string hash(64, 'a'), path = "asset/" + hash;
    put_file(root / "assets" / (hash + ".json"), "{}");
    for (const std::string& unfit : {path, path + "?ext=json", path + "?ext=PNG", path + "?thumb=true",
             path + "?ext=png/../x", path + "?ext="}) {
        EXPECT_EQ(anna.get(unfit), refusal(400, damaged_text)) << unfit;
    }
    anna.connect("", "");
    for (const std::string& name : {hash + "a", hash.substr(1), "A" + hash.substr(1)}) {
        EXPECT_EQ(anna.get("asset/" + name + "?thumb=1"), refusal(400, damaged_text)) << name;
    }
}

}
