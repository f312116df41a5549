#include "store/files.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include "base/error.h"
#include "store/digests.h"
#include "support/errors.h"
#include "support/folder.h"

namespace {

namespace fs = std::filesystem;
using testing::StartsWith;
using testing::UnorderedElementsAre;

TEST(Files, DataPathsStayInsideTheRootAndPassNoLink)
{
    const TemporaryFolder folder;
    put_file(folder / "real/file.json", "{}");
    fs::create_symlink(folder / "real", folder / "link");

    EXPECT_EQ(resolve_below(folder.path(), "a\\b/c.png"), folder / "a/b/c.png");
    for (const char* relative : {".", "..", "/a", "\\a", "a/../b", "a/./b", "C:\\a", "a:b", "a.", "a /b"}) {
        EXPECT_EQ(error_of([&] { resolve_below(folder.path(), relative); }), "数据路径无效") << relative;
    }
    EXPECT_EQ(error_of([&] { resolve_below(folder.path(), ""); }), "数据路径为空");
    EXPECT_EQ(error_of([&] { resolve_below("data", "a"); }), "数据根目录必须为绝对路径");

    const std::string linked = "数据路径不能包含链接：" + (folder / "link").string();
    EXPECT_EQ(error_of([&] { resolve_below(folder.path(), "link/file.json"); }), linked);
    EXPECT_EQ(error_of([&] { read_json_guarded(folder / "link/file.json"); }), linked);
    EXPECT_EQ(error_of([&] { write_file_atomically(folder / "link/new/a.json", ""); }), linked);
    EXPECT_EQ(
        error_of([&] { write_file_atomically(folder / "new/../a.json", ""); }), "数据路径不能包含上级目录");
    EXPECT_FALSE(fs::exists(folder / "new"));
}

TEST(Files, ReadersTellMissingFromDamaged)
{
    const TemporaryFolder folder;
    put_file(folder / "marked.json", "\xEF\xBB\xBF {\"a\":1}\n");
    EXPECT_EQ(read_json_guarded(folder / "marked.json"), Json({{"a", 1}}));
    for (const char* text : {"", "{", "{} {}"}) {
        put_file(folder / "damaged.json", text);
        const std::string error = error_of([&] { read_json_guarded(folder / "damaged.json"); });
        EXPECT_THAT(error, StartsWith("本机数据文件损坏，已停止读取: ")) << text;
    }
    try {
        read_json_guarded(folder / "none/none.json");
        ADD_FAILURE();
    } catch (const InternalError& error) {
        EXPECT_TRUE(is_not_found_error(error));
    }
}

TEST(Files, WritesReplaceInOneStepAndLeaveNothingBehind)
{
    const TemporaryFolder folder;
    const fs::path path = folder / "new/folders/a.json";
    write_json_file(path, {{"b", 1}, {"a", "甲/"}, {"C", 1.0}});
    EXPECT_EQ(file_text(path), R"({"C":1.0,"a":"甲/","b":1})");
    const FileIdentity written = write_file_atomically(path, "2");
    EXPECT_EQ(identify_file(path), written);

    // A folder cannot be replaced by a file: the rename fails.
    fs::create_directories(folder / "new/folders/taken/x");
    EXPECT_NE(error_of([&] { write_file_atomically(folder / "new/folders/taken", "3"); }), "");
    EXPECT_THAT(DataFolder(folder / "new/folders").names(), UnorderedElementsAre("a.json", "taken"));
    EXPECT_EQ(file_text(path), "2");
}

TEST(Files, AFolderIsCheckedOnceAndItsFilesReadFromIt)
{
    const TemporaryFolder folder;
    put_file(folder / "jobs/a.json", "[1]");
    fs::create_symlink(folder / "jobs/a.json", folder / "jobs/link.json");
    const DataFolder jobs(folder / "jobs");
    EXPECT_THAT(jobs.names(), UnorderedElementsAre("a.json", "link.json"));
    EXPECT_EQ(jobs.read_json("a.json"), Json({1}));
    EXPECT_EQ(error_of([&] { jobs.read_json("link.json"); }), "数据路径不能包含链接：link.json");
    EXPECT_TRUE(DataFolder(folder / "none").names().empty());
}

TEST(Digests, AreKeptWhileTheFileStaysTheSame)
{
    const TemporaryFolder folder;
    DigestTable table;
    put_file(folder / "a", "abc");
    const std::string digest = table.digest(folder / "a");
    EXPECT_EQ(digest, "ba7816bf8f01cfea414140de5dae2223b00361a396177a9cb410ff61f20015ad");
    write_file_atomically(folder / "a", "abd");
    EXPECT_NE(table.digest(folder / "a"), digest);
    fs::remove(folder / "a");
    EXPECT_NE(error_of([&] { table.digest(folder / "a"); }), "");
}

}
