#include "store/storage.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>
#include <sys/wait.h>
#include <unistd.h>

#include "store/data_move.h"
#include "store/files.h"
#include "store/last_start.h"
#include "support/errors.h"
#include "support/folder.h"
#include "support/small_disk.h"

namespace {

namespace fs = std::filesystem;
using testing::EndsWith;
using testing::HasSubstr;
using testing::StartsWith;

/// A start with a profile.
Json start(const fs::path& profile)
{
    return prepare_storage(profile);
}

TEST(Storage, EveryStartRepairsAndSavesThem)
{
    const TemporaryFolder folder;
    const fs::path profile = folder / "new/profile";
    const Json fresh = start(profile);
    EXPECT_EQ(fresh,
        Json({{"askExportLocation", true}, {"dataRoot", profile / "data"},
            {"exportRoot", profile / "exports"}, {"pendingDataRoot", nullptr}}));
    EXPECT_EQ(read_json_guarded(profile / "storage.json"), fresh);
    EXPECT_TRUE(fs::is_directory(profile / "data") && fs::is_directory(profile / "exports"));

    put_file(profile / "storage.json",
        json_value_to_string({{"dataRoot", "relative"}, {"exportRoot", folder / "out"},
            {"askExportLocation", "no"}, {"authorName", "甲"}}));
    Json repaired = fresh;
    repaired["exportRoot"] = folder / "out";
    repaired["authorName"] = "甲";
    EXPECT_EQ(start(profile), repaired);

    repaired["dataRoot"] = folder / "elsewhere";
    repaired["askExportLocation"] = false;
    write_json_file(profile / "storage.json", repaired);
    EXPECT_EQ(start(profile), repaired);
    EXPECT_TRUE(fs::is_directory(folder / "elsewhere"));
}

TEST(Storage, DamagedOnesEndTheStartAndStay)
{
    const TemporaryFolder folder;
    const struct {
        const char *text, *message;
    } cases[] = {
        {"", "保存位置设置无法读取，原文件已保留: 本机数据文件损坏，已停止读取: "},
        {"[]", "保存位置设置格式无效，原文件已保留"},
    };
    for (const auto& [text, message] : cases) {
        put_file(folder / "storage.json", text);
        EXPECT_THAT(error_of([&] { start(folder.path()); }), StartsWith(message));
        EXPECT_EQ(file_text(folder / "storage.json"), text);
    }
}

TEST(Storage, TheFirstStartTakesOverTheDataOfEarlierVersions)
{
    const TemporaryFolder folder;
    setenv("XDG_DATA_HOME", (folder / "share").c_str(), 1);
    setenv("XDG_CONFIG_HOME", (folder / "config").c_str(), 1);
    put_file(folder / "config/user-dirs.dirs",
        "# made by the desktop\nXDG_PICTURES_DIR=\"" + (folder / "图片").string() + "\"\n");
    put_file(folder / "share/orvantis-canvas-desktop/data/app-data.json", "old");
    put_file(folder / "share/lumetra-profile/data/app-data.json", "newer");
    put_file(folder / "share/lumetra-profile/data/canvas", "12345");

    const fs::path app = resolve_app_dir({});
    std::vector<double> progress;
    Json settings = prepare_storage(app, [&](double done) { progress.push_back(done); });
    EXPECT_EQ(settings["dataRoot"], (app / "data").native());
    EXPECT_EQ(file_text(app / "data/app-data.json"), "newer");
    EXPECT_TRUE(fs::exists(folder / "share/lumetra-profile/data/app-data.json"));
    EXPECT_THAT(progress, testing::ElementsAre(0.5, 1.0));
    // Where file dialogs show them.
    EXPECT_EQ(settings["exportRoot"], (folder / "图片/澄岚云笺").native());

    // The choice of a folder holds, be it the one for downloads.
    settings["exportRoot"] = folder / "Downloads";
    write_json_file(app / "storage.json", settings);
    EXPECT_EQ(prepare_storage(app), settings);
    unsetenv("XDG_DATA_HOME");
    unsetenv("XDG_CONFIG_HOME");

    EXPECT_EQ(error_of([] { resolve_app_dir(""); }), "cannot make an empty path absolute");
    EXPECT_EQ(resolve_app_dir("a/../b/"), fs::current_path() / "b");
    fs::create_symlink(folder / "share", folder / "home");
    EXPECT_EQ(resolve_app_dir((folder / "home/new").native()), folder / "share/new");
}

TEST(DataMove, CopiesEverythingAtTheNextStart)
{
    const TemporaryFolder folder;
    Json settings = start(folder.path());
    put_file(folder / "data/app-data.json", "{}");
    put_file(folder / "data/ai-canvases/a/assets/b.png", "png");
    fs::create_hard_link(folder / "data/ai-canvases/a/assets/b.png", folder / "data/second-name.png");
    settings["pendingDataRoot"] = folder / "my.data";
    fs::create_directories(folder / "my.data");
    fs::permissions(folder / "my.data", fs::perms(0755));
    write_json_file(folder / "storage.json", settings);

    settings = start(folder.path());
    EXPECT_EQ(settings["dataRoot"], (folder / "my.data").native());
    EXPECT_EQ(fs::status(folder / "my.data").permissions(), fs::perms::owner_all);
    EXPECT_TRUE(settings["pendingDataRoot"].is_null());
    EXPECT_EQ(file_text(folder / "my.data/ai-canvases/a/assets/b.png"), "png");
    EXPECT_EQ(file_text(folder / "data/app-data.json"), "{}");

    EXPECT_EQ(fs::hard_link_count(folder / "my.data/second-name.png"), 2);
    EXPECT_EQ(std::distance(fs::directory_iterator(folder / "my.data"), {}), 3);
}

TEST(DataMove, AfterAFailureTheProgramStartsWhereTheDataIs)
{
    const TemporaryFolder folder;
    const Json settings = start(folder.path());
    put_file(folder / "data/a", "1");
    fs::create_symlink(folder.path(), folder / "data/link");
    put_file(folder / "full/a", "other");
    fs::create_directories(folder / "empty/lost+found");
    put_file(folder / "empty/.Trash-1000/files/a", "deleted");
    put_file(folder / "empty/$RECYCLE.BIN/a", "deleted");
    put_file(folder / "empty/.in-use", "");
    for (const char* target : {"third", "no/parent", "full", "empty"}) {
        Json asked = settings;
        asked["pendingDataRoot"] = folder / target;
        write_json_file(folder / "storage.json", asked);
        std::string told;
        const auto tell = [&](const std::string& text) { told = text; };
        EXPECT_EQ(prepare_storage(folder.path(), {}, tell), settings) << target;
        EXPECT_THAT(
            told, testing::StartsWith("无法移动画布数据，继续使用 " + (folder / "data").string() + "："));
        EXPECT_EQ(read_json_guarded(folder / "storage.json"), settings) << target;
    }
    EXPECT_EQ(file_text(folder / "full/a"), "other");
    EXPECT_FALSE(fs::exists(folder / "third"));
    EXPECT_EQ(std::distance(fs::directory_iterator(folder / "empty"), {}), 4);

    // The root of an empty disk will do.
    fs::remove(folder / "data/link");
    Json asked = settings;
    asked["pendingDataRoot"] = folder / "empty";
    write_json_file(folder / "storage.json", asked);
    EXPECT_EQ(start(folder.path())["dataRoot"], (folder / "empty").native());
    EXPECT_EQ(file_text(folder / "empty/a"), "1");
}

/// The program is killed after each file of the copy.
TEST(DataMove, AKillAtAnyMomentLosesNothing)
{
    for (int steps = 0;; ++steps) {
        const TemporaryFolder folder;
        Json settings = start(folder.path());
        for (int i = 0; i < 5; ++i) put_file(folder / "data" / std::to_string(i) / "file", "text");
        settings["pendingDataRoot"] = folder / "new";
        write_json_file(folder / "storage.json", settings);

        const pid_t child = ::fork();
        if (child == 0) {
            int left = steps;
            prepare_storage(folder.path(), [&](double) {
                if (left-- == 0) ::_exit(1);
            });
            ::_exit(0);
        }
        int status = 0;
        ::waitpid(child, &status, 0);
        if (steps == 1) put_file(folder / "new/mine", "put there meanwhile");

        const fs::path data = get_json_str(start(folder.path()), "dataRoot");
        for (int i = 0; i < 5; ++i) EXPECT_EQ(file_text(data / std::to_string(i) / "file"), "text") << steps;
        EXPECT_EQ(data, folder / (steps == 1 ? "data" : "new"));
        if (steps == 1) {
            EXPECT_EQ(std::distance(fs::directory_iterator(folder / "new"), {}), 1);
        }
        if (WEXITSTATUS(status) == 0) break;
    }

    // Killed when the copy was whole, but not named in the settings yet.
    const TemporaryFolder folder;
    Json settings = start(folder.path());
    put_file(folder / "data/file", "text");
    const pid_t child = ::fork();
    if (child == 0) {
        apply_pending_data_root(folder / "data", folder / "new", {}, [] { ::_exit(0); });
    }
    ::waitpid(child, nullptr, 0);
    settings["pendingDataRoot"] = folder / "new";
    write_json_file(folder / "storage.json", settings);
    EXPECT_EQ(start(folder.path())["dataRoot"], (folder / "new").native());
    EXPECT_EQ(file_text(folder / "new/file"), "text");
}

TEST(Storage, FoldersFollowAProfileThatWasMoved)
{
    const TemporaryFolder folder;
    const auto start_and_note = [&](const char* profile) {
        const Json settings = start(folder / profile);
        note_start(folder / profile, {folder / profile, get_json_str(settings, "dataRoot"), 1});
        return settings;
    };
    start_and_note("old");
    put_file(folder / "old/data/a", "1");
    fs::rename(folder / "old", folder / "new");
    const Json moved = start_and_note("new");
    EXPECT_EQ(moved["dataRoot"], (folder / "new/data").native());
    EXPECT_EQ(moved["exportRoot"], (folder / "new/exports").native());
    EXPECT_FALSE(fs::exists(folder / "old"));

    // A disk that is not there is no reason to begin anew.
    fs::rename(folder / "new/data", folder / "away");
    EXPECT_THAT(error_of([&] { start(folder / "new"); }),
        StartsWith("画布数据目录不存在：" + (folder / "new/data").string() + "。"));
    EXPECT_FALSE(fs::exists(folder / "new/data"));
    fs::create_directory(folder / "new/data");
    EXPECT_EQ(start_and_note("new"), moved);
}

TEST(Storage, MovedDataIsFoundWithoutTheSettings)
{
    const TemporaryFolder folder;
    const fs::path profile = folder / "profile", copy = folder / "copy", moved = folder / "moved";
    put_file(profile / "data/app-data.json", "from before the move");
    put_file(moved / "app-data.json", "{}");
    put_file(profile / "storage.json", json_value_to_string({{"dataRoot", moved}}));
    start(profile);
    note_start(profile, {profile, moved, 1});
    fs::remove(profile / "storage.json");
    fs::copy(profile, copy, fs::copy_options::recursive);
    EXPECT_EQ(start(profile)["dataRoot"], moved.native());

    // A copy works apart from the profile that it was made from, until that is gone.
    EXPECT_EQ(start(copy)["dataRoot"], (copy / "data").native());
    fs::remove(copy / "storage.json");
    fs::remove_all(profile);
    EXPECT_EQ(start(copy)["dataRoot"], moved.native());

    // Its disk is broken for good.
    fs::remove(copy / "storage.json");
    fs::remove_all(moved);
    EXPECT_EQ(start(copy)["dataRoot"], (copy / "data").native());

    // It came from a place that this user may not look into.
    fs::create_symlink("closed", folder / "closed");
    fs::remove(copy / "storage.json");
    note_start(copy, {folder / "closed/profile", folder / "closed/data", 1});
    EXPECT_EQ(start(copy)["dataRoot"], (copy / "data").native());
}

TEST(Storage, FoldersFollowAUserWhoWasRenamed)
{
    const TemporaryFolder folder;
    const auto profile_of = [&](const char* user) { return folder / user / ".local/share/app"; };
    put_file(folder / "old/Works/data/a", "1");
    fs::create_directories(folder / "old/Pictures");
    fs::create_directories(folder / "disk");
    Json settings{{"dataRoot", folder / "old/Works/data"}, {"exportRoot", folder / "old/Pictures"}};
    put_file(profile_of("old") / "storage.json", json_value_to_string(settings));
    start(profile_of("old"));
    note_start(profile_of("old"), {profile_of("old"), folder / "old/Works/data", 1});
    fs::rename(folder / "old", folder / "new");
    settings = start(profile_of("new"));
    EXPECT_EQ(settings["dataRoot"], (folder / "new/Works/data").native());
    EXPECT_EQ(settings["exportRoot"], (folder / "new/Pictures").native());
    EXPECT_FALSE(fs::exists(folder / "old"));
}

TEST(Storage, ADiskThatIsNotMountedIsNoEmptyFolder)
{
    const support::SmallDisk disk(1);
    if (!disk.is_there) GTEST_SKIP() << "this user cannot mount a disk";
    const TemporaryFolder folder;
    const fs::path data = disk.folder.path();
    put_file(folder / "storage.json", json_value_to_string({{"dataRoot", data}}));
    start(folder.path());
    note_start(folder.path(), {folder.path(), data, 1});
    ASSERT_EQ(::umount(data.c_str()), 0);
    const std::string error = error_of([&] { start(folder.path()); });
    EXPECT_THAT(error, StartsWith("画布数据目录所在的磁盘没有挂载：" + data.string()));
    EXPECT_THAT(error, EndsWith((folder / "last-start.json").string()));
    EXPECT_TRUE(fs::is_empty(data));
    fs::remove(folder / "last-start.json");
    EXPECT_EQ(start(folder.path())["dataRoot"], data.native());
}

TEST(Storage, CanvasesWithoutTheirOwnerAreStillOnTheirWay)
{
    const TemporaryFolder folder;
    const fs::path canvas = folder / "data/ai-canvases" / (new_uuid() + ".json");
    put_file(canvas, "{}");
    EXPECT_THAT(error_of([&] { start(folder.path()); }), HasSubstr("缺少 app-data.json，可能还在同步"));
    EXPECT_FALSE(fs::exists(folder / "storage.json"));
    put_file(folder / "data/app-data.json", "{}");
    start(folder.path());
}

TEST(Storage, ALinkToALargerDiskIsFollowed)
{
    const TemporaryFolder folder;
    put_file(folder / "disk/app-data.json", "{}");
    fs::create_directories(folder / "profile");
    fs::create_symlink(folder / "disk", folder / "profile/data");
    const Json settings = start(folder / "profile");
    EXPECT_EQ(settings["dataRoot"], (folder / "profile/data").native());
    EXPECT_EQ(resolve_data_root(settings), folder / "disk");
}

TEST(DataMove, AFolderWithDataIsUsedAsItIs)
{
    const TemporaryFolder folder;
    const Json settings = start(folder / "profile");
    put_file(folder / "profile/data/mine", "new");
    const fs::path backup = folder / "backup";
    put_file(backup / "app-data.json", "{}");
    put_file(backup / "mine", "old");
    validate_new_data_root(folder / "profile/data", backup);
    Json asked = settings;
    asked.update({{"pendingDataRoot", backup}, {"usesPendingData", true}});

    fs::rename(backup / "app-data.json", folder / "away");
    write_json_file(folder / "profile/storage.json", asked);
    std::string told;
    EXPECT_EQ(
        prepare_storage(folder / "profile", {}, [&](const std::string& text) { told = text; }), settings);
    EXPECT_THAT(told, HasSubstr("找不到 " + (backup / "app-data.json").string()));

    fs::rename(folder / "away", backup / "app-data.json");
    write_json_file(folder / "profile/storage.json", asked);
    Json changed = settings;
    changed["dataRoot"] = backup;
    EXPECT_EQ(start(folder / "profile"), changed);
    EXPECT_EQ(file_text(backup / "mine"), "old");
    EXPECT_EQ(std::distance(fs::directory_iterator(backup), {}), 3); // with the lock
    EXPECT_EQ(file_text(folder / "profile/data/mine"), "new");
}

TEST(DataMove, NewFoldersMustBeEmptyAndApart)
{
    const TemporaryFolder folder;
    const fs::path data = folder / "data";
    put_file(data / "a", "");
    fs::create_symlink(data, folder / "link");
    fs::create_directories(folder / "linked-from");
    const struct {
        fs::path chosen;
        const char* message;
    } cases[] = {
        {"relative", "请选择有效目录"},
        {data, "新目录不能与当前数据目录重叠"},
        {folder / "DATA/", "新目录不能与当前数据目录重叠"},
        {data / "inside/deep", "新目录不能与当前数据目录重叠"},
        {folder.path(), "新目录不能与当前数据目录重叠"},
        {"/", "新目录不能与当前数据目录重叠"},
        {folder / "link/inside", "新目录不能与当前数据目录重叠"},
        {folder / "data2", ""},
        {folder / "missing/deep", ""},
    };
    for (const auto& [chosen, message] : cases) {
        EXPECT_EQ(error_of([&] { validate_new_data_root(data, chosen); }), message) << chosen;
    }
    put_file(folder / "full/a", "");
    EXPECT_EQ(
        error_of([&] { validate_new_data_root(data, folder / "full"); }), "请选择空目录，避免覆盖已有文件");
    EXPECT_NE(error_of([&] { validate_new_data_root(data, folder / "full/a"); }), "");
    fs::create_symlink(folder / "linked-from", folder / "far");
    EXPECT_EQ(error_of([&] { validate_new_data_root(data, folder / "far"); }),
        "数据路径不能包含链接：" + (folder / "far").string());
}

}
