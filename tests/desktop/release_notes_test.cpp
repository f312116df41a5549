#include "desktop/release_notes.h"

#include <gtest/gtest.h>

#include "base/resources.h"
#include "desktop/config.h"

namespace {

TEST(ReleaseNotes, TellWhatIsNewToTheUser)
{
    const Json notes = parse_json(R"({"releases":[{"version":"0.2.0"},{"version":"0.1.18","items":[1]},
        {"version":"0.1.9"},{"items":[]}]})");
    const struct {
        const char* settings;
        std::size_t recent;
        bool shows;
    } cases[] = {
        {"{}", 3, true},
        {R"({"lastSeenVersion":7})", 3, true},
        {R"({"lastSeenVersion":"0.1.18"})", 0, false},
        {R"({"lastSeenVersion":"v0.1.9"})", 1, true},
        {R"({"lastSeenVersion":"0.3"})", 0, false},
    };
    for (const auto& [settings, recent, shows] : cases) {
        const Json state = make_update_state(notes, parse_json(settings), "0.1.18", true);
        EXPECT_EQ(state["history"].size(), 3u) << "newer versions are not part of it";
        EXPECT_EQ(state["recent"].size(), recent) << settings;
        EXPECT_EQ(state["showWhatsNew"], shows) << settings;
    }
    EXPECT_FALSE(make_update_state(notes, Json::object(), "0.1.17", true)["showWhatsNew"]) << "has no notes";

    const auto automatic = [&](const char* settings) {
        return make_update_state(notes, parse_json(settings), "1", false)["autoDownload"] == true;
    };
    EXPECT_TRUE(automatic("{}") && automatic(R"({"autoDownload":"false"})"));
    EXPECT_FALSE(automatic(R"({"autoDownload":false})"));
}

TEST(ReleaseNotes, ThisVersionHasSome)
{
    const Json notes = parse_json(resource_text("desktop/release_notes.json"));
    EXPECT_TRUE(make_update_state(notes, Json::object(), application::version, false)["showWhatsNew"]);
    for (const Json& release : notes["releases"]) {
        for (const Json& item : release["items"]) {
            EXPECT_FALSE(get_json_str(item, "type").empty() || get_json_str(item, "text").empty()) << item;
        }
    }
}

}
