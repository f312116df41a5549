#include "records/unfinished_work.h"

#include <gtest/gtest.h>

#include "records/running.h"
#include "support/journals.h"

namespace {

/// A canvas with one record of work, and what becomes of it.
struct UnfinishedWork : testing::Test {
    void put_record(const char* kind, const Json& changes)
    {
        Json record{{"canvasId", canvas["id"]}, {"ownerId", state.user}, {"requestId", request}};
        record.update(changes);
        write_json_file(
            state.data_root / "ai-canvases" / get_json_str(canvas, "id") / kind / (request + ".json"),
            record);
    }

    Json put_journal(const Json& changes)
    {
        Json journal = changes;
        journal["aiCanvasId"] = canvas["id"];
        return state.put_journal(request, journal);
    }

    std::uint32_t count() { return count_unfinished_work(DataLock(state)); }
    bool holds_canvas() { return has_unfinished_work(state, get_json_str(canvas, "id")); }

    JournalState state;
    const Json canvas = state.put_canvas();
    const std::string request = new_uuid();
    const std::string yesterday
        = format_utc_rfc3339_millis(std::chrono::system_clock::now() - std::chrono::hours(25));
};

TEST_F(UnfinishedWork, CountsUntilItsRecordSaysThatItEnded)
{
    const struct {
        const char* kind;
        Json record;
        bool counts;
    } cases[] = {
        {"jobs", {{"status", "reserved"}, {"createdAt", format_now_rfc3339()}}, true},
        {"jobs", {{"status", "completed"}}, false},
        {"jobs", {{"status", "running"}, {"createdAt", yesterday}}, false},
        {"jobs",
            {{"status", "running"}, {"createdAt", yesterday}, {"submissionStartedAt", format_now_rfc3339()}},
            true},
        {"jobs", Json::object(), true},
        {"outpaint", {{"status", "unknown"}}, true},
        {"outpaint", {{"status", "unknown"}, {"createdAt", yesterday}}, false},
        {"outpaint", {{"status", "succeeded"}}, false},
    };
    for (const auto& [kind, record, counts] : cases) {
        put_record(kind, record);
        EXPECT_EQ(count(), counts) << record;
        EXPECT_EQ(holds_canvas(), counts) << record;
        put_record(kind, {{"status", "failed"}});
    }
}

TEST_F(UnfinishedWork, SpeechCountsWhileSomebodyWaitsForIt)
{
    put_record("dataflow-jobs", {{"status", "running"}});
    const std::string key = hash_id_pair(get_json_str(canvas, "id"), request);
    {
        const OrderingRequest submission(state, key);
        EXPECT_EQ(count(), 1u);
        EXPECT_TRUE(holds_canvas());
    }
    EXPECT_EQ(count(), 0u);
    EXPECT_FALSE(holds_canvas());
}

TEST_F(UnfinishedWork, AGenerationOfWhichNothingWillComeFreesItsEdit)
{
    put_record("jobs", {{"status", "running"}});
    const Json task = {{{"taskId", "t"}}};
    const struct {
        Json journal;
        std::uint32_t counted;
    } cases[] = {
        {{{"state", "running"}}, 0},
        {{{"state", "ready"}, {"outcomeUnknown", true}}, 0},
        {{{"state", "running"}, {"tasks", task}}, 2},
        {{{"state", "running"}, {"tasks", task}, {"submittedAt", yesterday}}, 0},
        {{{"state", "finalized"}, {"historySaved", true}}, 0},
        // The picture is in the history, but not on the canvas yet.
        {{{"state", "finalized"}, {"historySaved", true}, {"outputs", {Json::object()}}}, 1},
    };
    for (const auto& [changes, counted] : cases) {
        const Json journal = put_journal(changes);
        EXPECT_EQ(count(), counted) << changes;
        EXPECT_EQ(holds_canvas(), counted > 0) << changes;
    }
    const Json journal = put_journal({{"state", "running"}});
    const OrderingRequest submission(state, get_json_str(journal, "key"));
    EXPECT_EQ(count(), 2u);
    EXPECT_TRUE(holds_canvas());
}

}
