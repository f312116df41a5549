/*
 * Builds call logs and a history of works in memory, passes them to build_image_usage_stats
 * through count(), and compares the parts of the statistics one by one. The logs supply the calls,
 * their times and costs, while the history adds mode, size and final status. The last test checks
 * on its own how a provider is derived from a model's id and label.
 */
#include "stats/images.h"

#include <gtest/gtest.h>

#include "stats/model_provider.h"

namespace {

const DayWindow window{"2026-01-30", "2026-01-31"};

/// A call of the user at an hour of the last day.
Json log(const std::string& id, int hour = 0, const Json& changes = Json::object())
{
    // The hour must have one digit, because a 0 is put before it. Hours 0 to 9 in UTC are 8:00 to
    // 17:00 in UTC+8, so they stay on the same day.
    Json record{{"id", id}, {"generationId", id}, {"userId", "u"}, {"mediaKind", "image"}, {"modelId", "m"},
        {"startedAt", "2026-01-31T0" + std::to_string(hour) + ":00:00Z"}, {"status", "failed"}};
    record.update(changes);
    return record;
}

Json count(const std::vector<Json>& logs, const Works& works = {})
{
    return build_image_usage_stats(logs, works, "u", window);
}

std::vector<std::string> texts(const Json& rows, const char* key)
{
    std::vector<std::string> found;
    for (const Json& row : rows) found.push_back(get_json_str(row, key));
    return found;
}

using Texts = std::vector<std::string>;

TEST(ImageUsage, NothingGivesEmptyDays)
{
    const Json expected = parse_json(R"({"total":0,"modelCount":0,"estimatedCostYuan":0.0,"pricedCalls":0,
        "doubtfulCalls":0,"models":[],"calls":[],"days":[{"date":"2026-01-30","counts":[]},{"date":"2026-01-31","counts":[]}]})");
    EXPECT_EQ(count({}), expected);
    // Each log drops out for one reason: another user, a video, no media kind, no model, a time
    // before the window, an unreadable time, a recovery. 15:59:59Z on the 29th is 23:59:59 in
    // UTC+8, one second too early.
    EXPECT_EQ(count({log("a", 0, {{"userId", "v"}}), log("b", 0, {{"mediaKind", "video"}}),
                  log("c", 0, {{"mediaKind", nullptr}}), log("d", 0, {{"modelId", ""}}),
                  log("e", 0, {{"startedAt", "2026-01-29T15:59:59Z"}}), log("f", 0, {{"startedAt", "now"}}),
                  log("g", 0, {{"consumptionMode", "recovery"}})}),
        expected);
}

TEST(ImageUsage, AGenerationCountsOnceByItsFirstLog)
{
    // Logs without a generation are grouped by their own id, so both x become one call that starts
    // at hour 4. The log with the id g still stays apart from the generation g, which makes three
    // calls.
    const Json stats
        = count({log("late", 3, {{"generationId", "g"}}), log("early", 2, {{"generationId", "g"}}),
            log("same", 2, {{"generationId", "g"}}), log("x", 5, {{"generationId", nullptr}}),
            log("x", 4, {{"generationId", ""}}), log("g", 1, {{"generationId", nullptr}})});
    EXPECT_EQ(texts(stats["calls"], "id"), (Texts{"x", "early", "g"}));
    EXPECT_EQ(stats["calls"][0]["startedAt"], "2026-01-31T04:00:00Z");
    EXPECT_EQ(stats["total"], 3);
    // Calls at the same time are sorted by id, the greatest first, which later tests rely on when
    // they read rows by position.
    EXPECT_EQ(texts(count({log("a"), log("c"), log("b")})["calls"], "id"), (Texts{"c", "b", "a"}));
}

TEST(ImageUsage, ALaterQueryTellsHowALostWorkEnded)
{
    const auto recovery = [](int hour, const char* generation, const char* status) {
        return log(
            "r", hour, {{"consumptionMode", "recovery"}, {"generationId", generation}, {"status", status}});
    };
    // Recoveries are not calls of their own, but they correct the status of their generation. For
    // a, the success at hour 5 holds against the unknown at hour 4, although it is given first.
    // The recovery without a generation changes nothing, so b remains failed.
    const Json stats = count({recovery(5, "a", "success"), log("a", 4), recovery(4, "a", "unknown"), log("b"),
        recovery(1, "", "success")});
    EXPECT_EQ(texts(stats["calls"], "status"), (Texts{"success", "failed"}));
    EXPECT_EQ(texts(stats["calls"], "mode"), (Texts{"生图", "生图"}));
    EXPECT_EQ(texts(stats["calls"], "size"), (Texts{"", ""}));
}

