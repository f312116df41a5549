#include "models/migrate.h"

#include <algorithm>
#include <map>

#include <gtest/gtest.h>

#include "models/settings.h"
#include "store/files.h"
#include "store/protect.h"
#include "support/errors.h"
#include "support/state.h"

namespace {

namespace fs = std::filesystem;

class Migrate : public testing::Test {
protected:
    void store(const Json& document) { put_file(state.data_root / "app-data.json", document.dump()); }
    void store(const char* document) { store(parse_json(document)); }
    Json stored(const char* name = "app-data.json") { return parse_json(file_text(state.data_root / name)); }

    SharedJson load()
    {
        const DataLock lock(state);
        return load_and_migrate_model_settings(lock);
    }

    /// As the settings page does it.
    SharedJson load_settings()
    {
        const DataLock lock(state);
        return ensure_api_settings_v2(lock, load_and_migrate_model_settings(lock));
    }

    /// Every file of the data folder with its content and its identity.
    std::map<std::string, std::pair<std::string, FileIdentity>> files()
    {
        std::map<std::string, std::pair<std::string, FileIdentity>> result;
        for (const auto& entry : fs::recursive_directory_iterator(state.data_root)) {
            if (entry.is_regular_file())
                result[entry.path()] = {file_text(entry.path()), identify_file(entry.path()).value()};
        }
        return result;
    }

    TestState state;
};

std::string ids_of(const Json& records)
{
    std::string ids;
    for (const Json& record : records) ids += get_json_str(record, "id") + " ";
    return ids;
}

TEST_F(Migrate, AnEmptyFolderGetsTheSeedModelsOnce)
{
    const SharedJson document = load_settings();
    EXPECT_EQ((*document)["modelConfigs"].size(), 9u);
    EXPECT_TRUE(is_api_settings_v2((*document)["apiSettingsV2"]));
    EXPECT_EQ(std::distance(fs::directory_iterator(state.data_root / ".local-migrations"), {}), 8);

    const Json backup = stored("app-data.v1.bak.json");
    EXPECT_FALSE(backup.contains("apiSettingsV2"));
    EXPECT_EQ(backup["modelConfigs"], (*document)["modelConfigs"]);
    EXPECT_EQ(json_value_to_string(backup["globalProviderSettings"]), R"({"relayPool":{"profiles":null}})");

    const auto before = files();
    EXPECT_TRUE(json_equal(*load_settings(), *document));
    EXPECT_EQ(files(), before);

    fs::remove(state.data_root / ".local-migrations/ai-canvas-models-v1.done");
    load();
    EXPECT_EQ(files().size(), before.size()) << "a missing marker is written again";
}

TEST_F(Migrate, RefusesWhatNoStepCanRead)
{
    const std::pair<const char*, const char*> cases[] = {
        {R"({"modelConfigs":{}})", "本机模型配置格式无效，原数据已保留"},
        {R"({"modelConfigs":[{"id":" "}]})", "本机模型配置格式无效，原数据已保留"},
        {R"({"globalProviderSettings":[]})", "本机服务配置格式无效，原数据已保留"},
        {R"({"globalProviderSettings":{"relayPool":[]}})", "本机服务配置格式无效，原数据已保留"},
        {R"({"globalProviderSettings":{"canvasServices":1}})", "本机服务配置格式无效，原数据已保留"},
        {R"({"globalProviderSettings":{"relayPool":{"profiles":"x"}}})",
            "本机 API 列表格式无效，原数据已保留"},
        {R"({"globalProviderSettings":{"relayPool":{"profiles":[{"id":""}]}}})",
            "本机 API 配置格式无效，原数据已保留"},
    };
    for (const auto& [document, message] : cases) {
        store(document);
        const auto before = files();
        EXPECT_EQ(error_of([&] { load(); }), message) << document;
        EXPECT_EQ(files(), before) << document;
    }
}

TEST_F(Migrate, TheTwoUpstreamKeysMoveToTheRecords)
{
    struct Case {
        const char* keys;
        const char* global; // null: there is none
        const char* own; // of a record outside "gemini-"
        bool consumed;
    };
    const Case cases[] = {
        {R"({"peak":" p ","offpeak":" o "})", "p", "o", true},
        {R"({"peak":"p","offpeak":"p"})", "p", "k", true},
        {R"({"offpeak":"o"})", "o", "o", true},
        {R"({"peak":"p"})", "p", "k", true},
        {R"({"peak":" ","offpeak":5})", nullptr, "k", false},
    };
    for (const auto& [keys, global, own, consumed] : cases) {
        SCOPED_TRACE(keys);
        fs::remove_all(state.data_root / ".local-migrations");
        Json document
            = parse_json(R"({"modelConfigs":[{"id":"a","apiKey":"k"},{"id":"gemini-x","apiKey":"k"}]})");
        document["upstreamApiKeys"] = parse_json(keys);
        store(document);
        const Json migrated = *load();
        EXPECT_EQ(get_json_str(migrated["globalProviderSettings"], "defaultApiKey"), global ? global : "");
        EXPECT_EQ(migrated["modelConfigs"][0]["apiKey"], own);
        EXPECT_EQ(migrated["modelConfigs"][1]["apiKey"], "k");
        EXPECT_EQ(migrated.contains("upstreamApiKeys"), !consumed);
    }
}

TEST_F(Migrate, MigrationsAddTheirModelsUntilTheyAreMarked)
{
    put_file(state.data_root / ".local-migrations/ai-canvas-semantic-models-v1.done", "");
    store(
        R"({"modelConfigs":[{"id":"late","sortOrder":5,"baseUrl":"https://suxi.invalid:443/v1","apiKey":"s"},
        {"id":"none"},{"id":"early","sortOrder":-1},{"id":"sora-v3-pro"}]})");
    const Json configs = (*load())["modelConfigs"];
    EXPECT_EQ(ids_of(configs),
        "early none late adai-ad-edit-2.5-pro minimax-h3 gpt-image-2.5-flare gpt-image-2.5-sunburst ");
    EXPECT_EQ(configs[3]["sortOrder"], 7) << "the withdrawn model before it used up a number";
    EXPECT_EQ(configs[4]["apiKey"], nullptr);
    EXPECT_EQ(configs[5]["apiKey"], "s");
}

