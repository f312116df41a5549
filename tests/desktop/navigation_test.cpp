#include "desktop/navigation.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include "support/recording_shell.h"
#include "support/state.h"

namespace {

TEST(Navigation, TheWindowLoadsOnlyTheProgramsOwnPages)
{
    TestState app;
    app.origin = "http://127.0.0.1:8123";
    support::RecordingShell shell;
    NativeState native{.app = app, .shell = shell};
    const struct {
        const char* address;
        bool loads, opens_browser;
    } cases[] = {
        {"http://127.0.0.1:8123/settings?tab=models#x", true, false},
        {"blob:http://127.0.0.1:8123/0a1b", true, false},
        {"http://127.0.0.1:8123/api/assets/1?download=1", false, false},
        {"http://127.0.0.1:8124/", false, true},
        {"http://localhost:8123/", false, true},
        {"https://127.0.0.1:8123/", false, true},
        {"http://127.0.0.1:8123@example.com/", false, true},
        {"https://example.com/a?b", false, true},
        {"blob:https://example.com/0a1b", false, false},
        {"about:blank", false, false},
        {"data:text/html,x", false, false},
        {"file:///etc/passwd", false, false},
        {"mailto:a@example.com", false, false},
    };
    std::vector<std::string> opened;
    for (const auto& [address, loads, opens_browser] : cases) {
        EXPECT_EQ(allow_navigation(native, address), loads) << address;
        if (opens_browser) opened.push_back("open_in_browser " + std::string(address));
    }
    app.background.end();
    EXPECT_THAT(shell.calls(), testing::UnorderedElementsAreArray(opened));
}

TEST(Navigation, ALostPageIsLoadedWithTheToken)
{
    TestState app;
    app.origin = "http://127.0.0.1:8123";
    app.session_token = "t0";
    const std::string first = app.origin + "/?desktopToken=t0";
    EXPECT_EQ(entry_address(app), first);
    EXPECT_EQ(entry_address(app, first), first);
    EXPECT_EQ(entry_address(app, "https://example.com/a"), first);
    EXPECT_EQ(entry_address(app, app.origin + "/playground/ai-edit?id=7#x"),
        app.origin + "/playground/ai-edit?id=7&desktopToken=t0#x");
}

}
