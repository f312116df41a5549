#include <map>
#include <mutex>

#include <gtest/gtest.h>

#include "account/routes.h"
#include "billing/gateway.h"
#include "billing/wallet.h"
#include "stats/routes.h"
#include "store/protect.h"
#include "support/canvas_api.h"
#include "support/local_server.h"

namespace {

/// A gateway that answers as it is told and keeps what arrives.
class Gateway {
public:
    std::map<std::string, http::Response> answers; // by target
    std::function<void()> before_next_answer;
    std::vector<std::string> requests; // "POST /v1/auth/login Bearer t {}"

    std::string address() const { return server_.url(""); }

private:
    http::Response answer(http::Request& request)
    {
        request.set_route({}, UINT64_MAX);
        const std::string body = request.body();
        std::string line = request.method() + " " + request.target();
        if (const auto token = request.headers().get("authorization")) line.append(" ").append(*token);
        requests.push_back(body.empty() ? line : line + " " + body);
        if (const auto act = std::exchange(before_next_answer, nullptr)) act();
        const auto known = answers.find(request.target());
        return known == answers.end() ? http::json(404, Json::object()) : known->second;
    }

    support::LocalServer server_{[this](http::Request& request) { return answer(request); }};
};

struct Account : CanvasApi {
    Account()
    {
        router.add(account_routes());
        router.add(stats_routes());
    }

    Answer ask(const std::string& method, const std::string& path, const Json& body = nullptr)
    {
        const http::Headers headers
            = body.is_null() ? http::Headers() : http::Headers{{"content-type", "application/json"}};
        const std::string text = body.is_null() ? "" : json_value_to_string(body);
        return read(request(method, "desktop/" + path, headers, text));
    }

    void put_wallet(const Json& wallet)
    {
        write_protected_json_file(DataLock(state), data_names::wallet, wallet);
    }
    Json stored_value(std::string_view file)
    {
        return parse_json(unprotect_bytes(file_text(state.data_root / file)));
    }
    Json hosted_models() { return get_json_member(*load_app_data(state), "hostedModels"); }
};

const Answer done{200, Json::object()};
const Answer logged_out = refusal(401, "请登录托管账户");
const Answer not_configured = refusal(400, "此版本尚未配置计费网关");
const Answer unreadable = refusal(500, "本机数据无法读取或保存，请检查数据文件及权限");

TEST_F(Account, WithoutAGatewayItSaysSo)
{
    const Json nobody{{"account", nullptr}, {"configured", false}, {"hosted", false}};
    EXPECT_EQ(ask("GET", "billing/session"), (Answer{200, nobody}));
    EXPECT_EQ(ask("POST", "billing/login", {{"account", "a"}, {"password", "p"}}), not_configured);
    EXPECT_EQ(ask("POST", "billing/mode", {{"hosted", true}}), logged_out);
    for (const Json& own : {Json{{"hosted", false}}, Json{{"hosted", "true"}}, Json::array({true})}) {
        EXPECT_EQ(ask("POST", "billing/mode", own), done);
    }
    EXPECT_FALSE(load_app_data(state)->contains("hostedModels"));
    const char* const reads[] = {"billing/summary", "billing/point-packs", "billing/ledger",
        "billing/ledger?page=2", "billing/topup-orders/a-1", "stats?view=billing"};
    for (const char* path : reads) EXPECT_EQ(ask("GET", path), logged_out) << path;
    EXPECT_EQ(ask("POST", "billing/topup-orders", Json::object()), logged_out);
    EXPECT_EQ(ask("GET", "billing/topup-orders/a_1"), refusal(400, "订单编号无效"));
    EXPECT_EQ(ask("GET", "billing/topup-orders/a%2F1"), refusal(400, "订单编号无效"));
    for (const char* page : {"abc", "-1", "", "4294967296"}) {
        EXPECT_EQ(request("GET", "desktop/billing/ledger?page=" + std::string(page)).status, 400) << page;
    }

    put_wallet({{"token", "t"}, {"account", "me"}});
    EXPECT_EQ(ask("GET", "billing/session").body["account"], "me");
    for (const char* path : reads) EXPECT_EQ(ask("GET", path), not_configured) << path;
    put_wallet({{"token", "t"}, {"account", "me"}, {"origin", "https://gateway"}});
    EXPECT_EQ(ask("GET", "billing/session"), (Answer{200, nobody}));
    EXPECT_EQ(ask("GET", "billing/summary"), logged_out);
}

TEST_F(Account, LoggingOutLeavesSealedEmptyFiles)
{
    for (int i = 0; i < 2; ++i) {
        EXPECT_EQ(ask("POST", "billing/logout"), done);
        for (const std::string_view file : {data_names::wallet, data_names::wallet_ledger}) {
            EXPECT_EQ(file_text(state.data_root / file).find("null"), std::string::npos);
            EXPECT_EQ(stored_value(file), nullptr);
        }
        EXPECT_EQ(ask("GET", "billing/summary"), logged_out);
        put_wallet({{"token", "t"}, {"account", "me"}});
        put_data({{"hostedModels", Json::array()}});
        EXPECT_EQ(ask("GET", "billing/session").body["hosted"], true);
    }
}

TEST_F(Account, AWalletOfAnotherUserStaysClosed)
{
    put_wallet({{"token", "t"}, {"account", "me"}});
    const std::string stored = file_text(state.data_root / data_names::wallet);
    state.use_key_file_in("other");
    EXPECT_EQ(ask("GET", "billing/session").body["account"], nullptr);
    EXPECT_EQ(ask("GET", "billing/summary"), unreadable);
    EXPECT_EQ(ask("GET", "stats?view=billing"), unreadable);
    EXPECT_EQ(file_text(state.data_root / data_names::wallet), stored);
}

/// With a gateway and an account that is logged in there.
struct HostedAccount : Account {
    HostedAccount()
    {
        state.shared<BillingGateway>().address = gateway.address();
        gateway.answers["/v1/auth/login"]
            = http::json(200, {{"token", "t"}, {"account", "me"}, {"origin", "odd"}, {"extra", 1}});
        EXPECT_EQ(ask("POST", "billing/login", {{"account", "a"}}), (Answer{200, {{"account", "me"}}}));
        gateway.requests.clear();
    }