TEST(ImageUsage, TheHistoryTellsWhatBecameOfACall)
{
    const auto file = [](const char* work, const Json& changes) {
        Json record{{"generationId", work}, {"mimeType", "image/png"}, {"kind", "output"}, {"width", 1024},
            {"height", 768}};
        record.update(changes);
        return record;
    };
    const auto work = [](const char* id, const char* user, const char* status) {
        return Json{{"id", id}, {"userId", user}, {"status", status}, {"resolution", "2K"}};
    };
    Works works;
    // Two users have a work with the id edit. The status "foreign" must not turn up in the
    // statistics of u.
    for (const Json& record :
        {work("edit", "v", "foreign"), work("edit", "u", "success"), work("text", "u", "partial")}) {
        works.put(record);
    }
    // For edit, the input marks it as made from an image but gives no size. The output at place -1
    // has no height, so the first usable one at place 1 wins, with 1024 × 1536. For text, a video
    // is no input image, 1024.0 is no whole number by type, and a video output gives no size, so
    // the resolution 2K is shown.
    for (const Json& record : {file("edit", {{"kind", "input"}, {"width", 9}}),
             file("edit", {{"sortOrder", 2}}), file("edit", {{"sortOrder", -1}, {"height", 0}}),
             file("edit", {{"sortOrder", 1}, {"height", 1536}}), file("edit", {{"sortOrder", 1}}),
             file("text", {{"kind", "input"}, {"mimeType", "video/mp4"}}), file("text", {{"width", 1024.0}}),
             file("text", {{"mimeType", "video/mp4"}})}) {
        works.add_file(record);
    }
    const Json stats = count({log("edit", 4), log("text", 3), log("gone", 2)}, works);
    // The call "gone" has no work in the history, so it gets the general mode, no size, and the
    // status of its own log.
    EXPECT_EQ(texts(stats["calls"], "mode"), (Texts{"图生图", "文生图", "生图"}));
    EXPECT_EQ(texts(stats["calls"], "size"), (Texts{"1024 × 1536", "2K", ""}));
    EXPECT_EQ(texts(stats["calls"], "status"), (Texts{"success", "partial", "failed"}));
}

TEST(ImageUsage, RareModelsShareARow)
{
    std::vector<Json> logs;
    // The calls of a model lie an hour apart, and only the last has the name starting with
    // "newest", which shows that the label comes from the latest log.
    const auto add = [&](const std::string& model, int times) {
        for (int i = 0; i < times; ++i) {
            logs.push_back(log(model + std::to_string(i), i,
                {{"modelId", model}, {"modelName", i + 1 == times ? "newest " + model : "older"}}));
        }
    };
    add("a", 1);
    add("b", 2);
    add("d", 3);
    add("c", 3);
    add("e", 4);
    Json stats = count(logs);
    // The most used model comes first. c and d have three calls each, and c leads although d was
    // added first.
    EXPECT_EQ(
        texts(stats["models"], "label"), (Texts{"newest e", "newest c", "newest d", "newest b", "newest a"}));
    // The counts follow the order of the model rows, so a change in sorting moves both together.
    EXPECT_EQ(stats["days"][1]["counts"], Json({4, 3, 3, 2, 1}));

    // A sixth model is one too many for five rows. The four most used keep theirs, and a and f,
    // with one call each, share the last with a count of 2.
    logs.push_back(log("f", 0, {{"modelId", "f"}, {"modelName", ""}, {"startedAt", "2026-01-30T00:00:00Z"}}));
    stats = count(logs);
    EXPECT_EQ(stats["modelCount"], 6);
    EXPECT_EQ(stats["models"].size(), 5u);
    EXPECT_EQ(stats["models"][4],
        Json({{"id", ""}, {"label", "其他模型"}, {"provider", "不同提供方"}, {"count", 2}}));
    // Only f was used on the first day, so the shared last column holds 1 there. On the second day
    // the 1 in that column comes from a.
    EXPECT_EQ(stats["days"][0]["counts"], Json({0, 0, 0, 0, 1}));
    EXPECT_EQ(stats["days"][1]["counts"], Json({4, 3, 3, 2, 1}));
    // With an empty name the call shows the model's id, and it keeps it although its row is
    // shared.
    EXPECT_EQ(stats["calls"].back()["model"], "f");
}

