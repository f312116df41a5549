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

    /// "nodeId assetIndex source" of each attached picture.
    std::string references(const Json& dataflow, Json options, const Json& images)
    {
        options["imageAssetIds"] = images;
        std::string text;
        int index = 0;
        const Json context = build(dataflow, options);
        for (const Json& reference : context["imageReferences"]) {
            EXPECT_EQ(reference["imageIndex"], index++);
            text += get_json_str(reference, "nodeId") + reference["assetIndex"].dump()
                + get_json_str(reference, "source") + " ";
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

    options["includeCanvasImages"] = true;
    EXPECT_EQ(ids(build(dataflow, options)["nodes"]), "bdac");
    EXPECT_EQ(ids(build(dataflow, {{"focusOnly", true}})["nodes"]), "");

    context = build(nullptr, Json::object());
    EXPECT_EQ(context.size(), 12u);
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
    const Json dataflow{{"nodes",
        {node("a", "ai-image-flux",
             {{"x", 1.6}, {"assetIds", {"p", "q"}}, {"error", "额度不足"},
                 {"data", {{"sourceWidth", 30}, {"sourceHeight", 20.5}}}}),
            node("b", "file-link",
                {{"assetId", "v"},
                    {"data", {{"mimeType", "video/mp4"}, {"sourceWidth", 0}, {"sourceHeight", 9}}}}),
            node("c", "unknown", {{"assetIds", Json::array()}, {"assetId", "p"}})}}};
    const Json context = build(dataflow, Json::object());
    const Json& nodes = context["nodes"];
    EXPECT_EQ(nodes[0]["position"], Json({{"x", 2}, {"y", nullptr}}));
    EXPECT_EQ(nodes[0]["imageSize"], Json({{"width", 30}, {"height", 20.5}}));
    EXPECT_EQ(nodes[0]["assetCount"], 2);
    EXPECT_EQ(nodes[0]["error"], "额度不足");
    EXPECT_EQ(ids(context["ports"]["ai-image-flux"]), "promptsourcereferencemaskimages");
    EXPECT_FALSE(nodes[1].contains("imageSize"));
    EXPECT_EQ(ids(nodes[1]["ports"]), "fileoutputframe");
    EXPECT_EQ(nodes[1]["ports"][1]["type"], "Video");
    EXPECT_EQ(nodes[2],
        Json({{"assetCount", 1}, {"id", "c"}, {"kind", "unknown"},
            {"position", {{"x", nullptr}, {"y", nullptr}}}}));
    EXPECT_EQ(context["ports"]["unknown"], Json::array());
}

std::string repeat(const char* text, int count)
{
    std::string result;
    for (int i = 0; i < count; ++i) result += text;
    return result;
}

TEST_F(WorkflowContext, GivesWholeTextsOfWhatTheUserSpeaksOf)
{
    const std::string script = repeat("字", 1000), huge = repeat("字", 99'500);
    const Json said{{{"role", "assistant"}, {"content", "好的"}}};
    const Json dataflow{{"nodes",
                            {node("script", "text-display", {{"prompt", script}}),
                                node("card", "ai-image-openai", {{"prompt", "猫"}}),
                                node("chat", "ai-chat", {{"messages", said}}),
                                node("huge", "text-display", {{"prompt", huge}})}},
        {"links", {link("script.output>card.prompt"), link("chat.output>script.text")}}};
    /// How many characters of each text the model reads.
    const auto read = [&](const Json& options) {
        std::string text;
        const Json context = build(dataflow, options);
        for (const Json& summary : context["nodes"]) {
            text += get_json_str(summary, "id") + std::to_string(get_json_str(summary, "prompt").size() / 3)
                + get_json_str(summary, "text") + " ";
        }
        return text;
    };
    EXPECT_EQ(read(Json::object()), "script800 card1 chat0 huge800 ");
    EXPECT_EQ(read({{"selectedNodeIds", {"card"}}}), "card1 script1000 chat0好的 huge800 ");
    EXPECT_EQ(read({{"selectedNodeIds", {"script"}}}), "script1000 card1 chat0好的 huge800 ");
    EXPECT_EQ(read({{"textNodeIds", {"huge", "script", "gone"}}}), "script800 card1 chat0 huge99500 ");
    EXPECT_EQ(build(dataflow, Json::object())["nodes"][0]["omittedCharacters"], 200);
}

/// Else it would invent the summary of a podcast.
TEST_F(WorkflowContext, TellsWhatIsSaidInARecording)
{
    const Json dataflow{
        {"nodes", {node("talk", "audio-display", {{"transcript", "早上好"}}), node("text", "text-display")}},
        {"links", {link("talk.transcript>text.text")}}};
    for (const char* selected : {"talk", "text"}) {
        const Json context = build(dataflow, {{"selectedNodeIds", {selected}}});
        const Json* const talk = find_by_id(context["nodes"], "talk");
        EXPECT_EQ(get_json_str(*talk, "text"), "早上好") << selected;
    }
}

TEST_F(WorkflowContext, KeepsTheEndOfTextsThatTheModelHasNotRead)
{
    const std::string script = repeat("字", 1000), read = repeat("字", 800);
    const Json dataflow{{"nodes",
        {node("script", "text-display", {{"prompt", script}, {"title", "剧本"}}),
            node("short", "text-display", {{"prompt", "短"}})}}};
    const auto plan = [&](const char* id, const std::string& prompt, const Json& options = Json::object()) {
        const Json entry{{"id", id}, {"kind", "text-display"}, {"prompt", prompt}};
        return keep_whole_texts({{"reply", "好"}, {"nodes", {entry}}}, build(dataflow, options), dataflow);
    };
    const auto written = [](const Json& plan) { return get_json_str(plan["nodes"][0], "prompt"); };
    EXPECT_EQ(written(plan("script", read + "\n")), script);
    EXPECT_EQ(written(plan("copy", read)), script);
    EXPECT_EQ(written(plan("short", "新")), "新");
    EXPECT_EQ(written(plan("script", "新", {{"selectedNodeIds", {"script"}}})), "新");

    const Json refused = plan("script", "新");
    EXPECT_EQ(refused["nodes"], Json::array());
    EXPECT_EQ(refused["reply"], "「剧本」较长，这次只读到开头，所以没有改动。请先选中这张卡片，再发送要求。");
}

/// The page reads the same file: were the two to differ, the model would edit another picture than the one
/// meant.
TEST_F(WorkflowContext, FindsTheCardsOfThePicturesThatThePageAttaches)
{
    const Json shared
        = parse_json(file_text(support::source_dir() + "/tests/assistant/attached_pictures.json"));
    for (const Json& turn : shared["turns"]) {
        Json options = turn["options"];
        options["imageAssetIds"] = Json::array();
        std::string expected, found;
        for (const Json& picture : turn["pictures"]) {
            options["imageAssetIds"].push_back(picture[2]);
            expected += picture[0].get<std::string>() + picture[1].dump() + " ";
        }
        const Json context = build(shared["dataflow"], options);
        for (const Json& reference : context["imageReferences"])
            found += get_json_str(reference, "nodeId") + reference["assetIndex"].dump() + " ";
        EXPECT_EQ(found, expected) << turn;
    }
}

TEST_F(WorkflowContext, TellsWhereEachPictureComesFrom)
{
    const Json dataflow{{"nodes",
                            {node("maker", "ai-image-openai", {{"assetId", "2"}}),
                                node("photo", "image-display", {{"assetId", "1"}}),
                                node("result", "image-display", {{"assetId", "2"}}),
                                node("other", "image-display", {{"assetId", "3"}})}},
        {"links", {link("photo.output>maker.reference"), link("maker.images>result.images")}}};
    const Json results = Json::array({"result"});
    EXPECT_EQ(references(dataflow, {{"selectedNodeIds", {"photo"}}, {"resultNodeIds", results}}, {"1", "2"}),
        "photo0选中 result0刚由它生成 ");
    EXPECT_EQ(references(dataflow, {{"selectedNodeIds", {"other"}}, {"resultNodeIds", results}}, {"3", "2"}),
        "other0选中 result0刚生成 ");
    EXPECT_EQ(references(dataflow, {{"includeCanvasImages", true}}, {"1", "2", "gone"}), "photo0 result0 ");
    EXPECT_EQ(references(dataflow, {{"selectedNodeIds", {"photo"}}}, Json::array()), "");
}

/// The user says “the second one”, whichever lies on top.
TEST_F(WorkflowContext, TellsWhereAPictureLiesInItsStack)
{
    const Json stack = node("stack", "image-display", {{"assetIds", {"1", "2", "3"}}, {"activeIndex", 2}});
    const Json film = node("film", "video-display", {{"assetIds", {"4", "5"}}, {"frameAssetId", "6"}});
    const Json context = build({{"nodes", {stack, film}}}, {{"imageAssetIds", {"3", "2", "6"}}});
    const Json& pictures = context["imageReferences"];
    EXPECT_EQ(pictures[0]["assetIndex"].dump() + pictures[0]["number"].dump(), "03");
    EXPECT_EQ(pictures[1]["assetIndex"].dump() + pictures[1]["number"].dump(), "22");
    EXPECT_FALSE(pictures[2].contains("number")) << "The versions of a film are no pictures";
}

}
