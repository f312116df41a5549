#include "library/template.h"

#include <gtest/gtest.h>

#include "base/resources.h"
#include "support/refusal.h"

namespace {

constexpr const char* damaged = "400  共享资源格式无效或文件已损坏";

Json graph_of(const Json& node)
{
    return {{"nodes", {node}}};
}

Json sanitized_node(const Json& node)
{
    return sanitize_template_graph(graph_of(node))["nodes"][0];
}

TEST(TemplateGraph, OnlyKnownFieldsLeaveTheMachine)
{
    const Json graph = parse_json(R"({
        "wireStyle": "bezier", "apiKey": "x", "nodes": [{
            "id": "n", "x": 1.5, "y": null, "prompt": " \n", "title": " a ", "collapsed": "true",
            "status": "running", "generationId": "g", "assetIds": ["a"], "imageVersions": [["a"], []],
            "selections": [{"id": "s", "assetId": "b", "mask": [1]}, 3], "data": {"speed": 2, "requestId": "r"},
            "imageLayerStack": {"width": 5, "items": [{"assetId": "c", "visible": false, "url": "x"}]}
        }, 7],
        "notes": [{"id": "m", "text": "hello", "author": "x"}],
        "links": [{"id": "l", "from": {"nodeId": "n", "portId": "out", "x": 1}}],
        "groups": [{"id": "g", "title": "G", "memberIds": ["n", "m"], "colour": "red"}]})");
    EXPECT_EQ(sanitize_template_graph(graph), parse_json(R"({
        "wireStyle": "bezier", "nodes": [{
            "id": "n", "x": 1.5, "prompt": " \n", "title": " a ", "collapsed": false, "status": "ready",
            "assetIds": ["a"], "imageVersions": [["a"], []],
            "selections": [{"id": "s", "assetId": "b"}, {}], "data": {"speed": 2},
            "imageLayerStack": {"width": 5, "items": [{"assetId": "c", "visible": false}]}
        }, {"collapsed": false, "data": {}, "status": "idle"}],
        "notes": [{"id": "m", "text": "hello"}],
        "links": [{"id": "l", "from": {"nodeId": "n", "portId": "out"}, "to": {}}],
        "groups": [{"id": "g", "title": "G", "memberIds": ["n", "m"]}]})"));
    EXPECT_EQ(sanitized_node({{"imageVersions", Json::object()}, {"imageLayerStack", {1}}}),
        Json({{"collapsed", false}, {"data", Json::object()}, {"status", "idle"}}));
}

/// Each of them needs code of its own.
TEST(TemplateGraph, LosesNoFieldThatIsToBeMade)
{
    const Json node = sanitized_node(parse_json(R"({"assetIds": [], "expandedAssetIds": [],
        "referenceAssetIds": [], "imageVersions": [], "selections": [], "imageLayerStack": {}, "audioEdit": {}})"));
    const Json parts = parse_json(resource_text("library/shared_fields.json"));
    for (const auto& [key, way] : parts["node"].items()) {
        EXPECT_TRUE(way != "made" || node.contains(key)) << key;
    }
}

/// A copy orders the same as the original.
TEST(TemplateGraph, WhatDecidesAResultIsShared)
{
    const Json node = parse_json(R"({"collapsed": false, "status": "ready", "kind": "audio-display",
        "assetId": "a", "transcript": "早", "modelId": "m", "providerModelId": "org/model-1",
        "audioEdit": {"version": 1, "sourceDuration": 60.5, "segments": [{"sourceAssetId": "a", "inPoint": 1,
            "outPoint": 11, "gain": 1, "fadeIn": 0, "fadeOut": 0.5, "fadeInStart": 1, "fadeOutEnd": 11}]},
        "data": {"modelSeries": "openai", "voiceId": "v", "voiceName": "沉稳", "voiceType": "system",
            "promptMode": "append", "expandLeft": 20, "expandFeatherPercent": 5}})");
    EXPECT_EQ(sanitized_node(node), node);
    EXPECT_EQ(collect_template_asset_refs(graph_of(node)), std::set<std::string>{"a"});

    // Nobody can reword these.
    const Json ids{
        {"modelId", "sk-1"}, {"providerModelId", std::string(201, 'a')}, {"data", {{"voiceId", "/home/a"}}}};
    EXPECT_EQ(sanitized_node(ids), sanitized_node(Json::object()));
}

