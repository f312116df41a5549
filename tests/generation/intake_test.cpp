/*
 * Feeds hand-built multipart bodies to the form reader and checks which file sizes and counts fit
 * under its limits.
 */
#include "generation/intake.h"

#include <gtest/gtest.h>

#include "support/errors.h"
#include "support/request.h"

namespace {

TEST(GenerationForm, TakesSoManyFilesAndBytes)
{
    const auto read = [](const std::vector<std::size_t>& sizes) {
        std::string body;
        for (const std::size_t size : sizes) {
            body += "--x\r\nContent-Disposition: form-data; name=\"f\"; filename=\"f\"\r\n\r\n"
                + std::string(size, 'a') + "\r\n";
        }
        const http::Request request = support::make_request(
            "POST", "/", {{"content-type", "multipart/form-data; boundary=x"}}, body + "--x--\r\n");
        return read_generation_form(request, {.bytes_of_a_file = 5, .bytes_of_all_files = 12, .files = 4})
            .files.size();
    };
    // Exactly at the limits: 5+5+2+0 is 12 bytes, and the empty file still counts as the fourth.
    EXPECT_EQ(read({5, 5, 2, 0}), 4u);
    // Each list breaks one limit alone: 6 over 5, 13 over 12, five files over four.
    for (const std::vector<std::size_t>& sizes : {std::vector<std::size_t>{6}, {5, 5, 3}, {1, 1, 1, 1, 1}})
        EXPECT_EQ(error_of([&] { read(sizes); }), "参考素材超过大小或数量限制") << sizes.size();
}

}
