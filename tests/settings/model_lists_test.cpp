#include <gmock/gmock.h>

#include "models/records.h"
#include "support/server.h"

namespace {

using testing::ElementsAre;

void store_settings(const support::Server& server, const Json& settings)
{
    put_file(server.data_root() / "app-data.json", Json({{"apiSettingsV2", settings}}).dump());
}

Json get(const support::Server& server, const char* path)
{
    const auto answer = server.get(path);
    EXPECT_EQ(answer.status, 200) << answer.body;
    return parse_json(answer.body);
}

TEST(ModelLists, FollowTheStoredSettings)
{
    const support::Server server;
    store_settings(server, {{"version", 2}});
    const Json view = get(server, "/api/admin/v2/settings");
    EXPECT_EQ(view["models"], build_builtin_model_list());
    EXPECT_EQ(view["routes"], Json::object());
    EXPECT_EQ(get(server, "/api/model-options"), Json({{"models", Json::array()}}));

    Json settings = parse_json(R"({"version": 2,
        "connections": [{"id": "c", "enabled": true, "apiKey": "k", "baseUrl": "https://a.b", "authMode": "bearer"}],
        "models": [
            {"id": "mine", "kind": "image", "series": "flux", "enabled": true, "resolutions": ["1K", "2K"]},
            {"id": "talk", "kind": "chat", "label": "Talk", "enabled": true}],
        "routes": {"mine": [{"connectionId": "gone"}, {"connectionId": "c", "upstreamModelId": "up", "protocol": "p",
            "resolutions": ["2K"], "imagePricesYuan": {"2K": 1}}], "talk": [{"connectionId": "c"}]}})");
    store_settings(server, settings);
    const Json models = get(server, "/api/model-options")["models"];
    ASSERT_EQ(models.size(), 1u);
    EXPECT_EQ(models[0]["upstreamModelId"], "up");
    EXPECT_EQ(models[0]["providerProtocol"], "p");
    EXPECT_EQ(models[0]["resolutions"], Json::array({"2K"}));
    EXPECT_EQ(models[0]["imagePricesYuan"], Json({{"2K", 1}}));

    const Json lists = get(server, "/api/ai-canvases/dataflow-models");
    EXPECT_EQ(lists["models"], models);
    EXPECT_EQ(lists["modelDefaults"], Json({{"image", "mine"}, {"chat", "talk"}}));
    EXPECT_EQ(lists["assistantModels"]["mark"], lists["assistantModels"]["chat"]);
    EXPECT_EQ(lists["speechConfigured"], false);
    std::vector<std::string> available;
    for (const Json& row : lists["series"]) {
        if (row["available"] == true) available.push_back(row["id"]);
        EXPECT_NE(row["id"], "other") << "has no model";
    }
    EXPECT_THAT(available, ElementsAre("flux"));

    settings["connections"][0]["enabled"] = false;
    store_settings(server, settings);
    EXPECT_EQ(get(server, "/api/model-options")["models"], Json::array());
}

}
