#include <gmock/gmock.h>

#include "base/hash.h"
#include "image/decode.h"
#include "library_api.h"
#include "support/media.h"

namespace {

TEST_F(LibraryApi, APromptIsPublishedUnderTheAuthorsName)
{
    const Json body{{"kind", "prompt"}, {"title", " 猫 "}, {"prompt", std::string(7000, 'a') + " "},
        {"tags", {"b", "b"}}};
    const Json item = anna.publish(body);
    const Json expected{{"id", item["id"]}, {"title", "猫"}, {"author", "安娜"}, {"kind", "prompt"},
        {"updatedAt", item["updatedAt"]}, {"tags", {"b", "b"}}, {"prompt", std::string(7000, 'a')},
        {"file", nullptr}, {"cover", nullptr}, {"nodeCount", 0}, {"canEdit", true}, {"canDelete", true}};
    EXPECT_EQ(item, expected);
    EXPECT_EQ(ben.get("items").body["items"][0]["title"], "猫");

    const Json record = read_json_guarded(item_file(item));
    const Json settings = read_json_guarded(anna.state.app_dir / "storage.json");
    EXPECT_EQ(record["publisher"],
        sha256_hex(
            "shared-item:" + get_json_str(item, "id") + ":" + get_json_str(settings, "sharedPublisherId")));
    for (const char* flag : {"canEdit", "canDelete", "legacy"}) EXPECT_FALSE(record.contains(flag));

    const auto publish = [&](const Json& changes) {
        Json changed = body;
        changed.update(changes);
        return anna.send("POST", "publish", changed);
    };
    EXPECT_EQ(publish({{"prompt", std::string(7001, 'a')}}), refusal(400, length_text));
    EXPECT_EQ(publish({{"prompt", "C:\\"}}), refusal(400, private_text));
    EXPECT_EQ(publish({{"title", " "}}), refusal(400, length_text));
    EXPECT_EQ(publish({{"kind", "sound"}}), refusal(404, "画布不存在"));
    EXPECT_EQ(publish({{"kind", "sound"}, {"canvasId", anna.canvas["id"]}}), refusal(400, damaged_text));
    EXPECT_EQ(count_files("items"), 1u);
}

TEST_F(LibraryApi, APictureIsStoredOnce)
{
    const auto publish = [](Installation& installation, const Json& asset) {
        return installation.publish(
            {{"kind", "media"}, {"title", "图"}, {"canvasId", asset["canvasId"]}, {"assetId", asset["id"]}});
    };
    const Json picture = anna.put_picture();
    const Json first = publish(anna, picture);
    EXPECT_EQ(first["kind"], "image");
    EXPECT_EQ(first["cover"], first["file"]);
    const std::string bytes = file_text(canvas_asset_path(anna.state, picture));
    EXPECT_EQ(first["file"], sha256_hex(bytes) + ".png");
    EXPECT_EQ(file_text(root / "assets" / get_json_str(first, "file")), bytes);
    const auto thumbnail = root / "thumbs" / (sha256_hex(bytes) + ".webp");
    const Image image = decode_image_limited(file_text(thumbnail));
    EXPECT_EQ(image.width(), 480u);
    EXPECT_EQ(image.height(), 240u);

    put_file(thumbnail, "kept");
    EXPECT_EQ(publish(ben, ben.put_picture())["file"], first["file"]);
    EXPECT_EQ(file_text(thumbnail), "kept");

    // What a cut-off copy has left is mended.
    put_file(root / "assets" / get_json_str(first, "file"), bytes.substr(0, 50));
    put_file(thumbnail, "");
    publish(ben, ben.put_picture());
    EXPECT_EQ(file_text(root / "assets" / get_json_str(first, "file")), bytes);
    EXPECT_NE(file_text(thumbnail), "");
    EXPECT_EQ(count_files("assets"), 1u);
    EXPECT_EQ(count_files("items"), 3u);
}

TEST_F(LibraryApi, OnlyPicturesAndVideosArePublishedAlone)
{
    const auto publish = [&](const Json& asset) {
        return anna.send("POST", "publish",
            {{"kind", "media"}, {"title", "a"}, {"canvasId", anna.canvas["id"]}, {"assetId", asset["id"]}});
    };
    // No ffmpeg can make a picture of these; they are published all the same.
    EXPECT_EQ(publish(anna.put_asset("video", "video/mp4")).body["item"]["kind"], "video");
    EXPECT_EQ(publish(anna.put_asset("sound", "audio/webm")).body["item"]["kind"], "video");
    EXPECT_EQ(count_files("thumbs"), 0u);
    EXPECT_EQ(publish(anna.put_asset("sound", "audio/mpeg")), refusal(400, damaged_text));
    EXPECT_EQ(
        publish(anna.put_asset("text", "text/markdown")), refusal(400, "请移除模板中的本地文档后再分享"));
    EXPECT_EQ(publish(anna.put_asset("no picture", "image/png")).status, 500);
    EXPECT_EQ(publish({{"id", "x"}}), refusal(404, "素材不存在"));
    const Json foreign{{"id", anna.canvas["id"]}, {"ownerId", "somebody"}};
    EXPECT_EQ(publish(store_canvas_asset(anna.state, foreign, "a", "image/png")), refusal(400, damaged_text));
    EXPECT_EQ(count_files("items"), 2u);
}

TEST_F(LibraryApi, AFilmDoesNotTellWhereItWasTaken)
{
    const auto box = [](const std::string& content) {
        return std::string(3, '\0') + char(content.size() + 4) + content;
    };
    const std::string place = "+31.2304+121.4737/";
    const Json film
        = anna.put_asset(box("ftypisom") + box("moov" + box("udta" + place)) + box("mdatfilm"), "video/mp4");
    const Json item = anna.publish(
        {{"kind", "media"}, {"title", "a"}, {"canvasId", film["canvasId"]}, {"assetId", film["id"]}});
    const std::string shared = file_text(root / "assets" / get_json_str(item, "file"));
    EXPECT_THAT(shared, testing::HasSubstr("mdatfilm"));
    EXPECT_THAT(shared, testing::Not(testing::HasSubstr(place)));
    EXPECT_THAT(file_text(canvas_asset_path(anna.state, film)), testing::HasSubstr(place));
}

TEST_F(LibraryApi, ATemplateCarriesItsMedia)
{
    const Json sound = anna.put_asset("sound", "audio/mpeg");
    Json pictures = {anna.put_picture(1), anna.put_picture(2)};
    Json graph{{"nodes", {{{"id", "a"}, {"kind", "image-display"}, {"status", "running"}}, {{"id", "b"}}}},
        {"notes", {{{"id", "c"}, {"text", "hello"}}}}};
    graph["nodes"][0]["assetIds"] = {pictures[0]["id"], pictures[1]["id"], sound["id"]};
    Json body{{"kind", "template"}, {"canvasId", anna.canvas["id"]}, {"title", "模板"}, {"graph", graph},
        {"background", "grid"}, {"workflowScope", "canvas"}};
    const Json item = anna.publish(body);
    EXPECT_EQ(item["nodeCount"], 2);
    EXPECT_EQ(item["workflowScope"], "canvas");
    EXPECT_EQ(item["background"], "grid");
    EXPECT_FALSE(item.contains("canEdit"));

    const std::string text = file_text(root / "assets" / get_json_str(item, "file"));
    EXPECT_EQ(item["file"], sha256_hex(text) + ".json");
    const Json names = parse_json(text)["nodes"][0]["assetIds"];
    const std::size_t first = get_json_str(pictures[0], "id") < get_json_str(pictures[1], "id") ? 0 : 1;
    EXPECT_EQ(item["cover"], names[first]);
    EXPECT_EQ(names[2], sha256_hex("sound") + ".mp3");
    EXPECT_EQ(count_files("assets"), 4u);
    EXPECT_EQ(count_files("thumbs"), 2u);

    const auto publish = [&](const Json& changes) {
        Json changed = body;
        changed.update(changes);
        return anna.send("POST", "publish", changed);
    };
    const char* no_group = "请选择一个已有分组再分享";
    const auto with_group = [&](const Json& members) {
        Json grouped = graph;
        grouped["groups"] = {{{"id", "g"}, {"memberIds", members}}};
        return publish({{"workflowScope", "group"}, {"graph", grouped}});
    };
    EXPECT_EQ(with_group({"a", "b", "c", "c"}).body["item"]["workflowScope"], "group");
    EXPECT_EQ(with_group({"a", "b"}), refusal(400, no_group));
    EXPECT_EQ(publish({{"workflowScope", "group"}}), refusal(400, no_group));
    EXPECT_EQ(publish({{"workflowScope", "Group"}}), refusal(400, damaged_text));
    EXPECT_EQ(publish({{"graph", nullptr}}), refusal(400, "请选择要共享的节点"));
    EXPECT_FALSE(publish({{"background", "red"}}).body["item"].contains("background"));
    Json large = graph; // within the limit of a request, until its media get their longer names
    large["nodes"][0]["assetIds"] = Json::array_t(130'000, pictures[0]["id"]);
    EXPECT_EQ(publish({{"graph", large}}), refusal(400, "模板过大，请减少选中节点"));
}

/// Each second of the sound is louder than the one before, and the second one was cut out.
TEST_F(LibraryApi, WhatWasCutOffASoundStaysBehind)
{
    const std::string tone = "0.1*(1+floor(t))*cos(200*PI*t)";
    const auto make_tone = [&](const char* name) {
        return support::make_media("-f lavfi -i \"aevalsrc=" + tone + "|" + tone + ":s=44100:d=3\"", name);
    };
    const auto publish = [&](const Json& sound, const Json& ranges) {
        Json edit{{"version", 1}, {"sourceDuration", 3}};
        for (const Json& range : ranges) {
            edit["segments"].push_back({{"sourceAssetId", sound["id"]}, {"inPoint", range[0]},
                {"outPoint", range[1]}, {"gain", 0.5}, {"fadeIn", 0}, {"fadeOut", 0}});
        }
        const Json node{{"id", "a"}, {"kind", "audio-display"}, {"assetId", sound["id"]},
            {"assetIds", {sound["id"]}}, {"audioEdit", edit}};
        return anna.send("POST", "publish",
            {{"kind", "template"}, {"canvasId", anna.canvas["id"]}, {"title", "a"},
                {"graph", {{"nodes", {node}}}}});
    };
    const auto take_over = [&](const Answer& published) {
        return ben
            .send("POST", "import", {{"id", published.body["item"]["id"]}, {"canvasId", ben.canvas["id"]}})
            .body["graph"]["nodes"][0];
    };
    const Json cut{{0, 1}, {2, 3}};
    const Json wav = anna.put_asset(make_tone("a.wav"), "audio/wav");
    {
        const support::NoMediaTools none(anna.state);
        EXPECT_EQ(publish(wav, cut).status, 503);
        EXPECT_EQ(count_files("items"), 0u);
        EXPECT_EQ(take_over(publish(wav, {{0, 3}}))["audioEdit"]["segments"][0]["gain"], 0.5);
    }
    support::install_media_tools(anna.state);
    for (const Json& sound : {wav, anna.put_asset(make_tone("a.mp3"), "audio/mpeg")}) {
        const std::size_t before = count_files("assets");
        const Json node = take_over(publish(sound, cut));
        EXPECT_EQ(count_files("assets"), before + 2); // the part and the graph
        EXPECT_FALSE(node.contains("audioEdit"));
        EXPECT_EQ(node["assetIds"], Json{node["assetId"]});
        const Json file
            = load_canvas_asset(ben.state, get_json_str(ben.canvas, "id"), get_json_str(node, "assetId"));
        EXPECT_EQ(file["mimeType"], sound == wav ? "audio/wav" : "audio/mp4");
        std::vector<int> levels;
        for (const int level : support::levels_of(
                 support::make_media("-i '" + canvas_asset_path(ben.state, file).string() + "'", "a.wav"))) {
            levels.push_back((level + 819) / 1638);
        }
        EXPECT_EQ(levels, (std::vector{1, 3})) << sound;
    }
    // Its name in the library is that of a film.
    const Json note = take_over(publish(anna.put_asset(make_tone("a.webm"), "audio/webm"), {{0, 3}}));
    EXPECT_EQ(load_canvas_asset(
                  ben.state, get_json_str(ben.canvas, "id"), get_json_str(note, "assetId"))["mimeType"],
        "audio/webm");
}

TEST_F(LibraryApi, RecordingsOfTwoHoursAreSharedAsWell)
{
    const Json sound = anna.put_asset("sound", "audio/wav");
    std::filesystem::resize_file(canvas_asset_path(anna.state, sound), 240u << 20);
    const Json node{{"id", "a"}, {"kind", "audio-display"}, {"assetId", sound["id"]}};
    const Answer published = anna.send("POST", "publish",
        {{"kind", "template"}, {"canvasId", anna.canvas["id"]}, {"title", "a"},
            {"graph", {{"nodes", {node}}}}});
    ASSERT_EQ(published.status, 200) << published.body;
    const Answer taken
        = ben.send("POST", "import", {{"id", published.body["item"]["id"]}, {"canvasId", ben.canvas["id"]}});
    EXPECT_EQ(taken.status, 200) << taken.body;
}

TEST_F(LibraryApi, TwoFirstPublishesShareOneIdentity)
{
    std::vector<std::thread> threads;
    for (int i = 0; i < 4; ++i) threads.emplace_back([&] { anna.publish_prompt("a"); });
    for (std::thread& thread : threads) thread.join();
    const Json items = anna.get("items").body["items"];
    EXPECT_EQ(items.size(), 4u);
    for (const Json& item : items) EXPECT_EQ(item["canEdit"], true);
}

}
