#include "records/reclaim_canvas.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include "records/canvas_flags.h"
#include "support/errors.h"
#include "support/journals.h"

namespace {

namespace fs = std::filesystem;

/// Canvases, and works that they use.
struct ReclaimCanvas : testing::Test {
    fs::path folder(const Json& canvas)
    {
        return state.data_root / "ai-canvases" / get_json_str(canvas, "id");
    }

    void put_job(const Json& canvas, const Json& changes)
    {
        Json job{{"ownerId", state.user}, {"canvasId", canvas["id"]}, {"status", "completed"}};
        job.update(changes);
        write_json_file(folder(canvas) / "jobs" / (new_uuid() + ".json"), job);
    }

    /// With one file of its own, which is there.
    std::string add_work(bool is_favorite = false)
    {
        const std::string id = new_uuid();
        const std::string file = "generated/" + id + ".png";
        generations.push_back({{"id", id}, {"userId", state.user}, {"isFavorite", is_favorite}});
        assets.push_back({{"generationId", id}, {"filePath", file}});
        put_file(state.data_root / file, "picture");
        state.put_history(generations, assets);
        return id;
    }

    bool is_there(const std::string& work)
    {
        const bool has_row = load_works(state)->find(work, state.user);
        const bool has_file = fs::exists(state.data_root / "generated" / (work + ".png"));
        EXPECT_EQ(has_row, has_file);
        return has_row;
    }

    std::string reclaim(const Json& canvas)
    {
        ReclaimPass pass;
        return error_of(
            [&] { reclaim_deleted_canvas_storage(state, pass, state.user, get_json_str(canvas, "id")); });
    }

    Json stored(const Json& canvas) { return read_json_guarded(state.canvas_file(canvas)); }

    Json put_deleted_canvas(const Json& changes = Json::object())
    {
        Json flags{
            {"historyDeleted", true}, {"assetCleanupPending", true}, {"storageCleanupComplete", false}};
        flags.update(changes);
        return state.put_canvas(flags);
    }