TEST(TemplateGraph, UnfitGraphsAreRefused)
{
    const Json node{{"id", "n"}};
    const auto with = [&](const char* list, std::size_t count) {
        Json graph = graph_of(node);
        graph[list] = Json::array_t(count, {{"memberIds", Json::array()}});
        return graph;
    };
    const char* empty = "400  请选择要共享的节点";
    const struct {
        Json graph;
        const char* refusal;
    } cases[] = {
        {with("nodes", 300), ""},
        {with("nodes", 301), damaged},
        {with("links", 1000), ""},
        {with("links", 1001), damaged},
        {with("notes", 201), damaged},
        {with("groups", 251), damaged},
        {nullptr, empty},
        {{{"nodes", "x"}, {"notes", Json::array()}}, empty},
        {{{"notes", {node}}}, ""},
        {{{"nodes", {node}}, {"groups", {node}}}, damaged},
        {graph_of({{"assetIds", nullptr}}), damaged},
        {graph_of({{"assetIds", {1}}}), damaged},
        {graph_of({{"x", Json::object()}}), damaged},
        {graph_of({{"prompt", "see https://a"}}),
            "400  内容可能包含密钥、网址或本机路径，请移除后再发布：“see https://a”"},
        {graph_of({{"assetIds", {std::string(101, 'a')}}}), "400  请检查名称或内容长度"},
    };
    for (const auto& [graph, refusal] : cases) {
        EXPECT_EQ(refusal_of([&] { sanitize_template_graph(graph); }), refusal)
            << graph.dump().substr(0, 200);
    }
}

TEST(TemplateGraph, MediaGetTheirNewNamesEverywhere)
{
    Json graph = parse_json(R"({"nodes": [{"assetId": "b", "assetIds": ["a", "b"], "imageVersions": [["c"]],
        "title": "a", "data": {"localEditSourceAssetId": "a"}}], "links": [{"pinnedImageAssetId": "b"}]})");
    EXPECT_EQ(collect_template_asset_refs(graph), (std::set<std::string>{"a", "b", "c"}));
    Json partly = graph;
    rewrite_template_asset_refs(graph, {{"a", "1"}, {"b", "2"}, {"c", "3"}});
    EXPECT_EQ(
        graph, parse_json(R"({"nodes": [{"assetId": "2", "assetIds": ["1", "2"], "imageVersions": [["3"]],
        "title": "a", "data": {"localEditSourceAssetId": "1"}}], "links": [{"pinnedImageAssetId": "2"}]})"));
    EXPECT_EQ(refusal_of([&] { rewrite_template_asset_refs(partly, {{"b", "2"}, {"c", "3"}}); }), damaged);
    Json number{{"thumbnailAssetId", 5}};
    EXPECT_EQ(refusal_of([&] { rewrite_template_asset_refs(number, {}); }), damaged);

    Json ids = Json::array();
    for (int i = 0; i < 600; ++i) ids.push_back(std::to_string(i));
    EXPECT_EQ(collect_template_asset_refs({{"assetIds", ids}}).size(), 600u);
    ids.push_back("x");
    EXPECT_EQ(refusal_of([&] { collect_template_asset_refs({{"assetIds", ids}}); }),
        "400  模板素材过多，请分批分享");
}

/// Else a copy pastes them into whatever region is framed by then.
TEST(TemplateGraph, EditedPicturesKeepTheirRegions)
{
    Json node = sanitized_node({{"kind", "image-local-edit"},
        {"data", {{"localEditResults", R"([{"assetId":"a","crop":{"x":1},"sourceAssetId":"s"},
            {"assetId":"gone","crop":{"x":2},"sourceAssetId":"s"}])"}}}});
    rewrite_template_asset_refs(node, {{"a", "1"}, {"s", "2"}});
    EXPECT_EQ(node["data"]["localEditResults"], R"([{"assetId":"1","crop":{"x":1},"sourceAssetId":"2"}])");

    node["data"]["localEditResults"] = "";
    rewrite_template_asset_refs(node, {});
    EXPECT_EQ(node["data"]["localEditResults"], "");
    node["data"]["localEditResults"] = "no list";
    EXPECT_EQ(refusal_of([&] { rewrite_template_asset_refs(node, {}); }), damaged);
}

}
