#include "providers/route.h"

#include <gtest/gtest.h>

#include "providers/auth_headers.h"
#include "providers/services.h"
#include "store/app_data.h"
#include "support/models.h"
#include "support/refusal.h"
#include "support/state.h"

namespace {

std::string header_lines(const http::Headers& headers)
{
    std::string text;
    for (const auto& [name, value] : headers) text += name + ": " + value + "\n";
    return text;
}

TEST(AuthHeaders, PutTheKeyWhereTheConnectionWantsIt)
{
    const char* const cases[][3] = {
        // connection, protocol, headers or refusal
        {"{}", "", "Authorization: Bearer k 1\n"},
        {R"({"authMode":"bearer"})", "bfl-flux2-image", "x-key: k 1\n"},
        {R"({"authMode":"bearer"})", "fal-ai-detection", "Authorization: Key k 1\n"},
        {R"({"authMode":"api-key"})", "bfl-flux2-image", "api-key: k 1\n"},
        {R"({"authMode":"x-api-key"})", "", "x-api-key: k 1\n"},
        {R"({"authMode":"x-goog-api-key"})", "", "x-goog-api-key: k 1\n"},
        {R"({"authMode":"bearer-and-x-goog-api-key"})", "",
            "Authorization: Bearer k 1\nx-goog-api-key: k 1\n"},
        {R"({"authMode":"custom-header","authHeaderName":" X-Token ","authHeaderPrefix":" Token "})", "",
            "x-token: Token k 1\n"},
        {R"({"authMode":"custom-header","authHeaderName":"x"})", "", "x: k 1\n"},
        {R"({"authMode":"custom-header","authHeaderName":"x y"})", "", "400  请填写有效的鉴权请求头名称"},
        {R"({"authMode":"custom-header","authHeaderName":"\tx"})", "", "400  请填写有效的鉴权请求头名称"},
        {R"({"authMode":"custom-header","authHeaderName":"Proxy-Key"})", "",
            "400  该请求头不能用于自定义鉴权"},
        {R"({"authMode":"custom-header","authHeaderName":"HOST"})", "", "400  该请求头不能用于自定义鉴权"},
        {R"({"authMode":"custom-header","authHeaderName":"x","authHeaderPrefix":"a\t"})", "",
            "400  鉴权前缀仅支持可打印的英文字符，最多 100 个字符"},
        {R"({"authMode":"custom-header","authHeaderName":"x","authHeaderPrefix":7})", "",
            "400  鉴权前缀仅支持可打印的英文字符，最多 100 个字符"},
        {R"({"authMode":"basic"})", "openai-v1-images-generations", "400  不支持的鉴权方式"},
    };
    for (const auto& [connection, protocol, expected] : cases) {
        std::string lines;
        const std::string refusal = refusal_of(
            [&] { lines = header_lines(build_auth_headers(parse_json(connection), "k 1", protocol, "")); });
        EXPECT_EQ(lines + refusal, expected) << connection;
    }
    for (const char* key : {"a\nb", "键"}) {
        EXPECT_EQ(refusal_of([&] { build_auth_headers(nullptr, key, "", ""); }), "400  API Key 格式无效");
    }
}

TEST(UpstreamRoute, BaseAddressesStayAsTyped)
{
    const std::string no_address = "API 地址无效: ", with_secret = "API 地址无效，密钥请填写在 API 配置中";
    const std::string cases[][2] = {
        {"HTTPS://A.b/V1/%7e//", "HTTPS://A.b/V1/%7e"},
        // What an order is sent to.
        {"https://a.b/v1/chat/completions#", "https://a.b/v1"},
        {"https://a.b/v1beta/models/g-3:generateContent", "https://a.b/v1beta"},
        {"https://a.b/api/v1/services/aigc/multimodal-generation/generation", "https://a.b/api/v1"},
        {"https://a.b/api/minimax/v2/video_generation", "https://a.b/api/minimax"},
        {"https://a.b/v1/flux-2-pro", "https://a.b/v1"},
        {"a.b/v1", no_address + "relative URL without a base"},
        {"", no_address + "relative URL without a base"},
        {"https://", no_address + "invalid host"},
        {"ftp://a.b", with_secret},
        {"https://key@a.b", with_secret},
        {"https://a.b/?key=k", with_secret},
    };
    for (const auto& [typed, expected] : cases) {
        std::string result;
        try {
            result = check_api_base_url(typed);
        } catch (const InternalError& error) {
            result = error.full_text();
        }
        EXPECT_EQ(result, expected);
    }
}

/// Lists and the catalog name a protocol without knowing the address.
TEST(UpstreamRoute, MakersGetTheirOwnPictureProtocol)
{
    const char *const apimart = "apimart-v1-async-image", *const dashscope = "dashscope-native-image";
    const char *const openai = "openai-v1-images-generations", *const google = "google-v1beta-image";
    const char* const cases[][3] = {
        // address, the model's protocol, that of its orders
        {"https://api.apimart.ai/v1", openai, apimart},
        {"https://api.apimart.ai", google, apimart},
        {"https://api.apimart.ai", dashscope, apimart},
        {"https://api.apimart.ai", "openai-v1-chat-image", "openai-v1-chat-image"},
        {"https://dashscope.aliyuncs.com/compatible-mode/v1", openai, dashscope},
        {"https://dashscope.aliyuncs.com", "dashscope-image-edit", "dashscope-image-edit"},
        {"https://ark.cn-beijing.volces.com", openai, openai},
        {"https://relay.test", openai, openai},
    };
    for (const auto& [address, protocol, expected] : cases) {
        TestState state;
        save_app_data(DataLock(state), {{"apiSettingsV2", make_model_settings(address, {{"m", protocol}})}});
        EXPECT_EQ(resolve_upstream_route(state, "m").protocol, expected) << address;
        // An order that went there in OpenAI's form is asked for in the right one.
        const Json older{{"base", address}, {"modelId", "m"}, {"protocol", protocol}, {"relayId", "c"},
            {"upstreamModelId", "m"}, {"upstreamPath", "/v1/images/generations"}};
        EXPECT_EQ(resolve_stored_route(state, older).protocol, expected) << address;
    }
}

/// Older versions let users type it, for the models of the catalog as well.
TEST(UpstreamRoute, AFilmKeepsThePathThatWasTypedForIt)
{
    TestState state;
    const char* const chat = "/v1/chat/completions";
    Json settings
        = make_model_settings("https://relay.test", {{"m", "openai-chat-completions-video-stream"}});
    settings["models"][0].update({{"builtin", true}, {"extra", {{"upstreamPath", chat}}}});
    save_app_data(DataLock(state), {{"apiSettingsV2", settings}});
    EXPECT_EQ(route_upstream_path_or(resolve_upstream_route(state, "m"), "/v1/videos"), chat);
}

/// Three connections and some models that use them.
class StoredSettings : public testing::Test {
protected:
    StoredSettings()
    {
        Json document = parse_json(R"({"users": [], "projects": [], 
            "globalProviderSettings": {"canvasModelDefaults": {"mark": "eye"}}, "apiSettingsV2": {"version": 2,
            "connections": [
                {"id": "one", "enabled": true, "apiKey": "k1", "baseUrl": "https://one.test/v1/", "maxImageBytes": 5000},
                {"id": "legacy_2", "enabled": true, "apiKey": "k2", "baseUrl": "https://two.test", "authMode": "api-key"},
                {"id": "bad", "enabled": true, "apiKey": "k\n", "baseUrl": "https://bad.test"}],
            "models": [
                {"id": "broken", "kind": "image", "enabled": true, "protocol": "fal-ai-detection"},
                {"id": "hidden", "kind": "image", "enabled": true, "protocol": "fal-ai-detection",
                    "extra": {"canvasEnabled": false}},
                {"id": "painter", "kind": "image", "enabled": true, "protocol": "minimax-h3-image",
                    "upstreamModelId": "p-1", "extra": {"upstreamPath": "/paint"}},
                {"id": "lonely", "kind": "image", "enabled": true},
                {"id": "eye", "kind": "chat", "series": "mark", "enabled": true},
                {"id": "talk", "kind": "chat", "enabled": true}],
            "routes": {"broken": [{"connectionId": "bad"}], "hidden": [{"connectionId": "one"}],
                "eye": [{"connectionId": "legacy_2", "upstreamModelId": "eye-9"}], "talk": [{"connectionId": "legacy_2"}],
                "painter": [{"connectionId": "one"}, {"connectionId": "legacy_2", "protocol": "fal-ai-detection",
                    "imagePricesYuan": {"1K": 2}}]}}})");
        save_app_data(DataLock(state), std::move(document));
    }

