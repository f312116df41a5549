#include "records/canvases.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include "base/error.h"
#include "base/ids.h"
#include "store/files.h"
#include "support/canvas.h"
#include "support/errors.h"

namespace {

using testing::ElementsAre;

constexpr const char* missing = "画布不存在";

TEST(Canvases, LoadersHideWhatIsNotTheirs)
{
    CanvasState state;
    const Json mine = state.put_canvas();
    const Json foreign = state.put_canvas({{"ownerId", "somebody"}});
    const Json deleted = state.put_canvas({{"historyDeleted", true}});
    const auto load = [&](const Json& canvas, DeletedCanvases deleted_ones = DeletedCanvases::hidden) {
        return error_of(
            [&] { load_owned_canvas(state, get_json_str(canvas, "id"), state.user, deleted_ones); });
    };
    EXPECT_EQ(load(mine), "");
    EXPECT_EQ(load(foreign), missing);
    EXPECT_EQ(load(deleted), missing);
    EXPECT_EQ(load(deleted, DeletedCanvases::included), "");
    EXPECT_EQ(load({{"id", "{" + new_uuid() + "}"}}), missing);
    EXPECT_EQ(load({{"id", new_uuid()}}), missing);

    EXPECT_EQ(*load_edit_canvas(state, get_json_str(mine, "id")), mine);
    for (const Json& canvas : {foreign, deleted, Json({{"id", new_uuid()}})}) {
        EXPECT_EQ(error_of([&] { load_edit_canvas(state, get_json_str(canvas, "id")); }), missing);
    }
}

TEST(Canvases, AFileThatIsNoCanvasFailsTheWholeList)
{
    CanvasState state;
    state.put_canvas();
    const Json canvas = state.put_canvas();
    const std::string id = canvas["id"];
    for (const Json& damage : {Json{{"id", new_uuid()}}, Json{{"state", Json::array()}},
             Json{{"revision", -1}}, Json{{"revision", 1.0}}, Json{{"revision", "1"}}}) {
        Json damaged = canvas;
        damaged.update(damage);
        write_json_file(state.canvas_file(canvas), damaged);
        EXPECT_EQ(error_of([&] { read_canvas_file(state, id); }), "画布格式无效") << damage;
        EXPECT_EQ(error_of([&] { list_user_canvases(state, state.user); }), "画布格式无效") << damage;
    }
    write_json_file(state.canvas_file(canvas), canvas);
    EXPECT_EQ(list_user_canvases(state, state.user).size(), 2u);
}

TEST(Canvases, ListsAreSortedAndFollowEveryChange)
{
    CanvasState state;
    EXPECT_TRUE(list_user_canvases(state, state.user).empty());
    const Json old = state.put_canvas({{"updatedAt", "2026-01-01"}, {"title", "old"}});
    state.put_canvas({{"updatedAt", nullptr}, {"title", "undated"}});
    state.put_canvas({{"updatedAt", "2026-02-01"}, {"title", "new"}});
    state.put_canvas({{"historyDeleted", true}, {"title", "deleted"}});
    state.put_canvas({{"ownerId", "somebody"}});
    put_file(state.data_root / "ai-canvases/notes.json", "no canvas");

    const auto titles = [&](DeletedCanvases deleted = DeletedCanvases::hidden) {
        std::vector<std::string> result;
        for (const auto& canvas : list_user_canvases(state, state.user, deleted)) {
            result.push_back(canvas->fields["title"]);
        }
        return result;
    };
    EXPECT_THAT(titles(), ElementsAre("new", "old", "undated"));
    EXPECT_THAT(titles(DeletedCanvases::included), ElementsAre("deleted", "new", "old", "undated"));
    save_canvas(DataLock(state), old);
    EXPECT_THAT(titles(), ElementsAre("old", "new", "undated"));
}

TEST(Canvases, SummariesHoldWhatListsNeed)
{
    CanvasState state;
    const Json canvas
        = state.put_canvas(parse_json(R"({"state":{"items":[{},{}],"objects":[{}],"dataflow":{"nodes":
        [{"data":{"generationId":"g"}},{}]}},"published":{"at":"t","revision":3,
        "state":{"items":[{"kind":"material","assetId":"m"},{"assetId":"c"},{"assetId":"d"}]}}})"));
    const auto summary = list_user_canvases(state, state.user).at(0);
    EXPECT_EQ(summary->fields["published"], Json({{"at", "t"}, {"revision", 3}}));
    EXPECT_FALSE(summary->fields.contains("state"));
    EXPECT_EQ(summary->item_count, 2u);
    EXPECT_EQ(summary->object_count, 1u);
    EXPECT_EQ(summary->node_count, 2u);
    EXPECT_THAT(summary->node_work_ids, ElementsAre("g"));
    EXPECT_EQ(summary->published_item_count, 3u);
    EXPECT_EQ(summary->published_cover, "c");
    std::string answer = "[";
    append_canvas_text(state, *summary, answer);
    EXPECT_EQ(answer, "[" + json_value_to_string(canvas));
}

