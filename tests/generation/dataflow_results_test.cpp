#include <gtest/gtest.h>

#include "generation/handlers.h"
#include "image/decode.h"
#include "image/encode.h"
#include "records/canvas_assets.h"
#include "support/errors.h"
#include "support/journals.h"
#include "support/json_request.h"
#include "support/refusal.h"

namespace {

class DataflowResults : public testing::Test {
protected:
    void put_work(const Json& files, const Json& changes = Json::object())
    {
        Json work{{"id", generation}, {"userId", state.user}, {"status", "success"}};
        work.update(changes);
        Json assets = Json::array();
        for (const Json& file : files) {
            assets.push_back({{"generationId", generation}, {"kind", "output"}});
            assets.back().update(file);
        }
        state.put_history(Json::array({work}), assets);
    }

    http::Response deliver(const Json& outpaint = nullptr)
    {
        Json body{{"generationId", generation}};
        if (!outpaint.is_null()) body["outpaint"] = outpaint;
        return handle_dataflow_results(
            state, support::make_json_request(body, {{"id", get_json_str(canvas, "id")}}));
    }

    JournalState state;
    const std::string generation = new_uuid();
    const Json canvas = state.put_canvas();
};

TEST_F(DataflowResults, BecomeAssetsOfTheCanvas)
{
    save_work_file(state, "generated/a.png", "a picture");
    save_work_file(state, "videos/b.mp4", "a video");
    put_work({{{"filePath", "generated\\a.png"}, {"mimeType", "image/png"}, {"sortOrder", 0}},
        {{"filePath", "uploads/c.png"}, {"mimeType", "image/png"}, {"kind", "input"}, {"sortOrder", 2}},
        {{"filePath", "generated/still.jpg"}, {"mimeType", "image/jpeg"}, {"sortOrder", 2}},
        {{"filePath", "videos/b.mp4"}, {"mimeType", "video/mp4"}, {"sortOrder", 3}}});
    const Json answer = support::json_of(deliver());
    ASSERT_EQ(answer["assets"].size(), 2u);
    EXPECT_FALSE(answer.contains("width"));
    EXPECT_EQ(read_edit_asset(state, canvas, get_json_str(answer["assets"][1], "id")).bytes, "a video");

    EXPECT_EQ(support::json_of(deliver()), answer) << "a second window gets the same assets";
    const SharedJson stored = load_edit_canvas(state, get_json_str(canvas, "id"));
    EXPECT_EQ((*stored)["generationIds"], Json::array({generation}));
    EXPECT_EQ((*stored)["revision"], canvas["revision"]);
    EXPECT_EQ((*stored)["updatedAt"], canvas["updatedAt"]);
}

TEST_F(DataflowResults, TellWhyThereAreNone)
{
    put_work(Json::array());
    EXPECT_EQ(refusal_of([&] { deliver(); }), "409  生成结果正在保存，请稍后恢复");
    put_work({{{"filePath", "videos/b.mp4"}, {"mimeType", "video/mp4"}}},
        {{"status", "failed"}, {"errorMessage", "额度不足"}});
    EXPECT_EQ(refusal_of([&] { deliver(Json::object()); }), "422  额度不足");
    EXPECT_EQ((*load_edit_canvas(state, get_json_str(canvas, "id")))["generationIds"].size(), 1u);
}

TEST_F(DataflowResults, FinishOutpaintings)
{
    const Json source = save_edit_asset(state, canvas, encode_png(Image(500, 500, 0xFF0000FF)), "image/png");
    Json outpaint{{"sourceAssetId", source["id"]}, {"left", 250}, {"right", 250}, {"top", 0}, {"bottom", 0}};
    save_work_file(state, "generated/a.png", encode_png(Image(1536, 1024, 0x00FF00FF)));
    put_work({{{"filePath", "generated/a.png"}, {"mimeType", "image/png"}}});

    outpaint["mode"] = "preview";
    http::Response preview = deliver(outpaint);
    EXPECT_EQ(preview.headers.get("x-image-width"), "1000");
    EXPECT_EQ(preview.headers.get("cache-control"), "private, no-store");
    const Image frame = decode_image_limited(std::get<std::string>(preview.body));
    EXPECT_EQ(frame.height(), 500u);
    EXPECT_EQ(frame.at(500, 250)[0], 255); // the source
    EXPECT_EQ(frame.at(10, 250)[1], 255); // what the model added

    outpaint["mode"] = "preview-raw";
    EXPECT_EQ(deliver(outpaint).headers.get("x-image-width"), "1536");
    outpaint["mode"] = "adopt";
    const Json adopted = support::json_of(deliver(outpaint));
    EXPECT_EQ(adopted["height"], 500);
    EXPECT_EQ(adopted["assets"].size(), 1u);

    save_work_file(state, "generated/b.jpg", encode_jpeg(Image(300, 200, 0x00FF00FF), 90));
    put_work({{{"filePath", "generated/b.jpg"}, {"mimeType", "image/jpeg"}}});
    outpaint["mode"] = "adopt-raw"; // as the model made it
    const Json raw = support::json_of(deliver(outpaint));
    EXPECT_EQ(raw["width"], 300);
    EXPECT_EQ(raw["assets"][0]["mimeType"], "image/jpeg");

    outpaint.erase("mode"); // then the picture must have the shape of the frame
    EXPECT_EQ(refusal_of([&] { deliver(outpaint); }), "409  模型返回的画幅无法对齐原图，请重新生成");
    outpaint["left"] = outpaint["right"] = 0;
    EXPECT_EQ(error_of([&] { deliver(outpaint); }), "请先扩展至少一边，单边最多 4096 像素");
}

}
