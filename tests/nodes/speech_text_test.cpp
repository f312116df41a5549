#include "nodes/speech_text.h"

#include <gtest/gtest.h>

namespace {

Json link(const char* from, const char* to, const char* port = "text")
{
    return {{"from", {{"nodeId", from}}}, {"to", {{"nodeId", to}, {"portId", port}}}};
}

TEST(SpeechText, IsGatheredAlongTheLinks)
{
    const Json chat{{"id", "chat"}, {"kind", "ai-chat"},
        {"messages",
            {{{"role", "assistant"}, {"content", "old"}}, {{"role", "assistant"}, {"content", " new "}},
                {{"role", "user"}, {"content", "?"}}}}};
    const Json text{{"id", "text"}, {"kind", "text"}, {"prompt", "note"}};
    const auto node = [](const char* mode) {
        return Json{{"id", "n"}, {"prompt", "\u3000own\n"}, {"data", {{"promptMode", mode}}}};
    };
    const struct {
        const char* mode;
        Json links;
        const char* text;
    } cases[] = {
        {"", {}, "own"},
        {"", {link("chat", "n")}, " new "},
        {"append", {link("chat", "n")}, " new \nown"},
        {"append", {}, "own"},
        {"local", {link("chat", "n")}, "own"},
        {"", {link("text", "n", "prompt"), link("chat", "n"), link("text", "n")}, "note\n new "},
        {"", {link("text", "n", "image"), link("text", "chat"), link("nothing", "n")}, "own"},
        {"append", {link("text", "n"), link("n", "text")}, "note\nown"},
    };
    for (const auto& [mode, links, expected] : cases) {
        EXPECT_EQ(gather_speech_text({{"nodes", {node(mode), chat, text}}, {"links", links}}, "n"), expected)
            << mode << links;
    }
    EXPECT_EQ(gather_speech_text(nullptr, "n"), "");
}

TEST(SpeechText, ComesFromAtMost100Nodes)
{
    Json nodes{{{"id", "n"}}}, links;
    std::string expected;
    for (int i = 1; i <= 150; ++i) {
        const std::string id = std::to_string(i);
        nodes.push_back({{"id", id}, {"prompt", id}});
        links.push_back(link(id.c_str(), "n"));
        if (i < 100) expected += (i > 1 ? "\n" : "") + id;
    }
    EXPECT_EQ(gather_speech_text({{"nodes", nodes}, {"links", links}}, "n"), expected);
}

}
