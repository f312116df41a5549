#include <gtest/gtest.h>

#include "support/server.h"

namespace {

namespace fs = std::filesystem;

/// The program on data of an older version, as the settings page sees it.
TEST(OlderSettings, KeepTheirModelsAddressesAndKeys)
{
    const TemporaryFolder folder;
    const std::filesystem::path profile = folder / "profile";
    put_file(profile / "data/app-data.json", R"({
        "modelConfigs":[
            {"id":"gpt-image-2","label":"GPT Image 2","mediaKind":"image","protocol":"openai-v1-images-generations"},
            {"id":"gemini-2.5-flash-image","mediaKind":"image"},
            {"id":"my-video","mediaKind":"video","baseUrl":"https://video.example/","apiKey":"video-key-1234"}],
        "globalProviderSettings":{"relayPool":{"legacyImported":true,"profiles":[
            {"id":"second","name":"Beta","baseUrl":"https://b.example","apiKey":"beta-key-1234","modelIds":["gpt-image-2"],
             "modelPriorities":{"gpt-image-2":2}},
            {"id":"first","name":"Alpha","baseUrl":"https://a.example","apiKey":"alpha-key-1234",
             "modelIds":["gpt-image-2","gemini-2.5-flash-image"],"modelPriorities":{"gpt-image-2":1}}]}},
        "upstreamApiKeys":{"peak":" ","offpeak":""}})");

    std::string answer;
    {
        const support::Server server(profile);
        answer = server.get("/api/admin/v2/settings").body;
        EXPECT_EQ(server.get("/api/admin/v2/settings").body, answer);
    }
    const support::Server restarted(profile);
    EXPECT_EQ(restarted.get("/api/admin/v2/settings").body, answer);

    const Json options = parse_json(restarted.get("/api/model-options").body);
    std::string usable;
    for (const Json& model : options["models"]) usable += get_json_str(model, "id") + " ";
    EXPECT_EQ(usable, "my-video gemini-nano-banana-2.1 gpt-image-2 ");

    const Json settings = parse_json(answer);
    const Json routes = settings["routes"];
    EXPECT_EQ(routes["gpt-image-2"], parse_json(R"([{"connectionId":"first"},{"connectionId":"second"}])"));
    EXPECT_EQ(routes["gemini-nano-banana-2.1"], parse_json(R"([{"connectionId":"first"}])"));
    ASSERT_EQ(settings["connections"].size(), 3u);
    EXPECT_EQ(settings["connections"][1]["baseUrl"], "https://a.example");
    EXPECT_EQ(settings["connections"][1]["apiKeyPreview"], "alph…1234");
    EXPECT_EQ(settings["connections"][2]["name"], "video.example");
    EXPECT_EQ(routes["my-video"][0]["connectionId"], settings["connections"][2]["id"]);
    for (const char* name : {"app-data.json", "app-data.json.last-good.bak", "app-data.v1.bak.json"})
        EXPECT_EQ(file_text(profile / "data" / name).find("key-1234"), std::string::npos) << name;
}

TEST(OlderSettings, AnUnusableShapeIsNeverOverwritten)
{
    const TemporaryFolder folder;
    const std::filesystem::path profile = folder / "profile";
    const std::string stored = R"({ "modelConfigs": {} })";
    put_file(profile / "data/app-data.json", stored);
    support::Server server(profile);
    const http::Answer answer = server.get("/api/admin/v2/settings");
    EXPECT_EQ(answer.status, 500);
    EXPECT_EQ(answer.body, R"({"error":"本机数据无法读取或保存，请检查数据文件及权限"})");
    EXPECT_NE(server.process().errors().find("本机模型配置格式无效，原数据已保留"), std::string::npos);
    EXPECT_EQ(file_text(profile / "data/app-data.json"), stored);
}

}
