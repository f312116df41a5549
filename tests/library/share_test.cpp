#include <chrono>
#include <thread>

#include <fcntl.h>
#include <sys/mount.h>
#include <sys/stat.h>

#include "base/descriptor.h"
#include "library/share.h"
#include "library_api.h"
#include "support/refusal.h"
#include "support/small_disk.h"

namespace {

namespace fs = std::filesystem;
using namespace std::chrono_literals;

constexpr const char* full_text = "共享资源库所在磁盘已满，请联系管理它的人扩容";

/// Asks again until it is so, or for ten seconds.
template <class Condition>
bool comes_true(const Condition& condition)
{
    for (int i = 0; i < 2000; ++i) {
        if (condition()) return true;
        std::this_thread::sleep_for(5ms);
    }
    return false;
}

/// A share whose server has stopped answering: every call to the folder hangs until this ends.
class SilentShare {
public:
    explicit SilentShare(const fs::path& path)
        : path_(path)
        , server_(::open("/dev/fuse", O_RDWR | O_CLOEXEC))
        , is_there(server_ >= 0
              && ::mount("silent", path.c_str(), "fuse", 0,
                     ("fd=" + std::to_string(server_) + ",rootmode=40000,user_id=0,group_id=0").c_str())
                  == 0)
    {
    }
    ~SilentShare()
    {
        if (server_ >= 0) ::close(server_);
        if (is_there) ::umount2(path_.c_str(), MNT_DETACH);
    }

private:
    const fs::path path_;
    const int server_;

public:
    const bool is_there;
};

struct LibraryShare : LibraryApi {
    /// Shortens the wait for what does not answer.
    static void make_impatient(Installation& installation, const fs::path& library)
    {
        installation.state.shared<ShareWorkers>().get(library)->patience = 300ms;
    }

    static Answer publish_picture(Installation& installation, const Json& picture)
    {
        return installation.send("POST", "publish",
            {{"kind", "media"}, {"title", "图"}, {"canvasId", installation.canvas["id"]},
                {"assetId", picture["id"]}});
    }

