#include <future>
#include <thread>

#include <gtest/gtest.h>

#include "image/decode.h"
#include "support/generation.h"
#include "support/slow_download.h"

namespace {

using support::picture_answer;
using support::Studio;

const std::string picture = encode_png(Image(40, 30, 0x336699FF));

/// The answer's body, which must come with that status.
Json body(const http::Answer& answer, int status)
{
    EXPECT_EQ(answer.status, status) << answer.body;
    return parse_json(answer.body);
}

template <class Condition>
void wait_until(const Condition& condition)
{
    for (int i = 0; i < 1000 && !condition(); ++i) std::this_thread::sleep_for(std::chrono::milliseconds(10));
    EXPECT_TRUE(condition());
}

TEST(Generate, PutsAPictureIntoTheHistoryOnce)
{
    Studio studio;
    Json slow = picture_answer(picture);
    slow["delayMs"] = 800;
    studio.services.answer(slow);
    auto answer = std::async(std::launch::async,
        [&] { return studio.generate({{"clientRequestId", "r1"}, {"resolution", "1K"}}); });

    wait_until([&] { return studio.services.requests().size() == 1; });
    EXPECT_EQ(studio.journal("r1")["nativeSubmissionIndices"], Json({0}));
    EXPECT_EQ(studio.progress("r1"), Json({{"phase", "generating"}}));
    EXPECT_EQ(studio.recover("r1")["state"], "pending") << "the run holds the journal";
    EXPECT_EQ(body(studio.generate({{"clientRequestId", "r1"}}), 202)["outcomeUnknown"], false);

    const Json result = body(answer.get(), 200);
    EXPECT_EQ(result["state"], "completed");
    EXPECT_EQ(result["deliveredCount"], 1);
    const Json& asset = result["generation"]["assets"][0];
    EXPECT_TRUE(std::filesystem::exists(studio.server->data_root() / get_json_str(asset, "filePath")));
    const Json record = studio.stored()["generations"][0];
    EXPECT_EQ(record["prompt"], "一座雪山");
    EXPECT_EQ(record["status"], "success");
    EXPECT_EQ(studio.progress("r1"), Json({{"phase", "completed"}}));

    EXPECT_EQ(body(studio.generate({{"clientRequestId", "r1"}, {"modelId", ""}, {"prompt", ""}}),
                  200)["generation"],
        result["generation"]);
    EXPECT_EQ(studio.services.requests().size(), 1u);
    EXPECT_EQ(studio.services.requests()[0]["headers"]["authorization"], "Bearer sk-secret");
}

TEST(Generate, NeverOrdersAgainAfterTheProgramWasKilled)
{
    Studio studio;
    studio.services.answer({{"delayMs", 60'000}});
    auto lost = std::async(std::launch::async,
        [&] { EXPECT_THROW(studio.generate({{"clientRequestId", "r1"}}), http::CallError); });
    wait_until([&] { return studio.services.requests().size() == 1; });
    studio.restart();
    lost.get();

    const std::string explanation = "应用已重启，原请求连接已结束。未收到图片或可查询的任务编号，请到中转后台"
                                    "核对原请求；不会自动重新生成。";
    const Json answer = body(studio.generate({{"clientRequestId", "r1"}}), 202);
    EXPECT_EQ(answer["message"], explanation);
    EXPECT_EQ(answer["outcomeUnknown"], true);
    EXPECT_EQ(studio.progress("r1"), Json({{"phase", "unknown"}, {"message", explanation}}));
    EXPECT_EQ(studio.services.requests().size(), 1u);
}

TEST(Generate, GoesOnAfterARefusalAndStopsWhenNobodyKnows)
{
    const struct {
        int status; // of the second of three answers
        const char* code;
        Json indices;
        bool unknown;
        unsigned delivered;
    } cases[] = {{400, "invalid_value", {0, 1, 2}, false, 2}, {503, "model_not_found", {0, 1, 2}, false, 2},
        {500, "", {0, 1}, true, 1},
        // The words that brought the first one are allowed.
        {400, "moderation_blocked", {0, 1, 2}, false, 2}};
    for (const auto& [status, code, indices, unknown, delivered] : cases) {
        SCOPED_TRACE(code);
        Studio studio;
        studio.services.answer(picture_answer(picture));
        studio.services.answer(
            {{"status", status}, {"json", {{"error", {{"message", "不行"}, {"code", code}}}}}});
        studio.services.answer(picture_answer(picture));
        const Json answer = body(studio.generate({{"clientRequestId", "r1"}, {"quantity", "3"}}), 200);
        EXPECT_EQ(answer["deliveredCount"], delivered);
        EXPECT_EQ(answer["outcomeUnknown"], unknown);
        ASSERT_EQ(answer["errors"].size(), 1u);
        EXPECT_EQ(studio.journal("r1")["nativeSubmissionIndices"], indices);
        EXPECT_EQ(studio.services.requests().size(), indices.size());
    }
}

TEST(Generate, FailsWithTheWordsThatCameInPlaceOfAPicture)
{
    Studio studio;
    studio.services.answer({{"json", {{"choices", {{{"message", {{"content", "请换一个描述"}}}}}}}}});
    const Json answer = body(studio.generate({{"clientRequestId", "r1"}, {"quantity", "3"}}), 200);
    EXPECT_EQ(answer["state"], "completed");
    EXPECT_EQ(answer["errors"], Json({"请换一个描述"}));
    EXPECT_EQ(answer["outcomeUnknown"], false);
    EXPECT_EQ(studio.services.requests().size(), 1u) << "each answer is paid";
}

TEST(Generate, FetchesAResultLaterThatCannotBeFetchedNow)
{
    Studio studio;
    const std::string url = studio.services.origin() + "/result.png";
    studio.services.answer({{"path", "/v1/images/generations"}, {"json", {{"data", {{{"url", url}}}}}}});
    studio.services.answer({{"path", "/v1/images/generations"}, {"json", picture_answer(picture)["json"]}});
    studio.services.answer({{"path", "/result.png"}, {"status", 503}, {"times", 2}});
    const Json answer = body(studio.generate({{"clientRequestId", "r1"}, {"quantity", "2"}}), 200);
    EXPECT_EQ(answer["errors"], Json({"结果下载待恢复：结果下载失败，已保留原任务供恢复"}));
    EXPECT_EQ(answer["deliveredCount"], 1);
    EXPECT_EQ(answer["pendingDownloadCount"], 1);
    EXPECT_EQ(studio.progress("r1"), Json({{"phase", "download-pending"}}));

    studio.services.answer({{"path", "/result.png"}, {"base64", base64_encode(picture)}});
    EXPECT_EQ(studio.recover("r1")["deliveredCount"], 2);
}

TEST(Generate, KeepsTheGoodResultBesideABadOne)
{
    Studio studio;
    const std::string bad = studio.services.origin() + "/bad", good = studio.services.origin() + "/good";
    studio.services.answer({{"json", {{"data", {{{"url", bad}}, {{"url", good}}}}}}});
    studio.services.answer({{"path", "/bad"}, {"text", "<html>过期</html>"}, {"times", 2}});
    studio.services.answer({{"path", "/good"}, {"base64", base64_encode(picture)}});
    const Json answer = body(studio.generate({{"clientRequestId", "r1"}}), 200);
    EXPECT_EQ(answer["deliveredCount"], 1);
    EXPECT_EQ(answer["pendingDownloadCount"], 1);
    ASSERT_EQ(answer["errors"].size(), 1u);
    EXPECT_TRUE(answer["errors"][0].get<std::string>().starts_with("结果下载待恢复："));

    const std::string other = encode_png(Image(2, 3, 0xFF));
    studio.services.answer({{"path", "/bad"}, {"base64", base64_encode(other)}});
    EXPECT_EQ(studio.recover("r1")["deliveredCount"], 2);
}

/// Everything here is refused before the provider hears of it, and leaves no journal.
TEST(Generate, RefusesBadInput)
{
    const Studio studio;
    const std::string words(7000, 'a');
    const auto png = [](const std::string& field) {
        return http::FormField{field, picture, field + ".png", "image/png"};
    };
    const std::string no_picture = "原图与参考图须为有效图片";
    const struct {
        Json texts;
        std::vector<http::FormField> files;
        int status;
        std::string message;
    } cases[] = {
        {{{"prompt", std::string(131'073, 'a')}}, {}, 400, "生成参数过长"},
        {{{"clientRequestId", "a/b"}, {"modelId", ""}}, {}, 400, "生成任务标识无效"},
        {{{"modelId", ""}, {"prompt", ""}}, {}, 400, "请选择模型"},
        {{{"modelId", "nobody"}, {"prompt", ""}}, {}, 400, "该模型不可用或已被禁用"},
        {{{"prompt", "  雪山吗　"}, {"quantity", "5"}}, {}, 400, "请输入 4～7000 字的有效提示词"},
        {{{"prompt", words + "b"}}, {}, 400, "请输入 4～7000 字的有效提示词"},
        {{{"prompt", words}, {"quantity", "5"}}, {}, 400, "单次生成数量需为 1～4"},
        {{{"quantity", "0"}}, {}, 400, "单次生成数量需为 1～4"},
        {{{"aiCanvasId", "0b6f2c1e-3a4d-4f5b-8c7d-9e0f1a2b3c4d"}}, {}, 404, "画布不存在"},
        {{}, std::vector<http::FormField>(25, {"other", "x", "", "image/png"}), 413,
            "参考素材超过大小或数量限制"},
        {{{"referenceDescriptors", "{"}}, {}, 400, ""},
        {{{"referenceDescriptors", "{}"}}, {}, 400, "参考图参数无效"},
        {{{"referenceDescriptors",
             Json(std::vector<Json>(21, {{"kind", "new"}, {"fileField", "a"}})).dump()}},
            {png("a")}, 400, "参考图参数无效"},
        {{{"referenceDescriptors", R"([{"kind":"new","fileField":"b"}])"}}, {png("a")}, 400,
            "替换后的参考图读取失败"},
        {{{"referenceDescriptors", R"([{"kind":"existing"}])"}}, {}, 400, "参数 assetId 无效"},
        {{{"referenceDescriptors", R"([{"kind":"library","libraryItemId":"x"}])"}}, {}, 404,
            "参考图资料不存在或已下架"},
        {{{"referenceAssetIds", " , ,x"}}, {}, 404, "参考素材不存在"},
        {{}, std::vector(7, png("referenceFiles")), 400, "参考图数量超过模型限制"},
        {{}, {{"referenceFile:1", picture, "a.png", "application/octet-stream"}}, 400, no_picture},
        {{}, {{"referenceFiles", "no picture", "a.png", "image/png"}}, 400, ""},
        {{}, {{"referenceFiles", picture, "a.gif", "image/gif"}}, 400, "不支持的素材格式"},
        {{{"localEdit", "{}"}}, {}, 400, "局部修改需要原图和单个生成结果"},
        {{{"localEdit", R"({"selection":{"x":0,"y":0,"width":15,"height":20}})"}}, {png("referenceFiles")},
            400, "原图尺寸、选区或上下文不一致，请重新加载图片"},
        {{{"localEdit", R"({"selection":{"x":0,"y":0,"width":16,"height":20},"featherPercent":26})"}},
            {png("referenceFiles")}, 400, "羽化比例必须介于 0% 和 25%"},
    };
    for (const auto& [texts, parts, status, message] : cases) {
        const Json answer = body(studio.generate(texts, parts), status);
        EXPECT_NE(get_json_str(answer, "error").find(message), std::string::npos) << answer;
    }
    const auto no_form = studio.server->send("POST", "/api/generate", {{"modelId", "painter"}});
    EXPECT_EQ(no_form.body, "Invalid `boundary` for `multipart/form-data` request");
    EXPECT_EQ(const_cast<Studio&>(studio).services.requests().size(), 0u);
    EXPECT_FALSE(std::filesystem::exists(studio.server->data_root() / "image-generation-journals"));
}

TEST(Generate, ShowsHowFarADownloadIs)
{
    Studio studio;
    support::SlowDownload file(picture.size());
    studio.services.answer({{"json", {{"data", {{{"url", file.url}}}}}}});
    auto answer
        = std::async(std::launch::async, [&] { return studio.generate({{"clientRequestId", "r1"}}); });
    file.send(picture.substr(0, 20));
    wait_until([&] { return studio.progress("r1").value("receivedBytes", 0) == 20; });
    const Json progress = studio.progress("r1");
    EXPECT_EQ(progress["phase"], "downloading");
    EXPECT_EQ(progress["totalBytes"], picture.size());
    file.send(picture.substr(20));
    EXPECT_EQ(body(answer.get(), 200)["deliveredCount"], 1);
}

TEST(Generate, IsNotSavingWhileFurtherPicturesAreBeingMade)
{
    Studio studio;
    Json slow = picture_answer(picture);
    slow["delayMs"] = 1000;
    studio.services.answer(picture_answer(picture));
    studio.services.answer(slow);
    const auto answer = std::async(std::launch::async,
        [&] { return studio.generate({{"clientRequestId", "r1"}, {"quantity", "2"}}).status; });
    wait_until([&] { return studio.services.requests().size() == 2; });
    EXPECT_EQ(studio.progress("r1"), Json({{"phase", "generating"}}));
    EXPECT_EQ(answer.wait_for(std::chrono::seconds(0)), std::future_status::timeout);
}

TEST(Generate, OrdersEverythingThoughThePageGoes)
{
    Studio studio;
    Json slow = picture_answer(picture);
    slow["delayMs"] = 1500;
    studio.services.answer(slow);
    studio.services.answer(picture_answer(picture));
    EXPECT_THROW(studio.server->send({.method = "POST",
                     .url = "/api/generate",
                     .body = Studio::form({{"clientRequestId", "r1"}, {"quantity", "2"}}),
                     .timeout = std::chrono::milliseconds(1000)}),
        http::CallError);
    wait_until([&] { return studio.progress("r1")["phase"] == "completed"; });
    EXPECT_EQ(studio.recover("r1")["generation"]["assets"].size(), 2u);
    wait_until(
        [&] { return parse_json(studio.server->get("/api/desktop/activity").body)["activeRequests"] == 0; });
}

TEST(Generate, OrdersNothingMoreOnceTheUserHasStopped)
{
    Studio studio;
    Json slow = picture_answer(picture);
    slow["delayMs"] = 1000;
    studio.services.answer(slow);
    auto answer = std::async(
        std::launch::async, [&] { return studio.generate({{"clientRequestId", "r1"}, {"quantity", "4"}}); });
    wait_until([&] { return studio.services.requests().size() == 1; });
    EXPECT_EQ(
        studio.server->send({.method = "DELETE", .url = "/api/generate?clientRequestId=r1"}).status, 200);
    const Json generation = body(answer.get(), 200)["generation"];
    EXPECT_EQ(generation["assets"].size(), 1u);
    EXPECT_EQ(generation["errorMessage"], "其余 3 张没有提交，未产生费用");
    EXPECT_EQ(studio.services.requests().size(), 1u);
}

TEST(Generate, StopsWhenTheFirstPictureIsHeldBackOrTooLarge)
{
    const struct {
        Json refusal;
        std::string told;
    } cases[] = {
        {{{"status", 400}, {"json", {{"error", {{"message", "不行"}, {"code", "moderation_blocked"}}}}}},
            "AI 接口 HTTP 400：内容未通过审核：不行"},
        {{{"status", 413}, {"text", "<html>"}},
            "AI 接口 HTTP 413：服务不接受这么大的文件，请在“模型与服务”中调低该连接的“单图压缩阈值”"},
    };
    for (const auto& [refusal, told] : cases) {
        Studio studio;
        studio.services.answer(refusal);
        const Json answer = body(studio.generate({{"clientRequestId", "r1"}, {"quantity", "2"}},
                                     {{"referenceFiles", picture, "a.png", "image/png"}}),
            200);
        EXPECT_EQ(answer["generation"]["errorMessage"], told + "\n其余 1 张没有提交，未产生费用");
        EXPECT_EQ(studio.services.requests().size(), 1u);
    }
}

TEST(Generate, QuotesAServiceThatRefusesInsideAGoodAnswer)
{
    Studio studio;
    studio.services.answer({{"json", {{"code", 1001}, {"message", "账户余额不足"}, {"data", nullptr}}}});
    const Json answer = body(studio.generate({{"clientRequestId", "r1"}}), 202);
    EXPECT_EQ(answer["outcomeUnknown"], true);
    EXPECT_EQ(answer["serviceWords"], "账户余额不足");
    EXPECT_EQ(answer["hasTask"], false);
    EXPECT_TRUE(get_json_str(answer, "message").starts_with("服务回复：账户余额不足。")) << answer;
}

TEST(Generate, WaitsForATaskThatIsOrderedOnce)
{
    Studio studio;
    const auto answer_query = [&](Json output) {
        studio.services.answer({{"path", "/api/v1/tasks/t1"}, {"json", {{"output", std::move(output)}}}});
    };
    const std::string order = "/api/v1/services/aigc/image-generation/generation";
    studio.services.answer({{"path", order}, {"json", {{"output", {{"task_id", "t1"}}}}}});
    answer_query({{"task_status", "RUNNING"}});
    const Json texts{{"clientRequestId", "r1"}, {"modelId", "wan"}};
    EXPECT_EQ(body(studio.generate(texts), 202)["outcomeUnknown"], false);
    EXPECT_EQ(studio.progress("r1"), Json({{"phase", "generating"}}));

    studio.services.answer({{"path", "/result.png"}, {"base64", base64_encode(picture)}});
    answer_query({{"task_status", "SUCCEEDED"}, {"image_url", studio.services.origin() + "/result.png"}});
    EXPECT_EQ(body(studio.generate(texts), 200)["deliveredCount"], 1);
    std::vector<std::string> targets;
    for (const Json& request : studio.services.requests()) targets.push_back(request["target"]);
    EXPECT_EQ(
        targets, (std::vector<std::string>{order, "/api/v1/tasks/t1", "/api/v1/tasks/t1", "/result.png"}));
}

/// A relay may repeat what it got, and show a preview.
TEST(Generate, TakesNothingForTheResultWhileTheTaskRuns)
{
    Studio studio;
    const std::string task = "/v1/videos/t1", other = encode_png(Image(8, 8, 0xFF));
    const Json sent{
        {"id", "t1"}, {"status", "queued"}, {"image", "data:image/png;base64," + base64_encode(other)}};
    studio.services.answer({{"path", "/v1/images/generations"}, {"json", sent}});
    studio.services.answer({{"path", task},
        {"json", {{"status", "in_progress"}, {"url", studio.services.origin() + "/preview.png"}}}});
    const Json texts{{"clientRequestId", "r1"}};
    EXPECT_EQ(body(studio.generate(texts), 202)["outcomeUnknown"], false);

    Json done = picture_answer(picture);
    done["path"] = task;
    done["json"]["status"] = "completed";
    studio.services.answer(done);
    EXPECT_EQ(
        decode_image_limited(support::result_of(*studio.server, studio.generate(texts)), 10'000).width(),
        40u);
    EXPECT_EQ(studio.services.orders().size(), 1u);
}

/// A relay that lacks the path of the model's maker.
struct RelayStudio : Studio {
    RelayStudio() { answer_missing_path(); }

    void answer_missing_path()
    {
        const std::string message = "Invalid URL (POST " + makers_path + ")";
        services.answer(
            {{"path", makers_path}, {"status", 404}, {"json", {{"error", {{"message", message}}}}}});
    }

    std::vector<std::string> targets()
    {
        std::vector<std::string> targets;
        for (const Json& request : services.requests()) targets.push_back(request["target"]);
        services.forget();
        return targets;
    }

    std::string makers_path = "/api/v1/services/aigc/image-generation/generation";
    std::string relays_path = "/v1/images/generations";
};

TEST(Generate, OrdersOnceMoreInTheFormOfRelaysWhereTheMakersPathIsMissing)
{
    RelayStudio studio;
    Json answer = picture_answer(picture);
    answer["times"] = 2;
    studio.services.answer(answer);
    Json texts{{"modelId", "wan"}, {"clientRequestId", "r1"}, {"quantity", "2"}};
    EXPECT_EQ(body(studio.generate(texts), 200)["deliveredCount"], 2);
    EXPECT_EQ(studio.targets(), (std::vector{studio.makers_path, studio.relays_path, studio.relays_path}));

    // The next order goes there at once, and so do the questions about its task. The picture travels as the
    // maker's other models take it, though nobody knows this name.
    studio.services.answer({{"json", {{"task_id", "t1"}}}});
    studio.services.answer({{"path", "/v1/videos/t1"}, {"json", {{"status", "queued"}}}});
    texts.update({{"clientRequestId", "r2"}, {"quantity", "1"}});
    body(studio.generate(texts, {{"referenceFiles", picture, "a.png", "image/png"}}), 202);
    EXPECT_TRUE(studio.services.requests()[0]["json"].contains("input"));
    EXPECT_EQ(studio.targets(), (std::vector<std::string>{studio.relays_path, "/v1/videos/t1"}));
}

TEST(Generate, NeverOrdersAgainAfterTheProgramWasKilledWithTheOrderInTheFormOfRelays)
{
    RelayStudio studio;
    studio.services.answer({{"delayMs", 60'000}});
    const Json texts{{"modelId", "wan"}, {"clientRequestId", "r1"}};
    auto lost
        = std::async(std::launch::async, [&] { EXPECT_THROW(studio.generate(texts), http::CallError); });
    wait_until([&] { return studio.services.requests().size() == 2; });
    const Json journal = studio.journal("r1");
    EXPECT_EQ(journal["nativeProvider"]["protocol"], "openai-v1-images-generations");
    EXPECT_EQ(journal["errors"], Json::array());
    studio.restart();
    lost.get();
    EXPECT_EQ(body(studio.generate(texts), 202)["outcomeUnknown"], true);
    EXPECT_EQ(studio.services.requests().size(), 2u);
}

TEST(Generate, ShowsTheRefusalOfAMakerWhoDoesNotKnowTheModel)
{
    Studio studio;
    studio.services.answer({{"status", 404}, {"json", {{"code", "ModelNotFound"}, {"message", "没有"}}}});
    const Json answer = body(studio.generate({{"modelId", "wan"}, {"clientRequestId", "r1"}}), 200);
    EXPECT_EQ(answer["errors"], Json({"AI 接口 HTTP 404：没有"}));
    EXPECT_EQ(studio.services.requests().size(), 1u);
}

TEST(Generate, SendsAndStoresReferencesInTheirOrder)
{
    Studio studio;
    const std::string other = encode_png(Image(5, 5, 0xFF0000FF));
    studio.services.answer(picture_answer(picture));
    const Json first = body(studio.generate({{"clientRequestId", "r1"}}), 200);
    const std::string asset = first["generation"]["assets"][0]["id"];

    studio.services.answer(picture_answer(picture));
    body(studio.generate(
             {{"clientRequestId", "r2"},
                 {"referenceDescriptors",
                     Json({{{"kind", "new"}, {"fileField", "b"}}, {{"kind", "existing"}, {"assetId", asset}},
                              {{"kind", "new"}, {"fileField", "a"}}})
                         .dump()}},
             {{"a", picture, "a.png", "image/png"}, {"b", other, "b.png", "image/png"},
                 {"referenceFiles", other, "c.png", "image/png"}}),
        200);
    const Json parts = studio.services.requests().back()["parts"];
    std::vector<std::string> sent;
    for (const Json& part : parts) {
        if (part.contains("fileName")) sent.push_back(base64_decode(get_json_str(part, "base64")).value());
    }
    ASSERT_EQ(sent.size(), 3u);
    EXPECT_EQ(sent[0], other);
    EXPECT_EQ(sent[2], picture);
    const Json inputs = studio.journal("r2")["inputAssets"];
    ASSERT_EQ(inputs.size(), 3u);
    for (std::size_t i = 0; i < inputs.size(); ++i) {
        EXPECT_EQ(inputs[i]["sortOrder"], i);
        EXPECT_EQ(file_text(studio.server->data_root() / get_json_str(inputs[i], "filePath")), sent[i]);
    }
}

TEST(Generate, CompressesWhatThePageHasDrawn)
{
    Studio studio;
    Image drawn(700, 500, 0x336699FF);
    *drawn.at(600, 400) = 0;
    const std::string plain = encode_png(drawn, 0);
    studio.services.answer(picture_answer(picture));
    body(studio.generate({{"clientRequestId", "r1"}},
             {{"referenceFiles", plain, "a.png", "image/png"},
                 {"canvasNodeMask", plain, "m.png", "image/png"}}),
        200);
    const Json order = studio.services.requests().back();
    int files = 0;
    for (const Json& part : order["parts"]) {
        if (!part.contains("fileName")) continue;
        ++files;
        const std::string sent = base64_decode(get_json_str(part, "base64")).value();
        EXPECT_LT(sent.size(), plain.size() / 100) << part["name"];
        EXPECT_TRUE(std::ranges::equal(decode_image_limited(sent).bytes(), drawn.bytes())) << part["name"];
    }
    EXPECT_EQ(files, 2);
    const Json input = studio.journal("r1")["inputAssets"][0];
    const auto stored
        = std::filesystem::file_size(studio.server->data_root() / get_json_str(input, "filePath"));
    EXPECT_LT(stored, plain.size() / 100);
}

}
