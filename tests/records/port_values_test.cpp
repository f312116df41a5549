#include "records/port_values.h"

#include <gtest/gtest.h>

#include "support/dataflow.h"
#include "support/folder.h"
#include "support/places.h"

namespace {

using support::link;
using support::node;

std::string join(const AssetIds& assets)
{
    std::string text;
    for (const std::string_view id : assets) text.append(id).append(" ");
    return text;
}

TEST(PortValues, FollowTheLinks)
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
    PortValues together(dataflow);
    for (const auto& [id, port, assets] : cases) {
        EXPECT_EQ(join(PortValues(dataflow).find_value(id, port).assets), assets) << id << "." << port;
        EXPECT_EQ(join(together.find_value(id, port).assets), assets) << id << "." << port;
    }
}

/// The page's own tests read the same files.
TEST(PortValues, AreWhatTheCardsOfThePageShow)
{
    const auto check = [](const char* file, const auto& read) {
        const Json shared = parse_json(file_text(support::source_dir() + "/tests/" + file));
        for (const auto& [port, expected] : shared["ports"].items()) {
            const auto dot = port.find('.');
            PortValues values(shared["dataflow"]);
            EXPECT_EQ(read(values.find_value(port.substr(0, dot), port.substr(dot + 1))), expected) << port;
        }
    };
    check("assistant/attached_pictures.json", [](const PortValue& value) { return Json(value.assets); });
    check("nodes/spoken_texts.json", [](const PortValue& value) { return Json(value.text); });
}

TEST(PortValues, CarryTheEditOfTheSoundThatACardShows)
{
    const auto edit = [](const char* sound, int version) {
        return Json{{"audioEdit", {{"version", version}, {"segments", {{{"sourceAssetId", sound}}}}}}};
    };
    const auto card = [](const char* id, const Json& assets, const Json& more,
                          const Json& follows = nullptr) {
        Json value = node(id, "audio-display", {{"assetIds", assets}, {"data", {{"followInput", follows}}}});
        value.update(more);
        return value;
    };
    const Json none = Json::object();
    const Json dataflow{
        {"nodes",
            {
                card("edited", {"x"}, edit("x", 1)),
                card("follows", {"x"}, edit("x", 2), true), // as it was when the two were linked
                card("last", Json::array(), none),
                card("copy", {"x"}, edit("x", 3), true),
                card("kept", {"x"}, none, false),
                card("renewed", {"y"}, edit("x", 4)),
                card("second", {"x", "y"}, {{"activeIndex", 1}, {"audioEdit", edit("y", 5)["audioEdit"]}}),
                node("file", "file-link", {{"assetId", "x"}, {"audioEdit", edit("x", 6)["audioEdit"]}}),
                card("of-file", Json::array(), none),
            }},
        {"links",
            {
                link("edited.output>follows.audio"),
                link("follows.output>last.audio"),
                link("edited.output>kept.audio"),
                link("nothing.output>of-file.audio"),
                link("file.output>of-file.audio"),
            }}};
    const std::pair<const char*, int> cases[] = {{"edited", 1}, {"follows", 1}, {"last", 1}, {"copy", 3},
        {"kept", 0}, {"renewed", 0}, {"second", 5}, {"file", 6}, {"of-file", 6}};
    for (const auto& [id, version] : cases) {
        const Json* const found = PortValues(dataflow).find_value(id, "output").audio_edit;
        EXPECT_EQ(found ? found->at("version") : Json(0), version) << id;
    }
}

TEST(PortValues, ComeThroughManyJoinsInNoTime)
{
    const auto find_last = [](const char* kind, const std::string& input) {
        Json nodes{node("0", kind, {{"prompt", "字"}, {"assetId", "a"}})}, links = Json::array();
        for (int i = 0; i < 60; ++i) {
            const std::string from = std::to_string(i), to = std::to_string(i + 1);
            nodes.push_back(node(to.c_str(), kind));
            for (const char* side : {"l", "r"}) {
                nodes.push_back(node((side + to).c_str(), kind));
                links.push_back(link(from + ".output>" + side + to + "." + input));
                links.push_back(link(side + to + ".output>" + to + "." + input));
            }
        }
        const Json dataflow{{"nodes", nodes}, {"links", links}};
        PortValue value = PortValues(dataflow).find_value("60", "output");
        return std::pair(join(value.assets), std::move(value.text));
    };
    EXPECT_EQ(find_last("image-display", "image").first, "a ");
    const std::string text = find_last("text-display", "text").second;
    EXPECT_TRUE(text.starts_with("字\n字\n字"));
    EXPECT_GT(text.size(), 50'000u);
    EXPECT_LT(text.size(), 500'000u);
}

}
