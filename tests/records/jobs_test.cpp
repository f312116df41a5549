#include "records/jobs.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include "base/ids.h"
#include "store/files.h"
#include "support/canvas.h"
#include "support/refusal.h"

namespace {

struct JobRecords : testing::Test {
    Json put(const Json& changes = Json::object(), const char* kind = "jobs")
    {
        Json record{{"canvasId", canvas["id"]}, {"ownerId", state.user}, {"requestId", new_uuid()},
            {"status", "running"}};
        record.update(changes);
        write_new_job_record(DataLock(state), kind, record);
        return record;
    }

    Json load(const Json& record, const char* kind = "jobs")
    {
        return load_job_record(state, id, kind, get_json_str(record, "requestId"));
    }

    CanvasState state;
    const Json canvas = state.put_canvas();
    const std::string id = canvas["id"];
};

TEST_F(JobRecords, AStepChangesOnlyWhatItOwns)
{
    const Json seen = put({{"later", "kept"}});
    change_job_record(state, "jobs", seen, {{"precisionFrame", 1}});
    Json expected = seen;
    expected.update({{"precisionFrame", 1}, {"providerTaskId", "t"}});
    EXPECT_EQ(change_job_record(state, "jobs", seen, {{"providerTaskId", "t"}}), expected);
    EXPECT_EQ(load(seen), expected);

    change_job_record(state, "jobs", seen, {{"status", "completed"}});
    const Json done = change_job_record(state, "jobs", seen, {{"status", "failed"}, {"message", "late"}});
    EXPECT_EQ(done["status"], "completed");
    EXPECT_EQ(load(seen), done);
    EXPECT_FALSE(done.contains("message"));
}

TEST_F(JobRecords, ForeignOnesDoNotExist)
{
    const Json foreign[] = {put({{"ownerId", "somebody"}}), put({{"ownerId", nullptr}})};
    Json moved = put();
    const auto path = [&](const Json& name) {
        return resolve_canvas_job_path(state, id, "jobs", name.get<std::string>());
    };
    const std::string copy = new_uuid();
    std::filesystem::copy_file(path(moved["requestId"]), path(copy));
    moved["requestId"] = copy;
    for (const Json& record : {foreign[0], foreign[1], moved, Json{{"requestId", new_uuid()}}}) {
        EXPECT_EQ(refusal_of([&] { load(record); }), "404  任务不存在") << record;
    }
    EXPECT_EQ(refusal_of([&] { load(moved, "outpaint"); }), "404  扩图任务不存在");
    EXPECT_EQ(
        refusal_of([&] { change_job_record(state, "jobs", foreign[0], {{"a", 1}}); }), "404  任务不存在");
    EXPECT_EQ(read_json_guarded(path(foreign[0]["requestId"])), foreign[0]);
}

TEST_F(JobRecords, AreListedOldestFirst)
{
    EXPECT_TRUE(list_job_records(state, id, "jobs").empty());
    const Json newer = put({{"createdAt", "2026-01-02"}}), older = put({{"createdAt", "2026-01-01"}}),
               bare = put({{"ownerId", nullptr}, {"createdAt", "2026-01-03"}});
    put({{"ownerId", "somebody"}});
    put(Json::object(), "outpaint");
    const auto folder = state.data_root / "ai-canvases" / id / "jobs";
    write_json_file(folder / (new_uuid() + ".json"), {{"canvasId", new_uuid()}});
    for (const std::string& name : {std::string("short.json"), std::string(36, 'x') + ".json",
             new_uuid() + ".json.bak", new_uuid() + "0.json"}) {
        put_file(folder / name, "{");
    }
    EXPECT_THAT(list_job_records(state, id, "jobs"), testing::ElementsAre(older, newer, bare));
    put_file(folder / (new_uuid() + ".json"), "{");
    EXPECT_ANY_THROW(list_job_records(state, id, "jobs"));
}

}