TEST(ImageUsage, OnlySoundCostsAreSummedUp)
{
    const auto cost
        = [](const char* id, const Json& yuan) { return log(id, 0, {{"estimatedCostYuan", yuan}}); };
    // A negative cost and a cost given as text count as no price, so two priced calls remain. As
    // doubles 0.1 + 0.2 is slightly more than 0.3, so equality holds only after rounding.
    const Json stats = count({cost("a", 0.1), cost("b", 0.2), cost("c", -1), cost("d", "0.5"), log("e")});
    EXPECT_EQ(stats["estimatedCostYuan"], 0.3);
    EXPECT_EQ(stats["pricedCalls"], 2);
    const Json whole = count({cost("a", 1), cost("b", 0)});
    // Row 1 is a, since b comes first. Its whole number 1 must be written as a fraction, "1.0".
    EXPECT_EQ(json_value_to_string(whole["calls"][1]["estimatedCostYuan"]), "1.0");
    EXPECT_EQ(whole["pricedCalls"], 2);
    // Rounding is to four decimals, with 0.00025 going up.
    EXPECT_EQ(count({cost("a", 0.00025)})["estimatedCostYuan"], 0.0003);
    // Both costs are finite but their sum is infinite, which JSON cannot hold, so null stands in
    // its place.
    EXPECT_TRUE(count({cost("a", 1e308), cost("b", 1e308)})["estimatedCostYuan"].is_null());
}

TEST(ImageUsage, WhatMayHaveBeenPaidIsNotFree)
{
    const auto call = [](const char* id, const char* status, double yuan, bool is_unknown = false) {
        return log(id, 0, {{"status", status}, {"estimatedCostYuan", yuan}, {"outcomeUnknown", is_unknown}});
    };
    // A zero is believed when the call failed or succeeded. For running, unknown and interrupted
    // calls it becomes null, and these three are the doubtful ones. A known price of 0.5 stays,
    // even with an unknown outcome.
    const Json stats = count({call("f", "failed", 0), call("e", "running", 0), call("d", "unknown", 0),
        call("c", "interrupted", 0), call("b", "partial", 0.5, true), call("a", "success", 0)});
    Json costs = Json::array();
    for (const Json& row : stats["calls"]) costs.push_back(row["estimatedCostYuan"]);
    EXPECT_EQ(costs, (Json{0.0, nullptr, nullptr, nullptr, 0.5, 0.0}));
    EXPECT_EQ(stats["doubtfulCalls"], 3);
}

TEST(ImageUsage, GuessesTheProviderOfAModel)
{
    // The same label with two ids shows that the id can decide, and the rows with the id "m" show
    // that the label can. A name must stand as a word of its own: "·" parts FLUX from the text
    // before it, while a letter, 快 or ² touching it prevents a match. In the same way H3 is found
    // in "H3 Turbo" but not in "mh3".
    const struct {
        const char *id, *label, *provider;
    } cases[] = {
        {"gpt-image-2", "GPT Image 2", "OpenAI"},
        {"adai-ad-edit-2.5-pro", "AD2.5 Pro", "ADAI"},
        {"adai-edit", "AD2.5 Pro", ""},
        {"gemini-3-pro-image", "Nano Banana Pro", "Google"},
        {"qwen-image-3.0", "Qwen-Image 3.0", "阿里巴巴"},
        {"m", "即梦 4", "字节跳动"},
        {"flux-2-pro", "Flux 2 Pro", "Black Forest Labs"},
        {"m", "超快·FLUX", "Black Forest Labs"},
        {"m", "快flux", ""},
        {"fluxpro", "fluxpro", ""},
        {"m", "flux²", ""},
        {"ideogram-4", "Ideogram 4", ""},
        {"m1", "H3 Turbo", "MiniMax"},
        {"mh3", "Turbo", ""},
    };
    for (const auto& [id, label, provider] : cases) {
        EXPECT_EQ(classify_model_provider(id, label), provider) << id << " " << label;
    }
}

}
