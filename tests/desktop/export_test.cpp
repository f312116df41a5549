#include "desktop/export.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include "base/hash.h"
#include "desktop/export_name.h"
#include "support/desktop.h"
#include "support/local_server.h"

namespace {

namespace fs = std::filesystem;
using testing::ElementsAre;

TEST(ExportName, ComesFromTheNameAndTheHeaders)
{
    const struct {
        std::optional<std::string> name;
        http::Headers headers;
        std::string result;
    } cases[] = {
        {"a/b/c.png", {}, "c.png"},
        {"a\\b\\c.png", {}, "c.png"},
        {"a/.", {}, "a"},
        {"a/..", {}, "画布素材"},
        {"x?.png", {{"content-type", "image/png"}}, "画布素材.png"},
        {"a\u0080.png", {}, "画布素材"},
        {"", {{"content-type", "image/webp"}}, "画布素材.webp"},
        {"report", {{"content-type", "image/jpeg"}}, "report.jfif"},
        {"report", {{"content-type", "audio/mpeg"}}, "report.m2a"},
        {"report", {{"content-type", " IMAGE/PNG ; charset=x"}}, "report.png"},
        {"report", {{"content-type", "audio/x-wav"}}, "report"},
        {"archive.", {{"content-type", "image/png"}}, "archive."},
        {".png", {{"content-type", "image/png"}}, ".png.png"},
        {std::nullopt, {{"content-disposition", "attachment; filename=\"clip.webm\""}}, "画布素材.webm"},
        {std::nullopt, {{"content-disposition", "attachment; filename=clip.webm; filename=b.png"}},
            "画布素材.webm"},
        {"a", {{"content-disposition", "filename=b.abcdefghijk"}, {"content-type", "video/mp4"}}, "a.mp4"},
        {"a", {{"content-disposition", "filename*=UTF-8''b.png"}}, "a"},
    };
    for (const auto& [name, headers, result] : cases) {
        EXPECT_EQ(sanitize_export_file_name(name, headers), result) << name.value_or("nothing");
    }
    std::string title;
    while (title.size() < 400) title += "很长的标题";
    const std::string shortened = sanitize_export_file_name(title + ".png", {});
    EXPECT_LE(shortened.size(), 240u);
    EXPECT_TRUE(shortened.ends_with("题.png") || shortened.ends_with("标.png")
        || shortened.ends_with("的.png") || shortened.ends_with("长.png") || shortened.ends_with("很.png"))
        << shortened;
}

struct ExportTest : support::Desktop, testing::Test {
    const fs::path exports = app.folder / "exports";

