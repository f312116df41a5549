#include "base/url.h"

#include <gtest/gtest.h>

namespace {

std::string read_address(std::string_view text)
{
    const auto url = parse_http_url(text);
    return url ? url->text() : "";
}

TEST(Url, ReadsAddressesAsBrowsersDo)
{
    const std::pair<const char*, const char*> cases[] = {
        {"https://Example.COM:443/v1/", "https://example.com/v1/"},
        {" \n http://a.b:0080\t/x y\u3000?q='ü'#f` ", "http://a.b/x%20y%E3%80%80?q=%27%C3%BC%27#f%60"},
        {"HTTPS:\\\\a.b\\c\\..\\d/%2e%2E/e/.", "https://a.b/e/"},
        {"http:a.b", "http://a.b/"},
        {"http://a.b/../..", "http://a.b/"},
        {"http://me:p:w@x@a.b:8080?", "http://me:p%3Aw%40x@a.b:8080/?"},
        {"http://B\u00FCcher.example/", "http://xn--bcher-kva.example/"},
        {"http://\u4F8B\u3002\u6D4B\u8BD5", "http://xn--fsq.xn--0zwm56d/"},
        {"http://a%2Eb", "http://a.b/"},
        {"http://127.1/", "http://127.0.0.1/"},
        {"http://0x7f.0.0.010", "http://127.0.0.8/"},
        {"http://4294967295.", "http://255.255.255.255/"},
        {"http://[2001:DB8:0:0:1:0:0:1]:8443", "http://[2001:db8::1:0:0:1]:8443/"},
        {"http://[0:0:0:1::]", "http://[0:0:0:1::]/"},
        {"http://[::ffff:1.2.3.4]", "http://[::ffff:102:304]/"},
        {"http://[::]", "http://[::]/"},
    };
    for (const auto& [text, expected] : cases) EXPECT_EQ(read_address(text), expected) << text;
}

TEST(Url, RefusesWhatIsNoAddress)
{
    for (const std::string_view text :
        {"", "a.b/c", "ftp://a.b", "http://", "http:///", "http://me@/", "http://a b/", "http://a%00b/",
            "http://a%/", "http://a.b:65536", "http://a.b:-1", "http://a.b:8o", "http://[::1", "http://[::g]",
            "http://1.2.3.4.5", "http://256.1.1.1", "http://1.09", "http://xn--a-\u00FC.b", "http://a<b"}) {
        EXPECT_EQ(read_address(text), "") << text;
    }
    EXPECT_EQ(read_address(std::string("http://[::1\0]", 13)), "");
}

TEST(Url, PlainAddressesCarryNothingBesideHostAndPath)
{
    for (const char* text : {"https://a.b", "http://a.b:8080/v1/", " HTTP://a.b "})
        EXPECT_TRUE(is_plain_http_url(text)) << text;
    for (const char* text : {"a.b", "https://a.b/?", "https://a.b/#", "https://me@a.b", "https://:pw@a.b"})
        EXPECT_FALSE(is_plain_http_url(text)) << text;
}

TEST(Url, EncodesTexts)
{
    EXPECT_EQ(form_encode("a/b ~*\u00FC"), "a%2Fb+%7E*%C3%BC");
    EXPECT_EQ(percent_decode("a%2fb%20%%4%zz%C3%BC+"), "a/b %%4%zz\u00FC+");
}

}
