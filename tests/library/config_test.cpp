#include "library_api.h"

namespace {

namespace fs = std::filesystem;

TEST_F(LibraryApi, AFolderIsPreparedAndNamedInTheSettings)
{
    const fs::path settings = anna.state.app_dir / "storage.json";
    put_file(settings, R"({"exportRoot":"/exports","sharedPublisherId":"p"})");
    const Json config{{"sharedLibraryRoot", (root / "new").string()}, {"authorName", "安娜"}};
    EXPECT_EQ(anna.connect("  " + (root / "new").string() + "\u3000", " 安娜 "), (Answer{200, config}));
    EXPECT_EQ(anna.get("config"), (Answer{200, config}));
    Json stored = config;
    stored.update({{"exportRoot", "/exports"}, {"sharedPublisherId", "p"}});
    EXPECT_EQ(read_json_guarded(settings), stored);

    EXPECT_EQ(read_json_guarded(root / "new/library-manifest.json"),
        Json({{"version", 1}, {"name", "共享资源库"}, {"categories", {"素材", "提示词", "画布模板"}}}));
    for (const char* name : {"new/items", "new/assets", "new/thumbs"}) EXPECT_EQ(count_files(name), 0u);

    EXPECT_EQ(anna.connect(" ", "http://").status, 200);
    EXPECT_TRUE(fs::exists(root / "new/items"));
    EXPECT_EQ(anna.get("items"), refusal(400, "请先设置共享资源库目录"));
    fs::remove(settings);
    EXPECT_EQ(anna.get("config").body, Json({{"sharedLibraryRoot", ""}, {"authorName", ""}}));
}

TEST_F(LibraryApi, UnfitFoldersAndNamesAreRefused)
{
    const char* invalid = "请选择有效的共享文件夹";
    const char* overlapping = "共享目录不能与本机应用数据目录重叠";
    const struct {
        std::string root, author;
        const char* message;
    } cases[] = {
        {"library", "a", invalid},
        {root / ".." / "other", "a", invalid},
        {"/", "a", invalid},
        {"/./", "a", invalid},
        {"D:\\library", "a", invalid},
        {"\\\\server\\share", "a", invalid},
        {std::string("/tmp\0/a", 7), "a", invalid},
        {anna.state.data_root, "a", overlapping},
        {anna.state.data_root / "library", "a", overlapping},
        {anna.state.app_dir.parent_path(), "a", overlapping},
        {anna.state.app_dir / "library", "a", overlapping},
        {root, "", length_text},
        {root, std::string(41, 'a'), length_text},
        {root, "/home/a", private_text},
    };
    const std::string before = file_text(anna.state.app_dir / "storage.json");
    for (const auto& [root, author, message] : cases) {
        EXPECT_EQ(anna.connect(root, author), refusal(400, message)) << root;
    }
    EXPECT_EQ(anna.send("PUT", "config", {{"authorName", "a"}}), refusal(400, damaged_text));
    EXPECT_EQ(file_text(anna.state.app_dir / "storage.json"), before);
}

TEST_F(LibraryApi, OnlyAFittingManifestMarksALibrary)
{
    const fs::path manifest = root / "library-manifest.json";
    for (const char* text : {R"({"version":2})", R"({"version":1.0})", R"({"version":"1"})", "[1]", "{"}) {
        put_file(manifest, text);
        EXPECT_EQ(anna.connect(root, "a"), refusal(400, damaged_text)) << text;
        EXPECT_EQ(file_text(manifest), text);
        EXPECT_EQ(anna.get("items").status, 400) << text;
    }
    const char* other = R"({"version":1,"name":"x","more":[]})";
    put_file(manifest, other);
    EXPECT_EQ(anna.connect(root, "a").status, 200);
    EXPECT_EQ(file_text(manifest), other);
}

TEST_F(LibraryApi, AVanishedLibraryWorksAgainWhenItIsBack)
{
    const std::string item = get_json_str(anna.publish_prompt("提示词"), "id");
    fs::rename(root, folder / "away");
    const Json entry{{"id", item}, {"updatedAt", ""}};
    for (const Answer& answer : {ben.get("items"), ben.get("items/" + item + "/preview"),
             ben.get("asset/" + std::string(64, 'a') + "?thumb=1"),
             ben.send("POST", "items/" + item + "/metadata", {{"title", "a"}}),
             ben.send("POST", "items/batch", {{"action", "delete"}, {"items", {entry}}}),
             ben.send("POST", "publish", {{"kind", "prompt"}}), ben.send("POST", "import", {{"id", item}})}) {
        EXPECT_EQ(answer, refusal(400, unreachable_text));
    }
    fs::rename(folder / "away", root);
    EXPECT_EQ(ben.get("items").body["total"], 1);
}

TEST_F(LibraryApi, ALinkMayLeadToTheLibraryButNoneOutOfIt)
{
    const fs::path link = folder / "link";
    fs::create_directory_symlink(root, link);
    EXPECT_EQ(anna.connect(link, "安娜"),
        (Answer{200, {{"sharedLibraryRoot", link.string()}, {"authorName", "安娜"}}}));
    anna.publish_prompt("a");
    EXPECT_EQ(ben.get("items").body["total"], 1);

    // It leads to wherever it leads now.
    ASSERT_EQ(ben.connect(folder / "other", "Ben").status, 200);
    fs::remove(link);
    fs::create_directory_symlink(folder / "other", link);
    EXPECT_EQ(anna.get("items").body["total"], 0);

    fs::remove(folder / "other/items");
    fs::create_directory_symlink(root / "items", folder / "other/items");
    EXPECT_EQ(anna.get("items"), refusal(400, unreachable_text));
    EXPECT_EQ(anna.connect(link, "安娜"), refusal(400, unreachable_text));
    fs::remove(link);
    fs::create_directory_symlink(anna.state.data_root, link);
    EXPECT_EQ(anna.connect(link, "安娜"), refusal(400, "共享目录不能与本机应用数据目录重叠"));
}

}
