#include "base/json.h"

#include <gtest/gtest.h>

#include "base/error.h"

namespace {

TEST(Json, EqualityTellsTheFormsOfNumbersApart)
{
    EXPECT_TRUE(json_equal(parse_json("1"), Json(1)));
    EXPECT_FALSE(json_equal(parse_json("1"), parse_json("1.0")));
    EXPECT_FALSE(json_equal(parse_json(R"({"a":[{"b":1}]})"), parse_json(R"({"a":[{"b":1.0}]})")));
    EXPECT_TRUE(is_json_value_in_list("a", parse_json(R"([1,"a"])")));
    EXPECT_FALSE(is_json_value_in_list(1.0, parse_json(R"([1,"a"])")));
}

TEST(Json, MergesObjectsByMemberAndLists)
{
    struct Case {
        const char *base, *patch, *merged;
    };
    const Case cases[] = {
        {R"({"a":1,"b":{"c":2,"d":3}})", R"({"b":{"c":5,"e":null}})",
            R"({"a":1,"b":{"c":5,"d":3,"e":null}})"},
        {R"([{"id":"x","v":1},{"id":"y"},{"id":"z","v":3}])", R"([{"id":"z","w":4},{"id":"x"}])",
            R"([{"id":"z","v":3,"w":4},{"id":"x","v":1}])"},
        {R"([{"id":"x","v":1},{"id":"x","v":2}])", R"([{"id":"x"},{"v":9}])",
            R"([{"id":"x","v":1},{"v":9}])"},
        {R"([1,2])", R"({"a":1})", R"({"a":1})"},
        {R"({"a":1})", "null", "null"},
    };
    for (const auto& [base, patch, merged] : cases) {
        EXPECT_EQ(json_value_to_string(merge_json_values(parse_json(base), parse_json(patch))), merged);
    }
}

TEST(Json, RefusesWhatWouldOverflowTheStack)
{
    const auto nested = [](int depth) { return std::string(depth, '[') + std::string(depth, ']'); };
    EXPECT_NO_THROW(parse_json(nested(128)));
    EXPECT_THROW(parse_json(nested(129)), InternalError);
    // Brackets inside texts neither count nor hide others.
    EXPECT_NO_THROW(parse_json("\"" + std::string(500, '[') + "\\\"[\""));
    EXPECT_THROW(parse_json("[\"" + std::string(500, ']') + "\"," + nested(129) + "]"), InternalError);
    EXPECT_THROW(parse_json("{} x"), InternalError);
}

TEST(Json, LongTextsKeepTheirPlacesAndMeaning)
{
    const std::string plain(100'000, 'x'), escaped(100'000, '\\'), chinese = plain + "图";
    const Json value{{"a", plain}, {"b", {plain + "1", escaped, chinese, "x\n" + plain}}, {plain, "key"}};
    const std::string text = json_value_to_string(value);
    EXPECT_EQ(parse_json(text), value);
    EXPECT_EQ(parse_json("\"" + plain + "\""), plain);
    for (const std::string& broken :
        {text + "}", text.substr(0, text.size() - 1), "\"" + plain, "\"" + plain + "\n\""}) {
        EXPECT_THROW(parse_json(broken), InternalError);
    }
}

TEST(Json, RequiredFieldsNameTheKey)
{
    const Json value = parse_json(R"({"t":"x","e":"","n":4294967295,"big":4294967296,"f":3.0,"m":-1})");
    EXPECT_EQ(require_str_field(value, "t"), "x");
    EXPECT_EQ(require_u32_field(value, "n"), 4294967295u);
    EXPECT_EQ(require_u32_field({{"made", 7}}, "made"), 7u);
    for (const char* key : {"e", "n", "none"}) EXPECT_THROW(require_str_field(value, key), InternalError);
    for (const char* key : {"big", "f", "m", "t"}) {
        try {
            require_u32_field(value, key);
            ADD_FAILURE() << key;
        } catch (const InternalError& error) {
            EXPECT_EQ(error.message(), "参数 " + std::string(key) + " 无效");
        }
    }
}

}
