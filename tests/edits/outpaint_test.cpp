#include <future>

#include "base/hash.h"
#include "generation/edit_inputs.h"
#include "providers/submit.h"
#include "records/jobs.h"
#include "records/running.h"
#include "records/unfinished_work.h"
#include "store/unwritten.h"
#include "support/edit_api.h"
#include "support/small_disk.h"
#include "support/wait.h"

namespace {

constexpr const char* order_path = "/api/v1/services/aigc/image2image/out-painting";

struct Outpainting : EditApi {
    Outpainting() { put_picture(original); }

    Json body(const Json& changes = Json::object())
    {
        Json body{{"requestId", new_uuid()}, {"sourceItemId", source["id"]}, {"offsets", offsets}};
        body.update(changes);
        return body;
    }
    Answer ask(const Json& body) { return get("outpaint?requestId=" + get_json_str(body, "requestId")); }
    Json record(const Json& body)
    {
        return load_job_record(
            state, get_json_str(canvas, "id"), "outpaint", get_json_str(body, "requestId"));
    }

    const Image original = picture(640, 520);
    const Json offsets{{"left", 100}, {"right", 0}, {"top", 0}, {"bottom", 50}};
};

TEST_F(Outpainting, BringsAFrameOfTheWantedSizeWithTheSourceInItsPlace)
{
    const Json order = body();
    const Answer sent = post("outpaint", order);
    ASSERT_EQ(sent.status, 202) << sent.body;
    EXPECT_EQ(sent.body["task"]["status"], "running");
    EXPECT_EQ(post("outpaint", order), sent);
    Json other = order;
    other["offsets"]["left"] = 10;
    EXPECT_EQ(post("outpaint", other), refusal(409, "任务编号已用于其他扩图操作"));
    EXPECT_EQ(get("outpaint").body, Json({{"tasks", {sent.body["task"]}}}));

    const Answer done = ask(order);
    const Json& task = done.body["task"];
    ASSERT_EQ(task["status"], "succeeded") << done.body;
    EXPECT_FALSE(task.contains("warning"));
    const Image frame = decode(task["resultAssetId"]);
    EXPECT_EQ(std::pair(frame.width(), frame.height()), std::pair(740u, 570u));
    for (std::uint32_t y = 0; y < original.height(); ++y) {
        ASSERT_TRUE(std::equal(original.row(y), original.row(y) + 640 * 4, frame.at(100, y))) << y;
    }
    for (int c = 0; c < 3; ++c) EXPECT_NEAR(frame.at(99, 200)[c], original.at(0, 200)[c], 12);

    const Json& layer = done.body["canvas"]["state"]["items"][1];
    EXPECT_EQ(layer["id"], order["requestId"]);
    EXPECT_EQ(layer["prompt"], R"(扩展范围 {"bottom":50,"left":100,"right":0,"top":0})");
    EXPECT_EQ(ask(order), done);
    EXPECT_EQ(get("outpaint").body["tasks"], Json::array());
    EXPECT_EQ(count_calls(order_path), 1u);
}

TEST_F(Outpainting, WhatWasNotOrderedHasFailedAndAllElseIsUnknown)
{
    const char* const uploads = "/api/v1/uploads";
    const Json policy{{"upload_host", "https://127.0.0.1.example/"}, {"upload_dir", "d"}};
    const struct {
        Json answer;
        int status;
        const char* message;
        const char* job_status;
    } cases[] = {
        {{{"path", uploads}, {"json", {{"data", policy}}}}, 502, "上传地址无效", "failed"},
        {{{"path", "/storage"}, {"status", 403}}, 502, "上传扩图原图失败", "failed"},
        {{{"path", "/storage"}, {"status", 307}, {"headers", {{"location", "/elsewhere"}}}}, 502,
            "上传扩图原图失败", "failed"},
        {{{"path", order_path}, {"status", 429}, {"json", {{"message", "满"}}}}, 400, "AI 接口 HTTP 429：满",
            "failed"},
        {{{"path", order_path}, {"status", 500}}, 502, "AI 接口 HTTP 500：服务暂不可用", "unknown"},
        {{{"path", order_path}, {"json", {{"output", Json::object()}}}}, 502,
            "扩图接口未返回任务 ID，请核对原请求", "unknown"},
    };
    for (const auto& [answer, status, message, job_status] : cases) {
        services.answer(answer);
        const Json order = body();
        const Answer refused = post("outpaint", order);
        EXPECT_EQ(refused.status, status);
        EXPECT_EQ(refused.body["error"], message);
        EXPECT_EQ(refused.body.value("code", "") == "UPSTREAM_REJECTED", std::string(job_status) == "failed");
        const std::size_t calls = services.requests().size();
        EXPECT_EQ(post("outpaint", order).status, 202);
        const Json task = ask(order).body["task"];
        EXPECT_EQ(task["status"], job_status) << message;
        EXPECT_EQ(task["message"], message);
        EXPECT_EQ(services.requests().size(), calls);
    }
    EXPECT_EQ(count_calls("/elsewhere"), 0u);
}

TEST_F(Outpainting, ATaskIsKnownEvenIfItsNumberCannotBeWritten)
{
    support::Share share(state.data_root);
    if (!share.is_there) GTEST_SKIP() << "this user cannot mount anything";
    services.answer({{"path", order_path}, {"delayMs", 500}, {"json", {{"output", {{"task_id", "t"}}}}}});
    const Json order = body();
    auto answer = std::async(std::launch::async, [&] { return post("outpaint", order); });
    support::wait_until([&] { return count_calls(order_path) == 1; });
    share.go_away();
    EXPECT_EQ(answer.get().body["task"]["status"], "running");
    share.come_back();
    EXPECT_TRUE(has_unfinished_work(state, get_json_str(canvas, "id")));
    EXPECT_EQ(record(order)["providerTaskId"], "t");
    write_unwritten(state);
    EXPECT_EQ(count_unwritten(state, state.data_root), 0u);
    EXPECT_EQ(record(order)["providerTaskId"], "t");
    EXPECT_EQ(ask(order).body["task"]["status"], "running");
    EXPECT_EQ(count_calls("/api/v1/tasks/t"), 1u);
}

TEST_F(Outpainting, AResultThatDoesNotFitIsKeptAsItCame)
{
    const Json order = body();
    post("outpaint", order);
    const std::string odd = encode_png(Image(300, 300, 0x336699FF));
    services.answer({{"json", {{"output", {{"results", {{{"url", services.origin() + "/odd.png"}}}}}}}}});
    services.answer({{"path", "/odd.png"}, {"base64", base64_encode(odd)}});
    const Json task = ask(order).body["task"];
    EXPECT_EQ(task["status"], "succeeded");
    EXPECT_EQ(task["width"], 300);
    EXPECT_EQ(
        task["warning"], "扩图结果比例与提交画幅不一致，已保存上游原始结果；原图未回填，请勿重复提交。");
    EXPECT_EQ(task["resultAssetId"], record(order)["rawResultAssetId"]);
}

TEST_F(Outpainting, GoesOnFromWhatWasFetchedBefore)
{
    const Json order = body();
    post("outpaint", order);
    const std::string broken = "no picture";
    const auto deliver = [&](const std::string& bytes) {
        services.answer({{"json", {{"output", {{"results", {{{"url", services.origin() + "/r.png"}}}}}}}}});
        services.answer({{"path", "/r.png"}, {"base64", base64_encode(bytes)}});
    };
    for (int i = 0; i < 2; ++i) {
        deliver(broken);
        EXPECT_EQ(ask(order).status, 400);
        EXPECT_EQ(count_files("assets"), 4u) << "equal bytes are stored once";
    }
    EXPECT_EQ(record(order)["status"], "running");

    const Json raw = save_edit_asset(state, canvas, encode_png(Image(740, 570, 0x336699FF)), "image/png");
    change_job_record(state, "outpaint", record(order), {{"rawResultAssetId", raw["id"]}});
    const std::size_t calls = services.requests().size();
    EXPECT_EQ(ask(order).body["task"]["status"], "succeeded");
    EXPECT_EQ(services.requests().size(), calls);
}

TEST_F(Outpainting, AnOrderThatWasCutOffIsUnknown)
{
    const Json order = body();
    write_new_job_record(DataLock(state), "outpaint",
        {{"canvasId", canvas["id"]}, {"ownerId", state.user}, {"requestId", order["requestId"]},
            {"status", "preparing"}});
    {
        const OrderingRequest submission(state, canvas_job_key(record(order)));
        EXPECT_EQ(ask(order).body["task"]["status"], "preparing");
    }
    const Json task = ask(order).body["task"];
    EXPECT_EQ(task["status"], "unknown");
    EXPECT_EQ(task["message"], "扩图提交状态不明，请恢复原任务，避免重复提交");
}

TEST_F(Outpainting, AGenerationForACanvasIsOrderedTheSameWay)
{
    const std::string request = get_json_str(
        post("jobs", order({{"modelId", "expander"}, {"tool", "expand"}, {"outpaint", offsets}})).body["job"],
        "requestId");
    GenerationOrder generation{.request_id = request,
        .model_id = "expander",
        .route = resolve_upstream_route(state, "expander"),
        .prompt = "加上大海",
        .canvas_job = load_canvas_job(state, get_json_str(canvas, "id"), request)};
    Json journal{{"prompt", "加上大海"}, {"aiCanvasId", canvas["id"]}};
    prepare_edit_inputs(state, generation, journal);
    const Json reply = submit_generation_upstream(generation.files, state, generation.route, journal);
    EXPECT_TRUE(reply["output"]["task_id"].is_string());
    const Json requests = services.requests();
    const std::string png = base64_decode(get_json_str(requests[1]["parts"].back(), "base64")).value();
    EXPECT_EQ(read_image_size(png).width, 640u) << "the source without a frame";
    EXPECT_EQ(requests[2]["json"]["parameters"],
        Json({{"left_offset", 100}, {"right_offset", 0}, {"top_offset", 0}, {"bottom_offset", 50},
            {"limit_image_size", true}, {"add_watermark", false}}));
}

TEST_F(Outpainting, RefusesWhatCannotBeOrdered)
{
    const struct {
        Json changes;
        int status;
        const char* message;
    } cases[] = {
        {{{"requestId", nullptr}}, 400, "参数 requestId 无效"},
        {{{"requestId", "../x"}}, 400, "画布任务编号无效"},
        {{{"sourceItemId", new_uuid()}}, 404, "图片不存在"},
        {{{"offsets", nullptr}}, 400, "参数 left 无效"},
        {{{"modelId", "painter"}}, 400, "模型协议与任务不匹配"},
    };
    for (const auto& [changes, status, message] : cases)
        EXPECT_EQ(post("outpaint", body(changes)), refusal(status, message)) << changes;
    EXPECT_EQ(count_files("outpaint"), 0u);
    EXPECT_EQ(ask(body()), refusal(404, "扩图任务不存在"));
}

}
