#include <future>

#include <gtest/gtest.h>

#include "support/generation.h"
#include "support/wait.h"

namespace {

using support::picture_answer;

const std::string picture = encode_png(Image(40, 30, 0x336699FF));

/// "painter" costs 0.5 yuan over its main connection, and has a backup at other services.
struct BackupStudio : support::Studio {
    explicit BackupStudio(const Json& price = 0.4)
    {
        send("POST", "connections",
            {{"id", "d"}, {"name", "d"}, {"baseUrl", backup.origin()}, {"apiKey", "sk-backup"},
                {"authMode", "bearer"}, {"enabled", true}});
        Json second{{"connectionId", "d"}};
        if (!price.is_null()) second["imagePricesYuan"] = {{"1K", price}};
        send("PATCH", "models/painter",
            {{"routes", {{{"connectionId", "c"}, {"imagePricesYuan", {{"1K", 0.5}}}}, second}}});
    }

    void send(const std::string& method, const std::string& path, const Json& body) const
    {
        const http::Answer answer = server->send(method, "/api/admin/v2/" + path, body);
        ASSERT_EQ(answer.status, 200) << answer.body;
    }

    Json order(Json texts = Json::object()) const
    {
        texts.update({{"clientRequestId", "r1"}, {"resolution", "1K"}});
        return parse_json(generate(texts).body);
    }

