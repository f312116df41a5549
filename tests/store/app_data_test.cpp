#include "store/app_data.h"

#include <thread>

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include "base/error.h"
#include "base/ids.h"
#include "store/files.h"
#include "store/protect.h"
#include "support/errors.h"
#include "support/state.h"

namespace {

using testing::HasSubstr;
using testing::Not;
using testing::StartsWith;

std::size_t corrupt_copies(const AppState& state)
{
    const auto names = DataFolder(state.data_root).names();
    return std::count_if(names.begin(), names.end(),
        [](const auto& name) { return name.starts_with("app-data.json.corrupt."); });
}

Json connection(const char* id, const char* address, const char* key)
{
    return {{"id", id}, {"baseUrl", address}, {"apiKey", key}};
}

Json with_connections(Json connections)
{
    return {{"apiSettingsV2", {{"connections", std::move(connections)}}}};
}

std::string key_of(const Json& document, std::size_t position)
{
    return document["apiSettingsV2"]["connections"][position]["apiKey"];
}

/// Whoever is told of a failure saves again, and makes a duplicate.
TEST(AppData, IsSavedEvenWithoutItsCopy)
{
    TestState state;
    put_file(state.data_root / "app-data.json", "{}");
    put_file(state.data_root / "app-data.json.last-good.bak/in-the-way", "");
    const std::string id = ensure_local_user(state);
    EXPECT_EQ(read_json_guarded(state.data_root / "app-data.json")["users"][0]["id"], id);
}

TEST(AppData, TheLocalUserIsMadeOnce)
{
    TestState state;
    EXPECT_EQ(*load_app_data(state), Json({{"projects", Json::array()}, {"users", Json::array()}}));
    EXPECT_FALSE(identify_file(state.data_root / "app-data.json"));

    std::string ids[2];
    {
        std::jthread other([&] { ids[0] = ensure_local_user(state); });
        ids[1] = ensure_local_user(state);
    }
    EXPECT_EQ(ids[0], ids[1]);
    EXPECT_EQ(file_text(state.data_root / "app-data.json"),
        file_text(state.data_root / "app-data.json.last-good.bak"));

    put_file(state.data_root / "app-data.json",
        R"({"users":[{"email":"desktop-local","id":"a","deletedAt":"2026"},{"email":"Desktop-LOCAL","id":"b"}]})");
    EXPECT_EQ(ensure_local_user(state), "b");
    put_file(state.data_root / "app-data.json",
        R"({"users":[{"email":"desktop-local","id":"a","deletedAt":"2026"}]})");
    EXPECT_EQ(error_of([&] { ensure_local_user(state); }), "本机用户已停用");
}

TEST(AppData, ANewUserOwnsTheCanvasesThatAreThere)
{
    TestState state;
    for (const char* owner : {"guest", "old", "old", ""}) {
        write_json_file(state.data_root / "ai-canvases" / (new_uuid() + ".json"), {{"ownerId", owner}});
    }
    put_file(state.data_root / "ai-canvases" / (new_uuid() + ".json"), "damaged");
    EXPECT_EQ(ensure_local_user(state), "old");
}

TEST(AppData, ComesBackFromItsCopyWhenItIsMissing)
{
    TestState state;
    const DataLock lock(state);
    save_app_data(lock, {{"other", 1}});
    TestState restarted;
    restarted.data_root = state.data_root;
    const DataLock later(restarted);
    for (const DataLock* asks : {&lock, &later}) { // in the middle as well as at the start
        std::filesystem::remove(state.data_root / "app-data.json");
        EXPECT_EQ((*load_app_data(*asks))["other"], 1);
        EXPECT_TRUE(identify_file(state.data_root / "app-data.json"));
    }
    EXPECT_EQ(corrupt_copies(state), 0u);
}

TEST(AppData, SavesWhatIsGivenAndSharesWhatIsUnchanged)
{
    TestState state;
    const DataLock lock(state);
    save_app_data(lock, {{"other", 1}});
    EXPECT_EQ(file_text(state.data_root / "app-data.json"), R"({"assets":[],"generations":[],"other":1})");
    const SharedJson document = load_app_data(lock);
    EXPECT_TRUE((*document)["users"].is_array());
    EXPECT_EQ(load_app_data(lock), document);
    EXPECT_EQ(error_of([&] { save_app_data(lock, {{"users", nullptr}}); }), "本机数据格式无效");
    EXPECT_EQ(load_app_data(lock), document);

    put_file(state.data_root / "app-data.json", R"({"other":20})");
    EXPECT_EQ((*load_app_data(lock))["other"], 20);
}

TEST(AppData, EachPartIsSavedWithoutTheOther)
{
    TestState state;
    const DataLock lock(state);
    const auto path = state.data_root / "app-data.json";
    const Json before = parse_json(
        R"({"generations":[{"id":"w","prompt":"窗边","odd":{"a":1.5}},5],"zoo":[1,2],"assets":[{"id":"f"}]})");
    put_file(path, before.dump(2));

    const SharedJson document = load_app_data(lock);
    EXPECT_EQ((*document)["zoo"], Json({1, 2}));
    const SharedWorks before_change = load_works(lock);
    change_works(lock, [](Works& works) { works.put({{"id", "new"}, {"userId", "u"}}); });
    EXPECT_EQ(before_change->works().size(), 2u) << "who holds them keeps them as they are";
    EXPECT_EQ(load_app_data(lock), document) << "what was worked out from it counts on";
    put_file(path, file_text(path) + " ");
    EXPECT_EQ(load_app_data(lock), document) << "another program has changed the works only";

    const SharedWorks saved = load_works(lock);
    Json changed = *document;
    changed["zoo"] = "empty";
    save_app_data(lock, changed);
    EXPECT_EQ(load_works(lock), saved);
    const Json file = parse_json(file_text(path));
    Json expected = before;
    expected["generations"].push_back({{"id", "new"}, {"userId", "u"}});
    expected.update({{"projects", Json::array()}, {"users", Json::array()}, {"zoo", "empty"}});
    EXPECT_EQ(file, expected);
    EXPECT_EQ(file_text(path), file_text(state.data_root / "app-data.json.last-good.bak"));
    EXPECT_THROW(save_app_data(lock, file), std::logic_error) << "works would be lost";
}

TEST(AppData, UnusualTextIsUnderstood)
{
    TestState state;
    const DataLock lock(state);
    put_file(state.data_root / "app-data.json",
        "\xEF\xBB\xBF{\"gener\\u0061tions\":[{\"id\":\"w\"}],\"assets\":[1],\"assets\":[{\"id\":\"f\"}]}");
    EXPECT_TRUE(load_works(lock)->find("w"));
    EXPECT_TRUE(load_works(lock)->find_file("f"));
    EXPECT_EQ(load_works(lock)->files().size(), 1u);
    EXPECT_EQ(corrupt_copies(state), 0u);
}

TEST(AppData, WhatManyChangesHaveScatteredIsPutTogetherAgain)
{
    TestState state;
    const DataLock lock(state);
    change_works(lock, [](Works& works) {
        for (int i = 0; i < 1500; ++i) works.put({{"id", std::to_string(i)}});
        EXPECT_GT(works.works_text().size(), 1500u);
    });
    EXPECT_EQ(load_works(lock)->works_text().size(), 1u);
    EXPECT_EQ(load_works(lock)->works().size(), 1500u);
}

TEST(AppData, DamageIsCopiedAsideOnceAndRepairedFromTheLastGoodCopy)
{
    TestState state;
    const DataLock lock(state);
    const auto path = state.data_root / "app-data.json";
    save_app_data(lock, {{"other", 1}});
    for (const char* damage :
        {"{", "[]", R"({"users":null})", R"({"assets":{}})", R"({"generations":[{"id":1e999}]})"}) {
        put_file(path, damage);
        EXPECT_EQ((*load_app_data(lock))["other"], 1) << damage;
        EXPECT_EQ(read_json_guarded(path)["other"], 1) << damage;
    }
    EXPECT_EQ(corrupt_copies(state), 5u);

    put_file(path, "worse");
    put_file(state.data_root / "app-data.json.last-good.bak", "bad");
    for (int i = 0; i < 3; ++i) {
        EXPECT_THAT(error_of([&] { load_app_data(lock); }),
            StartsWith("没有可恢复的本机数据备份，原文件已保留: 本机数据文件损坏，已停止读取: "));
        EXPECT_NE(error_of([&] { save_app_data(lock, Json::object()); }), "");
    }
    EXPECT_EQ(corrupt_copies(state), 6u);
    EXPECT_EQ(file_text(path), "worse");

    put_file(state.data_root / "app-data.backup-before-import", R"({"other":3})");
    EXPECT_EQ((*load_app_data(lock))["other"], 3);
}

TEST(AppData, KeysNeverLieInPlainText)
{
    TestState state;
    const DataLock lock(state);
    // As an older version has left it.
    put_file(state.data_root / "app-data.json",
        R"({"globalProviderSettings":{"defaultApiKey":"secret-1","relayPool":{"profiles":[{"apiKey":"secret-2"}]}},
            "upstreamApiKeys":{"peak":["secret-3"]},"modelConfigs":[{"apiKey":""}]})");
    const Json document = *load_app_data(lock);
    EXPECT_EQ(document["upstreamApiKeys"]["peak"][0], "secret-3");
    save_app_data(lock, document);
    for (const char* name : {"app-data.json", "app-data.json.last-good.bak"}) {
        EXPECT_THAT(file_text(state.data_root / name), Not(HasSubstr("secret")));
        EXPECT_THAT(file_text(state.data_root / name), HasSubstr(R"([{"apiKey":""}])"));
    }
    EXPECT_EQ(*load_app_data(lock), document);
    TestState restarted;
    std::filesystem::copy_file(state.data_root / "app-data.json", restarted.data_root / "app-data.json");
    state.use_key_file_in("config");
    EXPECT_EQ(*load_app_data(restarted), document);
}

