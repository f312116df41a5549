/*
 * Feeds hand-made answers to the readers of subject replies and compares what they make of them.
 * Detection answers are scaled from the size that was sent to the size of the picture and written
 * out as one string per case, so that dropped, renamed and clamped subjects all show in it. Mask
 * answers are checked for the address they carry, then for the half that is selected from a small
 * PNG, with and without a click.
 */
#include "retouch/subject_replies.h"

#include <cstring>

#include <gtest/gtest.h>

#include "base/error.h"
#include "base/ids.h"
#include "image/encode.h"
#include "support/errors.h"

namespace {

/// "label x,y,width,height" for each subject of a 1000 × 500 picture that was sent as 2048 × 2048.
std::string subjects(const Json& answer)
{
    std::string text;
    for (const Json& subject : parse_detected_subjects(answer, 2048, 2048, 1000, 500)) {
        // The id is left out of the text, so only its form is checked.
        EXPECT_TRUE(is_uuid_text(subject["id"].get<std::string>()));
        const Json& box = subject["box"];
        text += subject["label"].get<std::string>();
        for (const char* key : {"x", "y", "width", "height"}) {
            text += (*key == 'x' ? " " : ",") + box[key].dump();
        }
        text += "; ";
    }
    return text;
}

Json list(Json boxes, Json labels)
{
    return {{"bboxes", std::move(boxes)}, {"labels", std::move(labels)}};
}

TEST(SubjectReplies, ListsWhatMakesSense)
{
    // Half of 2048, so it becomes 500 × 250 in the picture. Far edges round up: a box of 100 × 100
    // ends at 48.8 and 24.4, which gives 49 × 25.
    const Json square = {0, 0, 1024, 1024};
    struct Case {
        Json answer;
        std::string subjects;
    };
    // Labels belong to boxes by position, also after dropped ones: of five boxes the first four
    // fail for no width, three numbers, a string among the numbers and a blank label, and the
    // fifth keeps its own label. A label inside the box goes before the one in the list. "Tree" is
    // renamed, "treehouse" is not.
    const Case cases[] = {
        {{{"results", list({square}, {"Tree"})}}, "树木 0,0,500,250; "},
        {{{"dense_region_caption", list({square}, {"treehouse"})}}, "treehouse 0,0,500,250; "},
        {list(Json::array(), nullptr), ""},
        {list({{10, 10, 10, 50}, {1, 2, 3}, {0, 0, "9", 9}, square, square},
             {"a", "b", "c", " \u3000", " a red-car "}),
            "车辆 0,0,500,250; "},
        {list({{{"x", 0}, {"y", 0}, {"w", 100}, {"h", 100}, {"label", "person under a TREE"}}}, {"sky"}),
            "树木 0,0,49,25; "},
        {list({{-50, -50, -10, -10}, {3000, 0, 3100, 2048}}, {"out", "beyond"}), "beyond 999,0,1,500; "},
        {list({square, square}, {"甲", 5}), "甲 0,0,500,250; "},
    };
    for (const auto& [answer, expected] : cases) EXPECT_EQ(subjects(answer), expected) << answer;

    // Of 40 good boxes 32 are kept.
    EXPECT_EQ(
        parse_detected_subjects(list(Json(40, square), Json(40, "x")), 2048, 2048, 100, 100).size(), 32u);
    const std::string caption = "一二三四五六七八九十一二三四五六七八九十一二三四五六七八九十一二三四五六七八"
                                "九十一二三四五六七八九十";
    // The label is cut by characters, not bytes: 48 of the 50, at 3 bytes each in UTF-8. The
    // caption stays whole.
    const Json subject = parse_detected_subjects(list({square}, {caption}), 2048, 2048, 9, 9)[0];
    EXPECT_EQ(subject["caption"], caption);
    EXPECT_EQ(subject["label"], caption.substr(0, 48 * 3));
    for (const Json& answer : {Json(nullptr), Json({{"results", nullptr}, {"bboxes", {square}}})}) {
        EXPECT_EQ(error_of([&] { subjects(answer); }), "主体服务未返回有效列表");
    }
}

TEST(SubjectReplies, FindsTheMask)
{
    // A url that is a number is passed over, but an empty string counts as found and keeps "c"
    // from being taken.
    EXPECT_EQ(
        find_mask_url(parse_json(R"({"image":{"url":5},"mask":{"url":""},"masks":[{"url":"c"}]})")), "");
    EXPECT_EQ(find_mask_url(parse_json(R"({"masks":[{"url":"c"},{"url":"d"}]})")), "c");
    EXPECT_EQ(find_mask_url(parse_json(R"({"masks":[],"image":"x"})")), std::nullopt);
}

/// Two colours side by side, 0xRRGGBBAA.
std::string halves(std::uint32_t left, std::uint32_t right)
{
    Image image(20, 10, left);
    // One pixel made by Image itself has the bytes in the order that the image stores, so they can
    // be copied as they are.
    const Image other(1, 1, right);
    for (std::uint32_t y = 0; y < 10; ++y) {
        for (std::uint32_t x = 10; x < 20; ++x) std::memcpy(image.at(x, y), other.row(0), 4);
    }
    return encode_png(image);
}

TEST(SubjectReplies, ReadsMasksByTheClick)
{
    // "left" or "right": the selected half of a picture of 40 × 40.
    const auto selected = [](const std::string& mask, std::optional<Click> click) {
        // Stays empty when the mask is refused, so the result is either a side or the message.
        std::string side;
        const std::string text = error_of([&] {
            const SelectionMask result = interpret_sam_mask(mask, 40, 40, click);
            // The mask of 20 × 10 is stretched to 40 × 40, which puts the border between columns
            // 19 and 20.
            EXPECT_NE(result.row(0)[19], result.row(0)[20]);
            side = result.row(39)[0] ? "left" : "right";
        });
        return side + text;
    };
    const std::string unclear = "SAM 2 未返回可识别的选区蒙版",
                      no_outline = "未识别出主体边界，请换一点或使用手动选区";
    const std::string by_alpha = halves(0x000000FF, 0xFFFFFF00), by_light = halves(0x000000FF, 0xFFFFFFFF);
    // The pixels next to the border on either side, in the last and the first row.
    const Click left{19, 39}, right{20, 0};
    EXPECT_EQ(selected(by_alpha, left), "left");
    EXPECT_EQ(selected(by_alpha, right), "SAM 2 未选中点击位置，请换一点重试");
    EXPECT_EQ(selected(by_alpha, std::nullopt), "left");
    EXPECT_EQ(selected(by_light, left), "left");
    EXPECT_EQ(selected(by_light, right), "right");
    EXPECT_EQ(selected(by_light, std::nullopt), "right");
    // Two middling greys are too close for a click to decide, while without a click the lighter
    // half is taken.
    EXPECT_EQ(selected(halves(0x606060FF, 0xA0A0A0FF), left), unclear);
    EXPECT_EQ(selected(halves(0x606060FF, 0xA0A0A0FF), std::nullopt), "right");
    EXPECT_EQ(selected(halves(0xFFFFFFFF, 0xFFFFFFFF), left), no_outline);
    EXPECT_EQ(selected(halves(0x0000007F, 0xFFFFFFFF), std::nullopt), "right");
}

}
