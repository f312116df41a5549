#include <gtest/gtest.h>

#include "base/charsets.h"

namespace {

using namespace std::string_literals;

TEST(Charsets, TextFilesAreReadInTheirOwn)
{
    const struct {
        const char* what;
        std::string bytes, text;
    } cases[] = {
        {"UTF-8", "晨雾 tea", "晨雾 tea"},
        {"UTF-8 with a mark", "\xEF\xBB\xBF晨雾", "晨雾"},
        {"UTF-16, little end first", "\xFF\xFE\x68\x66\xFE\x96"s, "晨雾"},
        {"UTF-16, big end first", "\xFE\xFF\x66\x68\x96\xFE"s, "晨雾"},
        {"GBK", "\xB3\xBF\xCE\xED tea", "晨雾 tea"},
        {"GBK that is cut off", "\xB3\xBF\xCE\xED\xB2", "晨雾\uFFFD"},
        {"GB18030 with a character of four bytes", "\xB3\xBF\xCE\xED\x81\x39\xEF\x30", "晨雾㐁"},
        {"one bad byte among letters", "caf\xE9 au lait", "caf\uFFFD au lait"},
        {"one bad byte in Chinese", "晨\xFF雾茶", "晨\uFFFD雾茶"},
        {"UTF-8 that is cut off", "晨雾\xE8\x8C", "晨雾\uFFFD"},
        {"nothing", "", ""},
    };
    for (const auto& [what, bytes, text] : cases) EXPECT_EQ(text_of_file(bytes), text) << what;
}

}
