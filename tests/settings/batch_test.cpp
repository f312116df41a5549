#include "settings_api.h"

namespace {

struct Batch : SettingsApi {
    Batch()
    {
        put_settings(R"({
            "connections": [{"id": "x", "baseUrl": "https://x.example", "apiKey": "k", "enabled": true},
                {"id": "off", "baseUrl": "https://x.example", "apiKey": "k", "enabled": false},
                {"id": "minimax", "baseUrl": "https://api.minimax.io", "apiKey": "k", "enabled": true}],
            "models": [
                {"id": "free", "kind": "image", "series": "s", "label": "Free", "enabled": false},
                {"id": "image-01", "kind": "image", "series": "s", "enabled": false},
                {"id": "bound", "kind": "image", "series": "t", "enabled": false},
                {"id": "film", "kind": "video", "series": "s", "enabled": false}],
            "routes": {"bound": [{"connectionId": "b"}, {"connectionId": "x", "imagePricesYuan": {"1K": 0.2, "2K": 0.4}},
                {"connectionId": "c"}, {"connectionId": "x"}], "film": [{"connectionId": "x"}]}})");
    }

    Json bind(const Json& body) { return send("POST", "admin/v2/models/batch-bind", body); }
    std::string no_bind(const Json& body) { return refusal("POST", "admin/v2/models/batch-bind", body); }
    std::string no_prices(const Json& updates)
    {
        return refusal("POST", "admin/v2/models/batch-prices", {{"updates", updates}});
    }

    Json routes(const char* model) { return settings()["routes"][model]; }
    bool enabled(const char* model) { return find(settings()["models"], model)["enabled"]; }
};

TEST_F(Batch, BindsInEachMode)
{
    const Json before = routes("bound");
    const Json b = before[0], x = before[1], c = before[2];
    const Json to_off = {{"connectionId", "off"}};
    struct Case {
        const char* connection;
        Json mode, expected;
    };
    const Case cases[] = {
        // The second route over "x" counts no longer.
        {"off", "backup", {b, x, c, to_off}},
        {"x", "backup", {b, x, c, to_off}},
        {"x", nullptr, {x, b, c, to_off}},
        {"off", "primary", {to_off, x, b, c}},
        {"x", "replace", Json::array({x})},
        {"off", "replace", Json::array({to_off})},
    };
    for (const Case& step : cases) {
        const Json answer
            = bind({{"connectionId", step.connection}, {"mode", step.mode}, {"modelIds", {"bound", "gone"}}});
        EXPECT_EQ(answer["updatedModelIds"], Json::array({"bound"}));
        EXPECT_EQ(routes("bound"), step.expected) << step.connection << step.mode;
    }
}

TEST_F(Batch, SwitchesModelsOnThatTheConnectionCanServe)
{
    EXPECT_EQ(bind({{"connectionId", "off"}, {"series", "s"}, {"kind", "image"}})["updatedCount"], 2);
    EXPECT_FALSE(enabled("free"));
    EXPECT_EQ(routes("film").size(), 1u);
    bind({{"connectionId", "x"}, {"series", "s"}});
    EXPECT_TRUE(enabled("free"));
    EXPECT_TRUE(enabled("film"));
    bind({{"connectionId", "x"}, {"series", "s"}, {"enable", false}});
    EXPECT_FALSE(enabled("free"));
}

