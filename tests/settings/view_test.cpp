/*
 * Feeds small settings documents to build_admin_settings_view and checks the JSON that comes back.
 * Keys shrink to a preview, locked keys get a flag, and connections get a count of bound models.
 */
#include "settings/view.h"

#include <gtest/gtest.h>

namespace {

TEST(AdminSettingsView, ShowsKeysOnlyAsAPreview)
{
    struct Case {
        Json key, preview;
    };
    // Ten characters are hidden whole, eleven show four at each end, and outer spaces don't count.
    // The Chinese key also has eleven, which proves that characters are counted and not bytes.
    const Case cases[] = {
        {" 0123456789 ", "••••••••"},
        {" 0123456789a ", "0123…789a"},
        {"一二三四五六七八九十甲", "一二三四…八九十甲"},
        {"  ", nullptr},
        {nullptr, nullptr},
    };
    for (const Case& c : cases) {
        const Json connection = {{"id", "c"}, {"apiKey", c.key}, {"own", 1}};
        const Json view = build_admin_settings_view({{"connections", Json::array({connection})}});
        EXPECT_EQ(view["connections"][0],
            Json({{"id", "c"}, {"own", 1}, {"hasApiKey", !c.preview.is_null()}, {"apiKeyPreview", c.preview},
                {"boundModelCount", 0}}));
    }
}

TEST(AdminSettingsView, TellsAKeyOfAnotherComputerFromNone)
{
    // Both b and c are given as locked, but c brings a new key, which outweighs the lock.
    const Json view = build_admin_settings_view(
        {{"connections", {{{"id", "a"}}, {{"id", "b"}}, {{"id", "c"}, {"apiKey", "new"}}}}}, {"b", "c"});
    EXPECT_FALSE(view["connections"][0].contains("isKeyLocked"));
    EXPECT_EQ(view["connections"][1]["isKeyLocked"], true);
    EXPECT_FALSE(view["connections"][2].contains("isKeyLocked"));
}

TEST(AdminSettingsView, CountsEachBoundModelOnce)
{
    // Model m names connection a twice and n names it once, so a counts 2 models, not 3 routes.
    // The empty route, the 1 under "o" and the connection 3 must cause no error.
    const Json view = build_admin_settings_view(parse_json(R"({
        "connections": [{"id": "a"}, {"id": "b"}, {}, 3],
        "routes": {"m": [{"connectionId": "a"}, {"connectionId": "a"}, {}], "n": [{"connectionId": "a"}], "o": 1}})"));
    EXPECT_EQ(view["connections"][0]["boundModelCount"], 2);
    EXPECT_EQ(view["connections"][1]["boundModelCount"], 0);
    EXPECT_EQ(view["connections"][2]["boundModelCount"], 0);
    EXPECT_EQ(view["connections"][3], 3);
}

TEST(AdminSettingsView, OfNothingHoldsTheTables)
{
    const Json view = build_admin_settings_view(nullptr);
    EXPECT_EQ(view["connections"], Json::array());
    EXPECT_EQ(view["models"], nullptr);
    EXPECT_EQ(view["version"], 2);
    EXPECT_EQ(view["series"].size(), 38u);
    EXPECT_EQ(view["protocols"].size(), 4u);
}

}
