#include "library/items.h"

#include <gtest/gtest.h>

#include "base/ids.h"
#include "base/time.h"
#include "support/folder.h"
#include "support/refusal.h"

namespace {

struct Items : testing::Test {
    std::string record(const Json& changes = Json::object()) const
    {
        Json record{{"id", id}, {"title", "标题"}, {"author", "安娜"},
            {"updatedAt", "2026-01-01T00:00:00.000Z"}, {"kind", "prompt"}, {"tags", {"a"}}, {"nodeCount", 0}};
        record.merge_patch(changes); // null removes a member
        return json_value_to_string(record);
    }

    /// What reading this text is refused with.
    std::string refusal(const std::string& text, const char* author = "")
    {
        put_file(folder / item_file_name(id, ItemState::live), text);
        return refusal_of([&] { item = read_item(items, id, ItemState::live, author); });
    }

    const TemporaryFolder folder;
    const SharedFolder items{folder.path(), std::make_shared<Progress>()};
    const std::string id = new_uuid();
    Item item;
};

TEST_F(Items, OnlySoundRecordsAreRead)
{
    std::string longest = record();
    longest.resize(65'536, ' ');
    std::string upper_id = id;
    for (char& c : upper_id) c = char(std::toupper(c));
    for (const std::string& text : {record(), longest, record({{"id", upper_id}}),
             record({{"unknown", {1, 2}}}), "\t" + record() + "\r\n"}) {
        EXPECT_EQ(refusal(text), "") << text.substr(0, 300);
        EXPECT_EQ(item.id, id);
        EXPECT_EQ(item.prompt, std::nullopt);
    }
    std::string repeated = record();
    repeated.insert(1, R"("title":"b",)");
    const std::string broken[] = {longest + " ", repeated, "\xEF\xBB\xBF" + record(), record() + '\0',
        record() + "}", "{", "[]", "", std::string(100'000, '['), record({{"id", new_uuid()}}),
        record({{"kind", "audio"}}), record({{"tags", nullptr}}), record({{"tags", {1}}}),
        record({{"nodeCount", nullptr}}), record({{"nodeCount", -1}}), record({{"nodeCount", 2.5}}),
        record({{"prompt", 1}}), record({{"title", nullptr}})};
    for (const std::string& text : broken) {
        EXPECT_EQ(refusal(text), "400  共享资源格式无效或文件已损坏") << text.substr(0, 300);
    }
    EXPECT_EQ(refusal_of([&] { read_item(items, id, ItemState::deleted); }), "404  资源已不存在");
}

TEST_F(Items, APublisherMayChangeItsOwnItems)
{
    const std::string own = make_publisher_hash(id, "p");
    EXPECT_EQ(own.size(), 64u);
    const struct {
        Json changes;
        const char *publisher, *flags;
    } cases[] = {
        {{{"publisher", own}}, "p", "edit delete"},
        {{{"publisher", own}, {"kind", "template"}}, "p", "delete"},
        {{{"publisher", own}}, "q", ""},
        {{{"publisher", make_publisher_hash(id, "")}}, "", ""},
        {{{"author", "安娜"}}, "p", "delete legacy"},
        {{{"author", "Anna"}}, "p", "legacy"},
    };
    for (const auto& [changes, publisher, flags] : cases) {
        ASSERT_EQ(refusal(record(changes), "安娜"), "");
        const Json view = item_to_json(make_item_view(item, publisher));
        std::string found;
        for (const auto& [key, name] :
            {std::pair("canEdit", "edit"), std::pair("canDelete", "delete"), std::pair("legacy", "legacy")}) {
            if (view.contains(key)) found += (found.empty() ? "" : " ") + std::string(name);
        }
        EXPECT_EQ(found, flags) << changes;
        EXPECT_FALSE(view.contains("publisher"));
    }
}

TEST_F(Items, EveryChangeIsLaterThanTheLast)
{
    const struct {
        const char *before, *after;
    } cases[] = {
        {"2200-01-01T00:00:00.999Z", "2200-01-01T00:00:01.000Z"},
        {"2200-01-01T08:00:00+08:00", "2200-01-01T00:00:00.001Z"},
    };
    for (const auto& [before, after] : cases) {
        item.updated_at = before;
        bump_item_updated_at(item);
        EXPECT_EQ(item.updated_at, after);
    }
    for (const char* before : {"2000-01-01T00:00:00.000Z", "soon", "9999-12-31T23:59:59.999Z"}) {
        item.updated_at = before;
        const std::string now = format_now_rfc3339();
        bump_item_updated_at(item);
        EXPECT_GE(item.updated_at, now) << before;
        EXPECT_LT(item.updated_at, "2200") << before;
    }
}

}