    support::AiServices backup;
};

Json refuse(int status, const char* code, const char* message = "不行")
{
    return {{"status", status}, {"json", {{"error", {{"message", message}, {"code", code}}}}}};
}

TEST(Backup, StepsInWhereTheMainConnectionCannotTakeTheOrder)
{
    const Json refusals[] = {
        refuse(401, "invalid_api_key"),
        refuse(403, "insufficient_user_quota"),
        refuse(503, "model_not_found"),
        refuse(500, "get_channel_failed"),
        refuse(400, "Arrearage"),
        refuse(400, "", "API key not valid. Please pass a valid API key."),
        {{"status", 404}, {"text", "<html>"}},
        {{"status", 521}, {"text", "<html>"}},
        {{"json", {{"base_resp", {{"status_code", 1008}, {"status_msg", "insufficient balance"}}}}}},
    };
    for (const Json& refusal : refusals) {
        SCOPED_TRACE(refusal);
        BackupStudio studio;
        studio.services.answer(refusal);
        Json answer = picture_answer(picture);
        answer["times"] = 3;
        studio.backup.answer(answer);
        const Json result = studio.order({{"quantity", "3"}});
        EXPECT_EQ(result["deliveredCount"], 3) << result;
        EXPECT_EQ(result["errors"], Json::array());
        EXPECT_EQ(studio.services.requests().size(), 1u);
        const Json orders = studio.backup.requests();
        EXPECT_EQ(orders.size(), 3u);
        EXPECT_EQ(orders[0]["headers"]["authorization"], "Bearer sk-backup");

        const Json work = studio.stored()["generations"][0];
        EXPECT_EQ(work["status"], "success");
        EXPECT_EQ(work["unitPriceYuan"], 0.4);
        EXPECT_FALSE(get_json_str(work, "mainRefusal").empty()) << work;
    }

    BackupStudio studio;
    studio.send("PATCH", "connections/c", {{"baseUrl", "http://127.0.0.1:9"}});
    studio.backup.answer(picture_answer(picture));
    EXPECT_EQ(studio.order()["deliveredCount"], 1) << "nobody listens at the main address";
}

TEST(Backup, IsLeftAloneWhereTheOrderIsToBlameOrMayBePaid)
{
    const struct {
        Json answer;
        bool is_unclear = false;
    } cases[] = {
        {refuse(400, "moderation_blocked")},
        {refuse(500, "sensitive_words_detected")},
        {refuse(400, "invalid_value")},
        {refuse(500, "build_request_failed")},
        {{{"status", 413}, {"text", ""}}},
        {refuse(500, "bad_response"), true},
        {{{"status", 524}, {"text", "<html>"}}, true},
        {{{"text", "<html>"}, {"headers", {{"content-type", "text/html"}}}}, true},
        {{{"breaksOff", true}}, true},
    };
    for (const auto& [answer, is_unclear] : cases) {
        SCOPED_TRACE(answer);
        BackupStudio studio;
        studio.services.answer(answer);
        const Json result = studio.order();
        EXPECT_EQ(get_json_flag(result, "outcomeUnknown"), is_unclear) << result;
        EXPECT_EQ(studio.backup.requests().size(), 0u);
    }
}

TEST(Backup, NeverCostsMoreThanTheButtonSaid)
{
    const std::pair<Json, std::string> cases[] = {{0.75, "；备用 API 的单价更高（¥0.75），没有自动改用"},
        {nullptr, "；备用 API 没有填写单价，没有自动改用"}};
    for (const auto& [price, told] : cases) {
        BackupStudio studio(price);
        studio.services.answer(refuse(402, "", "余额不足"));
        const Json result = studio.order();
        EXPECT_EQ(result["errors"], Json::array({"AI 接口 HTTP 402：余额不足" + told}));
        EXPECT_EQ(studio.backup.requests().size(), 0u);
    }
}

TEST(Backup, MakesNothingElseThanWasOrdered)
{
    BackupStudio studio;
    studio.send("PATCH", "models/painter",
        {{"routes", {{{"connectionId", "c"}}, {{"connectionId", "d"}, {"resolutions", {"2K"}}}}}});
    studio.services.answer(refuse(402, "", "余额不足"));
    EXPECT_EQ(studio.order()["errors"], Json::array({"AI 接口 HTTP 402：余额不足"}));
    EXPECT_EQ(studio.backup.requests().size(), 0u);
}

TEST(Backup, TellsBothRefusals)
{
    BackupStudio studio;
    studio.services.answer(refuse(402, "", "余额不足"));
    studio.backup.answer(refuse(400, "moderation_blocked"));
    const Json result = studio.order();
    EXPECT_EQ(result["errors"],
        Json::array({"AI 接口 HTTP 402：余额不足；备用 API：AI 接口 HTTP 400：内容未通过审核：不行"}));
    EXPECT_EQ(result["outcomeUnknown"], false);
}

/// Results are fetched with the key of one connection.
TEST(Backup, LeavesAnOrderThatTheMainConnectionHasBegun)
{
    BackupStudio studio;
    studio.services.answer(picture_answer(picture));
    studio.services.answer(refuse(402, "", "余额不足"));
    const Json result = studio.order({{"quantity", "2"}});
    EXPECT_EQ(result["deliveredCount"], 1);
    EXPECT_EQ(result["errors"], Json::array({"AI 接口 HTTP 402：余额不足"}));
    EXPECT_EQ(studio.backup.requests().size(), 0u);
    EXPECT_FALSE(studio.stored()["generations"][0].contains("mainRefusal"));
}

TEST(Backup, GetsNothingOnceTheUserHasStopped)
{
    BackupStudio studio;
    Json slow = refuse(402, "", "余额不足");
    slow["delayMs"] = 1000;
    studio.services.answer(slow);
    auto answer = std::async(std::launch::async, [&] { return studio.order(); });
    support::wait_until([&] { return studio.services.requests().size() == 1; });
    studio.server->send({.method = "DELETE", .url = "/api/generate?clientRequestId=r1"});
    EXPECT_EQ(answer.get()["errors"], Json::array({"AI 接口 HTTP 402：余额不足"}));
    EXPECT_EQ(studio.backup.requests().size(), 0u);
}

TEST(Backup, IsNamedInTheJournalBeforeItGetsTheOrder)
{
    BackupStudio studio;
    studio.services.answer(refuse(402, "", "余额不足"));
    studio.backup.answer({{"delayMs", 60'000}});
    auto lost = std::async(std::launch::async, [&] { EXPECT_THROW(studio.order(), http::CallError); });
    support::wait_until([&] { return studio.backup.requests().size() == 1; });
    const Json journal = studio.journal("r1");
    EXPECT_EQ(journal["nativeProvider"]["relayId"], "d");
    EXPECT_EQ(journal["unitPriceYuan"], 0.4);
    EXPECT_EQ(journal["nativeSubmissionIndices"], Json({0}));
    studio.restart();
    lost.get();

    const Json answer = studio.order();
    EXPECT_EQ(answer["outcomeUnknown"], true);
    EXPECT_NE(get_json_str(answer, "message").find("请到备用 API 的后台核对"), std::string::npos) << answer;
    EXPECT_EQ(studio.services.requests().size() + studio.backup.requests().size(), 2u);
}

}
