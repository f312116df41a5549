#include <csignal>
#include <future>
#include <set>
#include <thread>

#include <gtest/gtest.h>

#include "support/generation.h"

namespace {

using support::Studio;

std::size_t count_orders(Studio& studio)
{
    const Json requests = studio.services.requests();
    return std::size_t(std::ranges::count(requests, "POST", [](const Json& each) { return each["method"]; }));
}

/// Orders two pictures, ends the program after a while and finishes the work in the next run.
void kill_after(Studio& studio, std::chrono::milliseconds delay, const std::string& request_id)
{
    const std::size_t orders_before = count_orders(studio);
    auto lost = std::async(std::launch::async, [&] {
        try {
            studio.generate({{"clientRequestId", request_id}, {"modelId", "wan"}, {"quantity", "2"}});
        } catch (const http::CallError&) {
        }
    });
    std::this_thread::sleep_for(delay);
    ::kill(studio.server->process().id(), SIGKILL);
    lost.get();
    const std::size_t orders = count_orders(studio) - orders_before;
    studio.restart();

    const Json answer = studio.recover(request_id);
    EXPECT_EQ(count_orders(studio) - orders_before, orders) << "ordered again";
    const Json files = get_json_array(get_json_member(answer, "generation"), "assets");
    std::set<Json> places;
    for (const Json& file : files) {
        places.insert(file["sortOrder"]);
        EXPECT_TRUE(std::filesystem::exists(studio.server->data_root() / get_json_str(file, "filePath")));
    }
    EXPECT_EQ(places.size(), files.size());
    // Only the order whose answer was under way may be lost, and then the user is told.
    EXPECT_GE(files.size() + 1, orders) << answer;
    if (files.empty()) {
        EXPECT_EQ(answer.value("outcomeUnknown", false) || answer.contains("error"), true) << answer;
        if (orders > 0) {
            EXPECT_EQ(answer["outcomeUnknown"], true) << answer;
        }
    }
}

TEST(KilledProgram, NeitherLosesPaidPicturesNorOrdersThemAgain)
{
    Studio studio;
    const std::string order = "/api/v1/services/aigc/image-generation/generation";
    const Json done{{"task_status", "SUCCEEDED"}, {"image_url", studio.services.origin() + "/result.png"}};
    studio.services.answer(
        {{"path", order}, {"json", {{"output", {{"task_id", "t"}}}}}, {"delayMs", 30}, {"times", 1000}});
    studio.services.answer({{"path", "/api/v1/tasks/t"}, {"json", {{"output", done}}}, {"times", 1000}});
    studio.services.answer({{"path", "/result.png"},
        {"base64", base64_encode(encode_png(Image(40, 30, 0x336699FF)))}, {"delayMs", 20}, {"times", 1000}});
    for (int i = 0; i < 10; ++i) {
        kill_after(studio, std::chrono::milliseconds(10 + 30 * i), "r" + std::to_string(i));
    }
}

}
