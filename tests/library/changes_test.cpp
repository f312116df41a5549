/*
 * Sends edits, tag changes, deletions and restorations to the library as two installations, anna
 * and ben, and compares the answers with the records on disk. The batch helpers send an item's id
 * with the updatedAt it was last seen with, and a request whose updatedAt is out of date is
 * refused. Tests therefore read a record again with stored after a change, or keep the old item on
 * purpose to provoke the refusal. An item has a .json record while it is listed and a .deleted one
 * after deletion.
 */
#include "library_api.h"

namespace {

struct LibraryChanges : LibraryApi {
    // Leaves out everything but the id and the updatedAt, so an old copy of an item makes an
    // outdated request.
    static Json entry_of(const Json& item) { return {{"id", item["id"]}, {"updatedAt", item["updatedAt"]}}; }

    static Answer run(
        Installation& installation, const char* action, const Json& items, const Json& tags = Json::array())
    {
        Json entries = Json::array();
        for (const Json& item : items) entries.push_back(entry_of(item));
        return installation.send(
            "POST", "items/batch", {{"action", action}, {"items", entries}, {"tags", tags}});
    }

    /// "ok", or the code and the reason, of an action on one item.
    static std::string outcome(
        Installation& installation, const char* action, const Json& item, const Json& tags = Json::array())
    {
        // Json::array makes a list even of one item, which run needs to go through it entry by
        // entry.
        const Json result = run(installation, action, Json::array({item}), tags).body["results"][0];
        EXPECT_EQ(result["id"], item["id"]);
        if (get_json_flag(result, "ok")) return "ok";
        return get_json_str(result, "code") + " " + get_json_str(result, "reason");
    }

