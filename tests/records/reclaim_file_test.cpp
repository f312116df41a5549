#include "records/reclaim_file.h"

#include <chrono>

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include "base/hash.h"
#include "base/ids.h"
#include "base/text.h"
#include "records/work_posters.h"
#include "support/errors.h"
#include "support/journals.h"

namespace {

namespace fs = std::filesystem;

struct ReclaimFile : testing::Test {
    std::string reclaim(const std::string& path)
    {
        const DataLock lock(state);
        ReclaimPass pass;
        return error_of([&] { reclaim_asset_file(lock, pass, path); });
    }

    bool has(const fs::path& path) { return fs::exists(state.data_root / path); }

    JournalState state;
};

TEST_F(ReclaimFile, OnlyFilesOfWorksAreRemoved)
{
    const std::string canvas = "ai-canvases/" + new_uuid(), id = new_uuid();
    put_file(state.folder / "outside/generated/a.png", "a");
    fs::create_directories(state.data_root / "generated/folder.png");
    fs::create_symlink(state.folder / "outside/generated/a.png", state.data_root / "generated/link.png");
    fs::create_symlink(state.folder / "outside", state.data_root / "videos");
    const char* const foreign = "回收路径不是本机素材目录，已保留等待核对";
    const char* const no_canvas_media = "回收路径不是画布素材，已保留等待核对";
    const std::pair<std::string, const char*> kept[] = {
        {"Generated/a.png", foreign},
        {"library/a.png", foreign},
        {"app-data.json", foreign},
        {canvas + "/assets/" + id + ".json", no_canvas_media},
        {canvas + "/assets/deeper/" + id + ".png", no_canvas_media},
        {canvas + "/jobs/" + id + ".png", no_canvas_media},
        {canvas + "/assets/a.png", no_canvas_media},
        {canvas + ".json", no_canvas_media},
        {"generated/../app-data.json", "数据路径无效"},
        {"generated/folder.png", "素材不是普通文件，已停止清理"},
        {"generated/link.png", "数据路径不能包含链接"},
        {"videos/generated/a.png", "数据路径不能包含链接"},
        {(state.folder / "outside/generated/a.png").string(), "素材路径超出本机数据目录"},
    };
    for (const auto& [path, refusal] : kept) {
        if (!fs::exists(state.data_root / path)) put_file(state.data_root / path, "a");
        EXPECT_THAT(reclaim(path), testing::StartsWith(refusal)) << path;
        EXPECT_TRUE(has(path)) << path;
    }
    EXPECT_FALSE(has(".image-content"));

    EXPECT_EQ(reclaim("uploads/missing.png"), "");
    EXPECT_FALSE(has(".image-content"));
    const std::string removed[] = {"refer/deep/er/a", canvas + "/assets/" + id + ".PNG", "generated\\a.png",
        state.data_root / "uploads/a.png"};
    for (const std::string& path : removed) {
        const fs::path file = state.data_root / replace_all(path, "\\", "/");
        put_file(file, "a");
        EXPECT_EQ(reclaim(path), "") << path;
        EXPECT_FALSE(fs::exists(file)) << path;
    }
}

TEST_F(ReclaimFile, AFilmTakesItsFrameAlong)
{
    const fs::path frame = kept_frame_path(state, sha256_hex("film")),
                   other = kept_frame_path(state, "other");
    for (const fs::path& file : {frame, other}) put_file(file, "jpg");
    put_file(state.data_root / "generated/a.png", "film");
    EXPECT_EQ(reclaim("generated/a.png"), "");
    EXPECT_TRUE(fs::exists(frame));
    put_file(state.data_root / "videos/a.MP4", "film");
    fs::create_hard_link(state.data_root / "videos/a.MP4", state.data_root / "videos/b.mp4");
    EXPECT_EQ(reclaim("videos/b.mp4"), "");
    EXPECT_TRUE(fs::exists(frame));
    EXPECT_EQ(reclaim("videos/a.MP4"), "");
    EXPECT_FALSE(fs::exists(frame));
    EXPECT_TRUE(fs::exists(other));
}

TEST_F(ReclaimFile, WhatARecordNamesStays)
{
    const char* const named = "素材仍被其他记录引用，已保留等待重试";
    for (const char* file : {"a.png", "library.png", "free.png"})
        put_file(state.data_root / "generated" / file, "");
    state.put_history(
        {{{"draft", {{"filePath", "Generated\\A.png"}}}}}, {{{"filePath", "uploads/missing.png"}}});
    put_app_data(state,
        {{"referenceLibrary",
            {{{"imagePath", "generated/library.png"}}, {{"imagePath", "/elsewhere/library.png"}}}}});
    EXPECT_EQ(reclaim("generated/a.png"), named);
    EXPECT_EQ(reclaim("generated/library.png"), named);
    EXPECT_EQ(reclaim("uploads/missing.png"), named);

    // A name that cannot be understood might mean any file.
    fs::create_symlink("free.png", state.data_root / "generated/link.png");
    const std::pair<const char*, const char*> unclear[] = {
        {"generated/link.png", "数据路径不能包含链接"},
        {"generated/..", "数据路径无效"},
        {"generated/free.png/b.png", "路径中有一部分不是文件夹"},
        {"/elsewhere/b.png", "素材路径超出本机数据目录"},
    };
    for (const auto& [path, error] : unclear) {
        state.put_history(Json::array(), {{{"filePath", "generated/a.png"}}, {{"filePath", path}}});
        EXPECT_EQ(reclaim("generated/a.png"), named);
        EXPECT_THAT(reclaim("generated/free.png"), testing::StartsWith(error));
    }
    EXPECT_TRUE(has("generated/free.png"));

    // One pass follows the records as they change.
    const DataLock lock(state);
    ReclaimPass pass;
    EXPECT_THROW(reclaim_asset_file(lock, pass, "generated/free.png"), ApiError);
    put_app_data(state, {{"assets", Json::array()}});
    reclaim_asset_file(lock, pass, "generated/free.png");
    EXPECT_FALSE(has("generated/free.png"));
}

TEST_F(ReclaimFile, ASharedContentGoesWithItsLastUser)
{
    const std::string digest = sha256_hex("shared");
    const fs::path pool = state.data_root / ".image-content", blob = pool / (digest + ".blob"),
                   lock = pool / (digest + ".blob.lock");
    put_file(blob, "shared");
    for (const char* name : {"a.png", "b.png"}) {
        fs::create_directories(state.data_root / "generated");
        fs::create_hard_link(blob, state.data_root / "generated" / name);
    }
    // Left by a program that was ended meanwhile.
    fs::create_directory(lock);
    fs::last_write_time(lock, fs::file_time_type::clock::now() - std::chrono::seconds(70));

    EXPECT_EQ(reclaim("generated/a.png"), "");
    EXPECT_TRUE(fs::exists(blob));
    EXPECT_EQ(reclaim("generated/b.png"), "");
    EXPECT_FALSE(has("generated/b.png"));
    EXPECT_TRUE(fs::is_empty(pool));

    put_file(state.data_root / "generated/c.png", "shared");
    fs::create_directory(blob);
    EXPECT_EQ(reclaim("generated/c.png"), "图片内容池文件无效");
    EXPECT_FALSE(fs::exists(lock));
}

}