TEST(AppData, KeysOfAnotherUserReadAsEmptyButStay)
{
    TestState state;
    const auto reopen_as = [&](const char* user) {
        state.use_key_file_in(user);
        const auto path = state.data_root / "app-data.json";
        put_file(path, file_text(path) + " "); // changed, so read again
    };
    const DataLock lock(state);
    save_app_data(lock,
        with_connections({connection("a", "https://a", "key-a"), connection("b", "https://b", "key-b"),
            connection("c", "https://c", "key-c"), connection("d", "https://d", "key-d")}));

    reopen_as("guest");
    Json document = *load_app_data(lock);
    for (int i = 0; i < 4; ++i) EXPECT_EQ(key_of(document, i), "");
    // The guest moves a to the end, gives b another address, enters a key for c and clears that of d.
    clear_stored_key(lock, "d");
    save_app_data(lock,
        with_connections({connection("b", "https://elsewhere", ""), connection("c", "https://c", "new"),
            connection("d", "https://d", ""), connection("a", "https://a", "")}));
    save_app_data(lock, *load_app_data(lock));

    reopen_as("config");
    document = *load_app_data(lock);
    EXPECT_EQ(key_of(document, 0), "");
    EXPECT_EQ(key_of(document, 1), "");
    EXPECT_EQ(key_of(document, 2), "");
    EXPECT_EQ(key_of(document, 3), "key-a");
    reopen_as("guest");
    EXPECT_EQ(key_of(*load_app_data(lock), 1), "new");
}

TEST(Protect, OneKeyFileForAllWhoStartAtOnce)
{
    TestState state;
    std::string stored[8];
    {
        std::vector<std::jthread> programs;
        for (auto& bytes : stored) programs.emplace_back([&] { bytes = protect_bytes("secret"); });
    }
    for (const auto& bytes : stored) EXPECT_EQ(unprotect_bytes(bytes), "secret");

    const auto key_file = state.folder / "config/Marvellum/protection.key";
    EXPECT_EQ(std::filesystem::status(key_file).permissions(), std::filesystem::perms(0600));
    EXPECT_EQ(DataFolder(key_file.parent_path()).names().size(), 1u);
    put_file(key_file, "short");
    EXPECT_NE(error_of([] { protect_bytes("secret"); }), "");
    EXPECT_EQ(file_text(key_file), "short");
    EXPECT_NE(error_of([] { unprotect_bytes("too short"); }), "");
}

TEST(State, TheDataLockIsNotTakenTwiceByOneThread)
{
    TestState state;
    const DataLock lock(state);
    EXPECT_THROW(ensure_local_user(state), std::logic_error);
}

}
