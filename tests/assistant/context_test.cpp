#include "assistant/context.h"

#include <gtest/gtest.h>

#include "support/dataflow.h"
#include "support/folder.h"
#include "support/places.h"

namespace {

using support::link;
using support::node;

struct WorkflowContext : testing::Test {
    const Json document = Json::object();
    const EffectiveSettings settings{document};

    Json build(const Json& dataflow, const Json& options)
    {
        return build_workflow_context(dataflow, document, settings, options);
    }

    static std::string ids(const Json& nodes)
    {
        std::string text;
        for (const Json& node : nodes) text += get_json_str(node, "id");
        return text;
    }

    /// "nodeId assetIndex" of each reference.
    static std::string references(const Json& context)
    {
        std::string text;
        int index = 0;
        for (const Json& reference : context["imageReferences"]) {
            EXPECT_EQ(reference["imageIndex"], index++);
            text += get_json_str(reference, "nodeId") + reference["assetIndex"].dump() + " ";
        }
        return text;
    }
};

TEST_F(WorkflowContext, ListsTheSelectedNodesFirstOrOnlyThem)
{
    const Json dataflow{{"nodes", {node("a", "ai-tts"), node("b", "ai-tts"), node("c", "x"), node("d", "x")}},
        {"links", {link("a.audio>b.z"), link("d.x>b.y", {{"id", "l"}, {"pinnedImageAssetId", "p"}})}},
        {"notes", {1}}, {"groups", {2}}, {"wireStyle", "rounded"}};
    Json options{{"selectedNodeIds", {"d", "b"}}};
    Json context = build(dataflow, options);
    EXPECT_EQ(ids(context["nodes"]), "bdac");
    EXPECT_EQ(context["links"].size(), 2u);
    EXPECT_EQ(context["wireStyle"], "rounded");
    EXPECT_EQ(context["notes"], Json::array({1}));

    options["focusOnly"] = true;
    context = build(dataflow, options);
    EXPECT_EQ(ids(context["nodes"]), "bd");
    EXPECT_EQ(context["links"], Json::array({link("d.x>b.y", {{"id", "l"}})}));
    EXPECT_EQ(context["groups"], Json::array());

    context = build(dataflow, {{"selectedNodeIds", {"d"}}, {"namedNodeIds", {"b"}}, {"focusOnly", true}});
    EXPECT_EQ(ids(context["nodes"]), "bd");
    EXPECT_EQ(context["selectedNodeIds"], Json({"d", "b"}));

    options["includeCanvasImages"] = true;
    EXPECT_EQ(ids(build(dataflow, options)["nodes"]), "bdac");
    EXPECT_EQ(ids(build(dataflow, {{"focusOnly", true}})["nodes"]), "");

    context = build(nullptr, Json::object());
    EXPECT_EQ(context.size(), 10u);
    EXPECT_EQ(context["wireStyle"], "bezier");
    EXPECT_EQ(context["nodes"], Json::array());
}

TEST_F(WorkflowContext, TellsOfTheTextThatASelectedNodeTakes)
{
    const Json dataflow{
        {"nodes",
            {node("text", "text-display"), node("card", "ai-image-openai"), node("other", "text-display")}},
        {"links", {link("text.output>card.prompt")}}};
    const Json context = build(dataflow, {{"selectedNodeIds", {"card"}}, {"focusOnly", true}});
    EXPECT_EQ(ids(context["nodes"]), "cardtext");
    EXPECT_EQ(context["links"].size(), 1u);
    EXPECT_EQ(context["selectedNodeIds"], Json({"card"}));
}

TEST_F(WorkflowContext, SummarisesNodes)
{
    std::string prompt;
    for (int i = 0; i < 1000; ++i) prompt += "字";
    const Json dataflow{{"nodes",
        {node("a", "ai-image-flux",
             {{"prompt", prompt}, {"x", 1}, {"assetIds", {"p", "q"}},
                 {"data", {{"sourceWidth", 30}, {"sourceHeight", 20.5}}}}),
            node("b", "file-link",
                {{"assetId", "v"},
                    {"data", {{"mimeType", "video/mp4"}, {"sourceWidth", 0}, {"sourceHeight", 9}}}}),
            node("c", "unknown", {{"assetIds", Json::array()}, {"assetId", "p"}})}}};
    const Json context = build(dataflow, Json::object());
    const Json& nodes = context["nodes"];
    EXPECT_EQ(nodes[0]["prompt"], prompt.substr(0, 800 * 3));
    const Json selected = build(dataflow, {{"selectedNodeIds", {"a"}}});
    EXPECT_EQ(selected["nodes"][0]["prompt"], prompt);
    EXPECT_EQ(nodes[0]["position"], Json({{"x", 1}, {"y", nullptr}}));
    EXPECT_EQ(nodes[0]["imageSize"], Json({{"width", 30}, {"height", 20.5}}));
    EXPECT_EQ(nodes[0]["assetCount"], 2);
    EXPECT_EQ(ids(context["ports"]["ai-image-flux"]), "promptsourcereferencemaskimages");
    EXPECT_FALSE(nodes[1].contains("imageSize"));
    EXPECT_EQ(ids(nodes[1]["ports"]), "fileoutputframe");
    EXPECT_EQ(nodes[1]["ports"][1]["type"], "Video");
    EXPECT_EQ(nodes[2]["assetCount"], 0);
    EXPECT_EQ(nodes[2]["hasResult"], true);
    EXPECT_EQ(context["ports"]["unknown"], Json::array());
}

/// The page reads the same file: were the two to differ, the model would edit another picture than the one
/// meant.
TEST_F(WorkflowContext, NumbersPicturesAsThePageAttachesThem)
{
    const Json shared
        = parse_json(file_text(support::source_dir() + "/tests/assistant/attached_pictures.json"));
    const Json& dataflow = shared["dataflow"];
    for (const Json& turn : shared["turns"]) {
        std::string expected;
        for (const Json& picture : turn["pictures"]) expected += picture.get<std::string>() + " ";
        EXPECT_EQ(references(build(dataflow, turn["options"])), expected) << turn;
    }
}

TEST_F(WorkflowContext, TellsWhichNodeEachPictureBelongsTo)
{
    const Json dataflow{{"nodes",
        {node("a", "image-display", {{"assetIds", {"1", "2", "3", "4"}}, {"activeIndex", 2}}),
            node("b", "ai-image-openai", {{"assetIds", {"3", "5"}}}), node("c", "ai-tts", {{"assetId", "6"}}),
            node("d", "ai-image-openai", {{"assetIds", {"7", "8", "9", "10", "11"}}})}}};
    EXPECT_EQ(references(build(dataflow, {{"selectedNodeIds", {"b", "a"}}})), "a0 a1 a2 a3 b1 ");
    EXPECT_EQ(references(build(dataflow, {{"selectedNodeIds", {"b", "a"}}, {"activeOnly", true}})), "a0 b1 ");
    EXPECT_EQ(references(build(dataflow, {{"includeCanvasImages", true}})), "a2 a3 b1 d0 d1 d2 d3 d4 ");
    EXPECT_EQ(references(build(dataflow, {{"selectedNodeIds", {"b"}}, {"namedNodeIds", {"a"}}})), "b0 b1 ");
    EXPECT_EQ(references(build(dataflow, Json::object())), "");
}

}
