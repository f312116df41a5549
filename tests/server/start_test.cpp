/*
 * Starts the whole program on temporary folders and checks what a start creates, takes over,
 * refuses and reports. support::Server stands for a start that succeeds, support::Process for one
 * whose exit code and error text matter. Many tests start several programs in turn on one profile,
 * which works only if the one before has ended, so scopes and temporaries decide when that
 * happens. Tests that need a full or read-only disk mount a small one and are skipped where this
 * is not allowed.
 */
#include "server/start.h"

#include <chrono>
#include <fstream>
#include <thread>

#include <fcntl.h>
#include <gmock/gmock.h>
#include <gtest/gtest.h>
#include <sys/file.h>

#include "base/descriptor.h"
#include "http/server.h"
#include "support/server.h"
#include "support/small_disk.h"

namespace {

namespace fs = std::filesystem;
using namespace std::chrono_literals;
using testing::HasSubstr;
using testing::Not;

TEST(Start, ServesThePageAndTheHealthBehindTheGuard)
{
    support::Server server;
    const auto health = server.get("/api/desktop/health");
    EXPECT_EQ(health.status, 200);
    EXPECT_EQ(health.body, R"({"app":"marvellum-desktop","runtime":"native"})");
    EXPECT_EQ(server.get("/api/desktop/activity").body, R"({"activeRequests":0,"pendingJobs":0})");
    EXPECT_EQ(server.get("/api/nothing").body, R"({"error":"接口不存在"})");
    EXPECT_THAT(server.get("/settings").body, HasSubstr("window.__LUMETRA__={"));
    // Sent without the token, which support::Server adds to its own requests.
    EXPECT_EQ(http::send({.url = server.origin() + "/api/desktop/health"}).status, 403);

    // 9 MiB, or 9,437,184 bytes, which is more than this address accepts.
    const std::string large(9 << 20, 'x');
    const auto refused = server.send({.method = "POST",
        .url = "/api/shared-library/publish",
        .headers = {{"content-type", "application/json"}},
        .body = large});
    EXPECT_EQ(refused.status, 413);

    EXPECT_THAT(file_text(server.profile() / "storage.json"), HasSubstr("\"pendingDataRoot\":null"));
    EXPECT_TRUE(std::filesystem::is_directory(server.data_root()));
    EXPECT_TRUE(std::filesystem::is_directory(server.profile() / "exports"));
}

TEST(Start, TakesItsPlaceFromTheArguments)
{
    const TemporaryFolder folder;
    const std::string ready = folder / "new/ready.json";
    std::string port;
    {
        // Port 0 lets the system choose. The server is gone at the end of the block, so the number
        // can be used again below.
        const http::Server free_port(0);
        port = std::to_string(free_port.port());
    }
    // Only the first of two counts, and a value is what follows, whatever it looks like.
    support::Process program("lumetra",
        {"--ready-file", ready, "--profile", folder / "a/../b", "--profile", "/nowhere", "--port",
            "+0" + port, "--session-token", "--headless", "--session-token"});
    // "--headless" is taken as the value of "--session-token" and has only 10 characters. The
    // program stops before it writes the ready file.
    EXPECT_EQ(program.wait(), 1) << "the token is too short";
    EXPECT_THAT(program.errors(), "会话令牌至少需要 32 个字符\n");
    EXPECT_FALSE(std::filesystem::exists(ready));

    // A plus sign and a leading zero are accepted: "+051234" means port 51234.
    support::Server server(folder / "b", {"--port", "+0" + port});
    EXPECT_EQ(server.origin(), "http://127.0.0.1:" + port);
}

TEST(Start, KeepsItsTokenToItself)
{
    const std::string token(40, 't');
    const TemporaryFolder folder;
    const fs::path ready = folder / "ready.json";
    support::Process program("lumetra",
        {"--headless", "--profile", folder / "profile", "--ready-file", ready},
        {"LUMETRA_SESSION_TOKEN=" + token});
    while (!fs::exists(ready) && !program.has_ended()) std::this_thread::sleep_for(1ms);
    // Read as soon as it exists, so the program must not let the file appear before it is
    // complete.
    const std::string origin = parse_json(file_text(ready)).at("origin");
    // The token in the address proves the request, and the page then carries the token for its
    // script.
    const auto page = http::send({.url = origin + "/?desktopToken=" + token});
    EXPECT_THAT(page.body, HasSubstr(token));

    // Another program on this machine may know the cookie.
    const std::string cookie(page.headers.get("set-cookie").value());
    EXPECT_THAT(cookie, Not(HasSubstr(token)));
    // With the cookie alone the page still opens, but without the script that contains the token.
    const auto again = http::send(
        {.url = origin + "/settings", .headers = {{"cookie", cookie.substr(0, cookie.find(';'))}}});
    EXPECT_THAT(again.body, HasSubstr("</html>"));
    EXPECT_THAT(again.body, Not(HasSubstr("__LUMETRA__")));

    setenv("LUMETRA_SESSION_TOKEN", token.c_str(), 1);
    EXPECT_EQ(take_session_token({"lumetra"}), token);
    EXPECT_EQ(std::getenv("LUMETRA_SESSION_TOKEN"), nullptr) << "other programs would inherit it";
    // Neither an argument nor the variable is left, so another token is returned.
    EXPECT_NE(take_session_token({"lumetra"}), token);
}

TEST(Start, TakesTheSamePortAgainUnlessItIsTaken)
{
    const TemporaryFolder folder;
    std::string origin;
    for (int i = 0; i < 3; ++i) {
        support::Server server(folder / "profile");
        // The first start has nothing to compare with. Each server ends with its turn of the loop,
        // which frees the port for the next.
        if (i > 0) {
            EXPECT_EQ(server.origin(), origin);
        }
        origin = server.origin();
    }
    // Holds the remembered port. The program then moves to another one instead of failing, as it
    // does for a port given by "--port".
    const http::Server other(std::uint16_t(std::stoi(origin.substr(origin.rfind(':') + 1))));
    EXPECT_NE(support::Server(folder / "profile").origin(), origin);
}

TEST(Start, ClearsWhatWasLeftOfWorkOnSoundAndFilms)
{
    const TemporaryFolder folder;
    fs::path left;
    {
        // Ends with the block, with the unfinished file left in place for the next start to find.
        const support::Server server(folder / "profile");
        left = server.data_root() / "media-temp/cut off/clip.mp4";
        put_file(left, "half");
    }
    const support::Server server(folder / "profile");
    EXPECT_FALSE(fs::exists(left.parent_path()));
}

TEST(Start, ASecondOneOnTheSameFoldersSaysWhichIsInUse)
{
    const TemporaryFolder folder;
    const support::Server first(folder / "a");
    // This profile is free, but its data folder is the one the first program uses, so the message
    // must name the data folder.
    put_file(folder / "b/storage.json", json_value_to_string({{"dataRoot", first.data_root()}}));
    // Of a program on another computer a network folder shows only the locked file.
    const fs::path shared = folder / "c";
    fs::create_directories(shared);
    // A lock by flock belongs to the opened file, so the one held here shuts out the other process
    // just as a program would.
    const Descriptor elsewhere(::open((shared / ".in-use").c_str(), O_RDWR | O_CREAT | O_CLOEXEC, 0600));
    ASSERT_EQ(::flock(elsewhere, LOCK_EX), 0);
    const std::pair<const char*, fs::path> cases[]
        = {{"a", folder / "a"}, {"b", first.data_root()}, {"c", shared}};
    for (const auto& [profile, in_use] : cases) {
        support::Process second("lumetra", {"--headless", "--profile", folder / profile});
        EXPECT_EQ(second.wait(), 1);
        EXPECT_EQ(second.errors(),
            "另一个正在运行的程序正在使用此目录，请先退出它（也可能在另一台电脑上）：" + in_use.string()
                + "\n");
    }
    // The refused starts have not disturbed the program that was there first.
    EXPECT_EQ(first.get("/api/desktop/health").status, 200);
}

TEST(Start, OthersCannotLookIntoNewFolders)
{
    const support::Server server;
    // Compared as a whole: the owner has all rights, and neither group nor others have any.
    for (const fs::path& folder : {server.profile(), server.data_root()})
        EXPECT_EQ(fs::status(folder).permissions(), fs::perms::owner_all) << folder;
}

TEST(Start, WorksOnAFullDiskAndOnOneThatCannotBeWritten)
{
    const support::SmallDisk disk(8);
    if (!disk.is_there) GTEST_SKIP() << "this user cannot mount a disk";
    const fs::path profile = disk.folder / "profile";
    std::string path;
    {
        support::Server server(profile);
        server.send("POST", "/api/ai-canvases", Json::object());
        // The second of two canvases. Only this one is deleted from the history below.
        const Json canvas
            = parse_json(server.send("POST", "/api/ai-canvases", Json::object()).body)["canvas"];
        path = "/api/ai-canvases/" + get_json_str(canvas, "id");
    }
    // Has to be written before the disk is filled, as there is no room for it afterwards.
    put_file(profile / "data/media-posters/a.jpg", std::string(200'000, 'x'));
    disk.fill();
    {
        support::Server server(profile);
        EXPECT_EQ(server.get(path).status, 200);
        // Deleting must work on a full disk, since it is a way to get room again. The canvas is
        // gone at once.
        const auto answer = server.send(
            "PATCH", "/api/history/" + path.substr(path.rfind('/') + 1), {{"historyDeleted", true}});
        EXPECT_EQ(answer.status, 200) << answer.body;
        EXPECT_EQ(server.get(path).status, 404);
    }
    // The program before has ended with its block. This start can write nothing and must still be
    // able to list the canvases.
    disk.forbid_writing();
    support::Server server(profile);
    EXPECT_EQ(server.get("/api/ai-canvases").status, 200);
}

TEST(Start, MovesTheDataOntoADiskOnlyWhenItFits)
{
    const support::SmallDisk disk(8);
    if (!disk.is_there) GTEST_SKIP() << "this user cannot mount a disk";
    const TemporaryFolder folder;
    const fs::path settings_file = folder / "storage.json";
    // Notes the small disk as the wanted place, starts the program once, and returns the data
    // folder that the settings name after that start. A move that fails shows by the old folder.
    const auto move = [&] {
        Json settings = parse_json(file_text(settings_file));
        settings["pendingDataRoot"] = disk.folder.path();
        put_file(settings_file, json_value_to_string(settings));
        support::Server server(folder.path());
        EXPECT_EQ(server.get("/api/ai-canvases").status, 200);
        return get_json_str(parse_json(file_text(settings_file)), "dataRoot");
    };
    // Creates the settings file and the data folder. The program is a temporary and has ended
    // before the next line adds a file.
    EXPECT_EQ(support::Server(folder.path()).get("/api/ai-canvases").status, 200);
    put_file(folder / "data/videos/large.mp4", std::string(9 << 20, 'x'));
    // The 9 MiB film does not fit. The start must succeed all the same, keep the old folder and
    // leave nothing half copied on the disk.
    EXPECT_EQ(move(), (folder / "data").native());
    EXPECT_TRUE(fs::is_empty(disk.folder.path()));

    fs::remove(folder / "data/videos/large.mp4");
    EXPECT_EQ(move(), disk.folder.path().native());
    EXPECT_TRUE(fs::exists(disk.folder / "app-data.json"));
}

TEST(Start, EndsWithOneLineWhenAStepFails)
{
    const TemporaryFolder folder;
    put_file(folder / "damaged/storage.json", "{");
    // Keeps its port taken for as long as the cases run.
    const http::Server other(0);
    const std::string profile = folder / "profile";
    // The messages also show the order of the steps: with damaged settings and a bad port
    // together, the settings are reported. 65536 is one more than a port can be, and 31 characters
    // are one too few for a token. A taken port that was asked for by number is an error.
    const struct {
        std::vector<std::string> arguments;
        std::string message;
    } cases[] = {
        {{}, "--headless 必须指定隔离的 --profile 目录"},
        {{"--profile"}, "--headless 必须指定隔离的 --profile 目录"},
        {{"--profile", ""}, "cannot make an empty path absolute"},
        {{"--profile", folder / "damaged"},
            "保存位置设置无法读取，原文件已保留: 本机数据文件损坏，已停止读取: "},
        {{"--profile", profile, "--port", ""}, "cannot parse integer from empty string"},
        {{"--profile", folder / "bad-port", "--port", "-1"}, "invalid digit found in string"},
        {{"--profile", profile, "--port", "+"}, "invalid digit found in string"},
        {{"--profile", profile, "--port", "65536"}, "number too large to fit in target type"},
        {{"--profile", profile, "--port", std::to_string(other.port())}, "端口已被占用"},
        {{"--profile", folder / "damaged", "--port", "-1"}, "保存位置设置无法读取，原文件已保留: "},
        {{"--profile", folder / "bad-token", "--session-token", std::string(31, 'a')},
            "会话令牌至少需要 32 个字符"},
        {{"--profile", profile, "--ready-file", folder / "a/../r.json"}, "数据路径不能包含上级目录"},
    };
    for (const auto& c : cases) {
        std::vector<std::string> arguments{"--headless"};
        arguments.insert(arguments.end(), c.arguments.begin(), c.arguments.end());
        support::Process program("lumetra", arguments);
        EXPECT_EQ(program.wait(), 1) << c.message;
        const std::string errors = program.errors();
        EXPECT_THAT(errors, testing::StartsWith(c.message));
        // The first line break is the last character, so there is exactly one line.
        EXPECT_EQ(errors.find('\n'), errors.size() - 1) << errors;
    }
    EXPECT_EQ(file_text(folder / "damaged/storage.json"), "{");
    // These starts failed only after the settings had been written.
    for (const char* refused_later : {"profile", "bad-port", "bad-token"})
        EXPECT_TRUE(std::filesystem::exists(folder / refused_later / "storage.json")) << refused_later;
}

}