    TestState state;
};

TEST_F(StoredSettings, GiveTheRoutesOfAModel)
{
    const auto routes = resolve_upstream_routes(state, "painter");
    ASSERT_EQ(routes.size(), 2u);
    EXPECT_EQ(routes[0].base, "https://one.test/v1");
    EXPECT_EQ(header_lines(routes[0].auth_headers), "Authorization: Bearer k1\n");
    EXPECT_EQ(routes[0].upstream_model_id, "p-1");
    EXPECT_EQ(routes[0].extra["maxReferenceImageBytes"], 5000);
    EXPECT_EQ(route_upstream_path_or(routes[0], "/default"), "/paint");
    // The path belongs to the model's own protocol.
    EXPECT_EQ(routes[1].protocol, "fal-ai-detection");
    EXPECT_EQ(route_upstream_path_or(routes[1], "/default"), "/default");
    EXPECT_EQ(routes[1].extra["routeImagePricesYuan"], Json({{"1K", 2}}));
    EXPECT_NE(routes[0].request_id, routes[1].request_id);

    EXPECT_EQ(refusal_of([&] { resolve_upstream_routes(state, "nobody"); }), "400  该模型不可用或已被禁用");
    EXPECT_EQ(refusal_of([&] { resolve_upstream_routes(state, "lonely"); }),
        "503  模型的 API 尚未配置或已停用，请检查“模型与服务”");
    EXPECT_EQ(refusal_of([&] { resolve_upstream_routes(state, "broken"); }), "400  API Key 格式无效");
}

