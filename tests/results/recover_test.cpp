#include "results/recover.h"

#include <future>

#include <gtest/gtest.h>

#include "base/text.h"
#include "image/encode.h"
#include "providers/route.h"
#include "records/running.h"
#include "records/unfinished_work.h"
#include "store/data_folder.h"
#include "support/journals.h"
#include "support/models.h"
#include "support/refusal.h"
#include "support/server.h"

namespace {

const std::string picture = encode_png(Image(3, 2, 0x336699FF));

class Recovery : public testing::Test {
protected:
    Recovery()
    {
        const DataLock lock(state);
        Json document = *load_app_data(lock);
        document["apiSettingsV2"] = make_model_settings(services.origin(),
            {{"painter", "openai-v1-images-generations"}, {"wan", "dashscope-native-image"},
                {"flux", "bfl-flux2-image"}, {"h3", "minimax-v2-video-generation"},
                {"adai", "adai-v3-async-image"}, {"film", "openai-chat-completions-video-stream"}});
        save_app_data(lock, std::move(document));
    }

    /// A journal whose orders were answered with the tasks t0, t1, …
    Json put_tasks(std::size_t count, Json changes = Json::object())
    {
        changes["modelId"] = changes.value("modelId", "wan");
        changes["quantity"] = count;
        changes["tasks"] = Json::array();
        for (std::size_t i = 0; i < count; ++i) {
            changes["tasks"].push_back({{"index", i}, {"taskId", "t" + std::to_string(i)}});
        }
        return state.put_journal("r", changes);
    }

    void answer_task(int number, const Json& reply, int status = 200)
    {
        services.answer(
            {{"path", "/api/v1/tasks/t" + std::to_string(number)}, {"status", status}, {"json", reply}});
    }

    void deliver_task(int number, const std::string& bytes = picture)
    {
        const std::string path = "/result" + std::to_string(number);
        answer_task(number,
            {{"output", {{"task_status", "SUCCEEDED"}, {"results", {{{"url", services.origin() + path}}}}}}});
        services.answer({{"path", path}, {"base64", base64_encode(bytes)}});
    }

    Json recover() { return recover_generation(state, state.stored_journal("r")); }

