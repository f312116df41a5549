#include "base/hash.h"
#include "records/jobs.h"
#include "records/work_files.h"
#include "support/edit_api.h"
#include "support/journals.h"

namespace {

struct Completion : EditApi {
    /// Reserves an edit, and puts a generation with this picture into the history.
    void reserve(const Json& changes, const Image& result, const Json& output = Json::object())
    {
        request = get_json_str(post("jobs", order(changes)).body["job"], "requestId");
        const std::string path = "generated/" + generation + ".png";
        save_work_file(state, path, encode_png(result));
        Json asset{{"id", new_uuid()}, {"generationId", generation}, {"kind", "output"},
            {"mimeType", "image/png"}, {"filePath", path}};
        asset.update(output);
        put_data({{"generations", {{{"id", generation}, {"userId", state.user}, {"modelId", "painter"}}}},
            {"assets", {asset}}});
    }

    Answer report(const Json& body) { return post("jobs/" + request, body); }
    Answer complete() { return report({{"action", "complete"}, {"generationId", generation}}); }

    std::string request;
    const std::string generation = new_uuid();
};

std::string colour(const Image& image, std::uint32_t x, std::uint32_t y)
{
    return to_hex({reinterpret_cast<const char*>(image.at(x, y)), 4});
}

TEST_F(Completion, PutsTheResultOntoTheCanvasOnce)
{
    put_picture(picture(40, 30));
    reserve(Json::object(), Image(40, 30, 0x336699FF));
    EXPECT_EQ(report({{"action", "running"}}).body["job"]["status"], "running");
    const Answer done = complete();
    ASSERT_EQ(done.status, 200) << done.body;
    EXPECT_EQ(done.body["job"]["status"], "completed");
    EXPECT_EQ(done.body["job"]["generationId"], generation);
    const Json& layer = done.body["canvas"]["state"]["items"][1];
    EXPECT_EQ(layer["id"], request);
    EXPECT_EQ(colour(decode(layer["assetId"]), 5, 5), "336699ff");

    EXPECT_EQ(complete(), done);
    EXPECT_EQ(report({{"action", "failed"}}), done);
    EXPECT_EQ(get("jobs/" + request), done);
    EXPECT_EQ(get("jobs").body["jobs"], Json::array());
}

TEST_F(Completion, FollowsThePagesReports)
{
    put_picture(picture(40, 30));
    reserve(Json::object(), Image(40, 30, 0x336699FF));
    EXPECT_EQ(report({{"action", "stop"}}), refusal(400, "任务参数无效"));
    EXPECT_EQ(report({{"action", "complete"}}), refusal(400, "参数 generationId 无效"));
    EXPECT_EQ(report({{"action", "failed"}, {"message", std::string(1500, 'x')}}).body["job"]["message"],
        std::string(1000, 'x'));
    EXPECT_EQ(report({{"action", "running"}}).body["job"]["status"], "failed");
    EXPECT_EQ(complete().body["job"]["status"], "completed") << "the result is there after all";
}

TEST_F(Completion, WantsAFinishedPictureOfTheSameModel)
{
    put_picture(picture(40, 30));
    reserve(Json::object(), Image(40, 30, 0x336699FF), {{"kind", "input"}});
    EXPECT_EQ(complete(), refusal(409, "生成结果正在保存，请稍后恢复"));
    put_data({{"generations", {{{"id", generation}, {"userId", state.user}, {"modelId", "other"}}}}});
    EXPECT_EQ(complete(), refusal(400, "生成结果不存在或与任务模型不符"));
    EXPECT_EQ(stored(canvas)["revision"], 0);
}

TEST_F(Completion, ALocalEditChangesOnlyItsSelection)
{
    const Image original = picture(40, 30);
    put_picture(original);
    reserve(
        {{"localSelection", true}, {"editSelection", {{"x", 10}, {"y", 10}, {"width", 10}, {"height", 10}}}},
        Image(40, 30, 0xFF0000FF));
    const Image result = decode(complete().body["job"]["resultAssetId"]);
    EXPECT_EQ(colour(result, 15, 15), "ff0000ff");
    EXPECT_EQ(colour(result, 25, 15), colour(original, 25, 15));
}

TEST_F(Completion, AMovedThingArrivesWhereItWasPut)
{
    const Json old_place{{"x", 0}, {"y", 0}, {"width", 16}, {"height", 16}};
    const Image original = picture(60, 30);
    put_picture(original, {{"selection", old_place}, {"featherPx", 4}});
    const Json thing{{"id", new_uuid()}, {"kind", "material"}, {"sourceId", source["id"]},
        {"originSelection", old_place}, {"visible", true}};
    put_layers(Json::array({source, thing}));
    reserve({{"localSelection", true}, {"fuseMaterial", true}, {"tool", "precision"},
                {"materialItemId", thing["id"]},
                {"editSelection", {{"x", 0}, {"y", 0}, {"width", 40}, {"height", 20}}}},
        Image(60, 30, 0xFF0000FF));
    const Json job = complete().body["job"];
    ASSERT_EQ(job["status"], "completed") << job;
    const Image result = decode(job["resultAssetId"]);
    EXPECT_EQ(colour(result, 5, 5), "ff0000ff");
    EXPECT_EQ(colour(result, 35, 15), "ff0000ff");
    EXPECT_EQ(colour(result, 50, 15), colour(original, 50, 15));
}

TEST_F(Completion, AnEnlargedPictureOfTheWrongShapeStaysAsItCame)
{
    const Image original = picture(60, 60);
    const Json changes{
        {"tool", "expand"}, {"outpaint", {{"left", 60}, {"right", 0}, {"top", 0}, {"bottom", 0}}}};
    put_picture(original);
    reserve(changes, Image(240, 120, 0x336699FF));
    const Json fitting = complete().body["job"];
    const Image frame = decode(fitting["resultAssetId"]);
    EXPECT_EQ(frame.width(), 120u);
    EXPECT_EQ(colour(frame, 90, 30), colour(original, 30, 30));
    EXPECT_FALSE(fitting.contains("message"));

    put_picture(original);
    reserve(changes, Image(100, 100, 0x336699FF));
    const Answer odd = complete();
    EXPECT_EQ(odd.body["job"]["status"], "completed");
    EXPECT_EQ(odd.body["job"]["message"],
        "扩图结果比例与提交画幅不一致，已保存上游原始结果；原图未回填，请勿重复提交。");
    EXPECT_EQ(decode(odd.body["job"]["resultAssetId"]).width(), 100u);
}

TEST_F(Completion, GoesOnFromTheStoredResultWhenTheCanvasWasFull)
{
    put_picture(picture(40, 30));
    reserve(Json::object(), Image(40, 30, 0x336699FF));
    Json layers(199, {{"id", "other"}});
    layers.push_back(source);
    put_layers(layers);
    EXPECT_EQ(complete(), refusal(400, "画布已达到 200 个图层，请移除无用图层后重试"));
    const std::size_t assets = count_files("assets");
    put_layers(Json::array({source}));
    EXPECT_EQ(complete().body["canvas"]["state"]["items"].size(), 2u);
    EXPECT_EQ(count_files("assets"), assets);
}

TEST_F(Completion, FinishesFromTheJournalAfterARestart)
{
    put_picture(picture(40, 30));
    reserve(Json::object(), Image(40, 30, 0x336699FF));
    EXPECT_EQ(get("jobs/" + request).body["job"]["status"], "reserved") << "nothing was ordered";
    Json journal{{"version", 1}, {"key", hash_id_pair(state.user, request)}, {"userId", state.user},
        {"requestId", request}, {"generationId", generation}, {"modelId", "painter"}, {"state", "finalized"},
        {"historySaved", true}, {"errors", Json::array()}, {"tasks", Json::array()},
        {"outputs", Json::array()}, {"submittedAt", format_now_rfc3339()}};
    save_generation_journal(state, journal);
    const Answer done = get("jobs/" + request);
    EXPECT_EQ(done.body["job"]["status"], "completed") << done.body;
    EXPECT_EQ(done.body["canvas"]["state"]["items"].size(), 2u);

    put_picture(picture(40, 30));
    reserve(Json::object(), Image(40, 30, 0x336699FF));
    journal.update({{"requestId", request}, {"key", hash_id_pair(state.user, request)}});
    save_generation_journal(state, journal);
    put_data({{"generations",
        {{{"id", generation}, {"userId", state.user}, {"modelId", "painter"}, {"status", "failed"},
            {"errorMessage", "余额不足"}}}}});
    const Json failed = get("jobs/" + request).body["job"];
    EXPECT_EQ(failed["status"], "failed");
    EXPECT_EQ(failed["message"], "余额不足");
    EXPECT_EQ(count_calls("/"), 0u);
}

}