    // Reads the file and not an answer, so it also shows fields such as publisher and the newest
    // updatedAt.
    Json stored(const Json& item, const char* suffix = ".json") const
    {
        return read_json_guarded(item_file(item, suffix));
    }
};

TEST_F(LibraryChanges, ThePublisherEditsTitleAndTags)
{
    const Json item = anna.publish_prompt("a", {"x"});
    const std::string path = "items/" + get_json_str(item, "id") + "/metadata";
    const Json body{{"title", " b "}, {"tags", {"y"}}, {"updatedAt", item["updatedAt"]}};
    const Answer edited = anna.send("POST", path, body);
    Json expected = item;
    // The new time can't be foreseen and is taken from the answer, then checked on its own to be
    // later than the old one.
    expected.update({{"title", "b"}, {"tags", {"y"}}, {"updatedAt", edited.body["item"]["updatedAt"]}});
    EXPECT_EQ(edited, (Answer{200, {{"item", expected}}}));
    EXPECT_GT(expected["updatedAt"], item["updatedAt"]);
    EXPECT_TRUE(stored(item).contains("publisher"));

    // The same body still carries the updatedAt from before the first edit.
    EXPECT_EQ(anna.send("POST", path, body), refusal(400, "资源已更新，请重新打开后再整理"));
    // A title is trimmed before its length is checked, so a blank one counts as empty.
    EXPECT_EQ(anna.send("POST", path, {{"title", " "}}), refusal(400, length_text));
    const char* foreign = "只能整理自己发布的素材和提示词";
    EXPECT_EQ(ben.send("POST", path, {{"title", "c"}}), refusal(403, foreign));
    EXPECT_EQ(anna.send("POST", "items/abc/metadata", {{"title", "c"}}), refusal(400, damaged_text));
    EXPECT_EQ(
        anna.send("POST", "items/" + new_uuid() + "/metadata", {{"title", "c"}}), refusal(404, missing_text));
    // Shows that none of the refused requests has written anything.
    EXPECT_EQ(stored(item)["title"], "b");
    // Without updatedAt the edit is not checked for being outdated, and tags that are left out are
    // cleared, not kept.
    EXPECT_EQ(anna.send("POST", path, {{"title", "c"}}).body["item"]["tags"], Json::array());

    const Json shared = anna.publish_template(anna.put_picture());
    EXPECT_EQ(anna.send("POST", "items/" + get_json_str(shared, "id") + "/metadata", {{"title", "c"}}),
        refusal(403, foreign));
}

TEST_F(LibraryChanges, WhoseItIsMovesWithTheData)
{
    // An older version has published it.
    const std::filesystem::path settings = anna.state.app_dir / "storage.json";
    put_app_data(anna.state, {{"sharedPublisherId", nullptr}});
    Json older = read_json_guarded(settings);
    older["sharedPublisherId"] = "p";
    write_json_file(settings, older);
    // Published while the settings hold "p"; the id is set to null only afterwards, and the item
    // must still count as anna's.
    const Json item = anna.publish_prompt("a");
    put_app_data(anna.state, {{"sharedPublisherId", nullptr}});

    EXPECT_EQ(anna.get("items").body["items"][0]["canEdit"], true);
    std::filesystem::remove(settings); // a new computer
    anna.connect(root, "安娜");
    EXPECT_EQ(anna.get("items").body["items"][0]["canEdit"], true);
    // For others the field is absent, not false.
    EXPECT_FALSE(ben.get("items").body["items"][0].contains("canEdit"));
}

TEST_F(LibraryChanges, TagsAreAddedAndRemoved)
{
    Json tags = Json::array();
    for (int i = 0; i < 12; ++i) tags.push_back(std::to_string(i));
    const Json full = anna.publish_prompt("full", tags);
    EXPECT_EQ(outcome(anna, "addTags", full, {"x"}), "tagLimit 每项最多 12 个标签");
    // Trimmed, this is the tag "3", which is there already. The limit of 12 is therefore not
    // passed, and with nothing to change the record keeps its time.
    EXPECT_EQ(outcome(anna, "addTags", full, {" 3 "}), "ok");
    EXPECT_EQ(stored(full)["updatedAt"], full["updatedAt"]);

    const Json item = anna.publish_prompt("a", {"x", "y", "x"});
    // Removing an absent tag writes nothing, so the double "x" stays for now and item is still up
    // to date for the next call.
    EXPECT_EQ(outcome(anna, "removeTags", item, {"z"}), "ok");
    EXPECT_EQ(stored(item)["updatedAt"], item["updatedAt"]);
    EXPECT_EQ(outcome(anna, "addTags", item, {"y"}), "ok"); // each is there once from now on
    EXPECT_EQ(stored(item)["tags"], Json({"x", "y"}));
    // The call before dropped the double "x" and so gave the record a new time, which item does
    // not have.
    EXPECT_EQ(outcome(anna, "addTags", item, {"z"}), "changed 资源已更新，请重新选择");
    // " z" and "z" are one tag after trimming, so the list becomes x, y, z, a, and removing x and
    // a leaves y, z.
    EXPECT_EQ(outcome(anna, "addTags", stored(item), {"z", " z", "a"}), "ok");
    EXPECT_EQ(outcome(anna, "removeTags", stored(item), {"x", "a"}), "ok");
    EXPECT_EQ(stored(item)["tags"], Json({"y", "z"}));

    const char* foreign = "forbidden 只能整理本机发布的素材和提示词";
    EXPECT_EQ(outcome(ben, "addTags", stored(item), {"a"}), foreign);
    EXPECT_EQ(outcome(anna, "addTags", anna.publish_template(anna.put_picture()), {"a"}), foreign);
}

TEST_F(LibraryChanges, DeletedItemsComeBack)
{
    const Json item = anna.publish_prompt("a");
    const std::string publisher = stored(item)["publisher"];
    EXPECT_EQ(outcome(ben, "delete", item), "forbidden 无法验证该资源的发布身份");
    // Restoring looks for a deleted record, and there is none yet.
    EXPECT_EQ(outcome(anna, "restore", item), std::string("missing ") + missing_text);
    EXPECT_EQ(outcome(anna, "delete", item), "ok");
    EXPECT_EQ(outcome(anna, "delete", item), std::string("missing ") + missing_text);
    // Deletion sets a new time as well, so restoring needs the updatedAt of this record and not
    // that of item.
    const Json deleted = stored(item, ".deleted");
    EXPECT_GT(deleted["updatedAt"], item["updatedAt"]);
    EXPECT_EQ(deleted["publisher"], publisher);

    // Something else now has the name that the record would return to. Restoring must leave both
    // files as they are, and works once the place is free.
    put_file(item_file(item), "{}");
    EXPECT_EQ(outcome(anna, "restore", deleted), "changed 目标位置已有同名记录，未覆盖");
    EXPECT_EQ(file_text(item_file(item)), "{}");
    std::filesystem::remove(item_file(item));
    EXPECT_EQ(stored(item, ".deleted"), deleted);
    EXPECT_EQ(outcome(anna, "restore", deleted), "ok");
    EXPECT_EQ(ben.get("items").body["total"], 1);

    // Two machines that changed it at once have left it under both names.
    std::filesystem::copy_file(item_file(item), item_file(item, ".deleted"));
    EXPECT_EQ(outcome(anna, "delete", stored(item)), "ok");
    EXPECT_EQ(outcome(anna, "restore", stored(item, ".deleted")), "ok");
    // With both names taken, deleting and restoring still go through and end with a single file,
    // so no stale copy is left.
    EXPECT_EQ(count_files("items"), 1u);

    // An older record belongs to whom its file belongs to, if the name fits as well.
    change_record(item, {{"publisher", nullptr}});
    EXPECT_EQ(outcome(ben, "delete", stored(item)), "forbidden 无法验证该资源的发布身份");
    EXPECT_EQ(outcome(anna, "delete", stored(item)), "ok");
    // What the asker may do is worked out for an answer and does not belong in the record.
    EXPECT_FALSE(stored(item, ".deleted").contains("canDelete"));
    EXPECT_EQ(count_files("items"), 1u);
}

TEST_F(LibraryChanges, EachItemHasAnOutcomeOfItsOwn)
{
    const Json first = anna.publish_prompt("a"), damaged = anna.publish_prompt("b"),
               last = anna.publish_template(anna.put_picture());
    put_file(item_file(damaged), "{");
    Json upper = first;
    // Another spelling of the same UUID is accepted, and the result gives the id in its plain
    // form.
    upper["id"] = "{" + get_json_str(first, "id") + "}";
    // The results keep the order of the request, and the unreadable record in the middle does not
    // stop the one after it. A template can be deleted by its publisher, though its tags can't be
    // edited.
    EXPECT_EQ(run(anna, "delete", {upper, damaged, last}).body["results"],
        Json({{{"id", first["id"]}, {"ok", true}},
            {{"id", damaged["id"]}, {"ok", false}, {"code", "unavailable"}, {"reason", damaged_text}},
            {{"id", last["id"]}, {"ok", true}}}));
}

TEST_F(LibraryChanges, UnfitBatchesChangeNothing)
{
    const Json item = anna.publish_prompt("a");
    const char* count = "请选择 1 至 100 个不同的资源";
    const char* tag_count = "请输入 1 至 12 个标签";
    Json upper = item;
    upper["id"] = "urn:uuid:" + get_json_str(item, "id");
    Json many = Json::array();
    // The ids all differ, so it is the number alone that is refused.
    for (int i = 0; i < 101; ++i) many.push_back({{"id", new_uuid()}, {"updatedAt", ""}});
    EXPECT_EQ(run(anna, "delete", Json::array()), refusal(400, count));
    EXPECT_EQ(run(anna, "delete", many), refusal(400, count));
    // Both spellings name one resource, so the two entries are not different ones.
    EXPECT_EQ(run(anna, "delete", {item, upper}), refusal(400, count));
    EXPECT_EQ(run(anna, "addTags", Json::array({item})), refusal(400, tag_count));
    // Thirteen equal tags are too many, though they would come down to one: they are counted
    // before doubles are dropped.
    EXPECT_EQ(run(anna, "addTags", Json::array({item}), Json::array_t(13, "a")), refusal(400, tag_count));
    EXPECT_EQ(
        run(anna, "addTags", Json::array({item}), {"a", std::string(33, 'a')}), refusal(400, length_text));

    // The bodies are put together as text because a Json value can't hold a double key or a
    // missing brace. Text that is not strict JSON gives 400, including a byte order mark or a NUL
    // after the end; readable JSON with unfit keys or values gives 422.
    const std::string entries = "\"items\":[" + json_value_to_string(entry_of(item)) + "]";
    const struct {
        std::string body;
        int status;
    } cases[] = {
        {"{\"action\":\"delete\"," + entries, 400},
        {"\xEF\xBB\xBF{\"action\":\"delete\"," + entries + "}", 400},
        {"{\"action\":\"delete\"," + entries + "}" + '\0', 400},
        {"{\"action\":\"delete\",\"action\":\"delete\"," + entries + "}", 422},
        {"{\"action\":\"Delete\"," + entries + "}", 422},
        {"{\"action\":\"delete\",\"tags\":null," + entries + "}", 422},
        {R"({"action":"delete","items":[{"id":"x","updatedAt":""}]})", 422},
        {R"({"action":"delete","items":{}})", 422},
        {"[]", 422},
    };
    for (const auto& [body, status] : cases) {
        const auto answer = anna.request("POST", "items/batch", {{"content-type", "application/json"}}, body);
        EXPECT_EQ(answer.status, status) << body;
    }
    // The missing content type is answered first, before the equally unfit body.
    EXPECT_EQ(anna.request("POST", "items/batch", {}, "{}").status, 415);
    // The unchanged time shows that no refused batch was carried out in part.
    EXPECT_EQ(stored(item)["updatedAt"], item["updatedAt"]);
}

}
