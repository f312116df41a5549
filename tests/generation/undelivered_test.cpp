/*
 * Covers image addresses that were recorded but not yet downloaded: listing them, fetching one by
 * its index, and warning about those that would go with a canvas. The record is a plain list of
 * addresses, so the places they belong to are worked out from the quantity of the work and the
 * places its stored assets already take.
 */
#include <gtest/gtest.h>

#include "generation/handlers.h"
#include "image/decode.h"
#include "image/encode.h"
#include "support/journals.h"
#include "support/json_request.h"
#include "support/refusal.h"
#include "support/server.h"

namespace {

class PendingDownloads : public testing::Test {
protected:
    // Three pictures were ordered and place 1 is taken, which leaves places 0 and 2 free.
    PendingDownloads() { put_work({{"quantity", 3}}, {1}); }

    // Lays the changes over a default work and stores one output asset for each taken place.
    void put_work(const Json& changes, const std::vector<int>& taken)
    {
        Json work{{"id", generation}, {"userId", state.user}, {"modelId", "painter"},
            {"createdAt", "2025-01-01T00:00:00.000Z"}};
        work.update(changes);
        Json assets = Json::array();
        for (const int place : taken)
            assets.push_back(
                {{"id", new_uuid()}, {"generationId", generation}, {"kind", "output"}, {"sortOrder", place}});
        state.put_history(Json::array({work}), assets);
    }

    void put_record(const Json& urls)
    {
        write_json_file(state.data_root / ("pending-image-downloads/" + generation + ".json"), urls);
    }

    Json list()
    {
        const auto request = support::make_request("GET", "/", {}, {}, {{"id", generation}});
        return support::json_of(handle_pending_downloads_list(state, request))["urls"];
    }

    // Takes the index as Json so that a test can also send a number of the wrong kind.
    http::Response retry(const Json& index)
    {
        return handle_pending_downloads_retry(
            state, support::make_json_request({{"index", index}}, {{"id", generation}}));
    }

    std::string refusal(const Json& index)
    {
        return refusal_of([&] { retry(index); });
    }

    JournalState state;
    const std::string generation = new_uuid();
};

TEST_F(PendingDownloads, OfOlderWorksAreFetchedIntoTheirFreePlaces)
{
    support::AiServices services;
    // The stored addresses must be of the secure kind; the journal made from them is then led elsewhere.
    put_record({"https://a.test/0", "https://a.test/2"});
    EXPECT_EQ(list().size(), 2u);
    // Two addresses are listed, so 1 would be in range, but 1.0 is a floating-point number and is
    // refused.
    EXPECT_EQ(refusal(1.0), "400  图片不存在");
    Json journal = state.stored_journal("download-recovery:" + generation);
    // The two addresses go to the free places in order: the first to 0, the second to 2, skipping
    // the taken 1.
    EXPECT_EQ(journal["outputs"][1]["index"], 0);
    EXPECT_EQ(journal["outputs"][2]["index"], 2);
    for (int i : {1, 2})
        journal["outputs"][i]["pendingImageUrl"] = services.origin() + "/" + std::to_string(i);
    save_generation_journal(state, journal);
    services.answer({{"path", "/1"}, {"status", 500}});
    services.answer({{"path", "/2"}, {"base64", base64_encode(encode_jpeg(Image(3, 2, 0xFF), 90))}});

    // The index counts within the pending list, so 1 means the address ending in "/2". The JPEG it
    // serves comes back as a PNG.
    const http::Response picture = retry(1);
    EXPECT_EQ(picture.headers.get("content-type"), "image/png");
    EXPECT_EQ(decode_image_limited(std::get<std::string>(picture.body), 6).width(), 3u);
    EXPECT_EQ(list(), Json::array({services.origin() + "/1"}));
    // The record file must shrink together with the list, or the fetched picture would be offered
    // again.
    EXPECT_EQ(
        parse_json(file_text(state.data_root / ("pending-image-downloads/" + generation + ".json"))), list());
    EXPECT_EQ(state.stored("assets").size(), 2u);

    services.answer({{"path", "/1"}, {"status", 500}});
    // The remaining address has moved up to index 0. A failed download keeps it for a later try.
    EXPECT_EQ(refusal(0), "502  恢复下载暂未完成，已保留原结果，请稍后重试");
}

TEST_F(PendingDownloads, AreToldOfTheCanvasWithWhichTheyWouldGo)
{
    // One place of two is taken, so the single address fits the one left.
    put_work({{"quantity", 2}, {"status", "partial"}}, {0});
    put_record(Json::array({"https://a.test/1"}));
    const Json canvas = state.put_canvas({{"generationIds", {generation}}});
    const auto list_of_canvas = [&] {
        const auto request = support::make_request("GET", "/", {}, {}, {{"id", canvas["id"]}});
        return support::json_of(handle_canvas_pending_downloads(state, request))["urls"];
    };
    EXPECT_EQ(list_of_canvas(), Json::array({"https://a.test/1"}));
    // A second canvas now holds the same generation, so the address would no longer go with the
    // first one.
    state.put_canvas({{"generationIds", {generation}}});
    EXPECT_EQ(list_of_canvas(), Json::array());
}

TEST_F(PendingDownloads, AreRefusedWhenTheyDoNotFit)
{
    EXPECT_EQ(list(), Json::array());
    EXPECT_EQ(refusal(0), "404  待恢复记录不存在");
    put_record(Json::array({"http://a.test/0"}));
    EXPECT_EQ(refusal(0), "400  待下载图片地址无效");
    // Three addresses for two free places cannot be matched, so the retry is refused and the
    // record is kept.
    put_record({"https://a.test/0", "https://a.test/1", "https://a.test/2"});
    EXPECT_EQ(refusal(0), "409  待下载图片数量与历史记录不一致，原地址已保留");
    // A fractional quantity gives no usable number of places, even with a single address waiting.
    put_work({{"quantity", 2.5}}, {0});
    put_record(Json::array({"https://a.test/0"}));
    EXPECT_EQ(refusal(0), "409  待下载图片数量与历史记录不一致，原地址已保留");
    // None of these refusals may leave a journal behind.
    EXPECT_FALSE(std::filesystem::exists(state.data_root / "image-generation-journals"));
}

}
