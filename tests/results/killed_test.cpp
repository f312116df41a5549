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
    std::this_thread::sleep_for(std::chrono::milliseconds(200)); // the service still reads what came last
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

/// The second of two orders is under way. What was written last has its temporary name still.
TEST(KilledProgram, TellsOfTheOrderWhoseAnswerWasLost)
{
    Studio studio;
    const std::string picture = encode_png(Image(40, 30, 0x336699FF));
    studio.services.answer(support::picture_answer(picture));
    studio.services.answer({{"delayMs", 60'000}});
    auto lost = std::async(std::launch::async, [&] {
        EXPECT_THROW(studio.generate({{"clientRequestId", "r"}, {"quantity", "2"}}), http::CallError);
    });
    while (count_orders(studio) < 2) std::this_thread::sleep_for(std::chrono::milliseconds(10));
    ::kill(studio.server->process().id(), SIGKILL);
    lost.get();

    Json journal = studio.journal("r");
    EXPECT_EQ(journal["outputs"].size(), 1u);
    const auto folder = studio.server->data_root() / "image-generation-journals";
    const auto put_unfinished = [&](const std::string& text) {
        const auto path = folder / ("." + get_json_str(journal, "key") + ".json." + new_uuid() + ".tmp");
        put_file(path, text);
        return path;
    };
    // As if the first answer had not been written in time, nor whatever came next.
    const auto whole = put_unfinished(journal.dump());
    const auto part = put_unfinished(journal.dump().substr(0, 500));
    journal["outputs"] = Json::array();
    put_file(folder / (get_json_str(journal, "key") + ".json"), journal.dump());
    std::this_thread::sleep_for(std::chrono::milliseconds(1100)); // younger ones may belong to the new start
    studio.restart();

    const Json answer = studio.recover("r");
    EXPECT_EQ(answer["state"], "completed") << answer;
    EXPECT_EQ(answer["deliveredCount"], 1);
    EXPECT_EQ(answer["outcomeUnknown"], true);
    EXPECT_EQ(answer["errors"], Json({"应用已重启，最后一次提交的结果未知"}));
    EXPECT_EQ(count_orders(studio), 2u);
    for (int i = 0; i < 1000 && std::filesystem::exists(part); ++i)
        std::this_thread::sleep_for(std::chrono::milliseconds(10));
    EXPECT_FALSE(std::filesystem::exists(part) || std::filesystem::exists(whole));
}

}