    /// What became of each item.
    static Json change_items(Installation& installation, const char* action, const Json& items)
    {
        Json entries = Json::array();
        for (const Json& item : items) {
            entries.push_back({{"id", item["id"]}, {"updatedAt", item["updatedAt"]}});
        }
        return installation.send("POST", "items/batch", {{"action", action}, {"items", entries}})
            .body["results"];
    }
};

TEST(ShareWorker, AStepIsGivenUpOnlyWhenNothingMoves)
{
    ShareWorker worker;
    worker.patience = 200ms;
    const int moves = worker.run([](const auto& progress) {
        int count = 0;
        for (; count < 20; ++count) {
            std::this_thread::sleep_for(30ms);
            progress->moved();
        }
        return count;
    });
    EXPECT_EQ(moves, 20);

    std::promise<void> share_is_back;
    std::promise<bool> went_on;
    std::future<bool> answer = went_on.get_future();
    const auto hang
        = [back = share_is_back.get_future().share(),
              went_on = std::make_shared<std::promise<bool>>(std::move(went_on))](const auto& progress) {
              back.wait();
              try {
                  progress->moved();
                  went_on->set_value(true);
              } catch (const InternalError&) {
                  went_on->set_value(false);
              }
          };
    const std::string unreachable = std::string("400  ") + unreachable_text;
    EXPECT_EQ(refusal_of([&] { worker.run(hang); }), unreachable);
    worker.patience = 1h;
    EXPECT_EQ(refusal_of([&] { worker.run([](const auto&) { FAIL(); }); }), unreachable);
    share_is_back.set_value();
    EXPECT_FALSE(answer.get());
    EXPECT_TRUE(comes_true([&] { return refusal_of([&] { worker.run([](const auto&) { }); }).empty(); }));
}

TEST(ShareWorker, AStepThatNobodyWaitsForIsGivenUp)
{
    ShareWorker worker;
    std::atomic<bool> is_unwanted = false;
    const auto step = [&](const auto& progress) {
        for (int i = 0; i < 1000; ++i) {
            std::this_thread::sleep_for(5ms);
            progress->moved();
            is_unwanted = true;
        }
        ADD_FAILURE() << "it ran to its end";
    };
    EXPECT_NE(refusal_of([&] { worker.run(step, [&] { return is_unwanted.load(); }); }), "");
    EXPECT_EQ(refusal_of([&] { worker.run([](const auto&) { }); }), "") << "the share answers";
}

/// Users with accounts of their own work in one folder, whatever their umask.
TEST_F(LibraryShare, WhatIsMadeHasTheRightsOfItsFolder)
{
    const auto rights = [](const fs::path& path) {
        struct stat status;
        EXPECT_EQ(::lstat(path.c_str(), &status), 0) << path;
        return std::pair(status.st_mode & 07777, status.st_gid);
    };
    constexpr gid_t group = 4321;
    const fs::path studio = folder / "studio", library = studio / "new/library";
    fs::create_directory(studio);
    if (::chown(studio.c_str(), -1, group) != 0) GTEST_SKIP() << "this user cannot use another group";
    ASSERT_EQ(::chmod(studio.c_str(), 02770), 0);
    const mode_t umask = ::umask(077);
    EXPECT_EQ(anna.connect(library, "安娜").status, 200);
    const Json item = anna.publish_template(anna.put_picture());
    ::umask(umask);

    const std::string id = item["id"], picture = item["cover"];
    const fs::path folders[] = {studio / "new", library, library / "items", library / "assets"};
    const fs::path files[] = {library / "library-manifest.json", library / "items" / (id + ".json"),
        library / "assets" / picture, library / "thumbs" / (picture.substr(0, 64) + ".webp")};
    const auto check = [&] {
        for (const fs::path& path : folders) EXPECT_EQ(rights(path), std::pair(02770u, group)) << path;
        for (const fs::path& path : files) EXPECT_EQ(rights(path), std::pair(0660u, group)) << path;
    };
    check();

    // As older versions have left it, among files of others.
    for (const fs::path& path : files) {
        ASSERT_EQ(::chown(path.c_str(), -1, 0), 0);
        ASSERT_EQ(::chmod(path.c_str(), 0600), 0);
    }
    ASSERT_EQ(::chmod((library / "items").c_str(), 0700), 0);
    const std::string hash(64, 'a');
    put_file(folder / "outside", "");
    fs::create_symlink(folder / "outside", library / "assets" / (hash + ".png"));
    fs::create_hard_link(folder / "outside", library / "assets" / (hash + ".jpg"));
    put_file(library / "assets/notes.txt", "");
    put_file(library / "assets" / (hash + ".mp4"), "");
    ASSERT_EQ(::chown((library / "assets" / (hash + ".mp4")).c_str(), 1234, -1), 0);
    const fs::path others[]
        = {folder / "outside", library / "assets/notes.txt", library / "assets" / (hash + ".mp4")};
    for (const fs::path& path : others) ASSERT_EQ(::chmod(path.c_str(), 0600), 0);
    EXPECT_EQ(anna.connect(library, "安娜").status, 200);
    EXPECT_EQ(anna.get("items").body["total"], 1);
    EXPECT_TRUE(comes_true([&] {
        return std::ranges::all_of(files, [&](const fs::path& path) { return rights(path).first == 0660; });
    }));
    check();
    for (const fs::path& path : others) EXPECT_EQ(rights(path).first, 0600u) << path;
}

TEST_F(LibraryShare, AShareThatStopsAnsweringHoldsNobodyUp)
{
    const Json picture = anna.put_picture();
    const Json items{anna.publish_prompt("a"), anna.publish_prompt("b")};
    const fs::path other = folder / "other";
    make_impatient(anna, root);
    for (const char* name : {"assets", "items"}) {
        ASSERT_TRUE(comes_true([&] { return anna.connect(root, "安娜").status == 200; }));
        const SilentShare silent(root / name);
        if (!silent.is_there) GTEST_SKIP() << "this user cannot mount a share";
        const auto start = std::chrono::steady_clock::now();
        if (name == std::string("assets"))
            EXPECT_EQ(publish_picture(anna, picture), refusal(400, unreachable_text));
        else
            for (const Json& result : change_items(anna, "delete", items))
                EXPECT_EQ(result["reason"], unreachable_text);
        EXPECT_EQ(anna.get("items"), refusal(400, unreachable_text));
        EXPECT_EQ(anna.connect(root, "安娜"), refusal(400, unreachable_text));

        // What hangs there is no matter of another folder.
        ASSERT_EQ(anna.connect(other, "安娜").status, 200);
        const Json item = anna.publish_prompt("c");
        EXPECT_EQ(change_items(anna, "delete", Json::array({item}))[0]["ok"], true);
        EXPECT_LT(std::chrono::steady_clock::now() - start, 4s);
    }
    EXPECT_TRUE(comes_true([&] { return anna.connect(root, "安娜").status == 200; }));
    EXPECT_EQ(anna.get("items").body["total"], 2);
    EXPECT_EQ(publish_picture(anna, picture).status, 200);
}

TEST_F(LibraryShare, NothingLandsBelowTheMountPointOfAShareThatIsGone)
{
    const support::SmallDisk disk(64);
    if (!disk.is_there) GTEST_SKIP() << "this user cannot mount a disk";
    const fs::path share = folder / "share";
    fs::create_directory(share);
    ASSERT_EQ(::mount(disk.folder.path().c_str(), share.c_str(), nullptr, MS_BIND, nullptr), 0);
    ASSERT_EQ(anna.connect(share, "安娜").status, 200);

    Json ids = Json::array();
    for (std::uint32_t i = 0; i < 40; ++i) ids.push_back(anna.put_picture(i << 8 | 0xFF)["id"]);
    const Json graph{{"nodes", {{{"id", "n"}, {"kind", "image-display"}, {"assetIds", ids}}}}};
    Answer answer;
    std::thread publication([&] {
        answer = anna.send("POST", "publish",
            {{"kind", "template"}, {"canvasId", anna.canvas["id"]}, {"title", "a"}, {"graph", graph}});
    });
    EXPECT_TRUE(comes_true([&] { return !fs::is_empty(disk.folder / "assets"); }));
    EXPECT_EQ(::umount2(share.c_str(), MNT_DETACH), 0);
    publication.join();
    EXPECT_EQ(anna.get("items"), refusal(400, unreachable_text));
    EXPECT_TRUE(fs::is_empty(share));

    // It went where the others find it, or it says that it did not.
    ASSERT_EQ(ben.connect(disk.folder.path(), "Ben").status, 200);
    EXPECT_EQ(ben.get("items").body["total"], answer.status == 200 ? 1 : 0);
}

TEST_F(LibraryShare, AFullDiskIsToldAsSuch)
{
    const support::SmallDisk disk(2);
    if (!disk.is_there) GTEST_SKIP() << "this user cannot mount a disk";
    const fs::path share = disk.folder / "library";
    ASSERT_EQ(anna.connect(share, "安娜").status, 200);
    const Json item = anna.publish_prompt("a");
    const Json picture = anna.put_picture();
    disk.fill();
    EXPECT_EQ(publish_picture(anna, picture), refusal(400, full_text));
    EXPECT_EQ(anna.send("POST", "items/" + get_json_str(item, "id") + "/metadata", {{"title", "b"}}),
        refusal(400, full_text));
    EXPECT_EQ(change_items(anna, "delete", Json::array({item}))[0]["reason"], full_text);
    EXPECT_EQ(anna.connect(share, "安娜"), refusal(400, full_text));
    EXPECT_TRUE(fs::is_empty(share / "assets"));
    disk.make_room();
    EXPECT_EQ(publish_picture(anna, picture).status, 200);
    EXPECT_EQ(anna.get("items").body["total"], 2);
}

/// Opening a pipe waits for whoever writes to it.
TEST_F(LibraryShare, PipesAndEndlessFilesHoldNobodyUp)
{
    const Json item = anna.publish_template(anna.put_picture());
    const fs::path cover = root / "assets" / get_json_str(item, "cover");
    const std::string asset = "asset/" + cover.stem().string() + "?ext=png";
    fs::remove(cover);
    for (const fs::path& pipe : {root / "items" / (new_uuid() + ".json"), cover}) {
        ASSERT_EQ(::mkfifo(pipe.c_str(), 0600), 0);
    }
    make_impatient(anna, root);
    EXPECT_EQ(anna.get("items").body["total"], 1);
    EXPECT_EQ(anna.get(asset), refusal(400, damaged_text));
    EXPECT_EQ(anna.send("POST", "import", {{"id", item["id"]}, {"canvasId", anna.canvas["id"]}}),
        refusal(400, damaged_text));

    const fs::path manifest = root / "library-manifest.json";
    fs::resize_file(manifest, 1ull << 40);
    EXPECT_EQ(anna.get("items"), refusal(400, damaged_text));
    EXPECT_EQ(anna.connect(root, "安娜"), refusal(400, damaged_text));
    fs::remove(manifest);
    ASSERT_EQ(::mkfifo(manifest.c_str(), 0600), 0);
    EXPECT_EQ(anna.get("items"), refusal(400, damaged_text));
}

TEST_F(LibraryShare, WhatWritesHaveLeftBehindIsRemovedAfterADay)
{
    const auto put = [&](const fs::path& name, std::chrono::hours age) {
        put_file(root / name, "x");
        fs::last_write_time(root / name, fs::file_time_type::clock::now() - age);
        return root / name;
    };
    const std::string ending = "." + new_uuid() + ".tmp";
    const fs::path old[] = {put("assets/.a.png" + ending, 25h), put("items/.b.json" + ending, 25h)};
    const fs::path kept[] = {put("assets/.c.png" + ending, 23h), put("assets/d.png", 25h),
        put("assets/.notes", 25h), put("thumbs/e" + ending, 25h)};
    EXPECT_EQ(anna.get("items").status, 200);
    for (const fs::path& file : old) EXPECT_TRUE(comes_true([&] { return !fs::exists(file); })) << file;
    for (const fs::path& file : kept) EXPECT_TRUE(fs::exists(file)) << file;
}

/// One installation on two machines, or with two windows.
TEST_F(LibraryShare, AnItemNeverLiesUnderBothNames)
{
    const Json item = anna.publish_prompt("a");
    const std::string id = item["id"];
    fs::copy_file(anna.state.app_dir / "storage.json", ben.state.app_dir / "storage.json",
        fs::copy_options::overwrite_existing);
    const auto change = [&](Installation& installation) {
        for (int i = 0; i < 100; ++i) {
            for (const char* action : {"delete", "restore"}) {
                const std::string view = action == std::string("delete") ? "items" : "items?deleted=1";
                change_items(installation, action, installation.get(view).body["items"]);
            }
            installation.send("POST", "items/" + id + "/metadata", {{"title", std::to_string(i)}});
        }
    };
    std::thread other([&] { change(ben); });
    change(anna);
    other.join();
    EXPECT_NE(fs::exists(item_file(item)), fs::exists(item_file(item, ".deleted")));
    EXPECT_EQ(count_files("items"), 1u);
}

}
