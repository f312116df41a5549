#include "results/save.h"

#include <gtest/gtest.h>

#include "image/decode.h"
#include "image/encode.h"
#include "records/canvas_assets.h"
#include "records/jobs.h"
#include "records/work_posters.h"
#include "support/journals.h"
#include "support/refusal.h"

namespace {

const std::string picture = encode_jpeg(Image(30, 20, 0x336699FF), 90);

class Saving : public testing::Test {
protected:
    Json save(Json& journal, bool still_expected = false)
    {
        return save_recovered_outputs(state, journal, still_expected).work;
    }

    std::string refusal(Json& journal)
    {
        return refusal_of([&] { save(journal); });
    }

    JournalState state;
};

TEST_F(Saving, MakesOneRecordForTheWorkAndOneForEachFile)
{
    Json journal = state.make_journal("r",
        {{"quantity", 2}, {"localEdit", nullptr},
            {"inputAssets",
                {{{"kind", "input"}, {"filePath", "uploads/a.png"}, {"mimeType", "image/png"},
                    {"sortOrder", 0}}}}});
    state.add_result(journal, 0, picture);
    state.add_result(journal, 1, picture);
    const Json work = save(journal);

    EXPECT_EQ(work["id"], journal["generationId"]);
    EXPECT_EQ(work["status"], "success");
    EXPECT_EQ(work["errorMessage"], nullptr);
    EXPECT_EQ(work["estimatedCostYuan"], 0.2);
    EXPECT_EQ(work["createdAt"], journal["submittedAt"]);
    ASSERT_EQ(work["assets"].size(), 3u);
    EXPECT_EQ(work["assets"][0]["filePath"], "uploads/a.png");
    const Json& file = work["assets"][2];
    EXPECT_EQ(file["sortOrder"], 1);
    EXPECT_EQ(file["width"], 30);
    EXPECT_EQ(file["workflowState"], "draft");
    const std::string bytes = read_asset_file(state, get_json_str(file, "filePath"));
    EXPECT_EQ(image_media_type(bytes), "image/png");
    EXPECT_EQ(decode_image_limited(bytes, 600).height(), 20u);

    Json stored = work;
    stored.erase("assets");
    EXPECT_TRUE(json_equal(state.stored("generations"), Json::array({stored})));
    EXPECT_TRUE(json_equal(state.stored("assets"), work["assets"]));
    EXPECT_EQ(journal["outputs"][1]["savedAsset"]["filePath"], file["filePath"]);
}

TEST_F(Saving, AgainAddsOnlyWhatIsNew)
{
    Json journal = state.make_journal("r", {{"quantity", 2}});
    state.add_result(journal, 1, picture);
    save(journal, true);
    journal["historySaved"] = true;
    Json works = state.stored("generations"), files = state.stored("assets");
    EXPECT_EQ(works[0]["status"], "partial");
    works[0]["isFavorite"] = true;
    works.push_back({{"id", "later"}});
    state.put_history(works, files);

    const SharedWorks before = load_works(state);
    save(journal, true);
    EXPECT_EQ(load_works(state), before) << "written although nothing has changed";

    state.add_result(journal, 0, picture);
    const Json work = save(journal);
    EXPECT_EQ(work["status"], "success");
    EXPECT_EQ(work["isFavorite"], true);
    EXPECT_EQ(work["assets"].size(), 2u);
    EXPECT_EQ(state.stored("generations")[0]["id"], work["id"]);
    EXPECT_EQ(state.stored("assets").size(), 2u);

    state.put_history(Json::array(), Json::array());
    state.add_result(journal, 2, picture);
    EXPECT_EQ(refusal(journal), "404  生成历史已删除，不会重新创建");
    const std::filesystem::directory_iterator stored(state.data_root / "generated");
    EXPECT_EQ(std::distance(begin(stored), end(stored)), 2) << "nobody would find the third";
    journal["userId"] = "somebody";
    EXPECT_EQ(refusal(journal), "404  生成任务无权访问");
}

TEST_F(Saving, TellsHowCompleteTheWorkIs)
{
    const struct {
        Json quantity;
        int saved;
        Json errors;
        bool still_expected;
        const char* status;
    } cases[] = {
        {1, 1, Json::array(), false, "success"},
        {2, 1, Json::array(), false, "partial"},
        {1, 1, Json::array({"a"}), false, "partial"},
        {1, 1, Json::array(), true, "partial"},
        {2.5, 1, Json::array(), false, "success"},
        {nullptr, 1, Json::array(), false, "success"},
        {1, 0, Json::array({"a", 1, "b"}), false, "failed"},
        {1, 0, Json::array(), true, "partial"},
    };
    for (const auto& [quantity, saved, errors, still_expected, status] : cases) {
        Json journal = state.make_journal("r", {{"quantity", quantity}, {"errors", errors}});
        for (int i = 0; i < saved; ++i) state.add_result(journal, std::uint64_t(i), picture);
        const Json work = save(journal, still_expected);
        EXPECT_EQ(work["status"], status) << quantity << errors;
        if (errors.size() == 3) {
            EXPECT_EQ(work["errorMessage"], "a\nb");
        }
    }
}

TEST_F(Saving, KeepsVideosAsTheyCame)
{
    Json journal = state.make_journal("r", {{"mediaKind", "video"}, {"unitPriceYuan", -1}});
    state.add_result(journal, 1, "a video");
    const Json work = save(journal);
    const Json& file = work["assets"][0];
    EXPECT_EQ(file["sortOrder"], 3);
    EXPECT_EQ(file["mimeType"], "video/mp4");
    EXPECT_EQ(file["width"], nullptr);
    EXPECT_TRUE(get_json_str(file, "filePath").starts_with("videos/"));
    EXPECT_EQ(read_asset_file(state, get_json_str(file, "filePath")), "a video");
    EXPECT_FALSE(work.contains("unitPriceYuan"));
}

TEST_F(Saving, RejectsFalseCutoutsAndKeepsTheOthers)
{
    Json journal
        = state.make_journal("r", {{"quantity", 2}, {"nativeOptions", {{"imageOperation", "remove-bg"}}}});
    state.add_result(journal, 0, picture);
    state.add_result(journal, 1, encode_png(Image(4, 4, 0x11223344)));
    const Json work = save(journal);
    const std::string reason = "抠图结果没有透明像素，请换用支持透明背景的模型或线路";
    EXPECT_EQ(work["status"], "partial");
    EXPECT_EQ(work["errorMessage"], reason);
    EXPECT_EQ(work["assets"].size(), 1u);
    EXPECT_EQ(journal["outputs"][0]["cutoutRejected"], true);
    EXPECT_EQ(journal["outputs"][0]["pendingImageUrl"], nullptr);
    save(journal);
    EXPECT_EQ(journal["errors"], Json::array({reason}));
}

TEST_F(Saving, HidesNothingUnderTransparency)
{
    Image cutout(4, 4, 0x33669900);
    std::copy_n("\x11\x22\x33\x01", 4, cutout.at(2, 2));
    Json journal = state.make_journal("r", {{"nativeOptions", {{"imageOperation", "remove-bg"}}}});
    state.add_result(journal, 0, encode_png(cutout));
    const Json work = save(journal);
    const Image stored
        = decode_image_limited(read_asset_file(state, get_json_str(work["assets"][0], "filePath")));
    EXPECT_EQ(std::string(stored.at(0, 0), stored.at(0, 0) + 4), std::string("\xFF\xFF\xFF\0", 4));
    EXPECT_EQ(std::string(stored.at(2, 2), stored.at(2, 2) + 4), "\x11\x22\x33\x01");
}

TEST_F(Saving, AStoredResultThatIsNoPictureIsFetchedAgain)
{
    Json journal = state.make_journal("r", {{"quantity", 2}});
    state.add_result(journal, 0, "damaged");
    Json alone = journal;
    EXPECT_TRUE(refusal(alone).starts_with("400  "));
    EXPECT_TRUE(is_output_undelivered(state.stored_journal("r")["outputs"][0]));
    EXPECT_TRUE(state.stored("generations").empty());

    state.add_result(journal, 1, picture);
    const Json work = save(journal);
    EXPECT_EQ(work["status"], "partial");
    EXPECT_EQ(work["assets"].size(), 1u);
    EXPECT_TRUE(get_json_str(work, "errorMessage").starts_with("结果下载待恢复："));
    EXPECT_TRUE(is_output_undelivered(journal["outputs"][0]));

    journal["outputs"][0]["provisionalPath"] = "image-generation-journals/other.output-0.bin";
    EXPECT_EQ(refusal(journal), "400  恢复记录输出路径无效");
}

/// However often the work is asked for, and wherever the program was killed.
TEST_F(Saving, AMissingFileIsFetchedAgainAndTheOthersAreStoredOnce)
{
    for (const char* kind : {"image", "video"}) {
        Json journal = state.make_journal("r", {{"quantity", 2}, {"mediaKind", kind}});
        state.add_result(journal, 0, picture);
        state.add_result(journal, 1, picture);
        const Json before = journal;
        std::filesystem::remove(state.data_root / get_json_str(journal["outputs"][1], "provisionalPath"));
        const Json work = save(journal);
        EXPECT_EQ(work["status"], "partial");
        EXPECT_TRUE(is_output_undelivered(journal["outputs"][1]));

        Json again = before;
        save(again);
        EXPECT_EQ(again["outputs"][0]["savedAsset"]["filePath"], work["assets"][0]["filePath"]);
        const auto folder = state.data_root / get_json_str(work["assets"][0], "filePath");
        const std::filesystem::directory_iterator stored(folder.parent_path());
        EXPECT_EQ(std::distance(begin(stored), end(stored)), 1) << kind;
    }
}

TEST_F(Saving, AnEditWhoseSourceIsGoneStaysAsItCame)
{
    Json journal = state.make_journal("r",
        {{"localEdit", {{"x", 0}, {"y", 0}, {"width", 30}, {"height", 20}}},
            {"localSourcePath", "uploads/gone.png"}});
    state.add_result(journal, 0, picture);
    const SavedResults saved = save_recovered_outputs(state, journal, false);
    EXPECT_TRUE(saved.refusal.starts_with("原图无法读取，已保留生成结果，请在“历史记录”中查看"))
        << saved.refusal;
    EXPECT_EQ(saved.work["assets"].size(), 1u);
}

TEST_F(Saving, PutsTheAnswerToAPrecisionEditIntoItsSource)
{
    const Json canvas = state.put_canvas();
    const Json source = save_edit_asset(state, canvas, encode_png(Image(40, 40, 0xFF0000FF)), "image/png");
    Json journal = state.make_journal(new_uuid(), {{"aiCanvasId", canvas["id"]}});
    write_new_job_record(DataLock(state), "jobs",
        {{"canvasId", canvas["id"]}, {"requestId", journal["requestId"]}, {"ownerId", state.user},
            {"precisionEdit", true}, {"source", {{"assetId", source["id"]}}},
            {"precisionFrame",
                {{"x", 0}, {"y", 0}, {"width", 20}, {"height", 40}, {"outputWidth", 20},
                    {"outputHeight", 40}}}});

    Json misshapen = journal;
    state.add_result(journal, 0, encode_png(Image(20, 40, 0x00FF00FF)));
    const SavedResults saved = save_recovered_outputs(state, journal, false);
    EXPECT_EQ(saved.refusal, "");
    EXPECT_EQ(saved.work["assets"][0]["width"], 40);
    EXPECT_EQ(saved.work["assets"][0]["precisionComposite"], true);

    misshapen["generationId"] = new_uuid();
    state.add_result(misshapen, 0, encode_png(Image(40, 40, 0x00FF00FF)));
    const SavedResults kept = save_recovered_outputs(state, misshapen, false);
    EXPECT_EQ(kept.refusal, "模型回图比例不一致，已保留生成结果，请在历史中查看");
    EXPECT_EQ(kept.work["errorMessage"], kept.refusal);
    EXPECT_EQ(kept.work["assets"][0]["precisionComposite"], false);
}

TEST_F(Saving, PutsThePatchOfALocalEditIntoItsSource)
{
    const Json rect{{"x", 10}, {"y", 10}, {"width", 20}, {"height", 20}};
    save_work_file(state, "uploads/source.png", encode_png(Image(60, 40, 0xFF0000FF)));
    Json journal = state.make_journal("r",
        {{"localSourcePath", "uploads/source.png"},
            {"localEdit",
                {{"selection", rect}, {"context", rect}, {"sourceWidth", 60}, {"sourceHeight", 40},
                    {"featherPercent", 0.0}}},
            {"inputAssets",
                {{{"kind", "input"}, {"filePath", "uploads/source.png"}, {"mimeType", "image/png"},
                    {"sortOrder", 0}}}}});
    state.add_result(journal, 0, encode_png(Image(64, 64, 0x00FF00FF)));
    const Json work = save(journal);
    EXPECT_EQ(work["localEdit"]["version"], 1);
    ASSERT_EQ(work["assets"].size(), 3u);
    EXPECT_EQ(work["assets"][1]["kind"], "input"); // the patch alone
    EXPECT_EQ(work["assets"][1]["width"], 64);
    const Image edited
        = decode_image_limited(read_asset_file(state, get_json_str(work["assets"][2], "filePath")));
    ASSERT_EQ(edited.width(), 60u);
    EXPECT_EQ(edited.at(5, 5)[0], 255);
    EXPECT_EQ(edited.at(20, 20)[1], 255);

    journal["outputs"] = Json::array();
    journal["localEdit"].update({{"maskInpaint", true}});
    state.add_result(journal, 0, encode_png(Image(64, 32, 0x00FF00FF)));
    const SavedResults kept = save_recovered_outputs(state, journal, false);
    EXPECT_EQ(kept.refusal, "模型返回图与原裁剪图比例不一致，局部图仍保留在历史中");
    EXPECT_EQ(journal["outputs"][0]["savedAsset"]["width"], 64);
}

TEST_F(Saving, VideosGetTheirPosterOnce)
{
    Json journal = state.make_journal("r", {{"mediaKind", "video"}});
    state.add_result(journal, 0, "a video");
    const Json work = save(journal);
    const auto video = state.data_root / get_json_str(work["assets"][0], "filePath");
    save_video_poster_asset(state, video, picture);
    save_video_poster_asset(state, video, picture);
    save_video_poster_asset(state, state.data_root / "videos/other.mp4", picture);
    const Json files = state.stored("assets");
    ASSERT_EQ(files.size(), 2u);
    EXPECT_EQ(files[1]["sortOrder"], 0);
    EXPECT_EQ(files[1]["width"], 30);
    EXPECT_EQ(refusal_of([&] { save_video_poster_asset(state, "/elsewhere/a.mp4", picture); }),
        "404  视频路径无效");

    Json works = state.stored("generations");
    works[0]["historyDeleted"] = true;
    state.put_history(works, Json::array({files[0]}));
    save_video_poster_asset(state, video, picture);
    EXPECT_EQ(state.stored("assets").size(), 1u);
}

}
