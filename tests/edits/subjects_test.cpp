#include "edits/subjects.h"

#include "base/hash.h"
#include "base/ids.h"
#include "support/picture_canvas.h"
#include "support/server.h"

namespace {

Json rect(int x, int y, int width, int height)
{
    return {{"x", x}, {"y", y}, {"width", width}, {"height", height}};
}

struct Subjects : PictureCanvas {
    support::AiServices services;

    Subjects()
    {
        use_models(services.origin(),
            {{"finder", "fal-ai-detection"}, {"cutter", "fal-ai-segmentation"},
                {"talker", "openai-responses"}},
            {"fal-ai/florence/detect", "fal-ai/sam2/image", "gpt"});
    }

    Json request(const char* action, Json more = Json::object())
    {
        more.update({{"action", action}, {"revision", canvas["revision"]}});
        if (!more.contains("requestId")) more["requestId"] = new_uuid();
        return more;
    }

    /// The next answer: a mask of 40 × 30, white from `left` to `right` and black elsewhere.
    void answer_with_mask(std::uint32_t left, std::uint32_t right)
    {
        Image mask(40, 30, 0xFF);
        for (std::uint32_t y = 0; y < 30; ++y) std::fill_n(mask.at(left, y), (right - left) * 4, 255);
        const std::string url = "data:image/png;base64," + base64_encode(encode_png(mask));
        services.answer({{"json", {{"image", {{"url", url}}}}}});
    }

