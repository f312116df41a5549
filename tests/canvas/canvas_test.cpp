#include <future>

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include "base/ids.h"
#include "records/canvas_assets.h"
#include "support/canvas_api.h"
#include "support/places.h"

namespace {

using testing::ElementsAre;

constexpr const char* tutorial_id = "b1ecd9dd-1173-4251-9472-8157d3086a20";

struct CanvasLibrary : CanvasApi {
    std::vector<std::string> listed(const char* path, const char* key)
    {
        const Answer answer = send("GET", path);
        std::vector<std::string> values;
        for (const Json& canvas : get_json_array(answer.body, "canvases")) values.push_back(canvas[key]);
        return values;
    }

    void put_projects(const Json& projects) { put_data({{"projects", projects}}); }
};

Json some_state(const char* dataflow = R"({"nodes":[],"links":[]})")
{
    return {{"items", Json::array()}, {"view", {{"x", 0}, {"y", 0}, {"scale", 1}}},
        {"dataflow", parse_json(dataflow)}};
}

TEST_F(CanvasLibrary, TheTutorialComesBackOnlyWhenItsFileIsGone)
{
    const Answer first = send("GET", "");
    ASSERT_EQ(first.body["canvases"].size(), 1u);
    const Json tutorial = first.body["canvases"][0];
    EXPECT_EQ(tutorial["title"], "教学画布 · API 入门");
    EXPECT_EQ(tutorial["ownerId"], state.user);
    EXPECT_EQ(tutorial["createdAt"], tutorial["updatedAt"]);
    EXPECT_EQ(send("GET", ""), first);

    EXPECT_EQ(send("DELETE", path_of(tutorial)).status, 200);
    EXPECT_THAT(listed("", "id"), ElementsAre());
    std::filesystem::remove(state.canvas_file(tutorial));
    EXPECT_THAT(listed("", "id"), ElementsAre(tutorial_id));
}

TEST_F(CanvasLibrary, ADamagedCanvasHidesNoOther)
{
    const Json sound = state.put_canvas({{"title", "sound"}}), damaged = state.put_canvas();
    put_file(state.canvas_file(damaged), "{");
    const Answer answer = send("GET", "");
    EXPECT_EQ(answer.body["canvases"].size(), 2u) << "with the tutorial";
    EXPECT_EQ(
        answer.body["unreadable"], Json::array({"ai-canvases/" + get_json_str(damaged, "id") + ".json"}));
    EXPECT_EQ(send("GET", "/published").status, 200);
}

TEST_F(CanvasLibrary, AnEarlierTutorialIsRenewedWhileUntouched)
{
    const Json shipped = parse_json(file_text(support::source_dir() + "/src/canvas/tutorial.json"));
    Json earlier = shipped["canvas"];
    earlier["ownerId"] = state.user;
    earlier["state"] = shipped["legacyState"];
    earlier["state"]["view"]["x"] = -500;
    earlier["state"]["selectedId"] = "a";
    const auto listed_after = [&](const Json& changes) {
        Json canvas = earlier;
        canvas.merge_patch(changes);
        write_canvas(DataLock(state), canvas);
        listed("", "id");
        return stored(earlier);
    };
    for (const Json& touched : {Json{{"title", "mine"}}, Json{{"projectId", "p"}},
             Json{{"ownerId", "somebody"}}, Json{{"generationIds", {"g"}}}, Json{{"published", {{"at", ""}}}},
             Json{{"state", {{"background", "grid"}}}}}) {
        EXPECT_EQ(listed_after(touched)["revision"], 0) << touched;
    }
    const Json renewed = listed_after(Json::object());
    EXPECT_EQ(renewed["revision"], 1);
    EXPECT_EQ(renewed["state"], shipped["canvas"]["state"]);
    EXPECT_EQ(renewed["createdAt"], earlier["createdAt"]);
    EXPECT_EQ(listed_after({{"revision", UINT64_MAX}})["revision"], UINT64_MAX);
}

TEST_F(CanvasLibrary, NewCanvasesBelongToTheOwnersProjects)
{
    put_projects({{{"id", "p"}, {"userId", state.user}}, {{"id", "foreign"}, {"userId", "somebody"}}});
    const Answer created = send("POST", "");
    EXPECT_EQ(created.status, 201);
    EXPECT_EQ(created.body["canvas"], stored(created.body["canvas"]));
    EXPECT_EQ(created.body["canvas"]["revision"], 0);
    EXPECT_EQ(created.body["canvas"]["title"], "未命名 AI 改图");
    EXPECT_EQ(send("POST", "", {{"projectId", 5}}).body["canvas"]["projectId"], nullptr);
    EXPECT_EQ(send("POST", "", {{"projectId", "p"}}).body["canvas"]["projectId"], "p");
    EXPECT_EQ(send("POST", "", {{"projectId", "foreign"}}), refusal(400, "项目不存在"));
}

TEST_F(CanvasLibrary, ASaveNeedsTheCurrentRevision)
{
    const Json canvas = state.put_canvas({{"revision", 3}});
    const std::string path = path_of(canvas);
    EXPECT_EQ(send("PATCH", path, {{"revision", 2}}), (Answer{409, {{"status", 409}, {"canvas", canvas}}}));
    EXPECT_EQ(stored(canvas), canvas);

    auto other
        = std::async(std::launch::async, [&] { return send("PATCH", path, {{"revision", 3}}).status; });
    const int status = send("PATCH", path, {{"revision", 3}}).status;
    EXPECT_EQ(status + other.get(), 200 + 409);

    Json saved = stored(canvas);
    EXPECT_EQ(saved["revision"], 4);
    saved["revision"] = canvas["revision"];
    saved["updatedAt"] = canvas["updatedAt"];
    EXPECT_EQ(saved, canvas);
}

TEST_F(CanvasLibrary, ABadBodyIsRefusedBeforeTheCanvasIsLookedFor)
{
    const std::string title_100 = [] {
        std::string title;
        for (int i = 0; i < 100; ++i) title += "画";
        return title;
    }();
    Json without_view = some_state();
    without_view.erase("view");
    const struct {
        Json body;
        const char* message;
    } cases[] = {
        {{{"revision", "3"}}, "画布数据无效"},
        {{{"revision", -1}}, "画布数据无效"},
        {{{"revision", 1}, {"title", " \u3000"}}, "画布数据无效"},
        {{{"revision", 1}, {"title", 5}}, "画布数据无效"},
        {{{"revision", 1}, {"title", title_100 + "布"}}, "画布数据无效"},
        {{{"revision", 1}, {"state", without_view}}, "画布数据无效"},
        {{{"revision", 1}, {"state", some_state("null")}, {"replaceDataflow", true}},
            "画布节点或连线数据不完整"},
    };
    for (const auto& [body, message] : cases) {
        EXPECT_EQ(send("PATCH", "/" + new_uuid(), body), refusal(400, message)) << body;
    }
    EXPECT_EQ(send("PATCH", "/" + new_uuid(), {{"revision", 1}}), refusal(404, "画布不存在"));

    const Json canvas = state.put_canvas();
    const Answer saved
        = send("PATCH", path_of(canvas), {{"revision", 0}, {"title", "\u3000 " + title_100 + " "}});
    EXPECT_EQ(saved.body["canvas"]["title"], title_100);
}

TEST_F(CanvasLibrary, AStateIsMergedAndADataflowReplacedOnRequest)
{
    const Json canvas = state.put_canvas({{"state",
        some_state(
            R"({"nodes":[{"id":"a","old":1},{"id":"b"},{"id":"c","old":1}],"links":[],"wireStyle":"rounded"})")}});
    const Json patch = some_state(R"({"nodes":[{"id":"c","new":2},{"id":"a"}],"links":[]})");
    Json saved = send("PATCH", path_of(canvas), {{"revision", 0}, {"state", patch}}).body["canvas"];
    EXPECT_EQ(saved["state"]["dataflow"],
        parse_json(
            R"({"nodes":[{"id":"c","new":2,"old":1},{"id":"a","old":1}],"links":[],"wireStyle":"rounded"})"));
    saved = send("PATCH", path_of(canvas), {{"revision", 1}, {"state", patch}, {"replaceDataflow", true}})
                .body["canvas"];
    EXPECT_EQ(saved["state"]["dataflow"], patch["dataflow"]);
    EXPECT_EQ(saved["state"]["selectedId"], nullptr);
    EXPECT_EQ(stored(canvas), saved);
}

TEST_F(CanvasLibrary, MovingToAnotherProjectIsCounted)
{
    put_projects({{{"id", "p"}, {"userId", state.user}}});
    const Json canvas = state.put_canvas({{"publicProjectName", "name"}});
    const auto move = [&](int revision, const Json& project) {
        return send("PATCH", path_of(canvas), {{"revision", revision}, {"projectId", project}});
    };
    EXPECT_FALSE(move(0, nullptr).body["canvas"].contains("projectAssignmentVersion"));
    const Json moved = move(1, "p").body["canvas"];
    EXPECT_EQ(moved["projectAssignmentVersion"], 1);
    EXPECT_EQ(moved["publicProjectName"], nullptr);
    EXPECT_EQ(move(2, "p").body["canvas"]["projectAssignmentVersion"], 1);
    EXPECT_EQ(move(3, nullptr).body["canvas"]["projectAssignmentVersion"], 2);
    EXPECT_EQ(move(4, 5), refusal(400, "项目不存在"));
}

TEST_F(CanvasLibrary, AStateNamesOnlyAssetsOfItsOwnCanvas)
{
    const Json canvas = state.put_canvas(), other = state.put_canvas({{"ownerId", "somebody"}});
    const auto save = [&](const Json& asset) {
        Json content = some_state();
        content["dataflow"]["maskAssetId"] = asset["id"];
        const Json revision = stored(canvas)["revision"];
        return send("PATCH", path_of(canvas), {{"revision", revision}, {"state", content}});
    };
    const Json asset = store_canvas_asset(state, canvas, "a", "image/png");
    EXPECT_EQ(save(asset).status, 200);
    EXPECT_EQ(save(store_canvas_asset(state, other, "a", "image/png")), refusal(404, "素材不存在"));
    const Json foreign{{"id", canvas["id"]}, {"ownerId", "somebody"}};
    EXPECT_EQ(
        save(store_canvas_asset(state, foreign, "a", "image/png")), refusal(400, "画布中有不可访问的素材"));

    // A picture that is lost does not keep the rest from being saved.
    std::filesystem::remove_all(state.data_root / "ai-canvases" / get_json_str(canvas, "id") / "assets");
    EXPECT_EQ(save(asset).status, 200);
}

TEST_F(CanvasLibrary, FlagsRaiseTheRevision)
{
    const Json canvas = state.put_canvas({{"revision", 5}});
    const Json favorite = send("PUT", path_of(canvas), {{"isFavorite", true}}).body["canvas"];
    EXPECT_EQ(favorite["isFavorite"], true);
    EXPECT_EQ(favorite["revision"], 6);
    EXPECT_EQ(send("PUT", path_of(canvas), {{"isFavorite", "yes"}}), refusal(400, "参数无效"));
    EXPECT_EQ(send("POST", path_of(canvas) + "/restore").body["canvas"]["historyDeleted"], false);
}

TEST_F(CanvasLibrary, ADeletedCanvasStaysDeleted)
{
    const Json canvas = state.put_canvas({{"published", {{"at", "now"}}}});
    const std::string path = path_of(canvas);
    const auto folder = state.data_root / "ai-canvases" / get_json_str(canvas, "id");
    const Json journal{{"aiCanvasId", canvas["id"]}, {"state", "ready"}};
    const std::filesystem::path unfinished[] = {
        folder / "jobs/a.json",
        folder / "outpaint/a.lock",
        state.data_root / "ai-canvases" / (get_json_str(canvas, "id") + "-a.lock"),
        state.data_root / "image-generation-journals" / (std::string(64, 'a') + ".json"),
    };
    for (const auto& file : unfinished) {
        write_json_file(file, journal);
        EXPECT_EQ(send("DELETE", path), refusal(409, "画布仍有未完成任务，请等待任务结束后再删除")) << file;
        std::filesystem::remove(file);
    }
    write_json_file(folder / "jobs/a.json", {{"status", "completed"}});
    write_json_file(unfinished[3], {{"aiCanvasId", canvas["id"]}, {"state", "finalized"}});
    EXPECT_EQ(stored(canvas), canvas);

    const Answer deleted = send("DELETE", path);
    EXPECT_EQ(deleted, (Answer{200, {{"ok", true}, {"canvas", stored(canvas)}}}));
    EXPECT_EQ(deleted.body["canvas"]["historyDeleted"], true);
    EXPECT_EQ(deleted.body["canvas"]["published"], nullptr);
    EXPECT_EQ(deleted.body["canvas"]["assetCleanupPending"], false);
    EXPECT_EQ(deleted.body["canvas"]["storageCleanupComplete"], true);

    for (const char* method : {"DELETE", "GET"}) EXPECT_EQ(send(method, path), refusal(404, "画布不存在"));
    EXPECT_EQ(send("POST", path + "/restore"), refusal(404, "作品已删除"));
    EXPECT_EQ(stored(canvas), deleted.body["canvas"]);
}

TEST_F(CanvasLibrary, APublicationIsFrozen)
{
    const Json canvas
        = state.put_canvas({{"revision", 7}, {"state", some_state(R"({"nodes":[{"id":"a"}]})")}});
    const std::string path = path_of(canvas);
    EXPECT_EQ(send("GET", path + "?shared=1"), refusal(404, "作品未发布"));
    EXPECT_EQ(send("POST", path + "/publish", {{"revision", 7}, {"publish", "true"}}),
        refusal(400, "发布参数无效"));
    EXPECT_EQ(send("POST", path + "/publish", {{"revision", 6}, {"publish", true}}).status, 409);

    const Json published
        = send("POST", path + "/publish", {{"revision", 7}, {"publish", true}}).body["canvas"];
    EXPECT_EQ(published["revision"], 8);
    EXPECT_EQ(published["published"]["revision"], 7);
    send("PATCH", path, {{"revision", 8}, {"title", "later"}, {"state", some_state()}});

    const Json at = published["published"]["at"];
    EXPECT_EQ(send("GET", path + "?shared=1&review=1").body,
        Json({{"editable", false},
            {"canvas",
                {{"id", canvas["id"]}, {"ownerId", state.user}, {"title", "later"}, {"revision", 7},
                    {"state", canvas["state"]}, {"publishedAt", at}}}}));
    EXPECT_EQ(
        send("GET", path + "?shared=true").body, Json({{"editable", true}, {"canvas", stored(canvas)}}));
    EXPECT_EQ(send("GET", path + "?review=1").body,
        Json({{"editable", false}, {"review", true}, {"canvas", stored(canvas)}}));
    EXPECT_EQ(send("GET", "/published").body,
        Json({{"canvases",
            {{{"id", canvas["id"]}, {"title", "later"}, {"publishedAt", at}, {"coverAssetId", nullptr},
                {"itemCount", 0}}}}}));

    EXPECT_EQ(send("POST", path + "/publish", {{"revision", 9}, {"publish", true}}),
        refusal(400, "画布中还没有内容"));
    EXPECT_EQ(
        send("POST", path + "/publish", {{"revision", 9}, {"publish", false}}).body["canvas"]["revision"],
        10);
    EXPECT_EQ(send("GET", "/published").body, Json({{"canvases", Json::array()}}));
}

TEST_F(CanvasLibrary, PublishedCanvasesComeLatestFirst)
{
    const auto put = [&](const char* title, const Json& at, const char* updated) {
        state.put_canvas({{"title", title}, {"updatedAt", updated}, {"published", {{"at", at}}}});
    };
    put("old", "2026-01-01", "4");
    put("new", "2026-02-01", "1");
    put("undated", nullptr, "5");
    put("same", "2026-01-01", "3");
    EXPECT_THAT(listed("/published", "title"), ElementsAre("new", "old", "same", "undated"));
}

}