TEST_F(StoredSettings, StoredWorkFindsItsConnectionAgain)
{
    const auto routes = resolve_upstream_routes(state, "painter");
    const Json first = build_route_snapshot(routes[0], "painter");
    EXPECT_EQ(
        first, parse_json(R"({"base":"https://one.test/v1","modelId":"painter","protocol":"minimax-h3-image",
        "relayId":"one","upstreamModelId":"p-1","upstreamPath":"/paint"})"));
    const auto found = [&](const Json& snapshot) {
        std::string route;
        const std::string refusal = refusal_of([&] {
            const UpstreamRoute stored = resolve_stored_route(state, snapshot);
            route = *stored.connection_id + " " + stored.api_key + " " + stored.protocol + " "
                + stored.upstream_model_id + " " + route_upstream_path_or(stored, "/default");
        });
        return route + refusal;
    };
    Json older = first;
    older.erase("upstreamPath");
    const std::string changed = "503  任务使用的模型或 API 已变更，请恢复原配置后查询";
    const Json second = build_route_snapshot(routes[1], "painter");
    const std::string same_first = "one k1 minimax-h3-image p-1 /paint";
    const std::string same_second = "legacy_2 k2 fal-ai-detection p-1 /default";
    EXPECT_EQ(found(first), same_first);
    EXPECT_EQ(found(older), same_first);
    EXPECT_EQ(found(second), same_second);
    for (const char* address : {"https://two.test/v1", "http://Two.test/openai"})
        EXPECT_EQ(found({{"base", address}}).substr(0, 11), "legacy_2 k2") << "written otherwise";
    // The connection leads to another service by now, and the one from before was added again.
    EXPECT_EQ(found({{"base", "https://one.test/v1"}, {"relayId", "legacy_2"}}).substr(0, 6), "one k1");
    EXPECT_EQ(found(nullptr), changed);

    // Neither the model nor the connection is in use any more.
    const auto change_settings = [&](auto change) {
        const DataLock lock(state);
        Json document = *load_app_data(lock);
        change(document["apiSettingsV2"]);
        save_app_data(lock, std::move(document));
    };
    change_settings([](Json& settings) {
        settings["models"] = Json::array();
        settings["routes"] = Json::object();
        settings["connections"][0]["enabled"] = false;
    });
    EXPECT_EQ(found(first), same_first);
    EXPECT_EQ(found(second), same_second);

    // The same service was entered again, twice; then it moved to another address.
    change_settings([](Json& settings) {
        Json& connections = settings["connections"];
        connections[0].update({{"id", "three"}, {"apiKey", "k3"}});
        connections.push_back(connections[0]);
        connections.back().update({{"id", "four"}, {"apiKey", "k4"}, {"baseUrl", "https://one.test/v1"}});
        connections.push_back(connections[0]); // another service of that host
        connections.back().update({{"id", "five"}, {"baseUrl", "https://one.test/other/v1"}});
    });
    EXPECT_EQ(found(first), "four k4 minimax-h3-image p-1 /paint");
    change_settings([](Json& settings) {
        for (Json& connection : settings["connections"]) connection["baseUrl"] = "https://new.test";
    });
    EXPECT_EQ(found(first), changed);
}

TEST_F(StoredSettings, FindARouteForAProtocol)
{
    EXPECT_EQ(resolve_route_for_protocol(state, "fal-ai-detection").connection_id, "legacy_2");
    EXPECT_EQ(refusal_of([&] { resolve_route_for_protocol(state, "fal-ai-detection", "painter"); }),
        "400  模型协议与任务不匹配");
    EXPECT_EQ(refusal_of([&] { resolve_route_for_protocol(state, "dashscope-image-inpaint"); }),
        "503  请在“模型与服务”中配置并启用对应模型及 API");
}

TEST_F(StoredSettings, GiveTheRoutesOfServices)
{
    const UpstreamRoute mark = resolve_service_route(state, "mark", "talk");
    EXPECT_EQ(mark.upstream_model_id, "eye-9");
    EXPECT_EQ(mark.protocol, "chat");
    EXPECT_EQ(mark.connection_id, "legacy_2");
    EXPECT_EQ(header_lines(mark.auth_headers), "api-key: k2\n");
    EXPECT_EQ(mark.extra["endpoint"], "https://two.test/v1/responses");

    EXPECT_EQ(resolve_service_route(state, "chat").upstream_model_id, "talk");
    EXPECT_EQ(refusal_of([&] { resolve_service_route(state, "chat", "eye"); }),
        "400  所选模型不可用，请重新选择模型");
    EXPECT_EQ(refusal_of([&] { resolve_service_route(state, "speech", "talk"); }),
        "503  声音或对话服务未启用，或没有可用的 API，请检查模型与 API 配置");
}

}
