#include "base/json_scanner.h"

#include <random>

#include <gtest/gtest.h>

#include "base/error.h"

namespace {

bool scans(std::string_view text)
{
    try {
        JsonScanner scanner(text);
        scanner.skip_value();
        scanner.finish();
        return true;
    } catch (const InternalError&) {
        return false;
    }
}

bool parses(std::string_view text)
{
    try {
        parse_json(text);
        return true;
    } catch (const InternalError&) {
        return false;
    }
}

/// Whatever it lets pass is parsed later, one record at a time, and must not fail then.
TEST(JsonScanner, AcceptsWhatTheParserAccepts)
{
    const std::string deep(127, '['), deepest(128, '['), too_deep(129, '[');
    const auto closed = [](const std::string& open) { return open + std::string(open.size(), ']'); };
    const std::string texts[] = {"", " ", "nul", "null", " [ ] ", "[1,]", "[,1]", "[1 2]", "{}", "{,}",
        R"({"a":1,})", R"({"a" 1})", R"({"a":1 "b":2})", "{1:2}", "{} {}", "[}", "01", "-", "-0", "1.", ".5",
        "1.5", "1e5", "1e", "1E+999", "1e-999", "+1", std::string(400, '9'), "truex", "\"a\nb\"", R"("\x")",
        R"("\n\"\\\/")", R"("\u00e9")", R"("\u12")", R"("\ud83d")", R"("\ud83d\ude00")", R"("\)", "\"",
        "\"\xE4\xBD\xA0\"", "\"\xE4\xBD\"", "\"\xC0\x80\"", "\"\xED\xA0\x80\"", "\"\xFF\"", "\"\x7F\"",
        std::string("\"\0\"", 3), closed(deep), closed(deepest), closed(too_deep)};
    for (const std::string& text : texts) EXPECT_EQ(scans(text), parses(text)) << text;

    const std::string sound
        = R"({"a":[1,-2.5,1e3,true,false,null],"名字":{"x":"\u00e9\ud83d\ude00 \"窗边\" \n"},"b":[{},[]]})";
    std::mt19937 random(1);
    const std::string parts = "{}[]\",:\\u0e1-+. tn\xE4\x80";
    int accepted = 0;
    for (int i = 0; i < 100'000; ++i) {
        std::string text = sound;
        for (unsigned change = 0; change <= random() % 3; ++change) {
            const std::size_t at = random() % text.size();
            if (random() % 2)
                text[at] = parts[random() % parts.size()];
            else
                text.erase(at, 1 + random() % 4);
        }
        ASSERT_EQ(scans(text), parses(text)) << text;
        accepted += scans(text);
    }
    EXPECT_GT(accepted, 1'000);
}

TEST(JsonScanner, ReadsSomeMembersOnly)
{
    const char* const text = R"( {"a" : [1, {"b":2}], "b":"x,}", "c":null} )";
    EXPECT_EQ(parse_json_members(text, {"b", "c", "d"}), parse_json(R"({"b":"x,}","c":null})"));
    EXPECT_EQ(parse_json_members("[1]", {"a"}), Json::object());
}

}