TEST_F(Migrate, RetiredModelsLeaveTheProviderSettings)
{
    store(R"({"globalProviderSettings":{"relayPool":{"profiles":[{"id":"p","modelIds":["sora-v3-pro","x"],
            "modelProtocols":{"sora-v3-pro":"a","x":"b"}}]},
        "canvasServices":{"chat":{"defaultModelId":"sora-v3-pro","sora-v3-pro":1,"modelIds":"sora-v3-pro"}}}})");
    const Json settings = (*load())["globalProviderSettings"];
    EXPECT_EQ(settings["relayPool"]["profiles"][0]["modelIds"], Json::array({"x"}));
    EXPECT_EQ(settings["relayPool"]["profiles"][0]["modelProtocols"], Json({{"x", "b"}}));
    EXPECT_EQ(settings["canvasServices"]["chat"],
        parse_json(R"({"defaultModelId":null,"modelIds":"sora-v3-pro"})"));
}

TEST_F(Migrate, AMarkerIsWrittenOnlyAfterTheData)
{
    // A folder in the place of a marker cannot be read.
    fs::create_directories(state.data_root / ".local-migrations/ai-canvas-models-v1.done");
    store(R"({"modelConfigs":[{"id":"a"}]})");
    const auto before = files();
    EXPECT_NE(error_of([&] { load(); }), "");
    EXPECT_EQ(files(), before);
}

TEST_F(Migrate, TheCopyOfTheOlderFileHoldsNoPlainKey)
{
    store(R"({"modelConfigs":[{"id":"a","apiKey":"older-secret"}]})");
    const Json migrated = *load();
    // An older version has written the file again, in the form that needs no migration.
    store(migrated);
    ASSERT_NE(file_text(state.data_root / "app-data.json").find("older-secret"), std::string::npos);
    EXPECT_EQ((*load_settings())["modelConfigs"][0]["apiKey"], "older-secret");
    for (const auto& [name, file] : files())
        EXPECT_EQ(file.first.find("older-secret"), std::string::npos) << name;

    const std::string copy = file_text(state.data_root / "app-data.v1.bak.json");
    Json without = *load();
    without.erase("apiSettingsV2");
    store(without);
    load_settings();
    EXPECT_EQ(file_text(state.data_root / "app-data.v1.bak.json"), copy) << "the first copy stays";
}

