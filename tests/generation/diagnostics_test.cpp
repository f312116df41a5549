#include <gtest/gtest.h>

#include "generation/handlers.h"
#include "image/decode.h"
#include "image/encode.h"
#include "records/jobs.h"
#include "support/journals.h"
#include "support/json_request.h"
#include "support/refusal.h"

namespace {

class Diagnostics : public testing::Test {
protected:
    Diagnostics()
    {
        journal = state.make_journal(new_uuid(), {{"aiCanvasId", canvas["id"]}});
        state.add_result(journal, 0, encode_jpeg(Image(3, 2, 0xFF), 90));
        const std::string sent
            = "image-generation-journals/" + get_json_str(journal, "key") + ".precision-input.bin";
        save_work_file(state, sent, encode_png(Image(5, 4, 0xFF)));
        journal["precisionDiagnosticInput"] = {{"path", sent}};
        save_generation_journal(state, journal);
        job = {{"canvasId", canvas["id"]}, {"requestId", journal["requestId"]}, {"ownerId", state.user},
            {"precisionEdit", true}, {"status", "running"}, {"generationId", journal["generationId"]}};
    }

    http::Request request(const char* kind = "") const
    {
        return support::make_request("GET", "/", {}, {},
            {{"id", get_json_str(canvas, "id")}, {"request_id", get_json_str(job, "requestId")},
                {"kind", kind}});
    }

    Json list()
    {
        write_new_job_record(DataLock(state), "jobs", job);
        return support::json_of(handle_job_diagnostics(state, request()));
    }

    std::string refusal(const char* kind)
    {
        write_new_job_record(DataLock(state), "jobs", job);
        return refusal_of([&] { handle_job_diagnostic_image(state, request(kind)); });
    }

    JournalState state;
    const Json canvas = state.put_canvas();
    Json journal;
    Json job;
};

TEST_F(Diagnostics, ShowWhatAPrecisionEditSentAndGot)
{
    EXPECT_EQ(list(), (Json{{"precisionEdit", true}, {"sent", true}, {"returned", true}}));
    EXPECT_EQ(refusal("sent"), "404  诊断图片不存在");
    job["status"] = "completed";
    EXPECT_EQ(refusal("input"), "404  诊断图片不存在");
    EXPECT_EQ(refusal("sent"), "");
    const http::Response picture = handle_job_diagnostic_image(state, request("returned"));
    const std::string& bytes = std::get<std::string>(picture.body);
    EXPECT_EQ(image_media_type(bytes), "image/png");
    EXPECT_EQ(decode_image_limited(bytes, 6).width(), 3u);
    EXPECT_EQ(picture.headers.get("x-content-type-options"), "nosniff");

    job["precisionEdit"] = 1;
    EXPECT_EQ(list(), Json({{"precisionEdit", false}}));
}

TEST_F(Diagnostics, ServeNoOtherFile)
{
    job["status"] = "completed";
    journal["precisionDiagnosticInput"]["path"] = "app-data.json";
    journal["outputs"][0]["index"] = 0.0;
    save_generation_journal(state, journal);
    EXPECT_EQ(refusal("sent"), "404  该历史任务没有保存实际发送图");
    EXPECT_EQ(refusal("returned"), "404  该任务没有可用的模型原始回图");
    EXPECT_EQ(list(), (Json{{"precisionEdit", true}, {"sent", true}, {"returned", false}}));

    job["generationId"] = new_uuid();
    EXPECT_EQ(list()["sent"], false);
    EXPECT_EQ(refusal("sent"), "404  诊断图片不存在");
}

}
