#include <gtest/gtest.h>

#include "base/hash.h"
#include "base/ids.h"
#include "image/decode.h"
#include "image/encode.h"
#include "records/canvas_assets.h"
#include "records/canvas_flags.h"
#include "support/canvas_api.h"
#include "support/media.h"
#include "support/photos.h"

namespace {

std::string png(std::uint32_t width, std::uint32_t height)
{
    return encode_png(Image(width, height, 0x336699FF));
}

struct CanvasFiles : CanvasApi {
    Answer upload(const std::vector<FormPart>& parts)
    {
        return send_form(path_of(canvas) + "/assets", parts);
    }

    Answer upload(const std::string& name, const std::string& type, std::string content)
    {
        return upload({{"file", std::move(content), name, type}});
    }

    http::Response get(const std::string& asset_id, const std::string& query = "", http::Headers headers = {})
    {
        const std::string path = "ai-canvases" + path_of(canvas) + "/assets/" + asset_id + query;
        return request("GET", path, std::move(headers));
    }

    /// What would be sent.
    static std::string bytes(const http::Response& response)
    {
        if (const auto* file = std::get_if<http::FileSlice>(&response.body))
            return file_text(file->path).substr(file->offset, file->length);
        if (const auto* text = std::get_if<std::string>(&response.body)) return *text;
        return *std::get<std::shared_ptr<const std::string>>(response.body);
    }

    std::string stored_bytes(const Json& asset) { return file_text(canvas_asset_path(state, asset)); }

    /// A work of the user's history with one file.
    std::string put_work(const std::string& file_path, const std::string& type, const Json& changes = {})
    {
        const std::string id = new_uuid();
        Json generation{{"id", "g"}, {"userId", state.user}};
        generation.update(changes.is_null() ? Json::object() : changes);
        put_data({{"generations", {generation}},
            {"assets", {{{"id", id}, {"generationId", "g"}, {"filePath", file_path}, {"mimeType", type}}}}});
        return id;
    }