TEST_F(Migrate, SettingsOfAnotherVersionAreCopiedAside)
{
    const auto later = [](int number) {
        return Json{
            {"version", 3}, {"number", number}, {"links", {{{"id", "c"}, {"apiKey", "later-secret"}}}}};
    };
    for (int number : {1, 2}) {
        store({{"apiSettingsV2", later(number)}});
        EXPECT_TRUE(is_api_settings_v2((*load_settings())["apiSettingsV2"]));
    }
    for (const auto& [name, number] :
        std::map<const char*, int>{{"app-data.v3.bak.json", 1}, {"app-data.v3.bak.2.json", 2}}) {
        Json copy = stored(name);
        EXPECT_FALSE(has_plain_keys(copy));
        EXPECT_TRUE(unprotect_keys(copy).empty());
        EXPECT_EQ(copy["apiSettingsV2"], later(number));
    }
}

/// The data lies on a disk that two accounts use.
TEST_F(Migrate, AnotherUserHandsTheOwnersKeysOn)
{
    store(
        R"({"modelConfigs":[{"id":"mine","mediaKind":"video","baseUrl":"https://v.example","apiKey":"own-key"}],
        "upstreamApiKeys":{"peak":"old-key"},
        "globalProviderSettings":{"relayPool":{"legacyImported":true,"profiles":[
            {"id":"p","name":"P","baseUrl":"https://p.example","apiKey":"pool-key","modelIds":["gpt-image-2"]}]}}})");
    {
        const DataLock lock(state);
        save_app_data(lock, *load_app_data(lock));
    }
    const auto open_as = [&](const char* user) {
        state.use_key_file_in(user);
        AppState opened;
        opened.data_root = state.data_root;
        const DataLock lock(opened);
        const SharedJson document = ensure_api_settings_v2(lock, load_and_migrate_model_settings(lock));
        std::string keys;
        for (const Json& connection : (*document)["apiSettingsV2"]["connections"])
            keys += get_json_str(connection, "name") + "=" + get_json_str(connection, "apiKey") + " ";
        return keys;
    };
    EXPECT_EQ(open_as("another"), "P= v.example= adai.invalid= suxi.invalid= ");
    EXPECT_EQ(open_as("config"), "P=pool-key v.example=own-key adai.invalid=old-key suxi.invalid=old-key ");
}

TEST_F(Migrate, ARepairedTableOfRoutesIsSaved)
{
    store(R"({"apiSettingsV2":{"version":2,"connections":[]}})");
    Json document = *load_settings();
    document["apiSettingsV2"]["routes"] = 5;
    store(document);
    EXPECT_EQ((*load_settings())["apiSettingsV2"]["routes"], Json::object());
    EXPECT_EQ(stored()["apiSettingsV2"]["routes"], Json::object());
}

TEST_F(Migrate, StoredSettingsAreRepairedAndSavedOnce)
{
    store(R"({"apiSettingsV2":{"version":2,"updatedAt":"then","more":1,
        "connections":[{"id":"r","name":"relay"},{"id":"1","name":"Relay（副本）"}]}})");
    const Json settings = (*load_settings())["apiSettingsV2"];
    EXPECT_EQ(settings["models"].size(), 84u);
    EXPECT_EQ(settings["connections"][1]["name"], "Relay 2");
    EXPECT_EQ(settings["more"], 1);
    EXPECT_NE(settings["updatedAt"], "then");
    EXPECT_FALSE(fs::exists(state.data_root / "app-data.v1.bak.json"));

    const auto before = files();
    EXPECT_TRUE(json_equal((*load_settings())["apiSettingsV2"], settings));
    EXPECT_EQ(files(), before);
}

}
