/*
 * Reads JSON lists of works and files into a Works, then checks its look-ups, its changes and the
 * text it gives back. Small helpers turn pieces of text and found files into plain values that can
 * be compared. Changes are made to parsed JSON as well, and the joined pieces have to parse to the
 * same list, so look-ups and text are held to one expectation.
 */
#include "store/works.h"

#include <gtest/gtest.h>

namespace {

std::string joined(const std::vector<std::string_view>& pieces)
{
    std::string text;
    for (const std::string_view piece : pieces) text += piece;
    return text;
}

// Each text goes over as a shared pointer beside its scanner, so it need not end with this
// function. Works are read first, then files.
Works read(const std::string& works, const std::string& files)
{
    Works read;
    const auto works_text = std::make_shared<const std::string>(works);
    JsonScanner works_scanner(*works_text);
    read.read_works(works_scanner, works_text);
    const auto files_text = std::make_shared<const std::string>(files);
    JsonScanner files_scanner(*files_text);
    read.read_files(files_scanner, files_text);
    return read;
}

std::vector<std::string> paths_of(const Works& works, std::string_view id)
{
    std::vector<std::string> paths;
    for (const WorkFile* file : works.files_of(id)) paths.emplace_back(file->path);
    return paths;
}

using Texts = std::vector<std::string>;

// Two entries share the id b under different users, and the last entry is no object at all.
constexpr const char* some_works = R"([{"id":"a","userId":"u","completedAt":"2026","isFavorite":true},
    {"id":"b","userId":"u","completedAt":null,"submittedAt":"","createdAt":"2025","historyDeleted":true},
    {"id":"b","userId":"v","createdAt":"2024","odd":{"x":[{"filePath":"c"}]}},5])";
constexpr const char* some_files = R"([{"id":"1","generationId":"a","filePath":"generated\\1.png"},
    {"id":"2","generationId":"b","filePath":"2","imagePath":"3"},{"id":"3","generationId":"a","filePath":null}])";

TEST(Works, FindsWhatListsAndLookUpsNeed)
{
    const Works works = read(some_works, some_files);
    // The bare 5 counts as an entry, though an empty id does not lead to it.
    ASSERT_EQ(works.works().size(), 4u);
    const Work& a = *works.find("a");
    EXPECT_EQ(a.time, "2026");
    EXPECT_TRUE(a.is_favorite && !a.is_deleted && !a.names_files);
    // Without a user the first b is found, the one of u. Its completedAt is null and passed over,
    // so submittedAt decides before createdAt.
    const Work& b = *works.find("b");
    EXPECT_EQ(b.time, "") << "a submission time counts even when it is empty";
    EXPECT_TRUE(b.is_deleted);
    const Work& other = *works.find("b", "v");
    EXPECT_EQ(other.time, "2024");
    // A filePath is noticed even deep inside a field of another name.
    EXPECT_TRUE(other.names_files);
    EXPECT_EQ(other.record(), parse_json(some_works)[2]);
    EXPECT_EQ(works.find("a", "v"), nullptr);
    EXPECT_EQ(works.find("c"), nullptr);
    EXPECT_EQ(works.find(""), nullptr);

    // File 3 belongs to a although its filePath is null; its path is then empty.
    EXPECT_EQ(paths_of(works, "a"), (Texts{"generated\\1.png", ""}));
    EXPECT_EQ(paths_of(works, "c"), Texts());
    // A file's own filePath does not count here, but the imagePath of file 2 does.
    EXPECT_TRUE(works.find_file("2")->names_files);
    EXPECT_FALSE(works.find_file("1")->names_files);
    EXPECT_EQ(works.find_file("4"), nullptr);
}

/// The same changes are made to plain lists of values.
TEST(Works, ChangesTouchNothingElse)
{
    const Works before = read(some_works, some_files);
    const std::string text_before = joined(before.works_text());
    Works works = before;
    works.put({{"id", "b"}, {"userId", "v"}, {"prompt", "new"}});
    works.put({{"id", "c"}, {"userId", "u"}, {"completedAt", "2027"}});
    works.add_file({{"id", "4"}, {"generationId", "c"}, {"filePath", "4"}});
    works.add_file({{"id", "5"}, {"generationId", "a"}, {"filePath", "5"}});
    // Removing a takes its files 1, 3 and 5 along; an id that is not there is passed over.
    works.remove({"a", "unknown"});

    Json expected = parse_json(some_works);
    // The replaced work keeps its place. Index 2 is right only because the first entry is erased
    // afterwards.
    expected[2] = {{"id", "b"}, {"userId", "v"}, {"prompt", "new"}};
    expected.push_back({{"id", "c"}, {"userId", "u"}, {"completedAt", "2027"}});
    expected.erase(0);
    EXPECT_EQ(parse_json("[" + joined(works.works_text()) + "]"), expected);
    EXPECT_EQ(parse_json("[" + joined(works.files_text()) + "]"),
        Json({parse_json(some_files)[1], {{"id", "4"}, {"generationId", "c"}, {"filePath", "4"}}}));

    EXPECT_EQ(works.find("a"), nullptr);
    EXPECT_EQ(works.find("b", "v")->record()["prompt"], "new");
    EXPECT_EQ(works.find("c")->time, "2027");
    EXPECT_EQ(paths_of(works, "c"), Texts{"4"});
    EXPECT_EQ(works.find_file("5"), nullptr);
    works.add_file({{"id", "6"}, {"generationId", "c"}, {"filePath", "6"}});
    EXPECT_EQ(paths_of(works, "c"), (Texts{"4", "6"}));

    EXPECT_EQ(joined(before.works_text()), text_before) << "whoever reads the earlier state is not disturbed";
    EXPECT_EQ(paths_of(before, "a"), (Texts{"generated\\1.png", ""}));
}

TEST(Works, WhatWasReadTogetherIsWrittenTogether)
{
    // The leading 1 lets every object start with a comma and makes 101 entries in all.
    std::string text = "[1";
    for (int i = 0; i < 100; ++i) text += R"(,{"id":")" + std::to_string(i) + R"("})";
    Works works = read(text + "]", "[]");
    EXPECT_EQ(works.works_text().size(), 1u);
    EXPECT_TRUE(works.files_text().empty());
    works.put({{"id", "50"}});
    // Five pieces fit a run, a comma, the new 50, a comma and the remaining run.
    EXPECT_EQ(works.works_text().size(), 5u);
    works.remove({"7"});
    // Taking 7 out splits the first run around a comma, which adds two pieces.
    EXPECT_EQ(works.works_text().size(), 7u);
    EXPECT_EQ(parse_json("[" + joined(works.works_text()) + "]").size(), 100u);
}

}
