#include "library_api.h"
#include "support/models.h"

namespace {

struct LibraryImport : LibraryApi {
    Answer import(const Json& item, const Json& more)
    {
        Json body{{"id", "{" + get_json_str(item, "id") + "}"}};
        body.update(more);
        return ben.send("POST", "import", body);
    }
    Answer import_into_canvas(const Json& item) { return import(item, {{"canvasId", ben.canvas["id"]}}); }

    std::string bytes_of(const Json& canvas_id, const Json& asset_id)
    {
        return file_text(canvas_asset_path(ben.state,
            load_canvas_asset(ben.state, canvas_id.get<std::string>(), asset_id.get<std::string>())));
    }
    /// The folders and files of Ben's canvases.
    std::size_t count_canvases()
    {
        return std::distance(std::filesystem::directory_iterator(ben.state.data_root / "ai-canvases"), {});
    }

    const Json picture = anna.put_picture();
    const std::string picture_bytes = file_text(canvas_asset_path(anna.state, picture));
};

TEST_F(LibraryImport, ATemplateIsShownWithoutCopies)
{
    const Json item = anna.publish_template(picture);
    const std::string path = "items/" + get_json_str(item, "id") + "/preview";
    const Answer preview = ben.get(path);
    ASSERT_EQ(preview.status, 200) << preview.body;
    EXPECT_EQ(preview.body["graph"]["nodes"][0]["assetId"], item["cover"]);
    EXPECT_TRUE(preview.body["item"].contains("publisher"));
    EXPECT_FALSE(anna.get(path).body["item"].contains("canDelete"));

    const Json prompt = anna.publish_prompt("a");
    EXPECT_EQ(
        ben.get("items/" + get_json_str(prompt, "id") + "/preview"), refusal(400, "该资源不是画布模板"));
    EXPECT_EQ(ben.get("items/abc/preview"), refusal(400, damaged_text));
    const auto graph = root / "assets" / get_json_str(item, "file");
    put_file(graph, file_text(graph) + " ");
    EXPECT_EQ(ben.get(path), refusal(400, damaged_text));
}

TEST_F(LibraryImport, MediaAreCopiedIntoACanvas)
{
    const std::string before = file_text(ben.state.canvas_file(ben.canvas));
    const Json item = anna.publish(
        {{"kind", "media"}, {"title", "图"}, {"canvasId", anna.canvas["id"]}, {"assetId", picture["id"]}});
    const Answer answer = import_into_canvas(item);
    ASSERT_EQ(answer.status, 200) << answer.body;
    const Json& node = answer.body["graph"]["nodes"][0];
    const Json expected{{"id", node["id"]}, {"title", "图"}, {"kind", "image-display"}, {"x", 0}, {"y", 0},
        {"width", 360}, {"height", 180}, {"collapsed", false}, {"status", "ready"},
        {"assetId", node["assetId"]}, {"assetIds", {node["assetId"]}},
        {"data", {{"followInput", false}, {"mimeType", "image/png"}}}};
    EXPECT_EQ(node, expected);
    EXPECT_EQ(answer.body["graph"]["groups"], Json::array());
    EXPECT_EQ(bytes_of(ben.canvas["id"], node["assetId"]), picture_bytes);

    const Json prompt = import_into_canvas(anna.publish_prompt("a")).body["graph"]["nodes"][0];
    EXPECT_EQ(prompt["kind"], "text-display");
    EXPECT_EQ(prompt["prompt"], "一只猫");
    const Json graph
        = import_into_canvas(anna.publish_template(picture, {{"workflowScope", "canvas"}})).body["graph"];
    EXPECT_EQ(bytes_of(ben.canvas["id"], graph["nodes"][0]["assetId"]), picture_bytes);
    EXPECT_EQ(file_text(ben.state.canvas_file(ben.canvas)), before);
}

TEST_F(LibraryImport, AWholeCanvasBecomesANewOne)
{
    const Json item = anna.publish_template(
        picture, {{"title", std::string(110, 'a')}, {"background", "grid"}, {"workflowScope", "canvas"}});
    const Answer answer = import(item, {{"newCanvas", true}, {"canvasId", "x"}});
    ASSERT_EQ(answer.status, 200) << answer.body;
    const std::string id = answer.body["canvasId"];
    const Json canvas = *load_owned_canvas(ben.state, id, ben.state.user);
    EXPECT_EQ(canvas["title"], std::string(100, 'a'));
    EXPECT_EQ(canvas["revision"], 0);
    EXPECT_EQ(canvas["state"]["background"], "grid");
    EXPECT_EQ(bytes_of(id, canvas["state"]["dataflow"]["nodes"][0]["assetId"]), picture_bytes);

    const char* no_canvas = "只有整张画布模板可以新建画布";
    EXPECT_EQ(import(anna.publish_prompt("a"), {{"newCanvas", true}}), refusal(400, no_canvas));
    change_record(item, {{"workflowScope", "group"}});
    EXPECT_EQ(import(item, {{"newCanvas", true}}), refusal(400, no_canvas));
    EXPECT_EQ(import(item, {{"newCanvas", 1}}), refusal(404, "画布不存在"));
}

/// Ids of models that came from a list differ on each machine.
TEST_F(LibraryImport, NodesKeepTheModelThatTheyOrderFrom)
{
    const auto put_models = [](Installation& installation, const std::string& id, const std::string& name) {
        Json settings = make_model_settings("https://relay.test",
            {{id, "openai-v1-images"}, {"other", "openai-v1-images"}, {"talks", "openai-responses"}});
        settings["models"][0]["upstreamModelId"] = name;
        settings["models"][2]["upstreamModelId"] = "gpt-image-2";
        put_app_data(installation.state, {{"apiSettingsV2", settings}});
    };
    const auto node = [](const char* id, const char* kind, const char* model) {
        return Json{{"id", id}, {"kind", kind}, {"modelId", model}, {"data", {{"modelSeries", "openai"}}}};
    };
    put_models(anna, "custom-image-1", "gpt-image-2");
    put_models(ben, "custom-image-2", "GPT-Image-2");
    const Json item = anna.publish({{"kind", "template"}, {"canvasId", anna.canvas["id"]}, {"title", "a"},
        {"graph", {{"nodes", {node("a", "ai-image-openai", "custom-image-1")}}}}});

    const auto models = [&](Installation& installation) {
        const Answer preview = installation.get("items/" + get_json_str(item, "id") + "/preview");
        const Answer taken = installation.send(
            "POST", "import", {{"id", item["id"]}, {"canvasId", installation.canvas["id"]}});
        const Json& node = taken.body["graph"]["nodes"][0];
        EXPECT_EQ(node["data"]["modelSeries"], "openai");
        EXPECT_FALSE(node.contains("providerModelId"));
        return Json{get_json_str(node, "modelId"), preview.body["missingModels"]};
    };
    EXPECT_EQ(models(anna), Json({"custom-image-1", Json::array()}));
    EXPECT_EQ(models(ben), Json({"custom-image-2", Json::array()}));
    // There the id belongs to something else.
    put_models(ben, "custom-image-1", "seedream-5");
    EXPECT_EQ(models(ben), Json({"", {"gpt-image-2"}}));
}

TEST_F(LibraryImport, ChangedFilesAreRefusedAndLeaveNothingBehind)
{
    Json graph{{"nodes", {{{"assetIds", {picture["id"], anna.put_picture(1)["id"]}}}}}};
    const Json item = anna.publish(
        {{"kind", "template"}, {"canvasId", anna.canvas["id"]}, {"title", "a"}, {"graph", graph}});
    std::set<std::string> media;
    for (const auto& entry : std::filesystem::directory_iterator(root / "assets")) {
        if (entry.path().extension() == ".png") media.insert(entry.path());
    }
    ASSERT_EQ(media.size(), 2u);
    const std::string last = *media.rbegin();
    const std::size_t before = count_canvases();
    put_file(last, "changed");
    EXPECT_EQ(import(item, {{"newCanvas", true}}), refusal(400, damaged_text));
    std::filesystem::remove(last);
    EXPECT_EQ(import(item, {{"newCanvas", true}}), refusal(404, missing_text));
    EXPECT_EQ(import_into_canvas(item), refusal(404, missing_text));
    EXPECT_EQ(count_canvases(), before + 1); // the folder of Ben's own canvas
    EXPECT_TRUE(std::filesystem::is_empty(ben.state.canvas_file(ben.canvas).replace_extension() / "assets"));

    change_record(item, {{"kind", "video"}, {"file", std::string(64, 'a') + ".png"}});
    EXPECT_EQ(import_into_canvas(item), refusal(400, damaged_text));
    change_record(item, {{"title", "file: a"}});
    EXPECT_EQ(import_into_canvas(item), refusal(400, private_text));
}

}
