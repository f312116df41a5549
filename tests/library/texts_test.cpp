#include "library/texts.h"

#include <gtest/gtest.h>

#include "support/refusal.h"

namespace {

std::string repeat(const std::string& text, int count)
{
    std::string result;
    while (count-- > 0) result += text;
    return result;
}

TEST(LibraryTexts, KeysAddressesAndPathsStayAtHome)
{
    for (const char* text : {"task-list", "Ask-me", "the bearer", "a:b", "/user/", "TOKEN =", "12:30"}) {
        EXPECT_EQ(check_share_text(text, 20), text);
    }
    for (const char* text : {"sk-1", "my sk-", "(sk-", "猫sk-", "_SK-1", "task-sk-", "Bearer x", "API_KEY",
             "apikey", "api-key", "Authorization: x", "token=1", "C:\\x", "HTTPS://x", "\\\\server",
             "a/Users/b", "/HOME/b", "/tmp/b", "file:b"}) {
        EXPECT_EQ(refusal_of([&] { check_share_text(text, 20); }),
            "400  内容可能包含密钥、网址或本机路径，请移除后再发布")
            << text;
    }
}

TEST(LibraryTexts, LengthsCountCharactersWithoutTheBlanksAround)
{
    const std::string title = repeat("猫", 120);
    EXPECT_EQ(check_share_text("\u3000\u1680 " + title + "\n", 120), title);
    EXPECT_EQ(check_share_text("\u200B", 1), "\u200B");
    const char* refused = "400  请检查名称或内容长度";
    for (const std::string& text : {title + "a", std::string(), std::string(" \u3000")}) {
        EXPECT_EQ(refusal_of([&] { check_share_text(text, 120); }), refused);
    }

    Json tags = Json::array();
    for (int i = 0; i < 13; ++i) tags.push_back(" T ");
    const TitleAndTags texts = read_share_title_and_tags({{"title", " A "}, {"tags", tags}});
    EXPECT_EQ(texts.title, "A");
    EXPECT_EQ(texts.tags, std::vector<std::string>(12, "T"));
    EXPECT_TRUE(read_share_title_and_tags({{"title", "A"}, {"tags", "T"}}).tags.empty());
    for (const Json& body : {Json{{"title", "A"}, {"tags", {"T", 5}}}, Json{{"tags", {"T"}}},
             Json{{"title", "A"}, {"tags", {repeat("a", 33)}}}}) {
        EXPECT_EQ(refusal_of([&] { read_share_title_and_tags(body); }), refused) << body;
    }
}

}