TEST_F(Batch, BindsUnboundModelsOnlyAsTheUserSawThem)
{
    const auto unbound = [](const char* connection, const Json& ids) {
        return Json{{"connectionId", connection}, {"mode", "unbound"}, {"modelIds", ids}};
    };
    const char* const changed = "409 模型或连接已变更，请刷新后重试";
    const char* const unclear = "400 请明确选择要启用的模型，不要按系列或分类绑定";
    EXPECT_EQ(no_bind(unbound("x", {"free", "bound"})), changed);
    EXPECT_EQ(no_bind(unbound("x", {"free", "gone"})), changed);
    EXPECT_EQ(no_bind(unbound("gone", {"free"})), changed);
    EXPECT_EQ(no_bind(unbound("off", {"free"})), changed);
    EXPECT_EQ(no_bind(unbound("x", {"free", "free"})), unclear);
    Json with_series = unbound("x", {"free"});
    with_series["series"] = nullptr;
    EXPECT_EQ(no_bind(with_series), unclear);
    EXPECT_EQ(no_bind({{"bindings", {unbound("x", {"free"}), unbound("x", {"bound"})}}}), changed);
    const Json answer = bind({{"bindings", {unbound("x", {"free"}), unbound("minimax", {"image-01"})}}});
    EXPECT_EQ(answer["updatedModelIds"], Json({"free", "image-01"}));
    EXPECT_TRUE(enabled("free"));
    EXPECT_EQ(routes("free"), Json::array({{{"connectionId", "x"}}}));
}

TEST_F(Batch, RefusesABindingAsAWhole)
{
    EXPECT_EQ(no_bind(Json::array()), "400 请选择要绑定的 API 连接");
    EXPECT_EQ(no_bind({{"connectionId", "x"}, {"mode", "all"}}),
        "400 批量绑定模式仅支持 primary / backup / replace / unbound");
    EXPECT_EQ(
        no_bind({{"connectionId", "x"}, {"series", " "}}), "400 请指定要批量绑定的系列、分类或模型列表");
    EXPECT_EQ(no_bind({{"connectionId", "gone"}, {"kind", "image"}}), "404 指定的 API 连接不存在");
    EXPECT_EQ(no_bind({{"connectionId", "x"}, {"kind", "none"}}), "400 未找到符合条件的模型");
    EXPECT_EQ(no_bind({{"connectionId", "minimax"}, {"modelIds", {"image-01", "free"}}}),
        "400 MiniMax 官方 API 不支持模型 Free，请选择支持该型号的 API，或设置正确的 MiniMax 上游型号");
}

TEST_F(Batch, ReplacesPrices)
{
    bind({{"connectionId", "x"}, {"modelIds", {"bound", "free"}}});
    const auto update = [](const char* model, const char* connection, const Json& prices) {
        return Json{{"modelId", model}, {"connectionId", connection}, {"imagePricesYuan", prices}};
    };
    const Json good = update("bound", "x", {{"1K", 0.3}});
    const char* const stale = "409 图片模型或 API 线路已变更，请刷新后重试";
    const char* const bad_price = "400 仅支持 1K、2K、4K 单价，金额须为 0 至 1,000,000 元";
    EXPECT_EQ(no_prices(Json::array()), "400 请选择要更新单价的图片线路");
    EXPECT_EQ(no_prices({good, good}), "400 同一图片线路不能重复提交");
    EXPECT_EQ(no_prices({good, update(" ", "x", {})}), "400 缺少图片模型 ID");
    EXPECT_EQ(no_prices({good, update("film", "x", {})}), stale);
    EXPECT_EQ(no_prices({good, update("free", "minimax", {})}), stale);
    EXPECT_EQ(no_prices({good, update("free", "x", nullptr)}), "400 缺少图片线路单价");
    EXPECT_EQ(no_prices({good, update("free", "x", {{"1k", 1}})}), bad_price);
    EXPECT_EQ(no_prices({good, update("free", "x", {{"1K", "1"}})}), bad_price);

    const Json answer = send("POST", "admin/v2/models/batch-prices",
        {{"updates", {good, update("free", "x", {{"4K", 1'000'000}})}}});
    EXPECT_EQ(answer["updatedCount"], 2);
    EXPECT_EQ(routes("bound")[0]["imagePricesYuan"], Json({{"1K", 0.3}}));
    send("POST", "admin/v2/models/batch-prices", {{"updates", {update("bound", "x", Json::object())}}});
    EXPECT_EQ(routes("bound")[0]["imagePricesYuan"], Json::object());
}

}
