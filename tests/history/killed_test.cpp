/*
 * Kills a running server with SIGKILL in the midst of a deletion, starts it again on the same
 * profile and checks that the deletion was either completed or did not happen. The fixture writes
 * works, canvases and files straight into the server's data folder, and kill_at_change watches one
 * path there to choose the moment of the kill. After the restart the background of the new process
 * may still have work to do, so the checks poll for a limited time. Each round uses new victims,
 * because the earlier ones may be gone.
 */
#include <csignal>
#include <future>
#include <thread>

#include <gtest/gtest.h>

#include "base/ids.h"
#include "store/app_data.h"
#include "store/files.h"
#include "support/app_data.h"
#include "support/canvas.h"
#include "support/server.h"

namespace {

namespace fs = std::filesystem;

/// A work, a canvas and a work that the canvas has produced, each with a file; and a file that the first work
/// shares with one that stays.
struct Victims {
    std::string work = new_uuid();
    std::string canvas = new_uuid();
    std::string canvas_work = new_uuid();
    std::string media = new_uuid();

    std::string work_file() const { return "generated/" + work + ".png"; }
    std::string shared_file() const { return "uploads/" + work + ".png"; }
    std::string canvas_work_file() const { return "generated/" + canvas_work + ".png"; }
    std::string canvas_file() const { return "ai-canvases/" + canvas + ".json"; }
    std::string canvas_folder() const { return "ai-canvases/" + canvas; }
    std::string media_file() const { return canvas_folder() + "/assets/" + media + ".png"; }
};

class KilledDeletion : public testing::Test {
protected:
    KilledDeletion()
    {
        server_->get("/api/history"); // makes the user
        Json document = data();
        // Needs the request above: without a user there would be nothing to dereference.
        user_ = *find_local_user_id(document);
        // So many that the program needs some time between two steps.
        for (int i = 0; i < 2000; ++i) add_work(document, new_uuid(), {"generated/other.png"});
        save(document);
    }

    Json data() const { return read_json_guarded(root() / "app-data.json"); }
    void save(const Json& document) const { write_json_file(root() / "app-data.json", document); }
    fs::path root() const { return server_->data_root(); }

    void add_work(Json& document, const std::string& id, const std::vector<std::string>& files) const
    {
        // The long prompt makes the document big: 2000 works with 500 characters each come to more
        // than 1,000,000 characters that have to be written at every change.
        document["generations"].push_back({{"id", id}, {"userId", user_}, {"prompt", std::string(500, 'x')}});
        for (const std::string& file : files) {
            document["assets"].push_back({{"id", new_uuid()}, {"generationId", id}, {"filePath", file}});
            // Several works may name the same file, which is put there only once.
            if (!fs::exists(root() / file)) put_file(root() / file, file);
        }
    }

    Victims add_victims() const
    {
        const Victims victims;
        Json document = data();
        add_work(document, victims.work, {victims.work_file(), victims.shared_file()});
        // This second work stays and is the reason why the shared file has to survive.
        add_work(document, new_uuid(), {victims.shared_file()});
        add_work(document, victims.canvas_work, {victims.canvas_work_file()});
        save(document);
        Json canvas = new_canvas_document(user_, nullptr);
        // The document has an id of its own at first. It must match the file name and the canvasId
        // of the job below.
        canvas["id"] = victims.canvas;
        write_json_file(root() / victims.canvas_file(), canvas);
        // Only this job ties the work to the canvas. The canvas document itself does not name it.
        write_json_file(root() / victims.canvas_folder() / "jobs" / (new_uuid() + ".json"),
            {{"ownerId", user_}, {"canvasId", victims.canvas}, {"generationId", victims.canvas_work},
                {"status", "completed"}});
        put_file(root() / victims.media_file(), "media");
        return victims;
    }

    /// Ends the program as soon as the file or folder changes, and starts it again.
    void kill_at_change(const std::string& deleted, const fs::path& watched)
    {
        // Taken before the request goes out; a later look might already see the changed file and
        // then wait for another change.
        const auto before = identify_file(watched);
        // The request blocks until it is answered or the connection breaks, so it runs beside the
        // loop that watches. The kill normally breaks it off, and that error is expected.
        auto answer = std::async(std::launch::async, [&] {
            try {
                server_->send({.method = "DELETE", .url = "/api/history/" + deleted});
            } catch (const http::CallError&) {
            }
        });
        // Polls without a pause to strike as close to the change as possible. It also ends when
        // the answer is there, so a path that does not change cannot hang the test.
        while (identify_file(watched) == before
            && answer.wait_for(std::chrono::seconds(0)) != std::future_status::ready) { }
        ::kill(server_->process().id(), SIGKILL);
        // The request still uses server_, which is replaced below, so it has to end first.
        answer.get();
        // The new Server is built before the old object is destroyed. Without waiting here, two
        // processes could work on one profile.
        server_->process().wait();
        server_ = std::make_unique<support::Server>(folder_ / "profile");
    }

