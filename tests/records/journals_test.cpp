#include "records/journals.h"

#include <chrono>
#include <thread>

#include <gtest/gtest.h>

#include "base/error.h"
#include "base/hash.h"
#include "store/files.h"
#include "support/errors.h"
#include "support/folder.h"

namespace {

const std::string generation = "0b6f2c1e-3a4d-4f5b-8c7d-9e0f1a2b3c4d";

class Journals : public testing::Test {
protected:
    Journals() { state.data_root = folder.path(); }

    static Json journal(std::string_view request)
    {
        return {{"version", 1}, {"key", hash_id_pair("u", request)}, {"userId", "u"}, {"requestId", request},
            {"generationId", generation}, {"state", "running"}, {"submittedAt", "2025-01-31T16:30:00.000Z"},
            {"quantity", 2}, {"unitPriceYuan", 1}, {"errors", Json::array()}, {"tasks", Json::array()},
            {"outputs", Json::array()}, {"later", {{"key", 1.0}}}};
    }

    Json call_log() const
    {
        return read_json_guarded(folder / ("call-logs/2025-02-01/" + generation + ".json"));
    }

    TemporaryFolder folder;
    AppState state;
};

TEST_F(Journals, SavedJournalsComeBackWholeWithTheResultsInsideThem)
{
    Json saved = journal("r:1");
    const std::string picture = "data:image/png;base64," + std::string(200'000, 'A');
    saved["outputs"] = {{{"index", 0}, {"pendingImageUrl", picture}},
        {{"index", 1}, {"pendingImageUrl", "data:" + std::string(70'000, '"')}},
        {{"index", 2}, {"pendingImageUrl", picture + "B"}}};
    const Json before = saved;
    save_generation_journal(state, saved);
    EXPECT_TRUE(json_equal(saved, before));
    EXPECT_TRUE(json_equal(*load_generation_journal(state, "u", "r:1"), before));
    EXPECT_FALSE(load_generation_journal(state, "u", "r:2"));
}

TEST_F(Journals, DamagedAndForeignOnesAreRefusedAndKept)
{
    const std::string refusal = "生成恢复记录无效，原文件已保留";
    const auto path = resolve_journal_path(state, "u", "r");
    struct Case {
        const char* key;
        Json value;
    };
    for (const auto& [key, value] : std::initializer_list<Case>{{"version", 2}, {"version", 1.0},
             {"userId", "v"}, {"requestId", "s"}, {"key", "x"}, {"tasks", nullptr}}) {
        Json wrong = journal("r");
        wrong[key] = value;
        write_json_file(path, wrong);
        const std::string bytes = file_text(path);
        EXPECT_EQ(error_of([&] { load_generation_journal(state, "u", "r"); }), refusal) << key;
        EXPECT_EQ(file_text(path), bytes);
    }
    put_file(path, "{");
    EXPECT_NE(error_of([&] { load_generation_journal(state, "u", "r"); }), "");

    for (const std::string& id :
        {std::string(), std::string(201, 'a'), std::string("a b"), std::string("../a")}) {
        EXPECT_EQ(error_of([&] { resolve_journal_path(state, "u", id); }), "生成任务标识无效") << id;
    }
    EXPECT_EQ(error_of([&] { resolve_journal_path(state, "u", std::string(200, 'a')); }), "");
}

TEST_F(Journals, EverySaveBringsTheCallLogUpToDate)
{
    Json j = journal("r");
    const Json saved_output{{"index", 0}, {"pendingImageUrl", "https://a/1"}, {"savedAsset", Json::object()}};
    const Json waiting_output{{"index", 1}, {"pendingImageUrl", "https://a/2"}, {"provisionalPath", "x"}};
    struct Case {
        const char* state;
        Json outputs, errors;
        bool unknown;
        const char* status;
    };
    const Json none = Json::array(), one = Json::array({"e"});
    for (const auto& [state_text, outputs, errors, unknown, status] : std::initializer_list<Case>{
             {"running", none, none, false, "running"},
             {"running", none, one, true, "unknown"},
             {"ready", Json::array({waiting_output}), none, true, "pending-download"},
             {"finalized", none, one, false, "failed"},
             {"finalized", Json::array({saved_output}), none, false, "partial"},
             {"finalized", Json::array({saved_output, saved_output}), one, false, "partial"},
             {"finalized", Json::array({saved_output, saved_output}), none, false, "success"},
         }) {
        j["state"] = state_text;
        j["outputs"] = outputs;
        j["errors"] = errors;
        j["outcomeUnknown"] = unknown;
        save_generation_journal(state, j);
        EXPECT_EQ(get_json_str(call_log(), "status"), status);
    }
    EXPECT_TRUE(json_equal(call_log()["estimatedCostYuan"], 2.0));
    EXPECT_TRUE(json_equal(call_log()["unitPriceYuan"], 1.0));

    // A damaged log only counts wrongly.
    const auto log = folder / ("call-logs/2025-02-01/" + generation + ".json");
    put_file(log, "{damaged");
    j["errors"] = none;
    EXPECT_TRUE(save_generation_journal(state, j));
    EXPECT_EQ(load_generation_journal(state, "u", "r")->at("errors"), none);
    EXPECT_EQ(file_text(log), "{damaged");
}

TEST_F(Journals, FactsFollowTheFile)
{
    const auto path = resolve_journal_path(state, "u", "r");
    EXPECT_FALSE(find_journal_facts(state, path));
    Json j = journal("r");
    save_generation_journal(state, j);
    EXPECT_TRUE(find_journal_facts(state, path)->is_unfinished);

    j["outputs"] = {{{"index", 0}, {"pendingImageUrl", "https://a/1"}}};
    j["historySaved"] = true;
    write_json_file(path, j); // by somebody else
    const auto facts = find_journal_facts(state, path);
    EXPECT_TRUE(facts->has_undelivered);
    EXPECT_FALSE(facts->is_unfinished);
    EXPECT_EQ(facts->generation_id, generation);

    put_file(path.parent_path() / "b.json", "damaged");
    put_file(path.parent_path() / "b.output-0.bin", "");
    const auto all = list_journal_facts(state, "image-generation-journals");
    ASSERT_EQ(all.size(), 2u);
    EXPECT_EQ(all[0].problem.empty(), all[0].path == path);
    EXPECT_TRUE(list_journal_facts(state, "video-generation-journals").empty());
}

}
