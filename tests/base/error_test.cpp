#include "base/error.h"

#include <gtest/gtest.h>

#include "base/describe_failure.h"
#include "image/decode.h"
#include "image/encode.h"

namespace {

/// What the user sees, and what the log adds.
std::string texts_of(const std::function<void()>& step)
{
    try {
        step();
    } catch (const std::exception& error) {
        const std::string shown = describe_error(error), logged = describe_for_log(error);
        EXPECT_TRUE(logged.starts_with(shown)) << logged;
        return shown + "|" + logged.substr(shown.size());
    }
    return "no failure";
}

TEST(Errors, OfTheSystemAndOfDecodersAreToldInChinese)
{
    const auto fail = [](int code) { throw InternalError(std::error_code(code, std::generic_category())); };
    EXPECT_EQ(texts_of([&] { fail(ENOSPC); }), "磁盘空间不足| (No space left on device)");
    EXPECT_EQ(texts_of([&] { describe_failure("无法写入素材", [&] { fail(EACCES); }); }),
        "无法写入素材: 没有访问权限| (Permission denied)");
    EXPECT_EQ(texts_of([&] { fail(EDOM); }).substr(0, 24), "系统操作失败（错");
    EXPECT_TRUE(
        texts_of([] { return std::filesystem::file_size("/nowhere"); }).starts_with("文件或文件夹不存在| ("));
    EXPECT_EQ(texts_of([] { throw std::bad_alloc(); }), "内存不足| (std::bad_alloc)");

    EXPECT_EQ(texts_of([] { decode_image_limited("no picture", 10); }), "无法识别图片格式|");
    EXPECT_EQ(
        texts_of([] { decode_image_limited(encode_png(Image(4, 4, 0xFF)), 10); }), "图片像素过大或尺寸无效|");
    const std::string picture = encode_png(Image(40, 40, 0xFF));
    const std::string damaged = texts_of([&] { check_image_decodes(picture.substr(0, 60), 10'000); });
    EXPECT_TRUE(damaged.starts_with("图片已损坏，或其格式不受支持| (PNG: ")) << damaged;
}

}