    JournalState state;
    support::AiServices services;
};

const Json running{{"output", {{"task_status", "RUNNING"}}}};

/// The order carries the task's id, so the journal has it whether or not the provider has heard of it.
TEST_F(Recovery, OfAnOrderThatTheProviderDoesNotKnowIsAnUnknownOutcome)
{
    const auto ask = [&](const Json& journal, const Json& listed) {
        put_tasks(1, merge_json_values({{"modelId", "adai"}}, journal));
        services.answer(
            {{"path", "/v1/get_tasks"}, {"times", 2}, {"json", {{"code", 200}, {"data", listed}}}});
        return recover();
    };
    services.answer({{"path", "/v1/token"}, {"json", {{"success", true}, {"data", {{"token", "t"}}}}}});
    const Json other{{{"taskId", "other"}}}, mine{{{"taskId", "t0"}, {"taskState", 1}}};
    Json answer = ask({{"outcomeUnknown", true}, {"errors", {"超时"}}}, other);
    EXPECT_EQ(answer["outcomeUnknown"], true);
    EXPECT_TRUE(is_journal_interrupted(state.stored_journal("r"))) << "nobody waits for it any more";
    EXPECT_EQ(
        answer["message"], "超时。未收到图片或可查询的任务编号，请到中转后台核对原请求；不会自动重新生成。");
    EXPECT_EQ(ask({{"state", "running"}, {"instance", "killed"}}, other)["outcomeUnknown"], true);

    EXPECT_EQ(ask(Json::object(), other)["outcomeUnknown"], false) << "an accepted order is listed soon";
    const Json working = ask({{"outcomeUnknown", true}, {"errors", {"超时"}}}, mine);
    EXPECT_EQ(working["outcomeUnknown"], false);

    // What came of the orders before does not wait for it, and it may still turn up.
    Json journal = put_tasks(2,
        {{"modelId", "adai"}, {"outcomeUnknown", true}, {"errors", {"超时"}},
            {"nativeSubmissionIndices", {0, 1}}});
    state.add_result(journal, 0, picture);
    save_generation_journal(state, journal);
    services.answer({{"path", "/v1/get_tasks"}, {"times", 2}, {"json", {{"code", 200}, {"data", other}}}});
    answer = recover();
    EXPECT_EQ(answer["state"], "completed");
    EXPECT_EQ(answer["outcomeUnknown"], true);
    EXPECT_EQ(answer["generation"]["status"], "partial");
    EXPECT_EQ(state.stored_journal("r")["state"], "ready");
}

TEST_F(Recovery, AsksForATaskUntilItHasDelivered)
{
    put_tasks(1);
    answer_task(0, running);
    Json answer = recover();
    EXPECT_EQ(answer["state"], "pending");
    EXPECT_EQ(answer["outcomeUnknown"], false);
    EXPECT_EQ(json_response_202_if_pending(answer).status, 202);

    answer_task(0, {{"message", "busy sk-secret"}}, 500);
    answer = recover();
    EXPECT_EQ(answer["state"], "pending");
    EXPECT_EQ(answer["message"], "AI 接口 HTTP 500：busy [已隐藏]");

    deliver_task(0);
    answer = recover();
    EXPECT_EQ(answer["state"], "completed");
    EXPECT_EQ(answer["deliveredCount"], 1);
    EXPECT_EQ(answer["generation"]["status"], "success");
    EXPECT_EQ(state.stored_journal("r")["state"], "finalized");

    const auto asked = services.requests().size();
    const Json again = recover();
    EXPECT_TRUE(json_equal(again["generation"], answer["generation"]));
    EXPECT_EQ(services.requests().size(), asked);
    for (const Json& request : services.requests()) EXPECT_EQ(request["method"], "GET");
}

TEST_F(Recovery, SavesWhatIsThereWhileOtherTasksRun)
{
    put_tasks(3);
    deliver_task(0);
    answer_task(1, running);
    answer_task(2, {{"output", {{"task_status", "FAILED"}, {"message", "refused sk-secret"}}}});
    Json answer = recover();
    EXPECT_EQ(answer["state"], "pending");
    EXPECT_EQ(answer["generation"]["status"], "partial");
    EXPECT_EQ(answer["errors"], Json::array({"refused [已隐藏]"}));
    EXPECT_EQ(state.stored_journal("r")["state"], "ready");

    deliver_task(1);
    answer = recover();
    EXPECT_EQ(answer["state"], "completed");
    EXPECT_EQ(answer["generation"]["assets"].size(), 2u);
    EXPECT_EQ(state.stored("generations").size(), 1u);
}

TEST_F(Recovery, GivesEveryResultOfEveryTaskAPlaceOfItsOwn)
{
    put_tasks(2);
    for (int task = 0; task < 2; ++task) {
        Json results = Json::array();
        for (int k = 0; k < 2; ++k) {
            results.push_back({{"url",
                "data:image/png;base64," + base64_encode(encode_png(Image(1, 1 + task * 2 + k, 0xFF)))}});
        }
        answer_task(task, {{"output", {{"task_status", "SUCCEEDED"}, {"results", results}}}});
    }
    const Json answer = recover();
    std::set<int> heights;
    for (const Json& file : answer["generation"]["assets"]) heights.insert(file["height"].get<int>());
    EXPECT_EQ(heights, (std::set{1, 2, 3, 4}));
    EXPECT_LT(state.stored_journal("r").dump().size(), 10'000u); // the pictures are not kept inside as well
}

TEST_F(Recovery, ResultsThatCannotBeFetchedWaitForTheNextCall)
{
    put_tasks(2);
    deliver_task(0);
    const std::string gone = services.origin() + "/gone";
    services.answer({{"path", "/gone"}, {"status", 500}});
    answer_task(1, {{"output", {{"results", {{{"url", gone}}}}}}});
    Json answer = recover();
    EXPECT_EQ(answer["state"], "completed");
    EXPECT_EQ(answer["pendingDownloadCount"], 1);
    EXPECT_EQ(answer["generation"]["status"], "partial");

    answer_task(1, {{"output", {{"results", {{{"url", gone}}}}}}});
    services.answer({{"path", "/gone"}, {"base64", base64_encode(picture)}});
    answer = recover();
    EXPECT_EQ(answer["pendingDownloadCount"], 0);
    EXPECT_EQ(answer["generation"]["assets"].size(), 2u);
}

TEST_F(Recovery, AResultThatIsNoPictureDoesNotHoldUpTheOthers)
{
    const auto count_downloads = [&] {
        return std::ranges::count(
            services.requests(), Json("/result0"), [](const Json& request) { return request["target"]; });
    };
    put_tasks(2);
    deliver_task(0, "no picture");
    answer_task(1, running);
    EXPECT_EQ(recover()["state"], "pending");
    deliver_task(0, "no picture");
    answer_task(1, running);
    EXPECT_EQ(recover()["state"], "pending");
    EXPECT_EQ(count_downloads(), 1) << "it has 64 MB, and the page asks every few seconds";

    deliver_task(0, "no picture");
    deliver_task(1);
    const Json answer = recover();
    EXPECT_EQ(answer["pendingDownloadCount"], 1);
    EXPECT_EQ(answer["generation"]["assets"].size(), 1u);
    EXPECT_TRUE(answer["errors"][0].get<std::string>().starts_with("结果下载待恢复："));

    put_tasks(1, {{"state", "running"}});
    deliver_task(0, "no picture");
    EXPECT_EQ(
        refusal_of([&] { recover(); }), "400  结果已生成，但无法使用：无法识别图片格式。重新生成会再次付费");
    EXPECT_TRUE(list_awaited_generations(state).empty()) << "only the user asks for it again";
}

TEST_F(Recovery, SavesNothingButAFilmWhereOneWasOrdered)
{
    put_tasks(1, {{"mediaKind", "video"}});
    const auto deliver = [&](const std::string& film) {
        Json results = Json::array();
        for (const std::string path : {"/cover", "/film"}) {
            results.push_back({{"url", services.origin() + path}});
            services.answer({{"path", path}, {"base64", base64_encode(path == "/film" ? film : picture)}});
        }
        answer_task(0, {{"output", {{"task_status", "SUCCEEDED"}, {"results", results}}}});
        return recover();
    };
    for (const std::string& expired :
        {std::string(R"({"code": "AccessDenied"})"), std::string("\n<!DOCTYPE html>"), picture}) {
        const Json answer = deliver(expired);
        EXPECT_EQ(answer["deliveredCount"], 0) << expired;
        EXPECT_EQ(answer["pendingDownloadCount"], 2) << expired;
    }
    const Json answer = deliver("{a film of a kind that nobody knows");
    EXPECT_EQ(answer["deliveredCount"], 1);
    EXPECT_EQ(answer["pendingDownloadCount"], 0) << "the cover is left out for good";
    EXPECT_EQ(answer["errors"].dump().find("图片"), std::string::npos) << answer["errors"];
    EXPECT_EQ(answer["generation"]["assets"].size(), 1u);
    EXPECT_EQ(state.stored_journal("r")["state"], "finalized");
}

TEST_F(Recovery, FetchesAFilmWithoutAnAddressFromItsTask)
{
    const std::string elsewhere = replace_all(services.origin(), "127.0.0.1", "localhost");
    const auto send = [&](const char* path, Json answer) {
        answer["path"] = path;
        services.answer(answer);
    };
    const auto deliver = [&](const Json& video) {
        const Json route = build_route_snapshot(resolve_upstream_route(state, "film"), "film");
        put_tasks(1, {{"modelId", "film"}, {"mediaKind", "video"}, {"nativeProvider", route}});
        send("/v1/videos/t0", {{"json", video}});
        return recover();
    };
    const Json completed{{"id", "t0"}, {"object", "video"}, {"status", "completed"}};

    send("/v1/videos/t0/content", {{"status", 502}});
    EXPECT_EQ(deliver(completed)["pendingDownloadCount"], 1) << "the storage may be back soon";
    EXPECT_EQ(services.requests().back()["headers"]["authorization"], "Bearer sk-secret");

    send("/v1/videos/t0/content", {{"status", 302}, {"headers", {{"Location", elsewhere + "/film"}}}});
    send("/film", {{"text", "a film"}});
    EXPECT_EQ(deliver(completed)["deliveredCount"], 1);
    EXPECT_FALSE(services.requests().back()["headers"].contains("authorization"));

    send("/v1/videos/t0/content", {{"json", {{"data", {{"url", elsewhere + "/film"}}}}}});
    send("/film", {{"text", "a film"}});
    EXPECT_EQ(deliver(completed)["deliveredCount"], 1);
    EXPECT_FALSE(services.requests().back()["headers"].contains("authorization"));

    // The relay tells its own address, by a name to which no key goes.
    Json told = completed;
    told["metadata"]["url"] = elsewhere + "/v1/videos/t0/content";
    send("/v1/videos/t0/content", {{"text", "a film"}});
    EXPECT_EQ(deliver(told)["deliveredCount"], 1);
    EXPECT_EQ(services.requests().back()["headers"]["authorization"], "Bearer sk-secret");

    // Its tasks are asked for elsewhere.
    Json provider = build_route_snapshot(resolve_upstream_route(state, "film"), "film");
    provider["upstreamPath"] = "/v1/video/generations";
    put_tasks(1, {{"modelId", "film"}, {"mediaKind", "video"}, {"nativeProvider", provider}});
    send("/v1/video/generations/t0", {{"json", told}});
    send("/v1/videos/t0/content", {{"text", "a film"}});
    EXPECT_EQ(recover()["deliveredCount"], 1);

    // An older relay has the address in the place of a reason.
    send("/film", {{"text", "a film"}});
    EXPECT_EQ(deliver({{"code", "success"},
                  {"data", {{"status", "SUCCESS"}, {"fail_reason", elsewhere + "/film"}}}})["deliveredCount"],
        1);
    EXPECT_FALSE(services.requests().back()["headers"].contains("authorization"));
}

/// Older versions didn't note the path where the connection has one of its own, and then asked at the
/// model's.
TEST_F(Recovery, BringsAFilmWhoseJournalNamesNoPath)
{
    const struct {
        const char *protocol, *path_of_model, *task;
    } cases[] = {
        {"seedance2-openai-video-stream", "/v1/chat/completions", "/v1/videos/t0"},
        {"minimax-v2-video-generation", "/api/minimax/v2/video_generation", "/v2/query/video_generation/t0"},
    };
    for (const auto& [protocol, path_of_model, task] : cases) {
        {
            const DataLock lock(state);
            Json document = *load_app_data(lock);
            Json settings = make_model_settings(services.origin(), {{"film", protocol}});
            settings["models"][0]["extra"] = {{"upstreamPath", path_of_model}};
            settings["routes"]["film"][0]["protocol"] = protocol;
            document["apiSettingsV2"] = std::move(settings);
            save_app_data(lock, std::move(document));
        }
        put_tasks(1,
            {{"modelId", "film"}, {"mediaKind", "video"},
                {"nativeProvider",
                    {{"base", services.origin()}, {"modelId", "film"}, {"protocol", protocol},
                        {"relayId", "c"}, {"upstreamModelId", "film"}}}});
        Json journal = state.stored_journal("r");
        journal["tasks"][0].update({{"refusedSince", "2026-01-01T00:00:00.000Z"}, {"doubt", "Invalid URL"}});
        save_generation_journal(state, journal);
        services.answer({{"path", task},
            {"json", {{"status", "succeeded"}, {"content", {{"url", services.origin() + "/film"}}}}}});
        services.answer({{"path", "/film"}, {"text", "a film"}});
        EXPECT_EQ(recover()["deliveredCount"], 1) << protocol;
    }
}

/// Nobody waits any more, but the number of the task is kept.
TEST_F(Recovery, OfATaskThatNobodyCanTellAnythingOfIsAnUnknownOutcome)
{
    put_tasks(1);
    answer_task(0, {{"message", "no such task"}}, 404);
    Json answer = recover();
    EXPECT_EQ(answer["outcomeUnknown"], false) << "it may be listed in a moment";
    EXPECT_EQ(answer["message"], "任务不存在或已过期 HTTP 404：no such task");

    Json journal = state.stored_journal("r");
    journal["tasks"][0]["refusedSince"] = "2026-01-01T00:00:00.000Z";
    save_generation_journal(state, journal);
    answer_task(0, {{"message", "wrong key"}}, 401);
    answer = recover();
    EXPECT_EQ(answer["state"], "pending");
    EXPECT_EQ(answer["outcomeUnknown"], true);
    EXPECT_EQ(
        answer["message"], "AI 接口 HTTP 401：wrong key。任务编号已保留，可稍后再次查询；不会自动重新生成。");
    EXPECT_TRUE(is_journal_interrupted(state.stored_journal("r"))) << "the program may close";

    answer_task(0, running);
    EXPECT_EQ(recover()["outcomeUnknown"], false);
    answer_task(0, {{"output", {{"task_status", "SUCCEEDED"}}}});
    EXPECT_EQ(recover()["outcomeUnknown"], true);
    deliver_task(0);
    answer = recover();
    EXPECT_EQ(answer["generation"]["status"], "success");
    EXPECT_EQ(state.stored_journal("r")["state"], "finalized");
}

TEST_F(Recovery, LeavesNoSecondCopyOfAResultBehind)
{
    const auto fetched = [&](const Json& journal) {
        return std::filesystem::exists(
            state.data_root / data_names::journal_result(get_json_str(journal, "key"), 0));
    };
    for (const char* kind : {"image", "video"}) {
        const Json journal = put_tasks(1, {{"mediaKind", kind}});
        deliver_task(0, kind == std::string("image") ? picture : "a film");
        const Json file = recover()["generation"]["assets"][0];
        EXPECT_FALSE(read_asset_file(state, get_json_str(file, "filePath")).empty());
        EXPECT_FALSE(fetched(journal)) << kind;
    }
    const Json precise = put_tasks(1, {{"precisionDiagnosticInput", {{"path", "a"}}}});
    deliver_task(0);
    EXPECT_EQ(recover()["state"], "completed");
    EXPECT_TRUE(fetched(precise)) << "the user can look at it";
}

TEST_F(Recovery, FindsTheProviderAgainAfterItWasDeletedAndEnteredAnew)
{
    put_tasks(1, {{"nativeProvider", build_route_snapshot(resolve_upstream_route(state, "wan"), "wan")}});
    const auto enter = [&](const std::string& address) {
        const DataLock lock(state);
        Json document = *load_app_data(lock);
        document["apiSettingsV2"] = make_model_settings(address, {});
        document["apiSettingsV2"]["connections"][0].update({{"id", "new"}, {"apiKey", "sk-new"}});
        save_app_data(lock, std::move(document));
    };
    enter("https://elsewhere.test");
    EXPECT_EQ(refusal_of([&] { recover(); }), "503  任务使用的模型或 API 已变更，请恢复原配置后查询");
    enter(services.origin() + "/");
    deliver_task(0);
    EXPECT_EQ(recover()["state"], "completed");
    EXPECT_EQ(services.requests()[0]["headers"]["authorization"], "Bearer sk-new");
}

TEST_F(Recovery, AConnectionThatIsGoneDoesNotHoldUpTheOthers)
{
    Json journal = put_tasks(2);
    journal["tasks"][0]["relayId"] = "gone";
    save_generation_journal(state, journal);
    answer_task(1, running);
    EXPECT_EQ(recover()["state"], "pending");

    deliver_task(1);
    const Json answer = recover();
    EXPECT_EQ(answer["state"], "completed");
    EXPECT_EQ(answer["deliveredCount"], 1);
    EXPECT_EQ(answer["errors"], Json({"结果下载待恢复：原任务的 API 已停用，请恢复配置后查询"}));
    EXPECT_EQ(state.stored_journal("r")["state"], "ready") << "it may be asked again";
}

TEST_F(Recovery, OneCallerAtATimeAndNoneWhileTheOrderIsSent)
{
    Json journal = put_tasks(1);
    {
        const OrderingRequest submission(state, get_json_str(journal, "key"));
        EXPECT_EQ(recover()["state"], "pending");
        EXPECT_EQ(services.requests().size(), 0u);
    }
    deliver_task(0);
    auto other = std::async([&] { return recover(); });
    EXPECT_EQ(recover()["state"], "completed");
    EXPECT_EQ(other.get()["state"], "completed");
    EXPECT_EQ(services.requests().size(), 2u);
    EXPECT_EQ(state.stored("assets").size(), 1u);
}

TEST_F(Recovery, EndsWithTheReasonWhenNothingCanArrive)
{
    state.put_journal("r", {{"state", "running"}, {"instance", "an earlier run"}});
    const Json answer = recover();
    EXPECT_EQ(answer["state"], "pending");
    EXPECT_EQ(answer["outcomeUnknown"], true);

    put_tasks(1, {{"regeneration", true}, {"submissionError", "余额不足"}});
    EXPECT_EQ(refusal_of([&] { recover(); }), "409  余额不足");
    put_tasks(1, {{"aiCanvasId", new_uuid()}});
    EXPECT_EQ(refusal_of([&] { recover(); }), "404  画布不存在");
    put_tasks(1, {{"nativeProvider", {{"relayId", "gone"}, {"base", "https://a.test"}}}});
    EXPECT_EQ(refusal_of([&] { recover(); }), "503  任务使用的模型或 API 已变更，请恢复原配置后查询");
    EXPECT_EQ(services.requests().size(), 0u);
}

TEST_F(Recovery, AsksEachProviderInItsOwnWay)
{
    const struct {
        const char* model;
        Json task;
        std::string target;
        std::string problem;
    } cases[] = {
        {"wan", {{"taskId", "a b/c*"}}, "/api/v1/tasks/a+b%2Fc*", ""},
        {"painter", {{"taskId", "a"}}, "/v1/videos/a", ""},
        {"h3", {{"taskId", "a"}}, "/v2/query/video_generation/a", ""},
        {"flux", {{"taskId", "a"}, {"pollingUrl", services.origin() + "/v1/get_result?id=a"}},
            "/v1/get_result?id=a", ""},
        {"flux", {{"taskId", "b"}, {"pollingUrl", "https://b.test"}}, "/v1/get_result?id=b", ""},
        {"wan", Json::object(), "", "参数 taskId 无效"},
        {"wan", {{"taskId", "a"}, {"relayId", "other"}}, "", "503"},
    };
    std::size_t asked = 0;
    for (const auto& [model, task, target, problem] : cases) {
        state.put_journal("r", {{"modelId", model}, {"tasks", Json::array({task})}});
        if (!target.empty()) services.answer({{"json", {{"status", "running"}}}});
        if (problem == "503") {
            EXPECT_EQ(refusal_of([&] { recover(); }), "503  原任务的 API 已停用，请恢复配置后查询");
            continue;
        }
        const Json answer = recover();
        const Json requests = services.requests();
        if (target.empty()) {
            EXPECT_EQ(requests.size(), asked) << task;
            EXPECT_NE(answer.dump().find(problem), std::string::npos) << answer;
            continue;
        }
        ASSERT_EQ(requests.size(), ++asked) << task;
        EXPECT_EQ(requests.back()["target"], target);
        EXPECT_NE(requests.back()["headers"].dump().find("sk-secret"), std::string::npos);
    }
}

}
