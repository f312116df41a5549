#include "edits/compose.h"

#include <array>
#include <set>

#include <gtest/gtest.h>

#include "base/ids.h"
#include "edits/routes.h"
#include "http/router.h"
#include "image/decode.h"
#include "image/encode.h"
#include "records/own_works.h"
#include "records/work_files.h"
#include "support/app_data.h"
#include "support/canvas.h"
#include "support/canvas_api.h"
#include "support/request.h"

namespace {

constexpr std::uint32_t white = 0xFFFFFFFF, red = 0xFF0000FF, green = 0x00FF00FF, blue = 0x0000FFFF;

Json rect(int x, int y, int width, int height)
{
    return {{"x", x}, {"y", y}, {"width", width}, {"height", height}};
}

/// Edits of a white picture of 100 × 40 pixels, each with a patch of one colour.
struct Composing : testing::Test {
    Composing()
    {
        router.add(edits_routes());
        save_work_file(state, "uploads/source.png", encode_png(Image(100, 40, white)));
    }

    /// Stores a generation as it is after its patch has come, and returns its id.
    std::string put_edit(std::uint32_t colour, const Json& area, const Json& edit_changes = Json::object(),
        const Json& changes = Json::object())
    {
        const std::string id = new_uuid();
        Json edit{{"version", 1}, {"selection", area}, {"context", area}, {"sourceWidth", 100},
            {"sourceHeight", 40}, {"intermediate", true}};
        if (edit_changes.is_object()) edit.update(edit_changes);
        Json generation{{"id", id}, {"userId", state.user}, {"modelId", "painter"}, {"prompt", "p"},
            {"resolution", "1K"}, {"createdAt", "2026-12-01T00:00:00.000Z"}, {"localEdit", edit}};
        generation.update(changes);
        works.push_back(generation);
        add_file(id, "input", 0, "uploads/source.png");
        const std::string patch = "uploads/" + id + ".png";
        save_work_file(state, patch, encode_png(Image(20, 20, colour)));
        add_file(id, "input", 1, patch);
        add_file(id, "output", 0, "generated/" + id + ".png");
        store();
        return id;
    }

    void add_file(const std::string& id, const char* kind, int order, const std::string& path,
        const char* type = "image/png")
    {
        files.push_back({{"id", new_uuid()}, {"generationId", id}, {"kind", kind}, {"sortOrder", order},
            {"filePath", path}, {"mimeType", type}, {"width", 1}, {"height", 1}});
    }

    void store() const { put_app_data(state, {{"generations", works}, {"assets", files}}); }

    Answer post(const Json& body)
    {
        http::Request request = support::make_request("POST", "/api/generate/local-edit/compose",
            {{"content-type", "application/json"}}, json_value_to_string(body));
        return CanvasApi::read(router.handle(state, request));
    }

    /// The answer's generation; its record and files must lie in the history like that.
    Json compose(const Json& body)
    {
        const Answer answer = post(body);
        EXPECT_EQ(answer.status, 200) << answer.body;
        Json generation = answer.body["generation"];
        EXPECT_TRUE(json_equal(stored(get_json_str(generation, "id")), generation));
        return generation;
    }

    Json stored(const std::string& id) { return load_own_work(state, id); }

    Image read_picture(const Json& file)
    {
        return decode_image_limited(read_asset_file(state, get_json_str(file, "filePath")));
    }

    static Json find_output(const Json& generation)
    {
        for (const Json& file : generation["assets"]) {
            if (file["kind"] == "output") return file;
        }
        return nullptr;
    }

    /// The colours of the first pixels of the input files, in their order.
    std::vector<std::uint32_t> input_colours(const Json& generation)
    {
        std::vector<std::uint32_t> colours;
        for (const Json& file : generation["assets"]) {
            if (file["kind"] != "input") continue;
            EXPECT_EQ(file["sortOrder"], colours.size());
            colours.push_back(colour_at(read_picture(file), 0, 0));
        }
        return colours;
    }

    static std::uint32_t colour_at(const Image& picture, std::uint32_t x, std::uint32_t y)
    {
        const std::uint8_t* const pixel = picture.at(x, y);
        return std::uint32_t(pixel[0]) << 24 | pixel[1] << 16 | pixel[2] << 8 | pixel[3];
    }

    static Json region(const char* id, const std::string& generation, Json more = Json::object())
    {
        more.update({{"regionId", id}, {"generationId", generation}, {"featherPercent", 0}});
        return more;
    }

    static Json version(const char* id, const std::string& generation)
    {
        return {{"versionId", id}, {"generationId", generation}, {"regionId", "any"}};
    }

    /// All files of works on the disk, and all that records name; a file may be named twice.
    void expect_no_loose_files()
    {
        std::set<std::string> found, named;
        for (const char* folder : {"uploads", "generated"}) {
            if (!std::filesystem::exists(state.data_root / folder)) continue;
            for (const auto& file : std::filesystem::directory_iterator(state.data_root / folder))
                found.insert(std::string(folder) + "/" + file.path().filename().string());
        }
        for (const WorkFile& file : load_works(state)->files()) {
            const std::string path = get_json_str(file.record(), "filePath");
            if (std::filesystem::exists(state.data_root / path)) named.insert(path);
        }
        EXPECT_EQ(found, named);
    }

