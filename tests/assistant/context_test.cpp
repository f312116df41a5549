#include "assistant/context.h"

#include <gtest/gtest.h>

#include "assistant/port_assets.h"
#include "support/folder.h"
#include "support/places.h"

namespace {

Json node(const char* id, const char* kind, const Json& more = Json::object())
{
    Json value{{"id", id}, {"kind", kind}};
    value.update(more);
    return value;
}

/// "a.output>b.image"
Json link(const std::string& text, const Json& more = Json::object())
{
    const auto arrow = text.find('>');
    const auto end = [](const std::string& port) {
        const auto dot = port.find('.');
        return Json{{"nodeId", port.substr(0, dot)}, {"portId", port.substr(dot + 1)}};
    };
    Json value{{"from", end(text.substr(0, arrow))}, {"to", end(text.substr(arrow + 1))}};
    value.update(more);
    return value;
}

std::string join(const AssetIds& assets)
{
    std::string text;
    for (const std::string_view id : assets) text.append(id).append(" ");
    return text;
}

TEST(PortAssets, FollowTheLinks)
{
    const Json selections{{{"id", "s"}, {"sourceAssetId", "p1"}, {"assetId", "m1"}},
        {{"id", "t"}, {"sourceAssetId", "p1"}, {"assetId", "m2"}},
        {{"id", "u"}, {"sourceAssetId", "old"}, {"assetId", "m3"}}};
    const Json dataflow{
        {"nodes",
            {
                node("made", "ai-image-openai", {{"assetIds", {"p1", "p2", 3, "p1"}}, {"assetId", "p9"}}),
                node("own", "image-display", {{"assetIds", {"a", "b", "c"}}, {"activeIndex", 7}}),
                node("shows", "image-display", {{"activeIndex", 1}}),
                node("closed", "image-display", {{"data", {{"followInput", false}}}}),
                node("follows", "image-display", {{"assetId", "x"}, {"data", {{"followInput", true}}}}),
                node("film", "video-display", {{"assetId", "v"}, {"frameAssetId", "f"}}),
                node("mask", "mask-editor", {{"selections", selections}, {"publishedSelectionId", "t"}}),
                node("wide", "image-expand", {{"assetId", "w"}, {"data", {{"expandedFromAssetId", "p1"}}}}),
                node("stale", "image-expand", {{"assetId", "w"}, {"data", {{"expandedFromAssetId", "p2"}}}}),
                node("loop1", "image-display"),
                node("loop2", "image-display"),
            }},
        {"links",
            {
                link("made.images>shows.images"),
                link("own.output>shows.image"),
                link("made.images>closed.images"),
                link("shows.output>follows.image", {{"pinnedImageAssetId", "pin"}}),
                link("made.images>mask.source"),
                link("made.images>wide.source"),
                link("made.images>stale.source"),
                link("loop1.outputs>loop2.images"),
                link("loop2.outputs>loop1.images"),
                link("made.images>loop1.images"),
                link("own.outputs>loop2.images"),
            }}};
    const struct {
        const char* node;
        const char* port;
        const char* assets;
    } cases[] = {
        {"made", "images", "p1 p2 "},
        {"own", "output", "c "},
        {"own", "outputs", "a b c "},
        {"shows", "outputs", "c p1 p2 "},
        {"shows", "output", "p1 "},
        {"closed", "outputs", ""},
        {"follows", "output", "pin "},
        {"film", "frame", "f "},
        {"mask", "source-output", "p1 p2 "},
        {"mask", "mask", "m2 "},
        {"mask", "selections", "m1 m2 "},
        {"wide", "output", "w "},
        {"stale", "output", ""},
        {"loop1", "outputs", "a b c p1 p2 "},
        {"loop2", "outputs", "p1 p2 a b c "},
        {"nobody", "output", ""},
    };
    PortAssets together(dataflow);
    for (const auto& [id, port, assets] : cases) {
        EXPECT_EQ(join(PortAssets(dataflow).collect_port_assets(id, port)), assets) << id << "." << port;
        EXPECT_EQ(join(together.collect_port_assets(id, port)), assets) << id << "." << port;
    }
}

TEST(PortAssets, TakeEachOfManyJoinsOnce)
{
    Json dataflow{{"nodes", {node("0", "image-display", {{"assetId", "a"}})}}, {"links", Json::array()}};
    for (int i = 0; i < 60; ++i) {
        const std::string from = std::to_string(i), to = std::to_string(i + 1);
        dataflow["nodes"].push_back(node(to.c_str(), "image-display"));
        for (const char* side : {"l", "r"}) {
            dataflow["nodes"].push_back(node((side + to).c_str(), "image-display"));
            dataflow["links"].push_back(link(from + ".output>" + side + to + ".image"));
            dataflow["links"].push_back(link(side + to + ".output>" + to + ".images"));
        }
    }
    EXPECT_EQ(join(PortAssets(dataflow).collect_port_assets("60", "output")), "a ");
}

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
        {"links", {link("a.audio>b.text"), link("d.x>b.y", {{"pinnedImageAssetId", "p"}})}}, {"notes", {1}},
        {"groups", {2}}, {"wireStyle", "rounded"}};
    Json options{{"selectedNodeIds", {"d", "b"}}};
    Json context = build(dataflow, options);
    EXPECT_EQ(ids(context["nodes"]), "bdac");
    EXPECT_EQ(context["links"].size(), 2u);
    EXPECT_EQ(context["wireStyle"], "rounded");
    EXPECT_EQ(context["notes"], Json::array({1}));

    options["focusOnly"] = true;
    context = build(dataflow, options);
    EXPECT_EQ(ids(context["nodes"]), "bd");
    EXPECT_EQ(context["links"], Json::array({link("d.x>b.y")}));
    EXPECT_EQ(context["groups"], Json::array());

    options["includeCanvasImages"] = true;
    EXPECT_EQ(ids(build(dataflow, options)["nodes"]), "bdac");
    EXPECT_EQ(ids(build(dataflow, {{"focusOnly", true}})["nodes"]), "");

    context = build(nullptr, Json::object());
    EXPECT_EQ(context.size(), 9u);
    EXPECT_EQ(context["wireStyle"], "bezier");
    EXPECT_EQ(context["nodes"], Json::array());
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
    const Json nodes = build(dataflow, Json::object())["nodes"];
    EXPECT_EQ(nodes[0]["prompt"], prompt.substr(0, 800 * 3));
    EXPECT_EQ(nodes[0]["position"], Json({{"x", 1}, {"y", nullptr}}));
    EXPECT_EQ(nodes[0]["imageSize"], Json({{"width", 30}, {"height", 20.5}}));
    EXPECT_EQ(nodes[0]["assetCount"], 2);
    EXPECT_EQ(ids(nodes[0]["ports"]), "promptsourcereferencemaskimages");
    EXPECT_FALSE(nodes[1].contains("imageSize"));
    EXPECT_EQ(ids(nodes[1]["ports"]), "fileoutputframe");
    EXPECT_EQ(nodes[1]["ports"][1]["type"], "Video");
    EXPECT_EQ(nodes[2]["assetCount"], 0);
    EXPECT_EQ(nodes[2]["hasResult"], true);
    EXPECT_EQ(nodes[2]["ports"], Json::array());
}

/// The page reads the same file: were the two to differ, the model would edit another picture than the one
/// meant.
TEST_F(WorkflowContext, NumbersPicturesAsThePageAttachesThem)
{
    const Json shared
        = parse_json(file_text(support::source_dir() + "/tests/assistant/attached_pictures.json"));
    const Json& dataflow = shared["dataflow"];
    for (const auto& [port, expected] : shared["ports"].items()) {
        const auto dot = port.find('.');
        PortAssets port_assets(dataflow);
        EXPECT_EQ(Json(port_assets.collect_port_assets(port.substr(0, dot), port.substr(dot + 1))), expected)
            << port;
    }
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
    EXPECT_EQ(references(build(dataflow, {{"includeCanvasImages", true}})), "a0 a1 a2 a3 b1 d0 d1 d2 ");
    EXPECT_EQ(references(build(dataflow, Json::object())), "");
}

}