    /// Another account takes the place of the one that a call to the gateway is under way for.
    void switch_account_meanwhile()
    {
        gateway.before_next_answer
            = [this] { put_wallet({{"token", "other"}, {"account", "you"}, {"origin", gateway.address()}}); };
    }

    Gateway gateway;
};

TEST_F(HostedAccount, LoggingInKeepsTheWallet)
{
    const Json wallet{{"token", "t"}, {"account", "me"}, {"origin", gateway.address()}, {"extra", 1}};
    EXPECT_EQ(stored_value(data_names::wallet), wallet);
    EXPECT_EQ(ask("GET", "billing/session").body,
        Json({{"account", "me"}, {"configured", true}, {"hosted", false}}));

    put_data({{"hostedModels", {"m"}}});
    gateway.answers["/v1/auth/login"] = http::json(200, {{"token", ""}, {"account", "you"}});
    EXPECT_EQ(ask("POST", "billing/login", Json::array()), refusal(400, "登录信息不完整"));
    EXPECT_EQ(stored_value(data_names::wallet), wallet);
    EXPECT_EQ(hosted_models(), Json({"m"}));
    EXPECT_EQ(gateway.requests,
        std::vector<std::string>{R"(POST /v1/auth/login {"account":null,"password":null})"});

    EXPECT_EQ(ask("POST", "billing/logout"), done);
    EXPECT_EQ(gateway.requests.back(), "POST /v1/auth/logout Bearer t {}");
    EXPECT_EQ(hosted_models(), nullptr);
}

TEST_F(HostedAccount, HostedModeTakesTheModelsOfTheGateway)
{
    const char* const summary = "/v1/wallet/summary";
    gateway.answers[summary] = http::json(200, {{"models", Json::array()}});
    EXPECT_EQ(ask("POST", "billing/mode", {{"hosted", true}}), refusal(400, "暂无可用托管模型"));
    gateway.answers[summary] = http::json(200, {{"models", {{{"id", "m"}}}}});
    switch_account_meanwhile();
    EXPECT_EQ(ask("POST", "billing/mode", {{"hosted", true}}), refusal(400, "账户已切换"));
    EXPECT_EQ(hosted_models(), nullptr);
    EXPECT_EQ(ask("POST", "billing/mode", {{"hosted", true}}), done);
    EXPECT_EQ(hosted_models(), Json({{{"id", "m"}}}));
    EXPECT_EQ(ask("GET", "billing/session").body["hosted"], true);
    EXPECT_EQ(ask("POST", "billing/mode", {{"hosted", false}}), done);
    EXPECT_EQ(hosted_models(), nullptr);
}

TEST_F(HostedAccount, TheGatewaysAnswersArePassedOn)
{
    const Json answer{{"any", {1, "thing"}}};
    const char* const targets[] = {"/v1/wallet/summary?days=7", "/v1/wallet/point-packs",
        "/v1/wallet/ledger?page=2", "/v1/wallet/topup-orders/a-1", "/v1/wallet/topup-orders"};
    for (const char* target : targets) gateway.answers[target] = http::json(200, answer);
    for (const char* path :
        {"billing/summary", "billing/point-packs", "billing/ledger?page=%2B2", "billing/topup-orders/a-1"}) {
        EXPECT_EQ(ask("GET", path), (Answer{200, answer})) << path;
    }
    EXPECT_EQ(ask("POST", "billing/topup-orders", {{"packId", 1.0}}), (Answer{200, answer}));
    EXPECT_EQ(gateway.requests.back(), R"(POST /v1/wallet/topup-orders Bearer t {"packId":1.0})");

    const struct {
        http::Response answer;
        Answer expected;
    } failures[] = {
        {http::json(402, {{"message", ""}}), refusal(402, "")},
        {http::json(409, {{"message", 5}}), refusal(409, "账户操作失败")},
        {http::text(503, "down"), refusal(502, "暂时无法连接计费网关")},
        {http::text(200, ""), refusal(502, "暂时无法连接计费网关")},
        {{302, {{"location", targets[0]}}, "{}"}, refusal(302, "账户操作失败")},
    };
    for (const auto& [answer, expected] : failures) {
        gateway.answers["/v1/wallet/point-packs"] = answer;
        EXPECT_EQ(ask("GET", "billing/point-packs"), expected);
    }
}

TEST_F(HostedAccount, TheFirstPageOfTheLedgerIsKept)
{
    http::Response& answer = gateway.answers["/v1/wallet/ledger?page=1"];
    answer = http::json(503, {{"message", "down"}});
    EXPECT_EQ(ask("GET", "billing/ledger"), refusal(503, "down"));
    answer = http::json(200, {{"items", {1}}});
    EXPECT_EQ(ask("GET", "billing/ledger"), (Answer{200, {{"items", {1}}}}));
    answer = http::json(503, {{"message", "down"}});
    EXPECT_EQ(ask("GET", "billing/ledger?page=1"), (Answer{200, {{"items", {1}}, {"cached", true}}}));
    answer = http::json(403, {{"message", "no"}});
    EXPECT_EQ(ask("GET", "billing/ledger"), refusal(403, "no"));

    switch_account_meanwhile();
    EXPECT_EQ(ask("GET", "billing/ledger"), refusal(400, "账户已切换"));
    answer = http::json(503, {{"message", "down"}});
    EXPECT_EQ(ask("GET", "billing/ledger"), refusal(503, "down"));
    put_file(state.data_root / data_names::wallet_ledger, "damaged");
    EXPECT_EQ(ask("GET", "billing/ledger"), unreadable);
}

TEST_F(HostedAccount, ItsUsageIsAViewOfTheStatistics)
{
    const char* const summary = "/v1/wallet/summary?days=14";
    gateway.answers[summary] = http::json(200,
        {{"availableCents", 1}, {"frozenCents", 0}, {"topupCents", 1}, {"spentCents", 0},
            {"reconciled", true}, {"usage", Json::array()}});
    const Answer answer = ask("GET", "stats?view=billing&days=14");
    EXPECT_EQ(answer.status, 200);
    EXPECT_EQ(answer.body["days"].size(), 14u);
    EXPECT_FALSE(answer.body.contains("unreadable"));
    gateway.answers[summary] = http::json(200, Json::object());
    EXPECT_EQ(ask("GET", "stats?view=billing&days=14"), refusal(400, "账单金额无效"));
}

}