    CanvasState state;
    http::Router router;
    Json works = Json::array();
    Json files = Json::array();
};

TEST_F(Composing, PastesTheOwnPatchAgain)
{
    const std::string id = put_edit(red, rect(10, 10, 20, 20));
    const Json before = stored(id);
    const Json generation
        = compose({{"generationId", id}, {"featherPercent", 0}, {"colorMatch", {{"strength", 0}}}});

    const Json output = find_output(generation);
    EXPECT_EQ(output["width"], 100);
    const Image picture = read_picture(output);
    EXPECT_EQ(colour_at(picture, 9, 10), white);
    EXPECT_EQ(colour_at(picture, 10, 10), red);
    const Json& edit = generation["localEdit"];
    EXPECT_EQ(edit["state"], "saved");
    EXPECT_FALSE(edit.contains("intermediate"));
    EXPECT_FALSE(edit.contains("regions"));
    EXPECT_EQ(edit["colorMatch"]["enabled"], true);
    EXPECT_EQ(edit["alignment"], (Json{{"scale", 1}, {"offsetX", 0}, {"offsetY", 0}}));
    EXPECT_EQ(generation["assets"][1], before["assets"][1]);

    // Colours follow the surroundings unless the edit repaints a mask.
    const auto pasted = [&](const std::string& patch) {
        return colour_at(
            read_picture(find_output(compose({{"generationId", patch}, {"featherPercent", 5}}))), 50, 20);
    };
    EXPECT_NE(pasted(put_edit(0x808080FF, rect(40, 10, 20, 20))), 0x808080FFu);
    EXPECT_EQ(pasted(put_edit(0x808080FF, rect(40, 10, 20, 20), {{"maskInpaint", true}})), 0x808080FFu);
}

TEST_F(Composing, KeepsRegionsWithTheirVersions)
{
    const std::string first = put_edit(red, rect(0, 0, 20, 20));
    const std::string second = put_edit(green, rect(40, 0, 20, 20), {{"referenceSortOrders", {2}}});
    save_work_file(state, "uploads/reference.png", encode_png(Image(2, 2, 0x010203FF)));
    add_file(second, "input", 2, "uploads/reference.png");
    const std::string third = put_edit(blue, rect(40, 0, 20, 20), {}, {{"isPublished", true}});

    const Json body{{"generationId", first},
        {"regions",
            {region("r1", first),
                region("r2", second,
                    {{"label", "天空"}, {"selectedVersionId", "v1"},
                        {"versions", {version("v1", second), version("v2", third)}}})}}};
    const Json generation = compose(body);
    expect_no_loose_files();
    const Image picture = read_picture(find_output(generation));
    EXPECT_EQ(colour_at(picture, 19, 0), red);
    EXPECT_EQ(colour_at(picture, 20, 0), white);
    EXPECT_EQ(colour_at(picture, 40, 0), green);
    EXPECT_EQ(input_colours(generation), (std::vector<std::uint32_t>{white, red, green, 0x010203FF, blue}));
    const Json& regions = generation["localEdit"]["regions"];
    EXPECT_EQ(regions[0]["label"], "区域1");
    EXPECT_FALSE(regions[0].contains("versions"));
    EXPECT_EQ(regions[1]["label"], "天空");
    EXPECT_EQ(regions[1]["referenceSortOrders"], Json({3}));
    EXPECT_EQ(regions[1]["selection"], rect(40, 0, 20, 20));
    EXPECT_EQ(regions[1]["versions"][0]["patchSortOrder"], 2);
    EXPECT_EQ(regions[1]["versions"][1]["patchSortOrder"], 4);
    EXPECT_EQ(regions[1]["versions"][1]["generationId"], third);
    EXPECT_EQ(regions[1]["versions"][1]["featherPercent"], nullptr);
    EXPECT_EQ(stored(second)["localEdit"]["historyArchived"], true);
    EXPECT_FALSE(stored(third)["localEdit"].contains("historyArchived"));

    // From now on the composed picture holds all it needs.
    works = Json::array({stored(first)});
    files = works[0]["assets"];
    works[0].erase("assets");
    store();
    const Json again = compose({{"generationId", first},
        {"regions", {region("r2", first, {{"versionId", "v2"}}), region("r1", first)}}});
    const Image changed = read_picture(find_output(again));
    EXPECT_EQ(colour_at(changed, 0, 0), red);
    EXPECT_EQ(colour_at(changed, 40, 0), blue);
    EXPECT_EQ(input_colours(again), (std::vector<std::uint32_t>{white, blue, red, green, 0x010203FF}));
    const Json& kept = again["localEdit"]["regions"][0];
    EXPECT_EQ(kept["label"], "天空");
    EXPECT_EQ(kept["selectedVersionId"], "v2");
    EXPECT_EQ(kept["generationId"], third);
    EXPECT_EQ(kept["versions"][0]["generationId"], second);
    EXPECT_EQ(kept["versions"][0]["referenceSortOrders"], Json({4}));
    EXPECT_EQ(kept["versions"][1]["patchSortOrder"], 1);
    EXPECT_EQ(
        post({{"generationId", first}, {"featherPercent", 5}}), refusal(409, "请使用多区域编辑器保存此图片"));
}

TEST_F(Composing, RefusalsStoreNothing)
{
    const Json area = rect(0, 0, 20, 20);
    const std::string base = put_edit(red, area);
    const auto other = [&](const Json& edit, const Json& changes = Json::object()) {
        return put_edit(green, area, edit, changes);
    };
    const std::string wide = other({{"maskInpaint", true}, {"context", rect(0, 0, 40, 20)}});
    const std::string resized = other({{"sourceWidth", 100.0}});
    const std::string composed
        = other({{"regions", Json::array({{{"regionId", "r"}, {"patchSortOrder", 5}}})}});
    const std::string twice = other({});
    add_file(twice, "output", 1, "generated/b.png");
    const std::string unreadable = other({{"referenceSortOrders", {3}}});
    add_file(unreadable, "input", 3, "uploads/a.pdf", "application/pdf");
    store();

    const auto single
        = [&](const std::string& id) { return Json{{"generationId", id}, {"featherPercent", 5}}; };
    using List = std::vector<Json>;
    const auto several
        = [&](const List& regions) { return Json{{"generationId", base}, {"regions", regions}}; };
    const auto versions = [&](const Json& list) {
        return several({region("r", base, {{"versions", list}, {"selectedVersionId", "a"}})});
    };
    List many;
    for (int i = 0; i < 21; ++i) many.push_back(region(std::to_string(i).c_str(), base));
    const struct {
        Json body;
        int status;
        const char* error;
    } cases[] = {
        {Json::object(), 400, "参数 generationId 无效"},
        {single(new_uuid()), 404, "区域记录不存在或无权访问"},
        {single(other({}, {{"userId", "another"}})), 404, "区域记录不存在或无权访问"},
        {single(other({{"version", 2}})), 404, "局部编辑记录不存在"},
        {single(other({}, {{"isPublished", true}})), 409, "已发布图片请作为新原图继续编辑"},
        {single(other({{"status", "failed"}})), 409, "局部生成尚未成功，请重新生成"},
        {single(twice), 409, "局部编辑输出记录已变化，请刷新后重试"},
        {single(wide), 422, "模型返回图与原裁剪图比例不一致，局部图仍保留在历史中"},
        {{{"generationId", base}}, 400, "柔化比例必须介于 0 和 25"},
        {several({}), 400, "请选择 1–20 个已生成的区域"},
        {several(many), 400, "请选择 1–20 个已生成的区域"},
        {several({region("r", base), region("r", base)}), 400, "区域标识不能重复，名称最多 80 字"},
        {several({region(std::string(81, 'a').c_str(), base)}), 400, "区域标识不能重复，名称最多 80 字"},
        {several({region("r", "abc")}), 400, "区域生成编号无效"},
        {several({region("r", other({{"status", "failed"}}))}), 409, "区域尚未生成成功"},
        {several({region("r", resized)}), 400, "所有区域必须使用同一张原图"},
        {several({region("s", composed)}), 409, "保存的区域不存在"},
        {several({region("r", composed)}), 409, "局部原始图不存在"},
        {several({region("r", unreadable)}), 409, "区域参考图不存在，请刷新后重试"},
        {versions(5), 400, "区域版本无效"},
        {versions(List{version("b", base)}), 400, "区域版本无效"},
        {versions(List{version("a", base), version("a", wide)}), 400, "区域版本无效"},
        {versions(List{version("a", base), version("b", base)}), 400, "同一个区域版本不能重复保存"},
    };
    const Json before = stored_app_data(state);
    for (const auto& [body, status, error] : cases) {
        EXPECT_EQ(post(body), refusal(status, error)) << body.dump().substr(0, 300);
    }
    EXPECT_EQ(stored_app_data(state), before);
    EXPECT_FALSE(std::filesystem::exists(state.data_root / "generated"));
}

/// Two windows save at once: the second one must not overwrite what it has not seen.
TEST_F(Composing, OneOfTwoAtOnceIsRefused)
{
    const std::string id = put_edit(red, rect(0, 0, 20, 20));
    std::array<Answer, 8> answers;
    {
        std::vector<std::jthread> threads;
        for (std::size_t i = 0; i < answers.size(); ++i) {
            threads.emplace_back(
                [&, i] { answers[i] = post({{"generationId", id}, {"featherPercent", double(i)}}); });
        }
    }
    const Json edit = stored(id)["localEdit"];
    bool is_kept = false;
    for (std::size_t i = 0; i < answers.size(); ++i) {
        if (answers[i].status == 200)
            is_kept |= edit["featherPercent"] == double(i);
        else
            EXPECT_EQ(answers[i], refusal(409, "记录已变更，请刷新后重试"));
    }
    EXPECT_TRUE(is_kept);
    expect_no_loose_files();
}

}