    const Json canvas = state.put_canvas();
};

TEST_F(CanvasFiles, PicturesAreStoredUprightAsPng)
{
    // The EXIF block asks for a quarter turn.
    const std::string exif("\xFF\xE1\0\x22"
                           "Exif\0\0II*\0\x08\0\0\0\x01\0\x12\x01\x03\0\x01\0\0\0\x06\0\0\0\0\0\0\0",
        36);
    const std::string photo = encode_jpeg(Image(48, 32, 0x336699FF), 90).insert(2, exif);
    const Answer answer = upload("photo.bin.jpg", "Image/Jpeg", photo);
    ASSERT_EQ(answer.status, 201) << answer.body;
    EXPECT_EQ(answer.body["width"], 32);
    EXPECT_EQ(answer.body["height"], 48);
    const Json& asset = answer.body["asset"];
    EXPECT_EQ(asset["mimeType"], "image/png");
    EXPECT_EQ(asset["ownerId"], state.user);
    EXPECT_EQ(decode_image_limited(stored_bytes(asset), 5000).height(), 48u);
    EXPECT_EQ(stored(canvas), canvas);

    // Two windows that make the same picture give it the same id.
    const std::string id = new_uuid();
    const std::vector<FormPart> made{{"file", photo, "a.jpg", "image/jpeg"}, {"assetId", id}};
    const Answer first = upload(made);
    EXPECT_EQ(first.body["asset"]["id"], id);
    EXPECT_EQ(upload(made).body, first.body);
    EXPECT_EQ(upload({made[0], {"assetId", "../x"}}).status, 400);
}

TEST_F(CanvasFiles, OtherFilesAreStoredAsTheyAreAndGoWithTheirCanvas)
{
    const struct {
        const char *name, *declared, *stored;
    } cases[] = {
        {"scene.GLTF", "application/octet-stream", "model/gltf+json"},
        {"scene.glb", "", "model/gltf-binary"},
        {"scene.obj", "text/plain", "model/obj"},
        {"scene.bin", "", "application/octet-stream"},
        {"skin.mtl", "", "text/plain"},
        {"notes.md", "", "text/plain"},
        {"notes.md", "text/markdown", "text/markdown"},
        {"clip.mp4", "Video/MP4", "video/mp4"},
        {"txt", "", "text/plain"},
        {"memo.m4a", "audio/x-m4a", "audio/mp4"},
        {"memo.webm", "audio/webm", "audio/webm"},
    };
    for (const auto& [name, declared, type] : cases) {
        const Answer answer = upload(name, declared, "a\xFF");
        ASSERT_EQ(answer.status, 201) << name << answer.body;
        EXPECT_EQ(answer.body["asset"]["mimeType"], type);
        EXPECT_EQ(answer.body["fileName"], name);
        EXPECT_EQ(stored_bytes(answer.body["asset"]), "a\xFF");
        const bool is_text = std::string_view(type).starts_with("text/");
        EXPECT_EQ(get_json_str(answer.body, "text"), is_text ? "a\uFFFD" : "");
    }
    std::string text;
    for (int i = 0; i < 100'000; ++i) text += "𠮷";
    EXPECT_FALSE(upload("long.txt", "", text).body.contains("isTextCut"));
    const Json longer = upload("longer.txt", "", text + "尾").body;
    EXPECT_EQ(longer["text"], text);
    EXPECT_EQ(longer["isTextCut"], true);

    const std::string id = get_json_str(canvas, "id");
    patch_canvas_flags(state, id, {{"historyDeleted", true}}, DeletedCanvases::hidden);
    EXPECT_TRUE(std::filesystem::is_empty(state.data_root / "ai-canvases" / id / "assets"));
}

TEST_F(CanvasFiles, UploadsAreRefusedWithTheirReason)
{
    const std::string large(40 * 1024 * 1024 + 1, ' ');
    const char* unknown_type = "支持图像、音视频、PDF 和文本文件";
    const char* unreadable = "图片无法读取或尺寸过大";
    const struct {
        FormPart part;
        const char* message;
    } cases[] = {
        {{"file", "a", "a.txt", "text/plain; charset=utf-8"}, unknown_type},
        {{"file", "a", "a.mkv", "video/x-matroska"}, unknown_type},
        {{"file", "a", "a", ""}, unknown_type},
        {{"file", "<svg/>", "a.svg", "image/svg+xml"}, unreadable},
        {{"file", large, "a.pdf", "application/pdf"}, "素材不能超过 40 MB"},
        {{"file", "a"}, "请选择图片"},
        {{"note", std::string(250'001, ' ')}, "素材不能超过 40 MB"},
        {{"note", "\xFF"}, "表单文本无效"},
    };
    for (const auto& [part, message] : cases) EXPECT_EQ(upload({part}), refusal(400, message)) << part.type;
    EXPECT_EQ(upload("a.pdf", "application/pdf", large.substr(1)).status, 201);

    const std::string path = "/" + new_uuid() + "/assets";
    EXPECT_EQ(send_form(path, {{"file", "a", "a", ""}}), refusal(404, "画布不存在"));
    EXPECT_EQ(read(request("POST", "ai-canvases" + path,
                  {{"content-type", "multipart/form-data; boundary=x"}}, "--x\r\n")),
        refusal(400, "上传格式无效"));
    const http::Response no_form = request("POST", "ai-canvases" + path);
    EXPECT_EQ(no_form.status, 400);
    EXPECT_EQ(bytes(no_form), "Invalid `boundary` for `multipart/form-data` request");
}

TEST_F(CanvasFiles, PicturesOfTheHistoryAreCopied)
{
    const auto copy = [&](const std::string& id) { return upload({{"existingAssetId", id}}); };
    put_file(state.data_root / "generated/a.png", png(3, 2));
    EXPECT_EQ(copy(put_work("generated\\a.png", "")).body["width"], 3);
    EXPECT_EQ(copy(put_work((state.data_root / "generated/a.png").string(), "")).status, 201);
    EXPECT_EQ(copy(new_uuid()), refusal(404, "图片不存在"));
    const char* missing = "图片不存在";
    EXPECT_EQ(copy(put_work("generated/a.png", "", {{"historyDeleted", true}})), refusal(404, missing));
    EXPECT_EQ(copy(put_work("generated/a.png", "", {{"userId", "somebody"}})), refusal(404, missing));
    EXPECT_EQ(
        copy(put_work(state.data_root.string() + "2/a.png", "")), refusal(400, "素材路径超出本机数据目录"));
    EXPECT_EQ(copy(put_work("../profile/a.png", "")).status, 500);
}

TEST_F(CanvasFiles, FilesAreServedWithTheirTag)
{
    const std::string id = store_canvas_asset(state, canvas, "0123456789", "video/mp4")["id"];
    const http::Response whole = get(id);
    EXPECT_EQ(whole.status, 200);
    EXPECT_EQ(bytes(whole), "0123456789");
    EXPECT_EQ(whole.headers.get("content-type"), "video/mp4");
    EXPECT_EQ(whole.headers.get("content-disposition"), std::nullopt);
    const std::string tag = '"' + sha256_hex("0123456789") + '"';
    EXPECT_EQ(whole.headers.get("etag"), tag);
    EXPECT_EQ(get(id, "", {{"if-none-match", tag}}).status, 304);
    const http::Response part = get(id, "?thumb=true", {{"range", "bytes=2-3"}});
    EXPECT_EQ(part.status, 206);
    EXPECT_EQ(bytes(part), "23");

    const Json text = store_canvas_asset(state, canvas, "a", "text/plain");
    EXPECT_EQ(get(text["id"], "?thumb=1").headers.get("content-disposition"),
        "attachment; filename=\"" + get_json_str(text, "fileName") + "\"");

    const Json foreign{{"id", canvas["id"]}, {"ownerId", "somebody"}};
    EXPECT_EQ(
        read(get(store_canvas_asset(state, foreign, "a", "image/png")["id"])), refusal(404, "素材不存在"));
}

TEST_F(CanvasFiles, FilesOfTheHistoryAreServedTheSameWay)
{
    put_file(state.data_root / "generated/a.pdf", "pdf");
    const std::string id = put_work("generated/a.pdf", "application/pdf");
    const http::Response file = request("GET", "assets/" + id, {{"range", "bytes=1-"}});
    EXPECT_EQ(file.status, 206);
    EXPECT_EQ(bytes(file), "df");
    EXPECT_EQ(file.headers.get("content-disposition"), "attachment; filename=\"a.pdf\"");
    EXPECT_EQ(read(request("GET", "assets/" + new_uuid())), refusal(404, "图片不存在"));
    std::filesystem::remove(state.data_root / "generated/a.pdf");
    EXPECT_EQ(request("GET", "assets/" + id).status, 500);
}

TEST_F(CanvasFiles, ThumbnailsFitTheAskedSquare)
{
    const std::string id = store_canvas_asset(state, canvas, png(100, 50), "image/png")["id"];
    const struct {
        const char* width;
        std::uint32_t expected;
    } cases[] = {{"", 512}, {"&w=abc", 512}, {"&w=-5", 512}, {"&w=10", 32}, {"&w=5000", 2048},
        {"&w=%2B64", 64}, {"&w=400", 400}};
    for (const auto& [width, expected] : cases) {
        const http::Response response = get(id, std::string("?thumb=1") + width);
        ASSERT_EQ(response.status, 200) << width;
        EXPECT_EQ(response.headers.get("content-type"), "image/webp");
        EXPECT_EQ(response.headers.get("etag"), '"' + sha256_hex(bytes(response)) + '"');
        const Image thumbnail = decode_image_limited(bytes(response));
        EXPECT_EQ(thumbnail.width(), expected) << width;
        EXPECT_EQ(thumbnail.height(), expected / 2);
        EXPECT_EQ(thumbnail.at(5, 5)[1], 0x66);
    }
    const std::string broken = store_canvas_asset(state, canvas, "png", "image/png")["id"];
    EXPECT_EQ(read(get(broken, "?thumb=1")), refusal(422, "缩略图无法读取"));
}

TEST_F(CanvasFiles, PartsOfPicturesAreCutToThePixel)
{
    Image picture(40, 30, 0x336699FF);
    *picture.at(12, 7) = 1;
    *picture.at(39, 29) = 2;
    picture.at(13, 7)[3] = 0;
    const std::string id = upload("a.png", "image/png", encode_png(picture)).body["asset"]["id"];
    const Image part = decode_image_limited(bytes(get(id, "?part=12,7,28,23,40,30")));
    EXPECT_EQ(std::pair(part.width(), part.height()), std::pair(28u, 23u));
    EXPECT_EQ(std::pair(*part.at(0, 0), *part.at(27, 22)), std::pair(std::uint8_t(1), std::uint8_t(2)));
    // Whoever drops transparency sees nothing of what was there.
    EXPECT_EQ(*part.at(1, 0), 255);
    for (const char* box : {"12,7,29,23,40,30", "0,0,0,5,40,30", "0,0,5,5", "a,0,5,5,40,b",
             "4294967295,0,2,2,40,30", "0,0,5,5,4294967295,4294967295"})
        EXPECT_EQ(get(id, std::string("?part=") + box).status, 400) << box;
}

/// Large photos are stored in strips, of which only those with the part are read.
TEST_F(CanvasFiles, WhatAnEditHasChangedOfALargePhotoBecomesTheWholePhoto)
{
    Image photo(600, 1500, 0x336699FF);
    *photo.at(0, 1499) = 7;
    photo.at(1, 1499)[3] = 0;
    const std::string id = upload("a.png", "image/png", encode_png(photo)).body["asset"]["id"];
    const FormPart changed{"file", encode_png(Image(40, 30, 0xAA6699FF)), "b.png", "image/png"};
    const Answer answer = upload({changed, {"partOf", id}, {"place", "560,500"}});
    ASSERT_EQ(answer.status, 201) << answer.body;
    EXPECT_EQ(answer.body["width"], 600);

    const Image whole = decode_image_limited(stored_bytes(answer.body["asset"]));
    const std::string part = bytes(get(answer.body["asset"]["id"], "?part=550,490,50,1010,600,1500"));
    const Image cut = decode_image_limited(part);
    const struct {
        std::uint32_t x, y;
        int red;
    } places[] = {{559, 500, 0x33}, {560, 499, 0x33}, {560, 500, 0xAA}, {599, 529, 0xAA}, {599, 530, 0x33}};
    for (const auto& [x, y, red] : places) {
        EXPECT_EQ(*whole.at(x, y), red) << x << ", " << y;
        EXPECT_EQ(*cut.at(x - 550, y - 490), red) << x << ", " << y;
    }
    EXPECT_EQ(*whole.at(0, 1499), 7);
    // The old ground of a cut-out is gone, as it is in the changed part.
    EXPECT_EQ(*whole.at(1, 1499), 255);
    for (const char* place : {"561,500", "560,1471", "560", "-1,0", "4294967295,0"})
        EXPECT_EQ(upload({changed, {"partOf", id}, {"place", place}}).status, 400) << place;
    EXPECT_EQ(upload({changed, {"partOf", new_uuid()}, {"place", "0,0"}}).status, 404);
}

TEST_F(CanvasFiles, OfAMaskOnlyWhatItSelectsIsSent)
{
    const FormPart selected{"file", encode_png(Image(40, 30, 0xC0C0C0FF)), "b.png", "image/png"};
    const Answer answer = upload({selected, {"maskSize", "600,400"}, {"place", "560,370"}});
    ASSERT_EQ(answer.status, 201) << answer.body;
    const Image mask = decode_image_limited(stored_bytes(answer.body["asset"]));
    EXPECT_EQ(std::pair(mask.width(), mask.height()), std::pair(600u, 400u));
    const auto colour
        = [&](std::uint32_t x, std::uint32_t y) { return std::vector(mask.at(x, y), mask.at(x, y) + 4); };
    const std::vector<std::uint8_t> black{0, 0, 0, 255}, grey{0xC0, 0xC0, 0xC0, 255};
    EXPECT_EQ(
        std::vector({colour(0, 0), colour(559, 370), colour(560, 369), colour(560, 370), colour(599, 399)}),
        std::vector({black, black, black, grey, grey}));
    for (const char* size : {"599,400", "0,0", "600", "100000,100000"})
        EXPECT_EQ(upload({selected, {"maskSize", size}, {"place", "560,370"}}).status, 400) << size;
}

/// The place that is asked for is one of the photo.
TEST_F(CanvasFiles, PartsOfMasksInAnotherSizeLieWhereTheyDoInThePhoto)
{
    Image mask(40, 30, 0x000000FF);
    for (std::uint32_t y = 10; y < 20; ++y) {
        for (std::uint32_t x = 20; x < 30; ++x) std::fill_n(mask.at(x, y), 3, std::uint8_t(255));
    }
    const std::string id = upload("m.png", "image/png", encode_png(mask)).body["asset"]["id"];
    const Image part = decode_image_limited(bytes(get(id, "?part=70,30,60,40,160,120")));
    EXPECT_EQ(std::pair(part.width(), part.height()), std::pair(60u, 40u));
    // The selection begins at 80, 40 of the photo.
    EXPECT_EQ(*part.at(5, 20), 0);
    EXPECT_EQ(*part.at(20, 5), 0);
    EXPECT_EQ(*part.at(15, 15), 255);
    EXPECT_EQ(*part.at(45, 35), 255);
    EXPECT_EQ(*part.at(55, 20), 0);
}

/// Else all photos of a shoot are decoded anew after each start.
TEST_F(CanvasFiles, LargePicturesKeepASmallCopyOnDisk)
{
    const std::string photo = support::make_photo(3000, 2000);
    ASSERT_GT(photo.size(), 1u << 20);
    const std::string id = store_canvas_asset(state, canvas, photo, "image/jpeg")["id"];
    const auto copy = state.canvas_file(canvas).replace_extension() / "thumbnails" / (id + ".webp");
    const auto draw = [&](const char* query) {
        return decode_image_limited(bytes(get(id, std::string("?thumb=1&w=") + query)));
    };
    EXPECT_EQ(draw("600").width(), 600);
    EXPECT_FALSE(std::filesystem::exists(copy));
    EXPECT_EQ(draw("100").width(), 100);
    const std::string made = file_text(copy);
    EXPECT_EQ(decode_image_limited(made).width(), 512);

    put_file(copy, encode_webp_lossless(Image(512, 341, 0x00FF00FF)));
    EXPECT_EQ(draw("101").at(5, 5)[1], 0xFF) << "it is made of the copy";
    put_file(copy, made.substr(0, made.size() / 2));
    EXPECT_NE(draw("102").at(5, 5)[1], 0xFF);
    EXPECT_EQ(file_text(copy), made);

    put_file(state.data_root / "generated/a.jpg", photo);
    EXPECT_EQ(request("GET", "assets/" + put_work("generated/a.jpg", "image/jpeg") + "?thumb=1").status, 200);
    EXPECT_FALSE(std::filesystem::exists(state.data_root / "thumbnails")) << "works have none";
}

TEST_F(CanvasFiles, WithoutMediaToolsVideosHaveNoThumbnail)
{
    const support::NoMediaTools none(state);
    const std::string id = store_canvas_asset(state, canvas, "video", "video/mp4")["id"];
    const Answer asked = read(get(id, "?thumb=1"));
    EXPECT_EQ(asked.status, 503);
    EXPECT_EQ(asked.body["code"], "MEDIA_TOOLS_REQUIRED");
    EXPECT_EQ(read(get(id, "?thumb=1&cover=1")), refusal(422, "视频缩略图无法生成"));
    EXPECT_EQ(read(get(id, "?audioNodeId=n")), refusal(400, "音频编辑版本已变化，请重试"));
}

}
