#include <chrono>
#include <csignal>
#include <future>
#include <thread>

#include <gtest/gtest.h>

#include "support/server.h"

namespace {

namespace fs = std::filesystem;
using namespace std::chrono_literals;

/// The program with a tool that never comes to an end by itself.
struct EndlessTool : testing::Test {
    EndlessTool()
    {
        put_file(folder / "tool", "#!/bin/sh\necho $$ > '" + id_file.string() + "'\nexec sleep 1000\n");
        const Json manifest{{"release", "r"}, {"platform", "p"}, {"executable", "tool"},
            {"url", "file://" + (folder / "tool").string()}};
        put_file(folder / "manifest.json", manifest.dump());
        server.emplace(std::vector<std::string>(),
            std::vector<std::string>{"LUMETRA_MEDIA_MANIFEST=" + (folder / "manifest.json").string()});

        EXPECT_EQ(server->send("POST", "/api/desktop/media", nullptr).status, 202);
        while (parse_json(server->get("/api/desktop/media").body)["ready"] != true)
            std::this_thread::sleep_for(1ms);
        const auto canvas = parse_json(server->send("POST", "/api/ai-canvases", Json::object()).body);
        canvas_path = "/api/ai-canvases/" + canvas["canvas"]["id"].get<std::string>();
        const http::FormField file{"file", "sound", "a.mp3", "audio/mpeg"};
        const auto asset = server->send(
            {.method = "POST", .url = canvas_path + "/assets", .body = std::vector<http::FormField>{file}});
        trim = {
            {"action", "trim"}, {"start", 0}, {"end", 1}, {"assetId", parse_json(asset.body)["asset"]["id"]}};
    }

    /// Waits for the tool, then goes away without the answer.
    void ask_and_leave()
    {
        http::Call call{.method = "POST",
            .url = canvas_path + "/media",
            .headers = {{"content-type", "application/json"}},
            .body = trim.dump()};
        call.cancelled = [&] { return file_text(id_file).ends_with('\n'); };
        EXPECT_THROW(server->send(std::move(call)), http::CallError);
    }

    /// A process that is still to be collected by its parent has no command line any more.
    bool ends_soon() const
    {
        const std::string id = std::to_string(std::stoi(file_text(id_file)));
        for (const auto end = std::chrono::steady_clock::now() + 10s;
            std::chrono::steady_clock::now() < end;) {
            if (file_text("/proc/" + id + "/cmdline").empty()) return true;
            std::this_thread::sleep_for(10ms);
        }
        return false;
    }

    const TemporaryFolder folder;
    const fs::path id_file = folder / "id";
    std::optional<support::Server> server;
    std::string canvas_path;
    Json trim;
};

TEST_F(EndlessTool, EndsWhenItsClientLeaves)
{
    ask_and_leave();
    EXPECT_TRUE(ends_soon());
    while (parse_json(server->get("/api/desktop/activity").body)["activeRequests"] != 0)
        std::this_thread::sleep_for(1ms);
    EXPECT_TRUE(fs::is_empty(server->data_root() / "media-temp"));
}

TEST_F(EndlessTool, EndsWithTheProgram)
{
    const auto asked = std::async(std::launch::async,
        [&] { EXPECT_THROW(server->send("POST", canvas_path + "/media", trim), http::CallError); });
    while (!file_text(id_file).ends_with('\n')) std::this_thread::sleep_for(1ms);
    ::kill(server->process().id(), SIGKILL);
    EXPECT_TRUE(ends_soon());
}

}