    /// The last order without its picture, whose size is checked.
    Json last_order()
    {
        Json order = services.requests().back()["json"];
        const std::string url = order["image_url"];
        const auto size = read_image_size(*base64_decode(url.substr(url.find(',') + 1)));
        EXPECT_EQ(size.width, 2048u);
        EXPECT_EQ(size.height, 2048u);
        order.erase("image_url");
        return order;
    }
};

TEST_F(Subjects, DetectionListsWhatIsThere)
{
    services.answer({{"json", {{"bboxes", {{0, 0, 1024, 1024}}}, {"labels", {"tree"}}}}});
    const auto [status, answer] = post("subjects", request("detect"));
    ASSERT_EQ(status, 200) << answer;
    ASSERT_EQ(answer["subjects"].size(), 1u);
    EXPECT_EQ(answer["subjects"][0]["label"], "树木");
    EXPECT_EQ(answer["subjects"][0]["box"], rect(0, 0, 20, 15));
    EXPECT_EQ(services.requests()[0]["target"], "/fal-ai/florence/detect");
    EXPECT_EQ(last_order(), Json::object());
}

TEST_F(Subjects, EachWayToSelectHasItsOrder)
{
    const Json common{{"apply_mask", false}, {"sync_mode", true}, {"output_format", "png"}};
    Json general = common;
    general.update({{"prompt", ""}, {"return_multiple_masks", false}, {"max_masks", 1}});
    const auto with = [](Json order, const char* key, Json value) {
        order[key] = Json::array({std::move(value)});
        return order;
    };
    place({{"subjects", {{{"id", "s"}, {"box", rect(10, 0, 20, 30)}}}}});
    const struct {
        const char* operation;
        Json body;
        Json order;
    } cases[] = {
        {"subjects", request("point", {{"x", 39}, {"y", 29}}),
            with(general, "point_prompts", {{"x", 1996.0}, {"y", 1979.0}, {"label", 1}})},
        {"sam2", {{"x", 10}, {"y", 15}, {"requestId", new_uuid()}},
            with(common, "prompts", {{"x", 512.0}, {"y", 1024.0}, {"label", "1"}})},
        {"subjects", request("box", {{"box", rect(0, 0, 40, 30)}}),
            with(general, "box_prompts",
                {{"x_min", 0.0}, {"y_min", 0.0}, {"x_max", 2047.0}, {"y_max", 2047.0}})},
        {"subjects", request("subject", {{"subjectId", "s"}}),
            with(general, "box_prompts",
                {{"x_min", 512.0}, {"y_min", 0.0}, {"x_max", 1536.0}, {"y_max", 2047.0}})},
    };
    for (const auto& [operation, body, order] : cases) {
        answer_with_mask(10, 30);
        const auto [status, answer] = post(operation, body);
        ASSERT_EQ(status, 200) << answer;
        EXPECT_EQ(answer["selection"], rect(10, 0, 20, 30));
        EXPECT_EQ(answer["subjectMaskAssetId"].is_string(), body.contains("subjectId"));
        EXPECT_TRUE(json_equal(last_order(), order)) << last_order();
        EXPECT_EQ(services.requests().back()["target"], "/fal-ai/sam2/image");
    }
}

TEST_F(Subjects, TheClickedSideOfTheMaskIsTheObject)
{
    answer_with_mask(10, 40);
    const auto [status, answer] = post("sam2", {{"x", 2}, {"y", 2}, {"requestId", new_uuid()}});
    ASSERT_EQ(status, 200) << answer;
    EXPECT_EQ(result(answer["rasterMaskAssetId"]).at(9, 0)[3], 255);
    EXPECT_EQ(result(answer["rasterMaskAssetId"]).at(10, 0)[3], 0);
}

TEST_F(Subjects, AMaskJoinsTheSelectionOrBecomesARegion)
{
    place({{"selection", rect(0, 0, 20, 30)}});
    answer_with_mask(10, 30);
    const Json click{{"x", 15}, {"y", 5}};
    EXPECT_EQ(post("subjects", request("point", click)).second["selection"], rect(0, 0, 30, 30));

    answer_with_mask(0, 20);
    Json subtract = click;
    subtract["mode"] = "subtract";
    const std::size_t assets = count_assets();
    EXPECT_EQ(post("subjects", request("point", subtract)),
        (std::pair<int, Json>(
            200, {{"selection", nullptr}, {"rasterMaskAssetId", nullptr}, {"subjectMaskAssetId", nullptr}})));
    EXPECT_EQ(count_assets(), assets);

    answer_with_mask(20, 40);
    Json independent = click;
    independent["independent"] = true;
    const Json answer = post("subjects", request("point", independent)).second;
    EXPECT_EQ(answer["needsLabel"], true);
    Json region = answer["region"];
    EXPECT_EQ(region["box"], rect(20, 0, 20, 30));
    EXPECT_EQ(region["label"], "未识别内容");

    place({{"editRegions", {region}}});
    const Json describe = request("describe", {{"regionId", region["id"]}, {"revision", "old"}});
    EXPECT_EQ(post("subjects", describe).second, Json({{"label", "白瓷碗"}}));
    EXPECT_EQ(services.requests().back()["json"]["input"][0]["content"][0]["text"],
        "请识别修改对象，区域坐标：{\"height\":30,\"width\":20,\"x\":20,\"y\":0}");
}

TEST_F(Subjects, APaidMaskIsFetchedAgainAndNotOrderedAgain)
{
    const std::string url = services.origin() + "/mask.png";
    services.answer({{"path", "/fal-ai/sam2/image"}, {"json", {{"image", {{"url", url}}}}}});
    services.answer({{"path", "/mask.png"}, {"status", 503}});
    services.answer({{"path", "/mask.png"}, {"text", "half"}, {"breaksOff", true}});
    Image mask(40, 30, 0xFF);
    for (std::uint32_t y = 0; y < 30; ++y) std::fill_n(mask.at(10, y), 20 * 4, 255);
    services.answer({{"path", "/mask.png"}, {"base64", base64_encode(encode_png(mask))}});

    const auto [status, answer] = post("subjects", request("point", {{"x", 15}, {"y", 5}}));
    ASSERT_EQ(status, 200) << answer;
    EXPECT_EQ(answer["selection"], rect(10, 0, 20, 30));
    EXPECT_EQ(services.requests().size(), 4u); // one order
}

TEST_F(Subjects, AKnownMaskNeedsNoService)
{
    Image mask(40, 30, 0);
    for (std::uint32_t y = 0; y < 30; ++y) std::fill_n(mask.at(0, y), 20 * 4, 255);
    const Json mask_id = put(mask);
    place({{"subjects", {{{"id", "s"}, {"maskAssetId", mask_id}}}}});
    const auto [status, answer] = post("subjects", request("subject", {{"subjectId", "s"}}));
    ASSERT_EQ(status, 200) << answer;
    EXPECT_EQ(answer["subjectMaskAssetId"], mask_id);
    EXPECT_EQ(answer["selection"], rect(0, 0, 20, 30));
    EXPECT_TRUE(services.requests().empty());
}

TEST_F(Subjects, ARequestIdReachesTheServiceOnce)
{
    const Json first = request("detect");
    services.answer({{"status", 500}});
    EXPECT_EQ(post("subjects", first).first, 502);
    EXPECT_EQ(
        post("subjects", first), (std::pair<int, Json>(409, {{"error", "该识别请求已提交，请勿重复调用"}})));
    EXPECT_EQ(services.requests().size(), 1u);

    const Json record = read_json_guarded(state.data_root / "ai-canvases" / canvas["id"].get<std::string>()
        / "subject-calls" / (first["requestId"].get<std::string>() + ".json"));
    EXPECT_EQ(record["ownerId"], state.user);
    EXPECT_EQ(record["action"], "detect");
}

TEST_F(Subjects, RefusalsReachNoService)
{
    const struct {
        const char* operation;
        Json body;
        int status;
        const char* error;
    } cases[] = {
        {"sam2", Json::array(), 400, "参数 sourceItemId 无效"},
        {"subjects", request("detect", {{"sourceAssetId", "old"}}), 409, "画布已更新，请刷新后再选取"},
        {"subjects", {{"action", "detect"}}, 409, "画布已更新，请刷新后再选取"},
        {"subjects", request("paint"), 400, "主体选区参数无效"},
        {"subjects", request("detect", {{"mode", "replace"}}), 400, "主体选区参数无效"},
        {"subjects", request("detect", {{"requestId", "one"}}), 400, "主体选区参数无效"},
        {"subjects", request("detect", {{"requestId", "urn:uuid:" + new_uuid()}}), 400, "数据路径无效"},
        {"subjects", request("describe", {{"regionId", "r"}}), 404, "修改内容已移除"},
        {"subjects", request("subject", {{"subjectId", "s"}}), 409, "主体列表已变化，请重新选择"},
        {"subjects", request("point", {{"x", 40}, {"y", 0}}), 400, "点选坐标超出范围"},
        {"subjects", request("point", {{"x", 4.0}, {"y", 0}}), 400, "参数 x 无效"},
        {"subjects", request("box", {{"box", rect(30, 0, 11, 5)}}), 400, "选区超出图片范围"},
    };
    for (const auto& [operation, body, status, error] : cases) {
        EXPECT_EQ(post(operation, body), (std::pair<int, Json>(status, {{"error", error}}))) << body;
    }

    place({{"selection", rect(0, 0, 41, 30)}});
    EXPECT_EQ(post("subjects", request("point", {{"x", 4}, {"y", 0}})),
        (std::pair<int, Json>(400, {{"error", "选区超出图片范围"}})));

    const Json before = *read_canvas_file(state, canvas["id"].get<std::string>());
    for (const char* name : {"sam2", "fal-ai//sam2", "fal-ai/x/", "fal-ai/../x", "fal-ai/sam 2"}) {
        use_models(services.origin(), {{"finder", "fal-ai-detection"}}, {name});
        EXPECT_EQ(post("subjects", request("detect")),
            (std::pair<int, Json>(400, {{"error", "fal 模型名称无效，请检查后台配置"}})));
    }
    EXPECT_TRUE(services.requests().empty());
    EXPECT_EQ(*read_canvas_file(state, canvas["id"].get<std::string>()), before);
}

}
