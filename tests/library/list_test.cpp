#include "library_api.h"

namespace {

struct LibraryList : LibraryApi {
    /// The titles of the answer, in their order.
    std::string titles(Installation& installation, const std::string& query)
    {
        const Answer answer = installation.get("items?" + query);
        std::string titles;
        for (const Json& item : get_json_array(answer.body, "items")) {
            titles += get_json_str(item, "title");
        }
        return titles;
    }

    /// Writes a record as any installation may have written it.
    Json put_record(const char* title, const char* time, const Json& changes = Json::object())
    {
        Json record{{"id", new_uuid()}, {"title", title}, {"author", "Eve"}, {"updatedAt", time},
            {"publisher", "?"}, {"kind", "prompt"}, {"tags", Json::array()}, {"nodeCount", 0}};
        record.update(changes);
        put_file(item_file(record), json_value_to_string(record));
        return record;
    }
};

TEST_F(LibraryList, ItemsAreFilteredAndSearched)
{
    put_record("a", "5", {{"kind", "image"}, {"tags", {"Red"}}});
    put_record("b", "4", {{"kind", "video"}, {"author", "Ärzte"}});
    put_record("c", "3", {{"kind", "template"}, {"workflowScope", "group"}, {"tags", {"red", "x"}}});
    put_record("d", "2", {{"kind", "template"}, {"publisher", nullptr}});
    put_record("e", "1", {{"prompt", "ein Kätzchen"}});
    const struct {
        const char *query, *titles;
    } cases[] = {
        {"", "abcde"},
        {"kind=image", "a"},
        {"kind=Image", ""},
        {"category=media", "ab"},
        {"category=prompt", "e"},
        {"category=%E3%80%80workflow+", "cd"},
        {"category=template", ""},
        {"scope=canvas", "abde"},
        {"scope=group", "c"},
        {"author=%C3%84rzte", "b"},
        {"author=%C3%A4rzte", ""},
        {"tag=Red", "a"},
        {"q=red", "ac"},
        {"q=%C3%A4RZTE", "b"},
        {"q=+K%C3%84TZ+", "e"},
        {"q=video", ""},
        {"q=red&kind=template", "c"},
        {"limit=0", "a"},
        {"limit=%2B2", "ab"},
        {"limit=-1&offset=-1", "abcde"},
        {"offset=3", "de"},
        {"offset=1&limit=2", "bc"},
        {"offset=18446744073709551615&limit=2", ""},
        {"deleted=true", "abcde"},
        {"deleted=1", ""},
    };
    for (const auto& [query, expected] : cases) EXPECT_EQ(titles(anna, query), expected) << query;

    const Json page = anna.get("items?tag=x&limit=1").body;
    EXPECT_EQ(page["total"], 1);
    EXPECT_EQ(page["tags"], Json({"Red", "red", "x"}));
    EXPECT_EQ(page["authors"], Json({"Eve", "Ärzte"}));
    EXPECT_FALSE(page["items"][0].contains("publisher"));
    EXPECT_EQ(anna.get("items?scope=canvas&category=workflow").body["items"][0]["legacy"], true);
}

TEST_F(LibraryList, WhatIsNoSoundRecordIsLeftOut)
{
    EXPECT_EQ(anna.get("items").body, parse_json(R"({"items":[],"total":0,"tags":[],"authors":[]})"));
    Json same[] = {put_record("a", "1"), put_record("b", "1"), put_record("c", "1")};
    std::ranges::sort(
        same, std::ranges::greater(), [](const Json& item) { return get_json_str(item, "id"); });
    std::string newest_first;
    for (const Json& item : same) newest_first += get_json_str(item, "title");

    put_file(item_file(put_record("broken", "2")), "{");
    put_file(root / "items" / (new_uuid() + ".json"), file_text(item_file(same[0])));
    put_file(root / "items/notes.json", file_text(item_file(same[0])));
    put_file(root / "items" / (get_json_str(same[0], "id") + ".JSON"), "{}");
    std::filesystem::create_directory(root / "items" / (new_uuid() + ".json"));
    std::filesystem::create_symlink(item_file(same[0]), root / "items" / (new_uuid() + ".json"));
    EXPECT_EQ(titles(anna, ""), newest_first);

    std::filesystem::remove_all(root / "items");
    EXPECT_EQ(anna.get("items"), refusal(400, unreachable_text));
}

TEST_F(LibraryList, DeletedItemsAreShownToWhoMayRestoreThem)
{
    const auto remove
        = [&](const Json& item) { std::filesystem::rename(item_file(item), item_file(item, ".deleted")); };
    remove(anna.publish_prompt("a", {"mine"}));
    remove(put_record("b", "1", {{"publisher", nullptr}, {"author", "安娜"}}));
    remove(put_record("c", "1", {{"tags", {"foreign"}}}));
    ben.publish_prompt("d");
    EXPECT_EQ(titles(anna, "deleted=1"), "ab");
    EXPECT_EQ(anna.get("items?deleted=1").body["tags"], Json({"mine"}));
    EXPECT_EQ(titles(ben, "deleted=1"), "");
    EXPECT_EQ(titles(ben, ""), "d");
}

}