    JournalState state;
    Json generations = Json::array(), assets = Json::array();
};

TEST_F(ReclaimCanvas, DeletingGivesBackOnlyWhatIsItsOwn)
{
    const std::string own = add_work(), by_request = add_work(), listed = add_work(), on_card = add_work(),
                      shared = add_work(), listed_elsewhere = add_work(), foreign = add_work(),
                      favorite = add_work(true), unused = add_work();
    const auto with_card = [](const std::string& work) {
        return Json{{"dataflow", {{"nodes", {{{"data", {{"generationId", work}}}}}}}}};
    };
    const Json canvas = state.put_canvas(
        {{"generationIds", {listed, listed_elsewhere, favorite}}, {"state", with_card(on_card)}});
    state.put_canvas({{"state", with_card(shared)}, {"generationIds", {listed_elsewhere}}});
    put_deleted_canvas({{"generationIds", {listed}}});
    put_job(canvas, {{"generationId", own}});
    put_job(canvas, {{"generationId", shared}});
    put_job(canvas, {{"generationId", foreign}, {"ownerId", "somebody"}});
    put_job(canvas, {{"requestId", "no journal"}});
    put_job(canvas, {{"requestId", "r"}});
    state.put_journal("r", {{"generationId", by_request}});
    const fs::path media = folder(canvas) / "assets" / new_uuid();
    for (const char* extension : {".json", ".png", ".MP4", ".zip"}) put_file(media.native() + extension, "");
    put_file(folder(canvas) / "assets/notes.png", "");
    put_file(folder(canvas) / "audio-cache/edited.wav", "");
    put_file(folder(canvas) / "thumbnails/small.webp", "");

    const Json deleted = *patch_canvas_flags(
        state, get_json_str(canvas, "id"), {{"historyDeleted", true}}, DeletedCanvases::hidden);
    EXPECT_EQ(deleted["assetCleanupPending"], false);
    EXPECT_EQ(deleted["storageCleanupComplete"], true);
    EXPECT_EQ(deleted["revision"], 1);
    for (const std::string& work : {own, by_request, listed, on_card}) EXPECT_FALSE(is_there(work));
    for (const std::string& work : {shared, listed_elsewhere, foreign, favorite, unused})
        EXPECT_TRUE(is_there(work));
    std::vector<std::string> left;
    for (const auto& entry : fs::directory_iterator(folder(canvas) / "assets")) {
        left.push_back(entry.path().extension());
    }
    EXPECT_THAT(left, testing::UnorderedElementsAre(".zip", ".png"));
    for (const char* name : {"audio-cache", "thumbnails"}) EXPECT_FALSE(fs::exists(folder(canvas) / name));
    EXPECT_FALSE(fs::exists(folder(canvas) / "storage-cleanup.json"));
}

TEST_F(ReclaimCanvas, WhatIsLiveOrBusyIsLeftAlone)
{
    const Json live = state.put_canvas(), odd = state.put_canvas({{"historyDeleted", "true"}}),
               busy = put_deleted_canvas();
    put_job(busy, {{"status", nullptr}});
    for (const Json& canvas : {live, odd, busy}) {
        const fs::path file = folder(canvas) / "assets" / (new_uuid() + ".png");
        put_file(file, "");
        EXPECT_EQ(reclaim(canvas), "");
        EXPECT_TRUE(fs::exists(file));
        EXPECT_EQ(stored(canvas), canvas);
    }
}

TEST_F(ReclaimCanvas, ADoubtStopsItAndKeepsEverything)
{
    const std::string work = add_work();
    const struct {
        const char* error;
        std::function<void(const Json& canvas)> damage;
    } cases[] = {
        {"画布资产目录包含异常文件，已停止清理",
            [&](const Json& canvas) {
                fs::create_directories(folder(canvas) / "assets" / (new_uuid() + ".png"));
            }},
        {"画布资产回收记录无效，已保留等待核对",
            [&](const Json& canvas) { write_json_file(folder(canvas) / "storage-cleanup.json", {"a", 1}); }},
        {"画布生成回执无效，已保留等待核对",
            [&](const Json& canvas) {
                Json journal = state.make_journal("r", {{"version", 1.0}, {"state", "finalized"}});
                write_json_file(resolve_journal_path(state, state.user, "r"), journal);
                put_job(canvas, {{"requestId", "r"}});
            }},
    };
    for (const auto& [error, damage] : cases) {
        const Json canvas = put_deleted_canvas();
        put_job(canvas, {{"generationId", work}});
        damage(canvas);
        EXPECT_EQ(reclaim(canvas), error);
        EXPECT_TRUE(is_there(work));
        EXPECT_EQ(stored(canvas)["storageCleanupComplete"], false);
    }
}

TEST_F(ReclaimCanvas, ACanvasThatCannotBeReadKeepsAllThatItMayUse)
{
    const std::string work = add_work();
    const Json canvas = put_deleted_canvas({{"generationIds", {work}}}), other = state.put_canvas();
    const std::string whole = file_text(state.canvas_file(other));
    put_file(state.canvas_file(other), whole.substr(0, 20));
    EXPECT_NE(reclaim(canvas), "");
    EXPECT_TRUE(is_there(work));
    put_file(state.canvas_file(other), whole);
    EXPECT_EQ(reclaim(canvas), "");
    EXPECT_FALSE(is_there(work));
}

TEST_F(ReclaimCanvas, AFileThatAnotherWorkNamesHoldsUpNoOther)
{
    const std::string work = add_work(), other = add_work();
    const std::string shared = "generated/shared.png";
    put_file(state.data_root / shared, "picture");
    for (const std::string& id : {work, other})
        assets.insert(assets.begin(), Json{{"generationId", id}, {"filePath", shared}});
    state.put_history(generations, assets);
    const Json canvas = put_deleted_canvas({{"generationIds", {work}}});
    EXPECT_EQ(reclaim(canvas), "素材仍被其他记录引用，已保留等待重试");
    EXPECT_FALSE(is_there(work));
    EXPECT_TRUE(fs::exists(state.data_root / shared));
}

/// What lies on disk after an end between any two steps.
TEST_F(ReclaimCanvas, ALaterCallGoesOnWhereOneWasCutOff)
{
    const std::string listed = add_work(), gone = add_work();
    const auto path = [](const std::string& work) { return "generated/" + work + ".png"; };
    state.put_history(Json::array({generations[0]}), Json::array({assets[0]}));
    const Json canvas = put_deleted_canvas({{"assetCleanupPending", false}});
    put_job(canvas, {{"generationId", listed}});
    put_job(canvas, {{"generationId", gone}});
    write_json_file(
        folder(canvas) / "storage-cleanup.json", {path(listed), path(gone), "generated/removed already.png"});
    EXPECT_EQ(reclaim(canvas), "");
    EXPECT_FALSE(is_there(listed));
    EXPECT_FALSE(is_there(gone));
    Json expected = canvas;
    expected.update({{"storageCleanupComplete", true}, {"worksRemoved", true}});
    EXPECT_EQ(stored(canvas), expected);
}

}
