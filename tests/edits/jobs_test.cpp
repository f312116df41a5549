#include "support/edit_api.h"

namespace {

struct CanvasJobs : EditApi {
    CanvasJobs()
    {
        reference = new_uuid();
        put_picture(picture(200, 100), {{"referenceImageAssetIds", {reference}}});
        material = {{"id", new_uuid()}, {"kind", "material"}, {"sourceId", source["id"]},
            {"originSelection", Json::object()}};
        put_layers({source, material});
    }

    Json material, reference;
    const Json selection{{"x", 10}, {"y", 10}, {"width", 50}, {"height", 50}};
};

TEST_F(CanvasJobs, AreReservedOnceForEachRequest)
{
    const Json body = order({{"precisionPrompt", "kept"}});
    const Answer first = post("jobs", body);
    ASSERT_EQ(first.status, 201) << first.body;
    const Json& job = first.body["job"];
    for (const auto& [key, value] : body.items()) EXPECT_EQ(job[key], value) << key;
    EXPECT_EQ(job["source"], source);
    EXPECT_EQ(job["modelLabel"], "painter");
    EXPECT_EQ(job["status"], "reserved");
    EXPECT_EQ(get("jobs").body, Json({{"jobs", {job}}}));

    Json changed = stored(canvas);
    changed["revision"] = 7;
    write_canvas(DataLock(state), changed);
    EXPECT_EQ(post("jobs", body), first);
    EXPECT_EQ(post("jobs", order()), refusal(409, "画布已更新，请刷新后生成"));
    EXPECT_EQ(count_files("jobs"), 1u);
}

TEST_F(CanvasJobs, TakeWhatEachKindOfEditNeeds)
{
    std::string longest;
    for (int i = 0; i < 7000; ++i) longest += "山";
    const Json cases[] = {
        {{"instruction", longest}},
        {{"instruction", ""}, {"operation", ""}},
        {{"localSelection", true}, {"editSelection", selection}},
        {{"precisionEdit", true}, {"tool", "precision"}, {"localSelection", true},
            {"editSelection", selection}, {"provider", nullptr}},
        {{"provider", "wanx"}, {"modelId", "masker"}, {"localSelection", true}, {"editSelection", selection}},
        {{"referenceAssetIds", {reference}}},
        {{"tool", "expand"}, {"outpaint", {{"left", 10}, {"right", 0}, {"top", 0}, {"bottom", 0}}}},
        {{"fuseMaterial", true}, {"materialItemId", material["id"]}, {"tool", "precision"},
            {"localSelection", true}, {"editSelection", selection}},
    };
    for (const Json& changes : cases) {
        const Answer answer = post("jobs", order(changes));
        EXPECT_EQ(answer.status, 201) << changes << answer.body;
        EXPECT_EQ(answer.body["job"].contains("material"), changes.contains("materialItemId"));
    }
}

TEST_F(CanvasJobs, RefuseWhatDoesNotFitAndStoreNothing)
{
    const Json local{{"localSelection", true}, {"editSelection", selection}};
    const auto with = [](Json base, const Json& more) {
        base.update(more);
        return base;
    };
    const Json offsets{{"left", 10}, {"right", 0}, {"top", 0}, {"bottom", 0}};
    std::string too_long;
    for (int i = 0; i < 7001; ++i) too_long += "山";
    const char* const invalid = "生成任务参数无效";
    const char* const precision = "对象编辑任务参数无效";
    const char* const expanding = "扩图任务参数无效";
    const char* const fusing = "仅支持调整从当前图片提取的主体大小";
    const struct {
        Json changes;
        int status;
        const char* message;
    } cases[] = {
        {{{"requestId", nullptr}}, 400, "参数 requestId 无效"},
        {{{"requestId", "1"}}, 400, invalid},
        {{{"instruction", 1}}, 400, "参数 instruction 无效"},
        {{{"instruction", too_long}}, 400, invalid},
        {{{"modelId", "nobody"}}, 400, "该模型不可用或已被禁用"},
        {{{"modelId", "hidden"}}, 400, "该模型未在画布启用"},
        {{{"sourceItemId", new_uuid()}}, 404, "图片不存在"},
        {{{"sourceAssetId", new_uuid()}}, 409, "画布已更新，请刷新后生成"},
        {{{"revision", nullptr}}, 409, "画布已更新，请刷新后生成"},
        {{{"revision", 0.0}}, 409, "画布已更新，请刷新后生成"},
        {{{"localSelection", "true"}}, 400, invalid},
        {{{"localSelection", true}}, 400, "参数 x 无效"},
        {with(local, {{"editSelection", {{"x", 190}, {"y", 0}, {"width", 11}, {"height", 5}}}}), 400,
            "选区超出图片范围"},
        {with(local, {{"precisionEdit", true}, {"tool", "precision"}, {"provider", "wanx"}}), 400, precision},
        {with(local, {{"precisionEdit", true}}), 400, precision},
        {with(local, {{"provider", "wanx"}}), 400, "万相任务参数无效"},
        {{{"referenceAssetIds", {new_uuid()}}}, 400, "参考图与当前编辑任务不符"},
        {{{"referenceAssetIds", Json(15, reference)}}, 400, "参考图与当前编辑任务不符"},
        {{{"tool", "precision"}, {"outpaint", offsets}}, 400, expanding},
        {{{"tool", "expand"}, {"provider", "x"}, {"outpaint", offsets}}, 400, expanding},
        {{{"tool", "expand"}, {"outpaint", with(offsets, {{"left", 0}})}}, 400,
            "请先扩展至少一边，单边最多 4096 像素"},
        {{{"materialItemId", new_uuid()}}, 404, "图片不存在"},
        {with(local, {{"fuseMaterial", true}, {"tool", "precision"}}), 400, fusing},
        {with(local, {{"fuseMaterial", true}, {"tool", "x"}, {"materialItemId", material["id"]}}), 400,
            fusing},
    };
    for (const auto& [changes, status, message] : cases) {
        EXPECT_EQ(post("jobs", order(changes)), refusal(status, message)) << changes;
    }
    EXPECT_EQ(count_files("jobs"), 0u);
}

}