    Json save(const Json& request, std::string_view base64 = {}, std::uint64_t max_bytes = 5 << 20)
    {
        return export_file(native, request, {.text = base64, .owner = nullptr}, max_bytes);
    }
    std::vector<std::string> saved_names() const
    {
        std::vector<std::string> names;
        if (!fs::exists(exports)) return names;
        for (const auto& entry : fs::directory_iterator(exports)) names.push_back(entry.path().filename());
        std::ranges::sort(names);
        return names;
    }
};

TEST_F(ExportTest, ContentOfThePageLandsUnderAFreeName)
{
    const std::string content(5 << 20, 'x');
    const std::string text = base64_encode(content);
    const Json request{{"base64", ""}, {"filename", "画布.png"}};
    std::vector<std::thread> together;
    for (int i = 0; i < 4; ++i)
        together.emplace_back([&] { EXPECT_EQ(save(request, text), Json({{"saved", true}})); });
    for (std::thread& thread : together) thread.join();
    EXPECT_THAT(saved_names(), ElementsAre("画布 (1).png", "画布 (2).png", "画布 (3).png", "画布.png"));
    for (const std::string& name : saved_names()) EXPECT_EQ(file_text(exports / name), content);
    EXPECT_EQ(app.active_requests, 0u);
}

TEST_F(ExportTest, AChosenNameKeepsTheTrueEnding)
{
    native.storage_settings.document.erase("askExportLocation");
    const struct {
        const char *offered, *typed, *saved;
    } cases[] = {
        {"画布.png", "画布.png", "画布.png"},
        {"画布.PNG", "茶.png", "茶.png"},
        {"画布.jpg", "山.JPEG", "山.JPEG"},
        {"画布.png", "山.jpg", "山.jpg.png"},
        {"画布.png", "水", "水.png"},
    };
    fs::create_directories(exports);
    for (const auto& [offered, typed, saved] : cases) {
        shell.chosen_file = exports / typed;
        save({{"base64", ""}, {"filename", offered}}, base64_encode("x"));
        EXPECT_THAT(saved_names(), ElementsAre(saved)) << offered;
        fs::remove(exports / saved);
    }
}

TEST_F(ExportTest, WhereTheExportFolderIsAwayTheUserChoosesAnotherOne)
{
    put_file(app.folder / "file", "");
    native.storage_settings.document["exportRoot"] = (app.folder / "file/exports").string();
    fs::create_directories(exports);
    for (const bool asks : {true, false}) {
        native.storage_settings.document["askExportLocation"] = asks;
        shell.chosen_file = exports / (asks ? "a.png" : "b.png");
        EXPECT_EQ(save({{"base64", ""}, {"filename", "a.png"}}, base64_encode("x")),
            Json({{"saved", true}, {"isElsewhere", true}}));
    }
    EXPECT_THAT(saved_names(), ElementsAre("a.png", "b.png"));
}

TEST_F(ExportTest, SettingsWithTheirKeysAreForTheUserAlone)
{
    save({{"base64", ""}, {"filename", "设置.json"}, {"mimeType", "application/json"}}, base64_encode("{}"));
    EXPECT_EQ(
        fs::status(exports / "设置.json").permissions(), fs::perms::owner_read | fs::perms::owner_write);
}

TEST_F(ExportTest, ContentThatIsNoneIsRefused)
{
    const std::string piece(4 << 20, 'A');
    EXPECT_EQ(error_of([&] { save({{"base64", 1}}); }), "导出文件内容无效");
    EXPECT_EQ(error_of([&] { save({{"base64", ""}}, "AAA"); }), "导出文件内容无效");
    EXPECT_EQ(error_of([&] { save({{"base64", ""}}, piece.substr(1) + "=AAAA"); }), "导出文件内容无效");
    EXPECT_EQ(error_of([&] { save({{"base64", ""}}, ""); }), "导出文件为空或超过 256 MiB");
    EXPECT_EQ(error_of([&] { save({{"base64", ""}}, "AAAAAAAA", 4); }), "导出文件为空或超过 256 MiB");
    EXPECT_EQ(error_of([&] { save({{"base64", ""}}, "AAAAAAAAAAAA", 4); }), "导出文件不能超过 256 MiB");
    EXPECT_THAT(saved_names(), ElementsAre());
}

TEST_F(ExportTest, WhatTheServerAnswersIsSaved)
{
    const support::LocalServer server([&](http::Request& request) {
        EXPECT_EQ(request.headers().get("x-canvas-desktop-token"), app.session_token);
        if (request.path() == "/api/tools") {
            return http::error(ApiError(503, "缺少工具", error_code::media_tools_required));
        }
        if (request.path() == "/api/text") return http::Response{.status = 404, .body = "gone"};
        return http::Response{
            .status = 200, .headers = {{"content-type", "video/mp4"}}, .body = std::string("film")};
    });
    app.session_token = "token";
    app.origin = server.url("");
    const auto failure = [&](const Json& url) { return error_of([&] { save({{"url", url}}); }); };
    EXPECT_EQ(failure(nullptr), "导出地址无效");
    EXPECT_EQ(failure(server.url("/api")), "仅能导出本机画布素材");
    EXPECT_EQ(failure(server.url("/apix/a")), "仅能导出本机画布素材");
    EXPECT_EQ(failure("http://localhost/api/a"), "仅能导出本机画布素材");
    EXPECT_EQ(failure(server.url("/api/tools")), "MEDIA_TOOLS_REQUIRED: 缺少工具");
    EXPECT_EQ(failure(server.url("/api/text")), "素材导出失败");
    EXPECT_THAT(saved_names(), ElementsAre());

    const Json request{{"url", server.url("/api/a")}, {"filename", "片段"}};
    EXPECT_EQ(save(request), Json({{"saved", true}}));
    EXPECT_EQ(file_text(exports / "片段.mp4"), "film");

    native.storage_settings.document.erase("askExportLocation");
    EXPECT_EQ(save(request), Json({{"canceled", true}}));
    EXPECT_THAT(shell.calls(), ElementsAre("choose_file " + (exports / "片段 (1).mp4").string()));
    shell.chosen_file = app.folder / "chosen.mp4";
    put_file(*shell.chosen_file, "replaced, as the user has agreed");
    EXPECT_EQ(save(request), Json({{"saved", true}}));
    EXPECT_EQ(file_text(*shell.chosen_file), "film");
    EXPECT_THAT(saved_names(), ElementsAre("片段.mp4"));

    // A name that promises something else gets the true ending, and replaces nothing.
    shell.chosen_file = exports / "片段.MOV";
    save(request);
    save(request);
    shell.chosen_file = exports / "片段";
    save(request);
    EXPECT_THAT(saved_names(), ElementsAre("片段 (1).mp4", "片段.MOV (1).mp4", "片段.MOV.mp4", "片段.mp4"));

    native.storage_settings.document.erase("exportRoot");
    EXPECT_EQ(error_of([&] { save(request); }), "导出目录无效");
    EXPECT_EQ(app.active_requests, 0u);
}

}
