#include <future>

#include "base/hash.h"
#include "records/jobs.h"
#include "support/edit_api.h"
#include "support/small_disk.h"
#include "support/wait.h"

namespace {

constexpr const char* order_path = "/api/v1/services/aigc/image2image/image-synthesis";
constexpr const char* kept = "已保留任务；未取得上游编号的请求不会自动重复提交。";

struct MaskEdits : EditApi {
    /// Reserves an edit of that part of the picture.
    void reserve(const Image& image, const Json& selection)
    {
        put_picture(image, {{"selection", selection}});
        const Answer answer = post("jobs",
            order({{"provider", "wanx"}, {"modelId", "masker"}, {"localSelection", true},
                {"editSelection", selection}, {"instruction", "移除这个物体"}}));
        ASSERT_EQ(answer.status, 201) << answer.body;
        path = "jobs/" + get_json_str(answer.body["job"], "requestId") + "/wanx";
    }

    std::string path;
};

Json rect(int x, int y, int width, int height)
{
    return {{"x", x}, {"y", y}, {"width", width}, {"height", height}};
}

Image read_sent(const Json& url)
{
    const std::string& text = url.get_ref<const std::string&>();
    return decode_image_limited(base64_decode(text.substr(text.find(',') + 1)).value());
}

TEST_F(MaskEdits, SendWhatSurroundsTheSelectionAndPutTheAnswerBack)
{
    const Image original = picture(1200, 900);
    reserve(original, rect(600, 400, 100, 80));
    EXPECT_EQ(get(path).body["message"], kept);
    const Answer sent = post(path);
    ASSERT_EQ(sent.status, 200) << sent.body;
    EXPECT_EQ(sent.body["job"]["status"], "running");
    EXPECT_EQ(sent.body["job"]["context"], rect(394, 184, 512, 512));
    const Json input = services.requests()[0]["json"]["input"];
    const Image base = read_sent(input["base_image_url"]), mask = read_sent(input["mask_image_url"]);
    EXPECT_EQ(std::pair(base.width(), base.height()), std::pair(512u, 512u));
    EXPECT_TRUE(std::equal(base.at(10, 10), base.at(11, 10), original.at(404, 194)));
    EXPECT_EQ(*mask.at(206, 216), 255);
    EXPECT_EQ(*mask.at(205, 216), 0);

    const Answer done = get(path);
    ASSERT_EQ(done.body["job"]["status"], "completed") << done.body;
    const Image result = decode(done.body["canvas"]["state"]["items"][1]["assetId"]);
    ASSERT_EQ(result.width(), original.width());
    std::size_t changed_inside = 0, changed_outside = 0;
    for (std::uint32_t y = 0; y < original.height(); ++y) {
        for (std::uint32_t x = 0; x < original.width(); ++x) {
            if (std::equal(result.at(x, y), result.at(x, y) + 4, original.at(x, y))) continue;
            const bool inside = x >= 600 && x < 700 && y >= 400 && y < 480;
            ++(inside ? changed_inside : changed_outside);
        }
    }
    EXPECT_GT(changed_inside, 1000u);
    EXPECT_EQ(changed_outside, 0u);
    EXPECT_EQ(post(path), done);
    EXPECT_EQ(count_calls(order_path), 1u);
}

TEST_F(MaskEdits, SendAsMuchAsTheServiceTakes)
{
    const struct {
        std::uint32_t width, height;
        Json selection, context;
        std::uint32_t sent_width, sent_height;
    } cases[] = {
        {4000, 3000, rect(500, 1000, 3000, 80), rect(0, 400, 4000, 1280), 4000, 1280},
        {8000, 6000, rect(1000, 1000, 5000, 3000), rect(0, 0, 7000, 5000), 4096, 2926},
        {300, 200, rect(10, 10, 20, 20), rect(0, 0, 300, 200), 512, 512},
    };
    for (const auto& [width, height, selection, context, sent_width, sent_height] : cases) {
        reserve(Image(width, height, 0x336699FF), selection);
        EXPECT_EQ(post(path).body["job"]["context"], context);
        const Image sent = read_sent(services.requests().back()["json"]["input"]["base_image_url"]);
        EXPECT_EQ(std::pair(sent.width(), sent.height()), std::pair(sent_width, sent_height));
    }
}

TEST_F(MaskEdits, AreKnownEvenIfTheTaskCannotBeWritten)
{
    support::Share share(state.data_root);
    if (!share.is_there) GTEST_SKIP() << "this user cannot mount anything";
    reserve(picture(100, 100), rect(10, 10, 20, 20));
    services.answer({{"path", order_path}, {"delayMs", 500}, {"json", {{"output", {{"task_id", "t"}}}}}});
    auto answer = std::async(std::launch::async, [&] { return post(path); });
    support::wait_until([&] { return count_calls(order_path) == 1; });
    share.go_away();
    EXPECT_EQ(answer.get().body["job"]["providerTaskId"], "t");
    share.come_back();
    EXPECT_EQ(get(path).body["job"]["status"], "running");
    EXPECT_EQ(count_calls("/api/v1/tasks/t"), 1u);
}

TEST_F(MaskEdits, AreSentOnceWhateverBecomesOfThem)
{
    const struct {
        Json answer;
        int status;
        const char* job_status;
    } cases[] = {
        {{{"status", 400}, {"json", {{"message", "敏感内容"}}}}, 400, "failed"},
        {{{"status", 500}}, 502, "running"},
        {{{"json", {{"output", Json::object()}}}}, 502, "running"},
    };
    std::size_t sent = 0;
    for (const auto& [answer, status, job_status] : cases) {
        reserve(picture(100, 100), rect(10, 10, 20, 20));
        Json queued = answer;
        queued["path"] = order_path;
        services.answer(queued);
        EXPECT_EQ(post(path).status, status);
        const Answer later = post(path);
        EXPECT_EQ(later.body["job"]["status"], job_status);
        EXPECT_EQ(later.body.contains("message"), std::string(job_status) == "running");
        EXPECT_EQ(count_calls(order_path), ++sent);
    }

    reserve(picture(100, 100), rect(10, 10, 20, 20));
    services.answer({{"path", order_path}, {"delayMs", 300}, {"json", {{"output", {{"task_id", "a/b?c"}}}}}});
    auto first = std::async(std::launch::async, [&] { return post(path); });
    auto second = std::async(std::launch::async, [&] { return post(path); });
    EXPECT_EQ(first.get().status, 200);
    EXPECT_EQ(second.get().status, 200);
    EXPECT_EQ(count_calls(order_path), ++sent);
    services.answer({{"json", {{"output", {{"task_status", "FAILED"}, {"message", "超时"}}}}}});
    EXPECT_EQ(get(path).body["job"]["message"], "超时");
    EXPECT_EQ(services.requests().back()["target"], "/api/v1/tasks/a%2Fb%3Fc");
}

TEST_F(MaskEdits, APaidResultWaitsForRoomOnTheCanvas)
{
    reserve(picture(100, 100), rect(10, 10, 20, 20));
    post(path);
    Json layers(199, {{"id", "other"}});
    layers.push_back(source);
    put_layers(layers);
    for (int i = 0; i < 2; ++i)
        EXPECT_EQ(get(path), refusal(400, "画布已达到 200 个图层，请移除无用图层后重试"));
    EXPECT_EQ(count_calls("/api/v1/tasks/"), 1u);
    put_layers(Json::array({source}));
    EXPECT_EQ(get(path).body["job"]["status"], "completed");
    EXPECT_EQ(count_files("assets"), 4u) << "the source, the result and their records";
}

TEST_F(MaskEdits, AnEmptySelectionIsNotSent)
{
    reserve(picture(100, 100), rect(10, 10, 20, 20));
    const Json job{{"canvasId", canvas["id"]}, {"requestId", path.substr(5, 36)}};
    source["selectionBase"] = "empty"; // and no strokes
    change_job_record(state, "jobs", job, {{"source", source}});
    EXPECT_EQ(post(path), refusal(400, "选区为空，请重新选择要修改的区域"));
    EXPECT_EQ(get(path).body["job"]["status"], "reserved");
    EXPECT_EQ(count_calls("/"), 0u);
}

}
