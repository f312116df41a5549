#include "http/ranges.h"

#include <gtest/gtest.h>

namespace {

const std::string tag = "\"abc\"";

http::Response serve(const http::Headers& request, http::Body body = std::string("0123456789"))
{
    return http::serve_file_range(request, {std::move(body), "video/mp4", tag});
}

TEST(Ranges, OneSatisfiableRangeIsCutOut)
{
    const struct {
        const char *range, *first_to_last, *bytes;
    } cases[] = {
        {"bytes=0-0", "0-0", "0"},
        {"bytes=5-100", "5-9", "56789"},
        {"bytes=+7-", "7-9", "789"},
        {"bytes=-3", "7-9", "789"},
        {"bytes=-30", "0-9", "0123456789"},
    };
    for (const auto& [range, first_to_last, bytes] : cases) {
        const http::Response response = serve({{"Range", range}});
        EXPECT_EQ(response.status, 206) << range;
        EXPECT_EQ(response.headers.get("content-range"), "bytes " + std::string(first_to_last) + "/10");
        EXPECT_EQ(std::get<std::string>(response.body), bytes);
    }

    const http::Response part = serve({{"Range", "bytes=2-4"}}, http::FileSlice{"/video", 100, 10});
    const auto& file = std::get<http::FileSlice>(part.body);
    EXPECT_EQ(file.offset, 102u);
    EXPECT_EQ(file.length, 3u);
}

TEST(Ranges, AllOtherRangesAreRefused)
{
    for (const char* range : {"bytes=10-", "bytes=-0", "bytes=-", "bytes=4-3", "bytes=0-1,4-5", "items=0-5",
             "bytes=abc-", "Bytes=0-5", "bytes=0", "bytes= 0-5", "bytes=18446744073709551616-"}) {
        const http::Response response = serve({{"Range", range}});
        EXPECT_EQ(response.status, 416) << range;
        EXPECT_EQ(response.headers.get("content-range"), "bytes */10");
        EXPECT_EQ(response.headers.get("etag"), tag);
        EXPECT_EQ(http::body_size(response.body), 0u);
    }
    EXPECT_EQ(serve({{"Range", "bytes=0-"}}, std::string()).headers.get("content-range"), "bytes */0");
}

TEST(Ranges, AClientThatHasTheContentGetsNoneAgain)
{
    const struct {
        http::Headers request;
        int status;
    } cases[] = {
        {{{"If-None-Match", tag}, {"Range", "bytes=0-1"}}, 304},
        {{{"If-None-Match", "\"old\", W/" + tag}}, 304},
        {{{"If-None-Match", "*"}}, 304},
        {{{"If-None-Match", "\"old\""}}, 200},
        {{{"If-None-Match", tag + ",\xE4"}}, 200},
        {{{"Range", "bytes=0-1"}, {"If-Range", tag}}, 206},
        {{{"Range", "bytes=0-1"}, {"If-Range", "W/" + tag}}, 200},
        {{{"Range", "bytes=0-1"}, {"If-Range", "\xE4"}}, 206},
        {{{"Range", "bytes=0-1\xE4"}}, 200},
    };
    for (const auto& [request, status] : cases) {
        const http::Response response = serve(request);
        EXPECT_EQ(response.status, status) << request.begin()->second;
        EXPECT_EQ(response.headers.get("cache-control"), "private, no-cache");
        EXPECT_EQ(http::body_size(response.body), status == 200 ? 10u : status == 206 ? 2u : 0u);
    }
}

TEST(Ranges, ADatedFileIsKnownByItsLastChange)
{
    const auto changed = std::chrono::sys_days(std::chrono::year(1994) / 11 / 6) + std::chrono::hours(8);
    const std::string before = "Sun, 06 Nov 1994 07:59:59 GMT", date = "Sun, 06 Nov 1994 08:00:00 GMT";
    const struct {
        http::Headers request;
        int status;
    } cases[] = {
        {{}, 200},
        {{{"If-Modified-Since", date}}, 304},
        {{{"If-Modified-Since", before}}, 200},
        {{{"If-Modified-Since", "yesterday"}}, 200},
        {{{"If-Unmodified-Since", date}}, 200},
        {{{"If-Unmodified-Since", before}}, 412},
        {{{"Range", "bytes=2-3"}}, 206},
        {{{"Range", "bytes=2-3"}, {"If-Range", date}}, 206},
        {{{"Range", "bytes=2-3"}, {"If-Range", before}}, 200},
        {{{"Range", "bytes=10-"}}, 416},
    };
    for (const auto& [request, status] : cases) {
        const http::Response response = http::serve_dated_file(
            request, {"/video", 0, 10}, "video/mp4", changed + std::chrono::milliseconds(500));
        EXPECT_EQ(response.status, status);
        EXPECT_EQ(response.headers.get("last-modified"), date);
        EXPECT_EQ(response.headers.get("accept-ranges"), "bytes");
        EXPECT_EQ(http::body_size(response.body), status == 200 ? 10u : status == 206 ? 2u : 0u);
    }
}

}