TEST(Canvases, SavingRaisesTheRevisionUnlessThereIsNone)
{
    CanvasState state;
    const Json canvas = state.put_canvas({{"updatedAt", ""}, {"other", "stays"}});
    const DataLock lock(state);
    const StoredDocument saved = save_canvas(lock, canvas);
    EXPECT_EQ((*saved)["revision"], 1);
    EXPECT_NE((*saved)["updatedAt"], "");
    EXPECT_EQ((*saved)["other"], "stays");
    EXPECT_EQ(*saved.text, file_text(state.canvas_file(canvas)));
    Json last = canvas;
    last["revision"] = UINT64_MAX;
    EXPECT_EQ(error_of([&] { save_canvas(lock, last); }), "画布版本号无效");
}

/// A valid state with `patch` laid over it (RFC 7396).
Json state_with(const char* patch)
{
    Json state
        = parse_json(R"({"items":[{"id":"0b6f2c1e-3a4d-4f5b-8c7d-9e0f1a2b3c4d","x":0,"y":-1.5,"width":100000,
        "height":0.5,"assetId":"0B6F2C1E-3A4D-4F5B-8C7D-9E0F1A2B3C4E"}],"view":{"x":0,"y":0,"scale":1}})");
    state.merge_patch(parse_json(patch));
    return state;
}

TEST(CanvasState, LimitsAreInclusive)
{
    const auto check = [](const Json& state) { return error_of([&] { validate_canvas_state(state); }); };
    EXPECT_EQ(check(state_with("{}")), "");
    for (const char* patch :
        {R"({"items":null})", R"({"view":null})", R"({"view":{"scale":0}})", R"({"view":{"x":"0"}})"}) {
        EXPECT_EQ(check(state_with(patch)), "画布数据无效") << patch;
    }
    const struct {
        const char* key;
        Json value;
    } cases[] = {{"width", 100000.5}, {"width", 0}, {"height", "1"}, {"x", nullptr}, {"assetId", "a"},
        {"id", "0b6f2c1e3a4d4f5b8c7d9e0f1a2b3c4d"}};
    for (const auto& [key, value] : cases) {
        Json state = state_with("{}");
        state["items"][0][key] = value;
        EXPECT_EQ(check(state), "画布数据无效") << key << value;
    }

    Json state = state_with("{}");
    const Json item = state["items"][0];
    state["items"].push_back(item);
    EXPECT_EQ(check(state), "画布数据无效");
    for (const std::size_t count : {200, 201}) {
        state["items"] = Json::array();
        while (state["items"].size() < count) {
            state["items"].push_back(item);
            state["items"].back()["id"] = new_uuid();
        }
        EXPECT_EQ(check(state).empty(), count == 200);
    }
    state = state_with("{}");
    state["dataflow"] = {{"nodes", Json::array_t(500)}, {"links", Json::array_t(2000)}};
    EXPECT_EQ(check(state), "");
    state["dataflow"]["links"].push_back(nullptr);
    EXPECT_EQ(check(state), "画布节点或连线过多");
    state["dataflow"] = {{"nodes", Json::array_t(501)}};
    EXPECT_EQ(check(state), "画布节点或连线过多");
}

TEST(CanvasState, FindsAssetsByTheNamesOfTheirKeys)
{
    std::set<std::string> ids;
    collect_referenced_asset_ids(parse_json(R"({"a":[{"maskAssetId":"1","assetIds":["2",5],
        "imageVersions":[["3"],"no"],"AssetIdx":"no","assetid":"no","b":{"assetId":"4","lastAssetIds":["1"]}}]})"),
        ids);
    EXPECT_THAT(ids, ElementsAre("1", "2", "3", "4"));
}

}