    /// Whether it has ended, or has not begun.
    bool is_deletion_over(const Victims& victims) const
    {
        const Json canvas = read_json_guarded(root() / victims.canvas_file());
        // A canvas that is marked as deleted but lacks worksRemoved is caught halfway. No mark at
        // all means that the kill came before the deletion took hold.
        return !get_json_flag(canvas, "historyDeleted") || get_json_flag(canvas, "worksRemoved");
    }

    void await_deletion(const Victims& victims) const
    {
        for (int i = 0; i < 1000 && !is_deletion_over(victims); ++i) {
            std::this_thread::sleep_for(std::chrono::milliseconds(10));
        }
        EXPECT_TRUE(is_deletion_over(victims));
    }

    bool has(const std::string& file) const { return fs::exists(root() / file); }

    /// The row of a work and its file come and go together, at the latest when the background is done.
    void expect_whole_or_gone(const std::string& work, const std::string& file) const
    {
        // The row is read once and decides what is right; then the file gets up to 10 seconds to
        // follow it.
        const bool has_row = has_generation(data(), work);
        for (int i = 0; i < 1000 && has(file) != has_row; ++i) {
            std::this_thread::sleep_for(std::chrono::milliseconds(10));
        }
        EXPECT_EQ(has(file), has_row);
    }

    TemporaryFolder folder_;
    // Must stand after folder_, which its initializer uses. Members are destroyed in reverse, so
    // the server goes before its folder.
    std::unique_ptr<support::Server> server_ = std::make_unique<support::Server>(folder_ / "profile");
    std::string user_;
};

TEST_F(KilledDeletion, OfAWorkIsFinishedOrHasNotHappened)
{
    // Made in advance so that the first change to the folder is an entry that comes into it, not
    // its own creation.
    fs::create_directories(root() / "history-storage-cleanup");
    for (const char* watched : {"history-storage-cleanup", "app-data.json", "generated"}) {
        SCOPED_TRACE(watched);
        const Victims victims = add_victims();
        kill_at_change(victims.work, root() / watched);
        expect_whole_or_gone(victims.work, victims.work_file());
        EXPECT_TRUE(has(victims.shared_file()));
    }
}

TEST_F(KilledDeletion, OfACanvasIsFinishedOrHasNotHappened)
{
    // Functions, because the paths contain the ids of victims that are made anew in each round.
    // The cleanup file does not exist at first, so there its appearance is the change.
    const std::function<fs::path(const Victims&)> moments[] = {
        [&](const Victims& victims) { return root() / victims.canvas_file(); },
        [&](const Victims& victims) { return root() / victims.media_file(); },
        [&](const Victims& victims) { return root() / victims.canvas_folder() / "storage-cleanup.json"; },
        [&](const Victims&) { return root() / "app-data.json"; },
        [&](const Victims& victims) { return root() / victims.canvas_work_file(); },
    };
    for (const auto& moment : moments) {
        const Victims victims = add_victims();
        SCOPED_TRACE(moment(victims));
        kill_at_change(victims.canvas, moment(victims));
        await_deletion(victims);
        const Json canvas = read_json_guarded(root() / victims.canvas_file());
        // The flag in the canvas decides for all the rest: the media, the file of the produced
        // work and its row must be there together or be gone together.
        const bool deleted = get_json_flag(canvas, "historyDeleted");
        EXPECT_EQ(has(victims.media_file()), !deleted);
        EXPECT_EQ(has(victims.canvas_work_file()), !deleted);
        EXPECT_EQ(has_generation(data(), victims.canvas_work), !deleted);
        EXPECT_TRUE(has(victims.work_file()));
    }
}

// The canvas is marked as deleted and cleaned, but without worksRemoved. The start alone has to
// remove its work, since no request is sent afterwards.
TEST_F(KilledDeletion, WhatOlderVersionsHaveLeftGoesAtTheNextStart)
{
    const Victims victims = add_victims();
    Json canvas = read_json_guarded(root() / victims.canvas_file());
    canvas.update({{"historyDeleted", true}, {"storageCleanupComplete", true}});
    write_json_file(root() / victims.canvas_file(), canvas);
    // Resets first because a plain assignment would build the new Server while the old one still
    // holds the profile.
    server_.reset();
    server_ = std::make_unique<support::Server>(folder_ / "profile");
    await_deletion(victims);
    EXPECT_FALSE(has(victims.canvas_work_file()));
    EXPECT_FALSE(has_generation(data(), victims.canvas_work));
    EXPECT_TRUE(has(victims.work_file()));
}

}
