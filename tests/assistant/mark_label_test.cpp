#include "assistant/mark_label.h"

#include "base/hash.h"
#include "support/picture_canvas.h"
#include "support/server.h"

namespace {

TEST(MarkCircle, HoldsThePixelsWithinTheRadius)
{
    const Image disc = draw_mark_circle_mask(20, 9, 0, 4);
    const auto is_white = [&](int x, int y) {
        const std::uint32_t* pixel = reinterpret_cast<const std::uint32_t*>(disc.at(x, y));
        EXPECT_TRUE(*pixel == 0 || *pixel == 0xFFFFFFFF);
        return *pixel != 0;
    };
    EXPECT_TRUE(is_white(13, 0) && is_white(5, 0) && is_white(9, 4) && is_white(11, 3));
    EXPECT_FALSE(is_white(14, 0) || is_white(12, 3) || is_white(9, 5) || is_white(0, 0));
}

struct MarkLabel : PictureCanvas {
    support::AiServices services;

    MarkLabel() { use_models(services.origin(), {{"talker", "openai-responses"}}); }

    Json click(const Json& asset, int x, int y) { return {{"assetId", asset}, {"x", x}, {"y", y}}; }

    /// A picture of the last order.
    Image sent_picture(int part)
    {
        const std::string url = services.requests().back()["json"]["input"][0]["content"][part]["image_url"];
        const std::string_view prefix = "data:image/png;base64,";
        EXPECT_TRUE(url.starts_with(prefix));
        return decode_image_limited(*base64_decode(url.substr(prefix.size())));
    }
};

TEST_F(MarkLabel, ShowsTheModelWhatLiesAroundTheClick)
{
    Image large(1000, 800, 0x204060FF);
    for (std::uint32_t y = 0; y < 800; ++y) {
        for (std::uint32_t x = 0; x < 1000; ++x) large.at(x, y)[0] = x / 4;
    }
    const Json asset = put(large);
    const struct {
        int x, y;
        const char* place;
        int left; // of the square, by its first red value
    } cases[] = {{5, 5, "(5, 5)", 0}, {995, 795, "(187, 187)", 808}, {500, 400, "(96, 96)", 404}};
    for (const auto& [x, y, place, left] : cases) {
        const auto [status, answer] = post("dataflow-mark-label", click(asset, x, y));
        EXPECT_EQ(status, 200);
        EXPECT_EQ(answer, Json({{"label", "白瓷碗"}}));
        const Json order = services.requests().back()["json"];
        EXPECT_EQ(order["input"][0]["content"][0]["text"],
            std::string("请识别白色圆形蒙版内点击位置的物体，坐标为 ") + place);
        EXPECT_EQ(order["model"], "talker");
        EXPECT_EQ(order["store"], false);
        const Image square = sent_picture(1);
        EXPECT_EQ(square.width(), 192u);
        EXPECT_EQ(square.height(), 192u);
        EXPECT_EQ(square.at(0, 0)[0], left / 4);
        EXPECT_EQ(sent_picture(2).width(), 192u);
    }

    // A photo shows as much of the thing as a small picture does: 960 of its pixels.
    Image photo(6000, 4000, 0x204060FF);
    for (std::uint32_t y = 0; y < 4000; ++y) {
        for (std::uint32_t x = 0; x < 6000; ++x) photo.at(x, y)[0] = x / 24;
    }
    EXPECT_EQ(post("dataflow-mark-label", click(put(photo), 3000, 3990)).first, 200);
    EXPECT_EQ(services.requests().back()["json"]["input"][0]["content"][0]["text"],
        "请识别白色圆形蒙版内点击位置的物体，坐标为 (96, 190)");
    const Image around = sent_picture(1);
    EXPECT_EQ(around.width(), 192u);
    EXPECT_EQ(around.at(0, 0)[0], 2520 / 24);
    EXPECT_EQ(around.at(191, 0)[0], 3475 / 24);
    EXPECT_EQ(sent_picture(2).at(96, 190)[3], 255);

    // The middle of a small picture: a disc of radius 9 in a square of 40.
    EXPECT_EQ(post("dataflow-mark-label", click(put(Image(100, 40, 0xFF)), 50, 20)).first, 200);
    const Image disc = sent_picture(2);
    EXPECT_EQ(disc.width(), 40u);
    EXPECT_EQ(disc.at(29, 20)[3], 255);
    EXPECT_EQ(disc.at(30, 20)[3], 0);
    EXPECT_TRUE(std::filesystem::exists(state.data_root / "token-usage"));
}

TEST_F(MarkLabel, JudgesTheRequestBeforeItAsksAndTheAnswerAfter)
{
    const Json narrow = put(Image(15, 400, 0xFF));
    const auto with_model = [&](Json model) {
        Json body = click(source, 1, 1);
        body["modelId"] = std::move(model);
        return body;
    };
    const struct {
        Json body;
        int status;
        const char* error;
    } refused[] = {
        {click(source, 40, 0), 400, "图片尺寸或标记位置超出范围"},
        {click(narrow, 1, 1), 400, "图片尺寸或标记位置超出范围"},
        {click(nullptr, 1, 1), 400, "参数 assetId 无效"},
        {{{"assetId", source}, {"x", 1}, {"y", 1.0}}, 400, "参数 y 无效"},
        {with_model(""), 400, "所选模型不可用，请重新选择模型"},
    };
    for (const auto& [body, status, error] : refused) {
        EXPECT_EQ(post("dataflow-mark-label", body), (std::pair<int, Json>(status, {{"error", error}})))
            << body;
    }
    EXPECT_TRUE(services.requests().empty());

    std::string words;
    for (int i = 0; i < 50; ++i) words += "字";
    services.answer({{"json", {{"output_text", words}}}});
    EXPECT_EQ(post("dataflow-mark-label", with_model(5)).second["label"], words.substr(0, 40 * 3));
    services.answer({{"json", {{"output_text", " "}, {"usage", Json::object()}}}});
    EXPECT_EQ(post("dataflow-mark-label", click(source, 1, 1)),
        (std::pair<int, Json>(502, {{"error", "AI 未返回文本"}})));
    EXPECT_TRUE(std::filesystem::exists(state.data_root / "token-usage"));
}

}
