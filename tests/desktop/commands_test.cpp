#include "desktop/commands.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include "store/files.h"
#include "support/desktop.h"

namespace {

using testing::Contains;
using testing::HasSubstr;

struct CommandsTest : support::Desktop, testing::Test { };

std::string repeated(const std::string& text, int times)
{
    std::string all;
    while (times-- > 0) all += text;
    return all;
}

TEST_F(CommandsTest, OnlyTheProgramsOwnPagesMayCall)
{
    PageCall foreign = call("desktop_command", {{"action", "nothing"}});
    for (const char* page :
        {"", "http://127.0.0.1:8124/", "http://localhost:8123/", "https://example.com/"}) {
        foreign.page = page;
        EXPECT_EQ(error_of([&] { handle_desktop_command(native, foreign); }), "无效的桌面请求") << page;
    }
    EXPECT_EQ(refusal("Storage"), "未知的桌面操作");
}

TEST_F(CommandsTest, WrongValuesAreRefusedWithTheirText)
{
    const struct {
        const char* action;
        Json value;
        const char* message;
    } cases[] = {
        {"chooseDirectory", "Data", "无效的目录设置"},
        {"chooseDirectory", nullptr, "无效的目录设置"},
        {"setExportPrompt", "true", "无效的导出设置"},
        {"setTheme", "Dark", "无效的外观设置"},
        {"setTheme", nullptr, "无效的外观设置"},
        {"setNoteTypography", nullptr, "无效的注释格式"},
        {"setNoteTypography", {{"fontSize", 12.0}}, "无效的注释格式"},
        {"setNoteTypography", {{"fontSize", 7}}, "无效的注释格式"},
        {"setNoteTypography", {{"fontSize", 257}}, "无效的注释格式"},
        {"setNoteTypography", {{"fontSize", nullptr}}, "无效的注释格式"},
        {"setNoteTypography", {{"fontFamily", ""}}, "无效的注释格式"},
        {"setNoteTypography", {{"fontFamily", nullptr}}, "无效的注释格式"},
        {"setNoteTypography", {{"fontFamily", "a\u0085"}}, "无效的注释格式"},
        {"setNoteTypography", {{"fontFamily", repeated("宋", 267)}}, "无效的注释格式"},
        {"openProviderKey", "https://adai.invalid/", "无效的供应商密钥页"},
        {"openProviderKey", 1, "无效的供应商密钥页"},
        {"setAutoDownload", 1, "无效的自动下载设置"},
    };
    for (const auto& [action, value, message] : cases) EXPECT_EQ(refusal(action, value), message) << value;
    EXPECT_TRUE(shell.calls().empty());
}

TEST_F(CommandsTest, AppearanceIsStoredAndShown)
{
    native.appearance.document["later"] = 1;
    EXPECT_TRUE(act("getNoteTypography").is_null());
    EXPECT_EQ(act("setTheme", "dark"), Json({{"later", 1}, {"theme", "dark"}}));
    const Json typography{{"fontFamily", repeated("宋", 266)}, {"fontSize", 256}, {"other", true}};
    const Json stored = act("setNoteTypography", typography);
    EXPECT_EQ(act("getNoteTypography"), typography);
    EXPECT_EQ(read_json_guarded(app.app_dir / "appearance.json"), stored);
    EXPECT_EQ(act("getAppearance"), stored);
    EXPECT_THAT(shell.calls(), testing::ElementsAre("set_theme dark", "set_theme dark"));
}

TEST_F(CommandsTest, FoldersAreChosenInADialogAndStored)
{
    const Json before = act("storage");
    EXPECT_EQ(act("chooseDirectory", "export"), before) << "the dialog was closed";
    EXPECT_EQ(act("chooseDirectory", "shared"), Json::object());
    EXPECT_THAT(
        shell.calls(), Contains("choose_folder 选择图片导出目录 " + (app.folder / "exports").string()));

    // The library stores its settings in the same file, behind our back.
    Json changed = before;
    changed["authorName"] = "甲";
    write_json_file(app.app_dir / "storage.json", changed);

    shell.chosen_folder = app.folder / "新的";
    const std::string chosen = shell.chosen_folder->string();
    EXPECT_EQ(act("chooseDirectory", "shared"), Json({{"sharedLibraryRoot", chosen}}));
    changed["exportRoot"] = chosen;
    EXPECT_EQ(act("chooseDirectory", "export"), changed);
    changed["pendingDataRoot"] = chosen;
    changed["usesPendingData"] = false;
    EXPECT_EQ(act("chooseDirectory", "data"), changed);
    changed["askExportLocation"] = true;
    EXPECT_EQ(act("setExportPrompt", true), changed);
    EXPECT_EQ(act("storage"), changed);
    EXPECT_EQ(read_json_guarded(app.app_dir / "storage.json"), changed);

    shell.chosen_folder = app.data_root;
    changed["pendingDataRoot"] = nullptr;
    EXPECT_EQ(act("chooseDirectory", "data"), changed) << "calls off the move";
    shell.chosen_folder = app.folder / "link";
    std::filesystem::create_directories(app.folder / "large disk");
    std::filesystem::create_directory_symlink(app.folder / "large disk", *shell.chosen_folder);
    changed["pendingDataRoot"] = app.folder / "large disk";
    EXPECT_EQ(act("chooseDirectory", "data"), changed);

    shell.chosen_folder = app.data_root / "inside";
    EXPECT_EQ(refusal("chooseDirectory", "data"), "新目录不能与当前数据目录重叠");
    put_file(app.app_dir / "storage.json", "[]");
    EXPECT_EQ(refusal("setExportPrompt", false), "保存位置设置格式无效，原文件已保留");
    EXPECT_EQ(file_text(app.app_dir / "storage.json"), "[]");
    EXPECT_EQ(act("storage"), changed);
}

TEST_F(CommandsTest, KeyPagesOpenInTheBrowser)
{
    EXPECT_TRUE(act("openProviderKey", "https://adai.invalid").is_null());
    EXPECT_THAT(shell.calls(), Contains("open_in_browser https://adai.invalid"));
    shell.browser = false;
    EXPECT_EQ(refusal("openProviderKey", "https://adai.invalid"), "无法打开默认浏览器");
}

}
