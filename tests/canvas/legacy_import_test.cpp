#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include "base/ids.h"
#include "canvas/legacy_regions.h"
#include "image/encode.h"
#include "support/canvas_api.h"

namespace {

using testing::ElementsAre;

std::string png(std::uint32_t width, std::uint32_t height)
{
    return encode_png(Image(width, height, 0x336699FF));
}

struct LegacyImport : CanvasApi {
    Answer import(const std::vector<FormPart>& parts) { return send_form("/import", parts); }

    /// The canvas that came of it.
    Json imported(const std::vector<FormPart>& parts)
    {
        const Answer answer = import(parts);
        EXPECT_EQ(answer.status, 201) << answer.body;
        return send("GET", "/" + get_json_str(answer.body, "canvasId")).body["canvas"];
    }

    /// A file of the work "g", with its place as its id.
    Json put_asset(const char* kind, int place, std::uint32_t width, std::uint32_t height)
    {
        const std::string id = kind + std::to_string(place);
        put_file(state.data_root / "uploads" / id, png(width, height));
        return {{"id", id}, {"generationId", "g"}, {"kind", kind}, {"sortOrder", place},
            {"filePath", "uploads/" + id}, {"mimeType", "image/png"}};
    }

    void put_work(const Json& draft, const Json& assets)
    {
        const Json work{
            {"id", "g"}, {"userId", state.user}, {"prompt", "p"}, {"modelId", "m"}, {"localEdit", draft}};
        put_data({{"generations", {work}}, {"assets", assets}});
    }
};

/// Kind, picture's width, place and size of each item.
std::vector<std::string> layout(const Json& canvas)
{
    std::vector<std::string> result;
    for (const Json& item : canvas["state"]["items"]) {
        Json line = Json::array();
        for (const char* key : {"kind", "sourceWidth", "x", "y", "width", "height"})
            line.push_back(item[key]);
        result.push_back(json_value_to_string(line));
    }
    return result;
}

TEST_F(LegacyImport, AFileBecomesACanvasWithOneItem)
{
    const Json canvas = imported({{"file", png(500, 500), "photo.final.png", "image/png"}});
    EXPECT_EQ(canvas["title"], "photo.final");
    EXPECT_EQ(canvas["revision"], 1);
    EXPECT_EQ(canvas["projectId"], nullptr);
    EXPECT_THAT(layout(canvas), ElementsAre(R"(["image",500,0,0,500.0,500.0])"));
    EXPECT_EQ(canvas["state"]["selectedId"], canvas["state"]["items"][0]["id"]);
}

TEST_F(LegacyImport, AWorkBecomesOneRowPerRegion)
{
    const Json selection{{"x", 0}, {"y", 784}, {"width", 16}, {"height", 16}};
    const Json draft{{"regions",
        {{{"label", "天空"}, {"selection", selection}, {"prompt", "blue"}, {"patchSortOrder", 1},
             {"versions", {{{"patchSortOrder", 2}, {"prompt", "old"}}, {{"patchSortOrder", 9}}}},
             {"referenceSortOrders", {3}}},
            {{"referenceSortOrders", {3}}}}}};
    put_work(draft,
        {put_asset("output", 0, 1200, 800), put_asset("input", 0, 1200, 800),
            put_asset("input", 1, 2400, 100), put_asset("input", 2, 600, 400),
            put_asset("input", 3, 1000, 500)});
    const Json canvas = imported({{"generationId", "g"}});
    EXPECT_THAT(layout(canvas),
        ElementsAre(R"(["image",1200,0,0,900.0,600.0])", R"(["image",1200,0,700.0,900.0,600.0])",
            R"(["result",600,960.0,700.0,450.0,300.0])", R"(["result",2400,1450.0,700.0,900.0,37.5])",
            R"(["image",1000,2390.0,700.0,240.0,120.0])", R"(["image",1200,0,1400.0,900.0,600.0])",
            R"(["image",1000,960.0,1400.0,240.0,120.0])", R"(["result",1200,960.0,0,900.0,600.0])"));

    const Json& items = canvas["state"]["items"];
    EXPECT_EQ(canvas["title"], "AI 改图");
    EXPECT_EQ(canvas["state"]["selectedId"], items[1]["id"]);
    EXPECT_EQ(items[1]["operation"], "天空");
    EXPECT_EQ(items[1]["baseSelection"], selection);
    EXPECT_EQ(items[2]["operation"], "旧区域版本 1");
    EXPECT_EQ(items[2]["prompt"], "old");
    EXPECT_EQ(items[3]["prompt"], "blue");
    EXPECT_EQ(items[3]["sourceId"], items[1]["id"]);
    EXPECT_EQ(items[5]["operation"], "旧选区 2");
    EXPECT_EQ(items[6]["assetId"], items[4]["assetId"]); // stored once
    EXPECT_EQ(items[7]["sourceId"], items[0]["id"]);
    EXPECT_EQ(items[7]["prompt"], "p");

    // What the form says counts before the work's own draft.
    EXPECT_EQ(layout(imported({{"generationId", "g"}, {"legacyRegions", "[]"}})).size(), 2u);
    EXPECT_EQ(imported({{"existingAssetId", "input2"}})["state"]["items"][0]["sourceWidth"], 600);
}

TEST_F(LegacyImport, BadRequestsAreRefusedWithTheirReason)
{
    put_work(nullptr, Json::array({put_asset("input", 0, 100, 100)}));
    put_data(parse_json(R"({"referenceLibrary":[{"id":"l","delistedAt":"2025","imagePath":"uploads/input0"}],
        "referenceLibraryItems":[{"id":"k","imagePath":"uploads/input0"}]})"));
    EXPECT_EQ(imported({{"libraryItemId", "k"}})["title"], "素材库改图");

    const FormPart file{"file", png(100, 100), "a.png", "image/png"};
    const char* outside = "旧草稿选区超出原图范围，请先在旧编辑器确认图片尺寸";
    const auto regions
        = [&](const std::string& text) -> std::vector<FormPart> { return {file, {"legacyRegions", text}}; };
    std::string many = "[{}";
    for (int i = 0; i < 12; ++i) many += ",{}";
    const struct {
        std::vector<FormPart> parts;
        Answer answer;
    } cases[] = {
        {{{"projectId", "p"}, file}, refusal(400, "项目不存在")},
        {{{"generationId", "x"}, file}, refusal(404, "旧作品不存在")},
        {{{"projectId", ""}}, refusal(400, "请选择图片")},
        {{{"existingAssetId", ""}}, refusal(404, "图片不存在")},
        {{{"libraryItemId", "l"}}, refusal(404, "素材库图片不存在")},
        {{{"file", "a", "a.png", "image/png"}}, refusal(400, "图片无法读取或尺寸过大")},
        {regions(std::string(200'001, ' ')), refusal(400, "旧草稿数据过大")},
        {regions(std::string(200'000, ' ')), refusal(400, "旧草稿数据无效")},
        {regions("{}"), refusal(400, "旧草稿数据无效")},
        {regions(many + "]"), refusal(400, "旧草稿数据无效")},
        {regions(R"([{"selection":{"x":0,"y":0,"width":15,"height":16}}])"), refusal(400, outside)},
        {regions(R"([{"selection":{"x":85,"y":0,"width":16,"height":16}}])"), refusal(400, outside)},
        {regions(R"([{"selection":{"x":18446744073709551615,"y":0,"width":16,"height":16}}])"),
            refusal(400, outside)},
        {regions(R"([{"references":[{"fileField":"b"}]}])"), refusal(400, "旧草稿参考图无效")},
        {regions(R"([{"references":[{"assetId":"b"}]}])"), refusal(404, "图片不存在")},
    };
    const auto count_folders = [&] {
        return std::distance(std::filesystem::directory_iterator(state.data_root / "ai-canvases"), {});
    };
    const auto before = count_folders();
    for (const auto& [parts, answer] : cases) EXPECT_EQ(import(parts), answer) << parts.back().content;
    EXPECT_EQ(count_folders(), before) << "no pictures are left";

    const auto versions = [&](int count) {
        Json region{{"versions", Json::array()}};
        for (int i = 0; i < count; ++i) region["versions"].push_back({{"patchAssetId", "input0"}});
        return import(regions(json_value_to_string(Json::array({region}))));
    };
    EXPECT_EQ(versions(198).status, 201);
    EXPECT_EQ(versions(199), refusal(400, "旧草稿版本过多，请分区域导入"));
}

TEST_F(LegacyImport, ADraftWithOneSelectionIsOneRegion)
{
    const Json files = parse_json(R"([{"id":"output","kind":"output","sortOrder":1},
        {"id":"decimal","kind":"input","sortOrder":1.0}, {"id":"patch","kind":"input","sortOrder":1},
        {"id":"second","kind":"input","sortOrder":1}])");
    const Json work = parse_json(R"({"id":"g","prompt":"p","modelId":"m",
        "localEdit":{"regions":[],"selection":{"x":1},"referenceSortOrders":[1,7]}})");
    EXPECT_EQ(legacy_regions_of_work(work, files),
        parse_json(R"([{"label":"旧矩形选区","selection":{"x":1},"context":null,"prompt":"p","modelId":"m",
            "patchSortOrder":1,"referenceSortOrders":[1,7],"patchAssetId":"patch",
            "references":[{"assetId":"patch"},{"assetId":null}],"versions":[]}])"));
    EXPECT_EQ(legacy_regions_of_work(nullptr, files), Json::array());
}

}
