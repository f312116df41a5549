#include "results/download.h"

#include <thread>

#include <gtest/gtest.h>

#include "base/hash.h"
#include "base/time.h"
#include "image/decode.h"
#include "image/encode.h"
#include "records/costs.h"
#include "records/journals.h"
#include "results/progress.h"
#include "support/media.h"
#include "support/refusal.h"
#include "support/server.h"
#include "support/slow_download.h"
#include "support/state.h"

namespace {

const std::string picture = encode_png(Image(3, 2, 0x336699FF));

class Downloads : public testing::Test {
protected:
    void download(const std::string& reference, std::uint64_t index = 0)
    {
        note_results(state, journal, {reference}, index);
        unusable = fetch_results(state, journal);
    }

    /// The journal on disk, which must be the one in memory.
    Json stored()
    {
        const Json found = *load_generation_journal(state, "u", "r");
        EXPECT_TRUE(json_equal(found, journal));
        return found;
    }

    TestState state;
    std::map<std::uint64_t, std::string> unusable;
    const std::string key = hash_id_pair("u", "r");
    Json journal{{"version", 1}, {"key", key}, {"userId", "u"}, {"requestId", "r"},
        {"generationId", "0b6f2c1e-3a4d-4f5b-8c7d-9e0f1a2b3c4d"}, {"submittedAt", format_now_rfc3339()},
        {"mediaKind", "image"}, {"errors", Json::array()}, {"tasks", Json::array()},
        {"outputs", Json::array()}};
};

TEST_F(Downloads, ComeToLieBesideTheJournal)
{
    support::AiServices services;
    services.answer({{"path", "/a.png"}, {"base64", base64_encode(picture)}});
    download(services.origin() + "/a.png");
    const std::string other = encode_png(Image(2, 2, 0xFF));
    const std::string data_url = "data:image/png;base64," + base64_encode(other);
    download(data_url, 3);

    const std::string stem = "image-generation-journals/" + key + ".output-";
    EXPECT_TRUE(json_equal(stored()["outputs"],
        {{{"index", 0u}, {"latencyMs", 0}, {"pendingImageUrl", services.origin() + "/a.png"},
             {"provisionalPath", stem + "0.bin"}, {"digest", sha256_hex(picture)}},
            {{"index", 3u}, {"latencyMs", 0}, {"pendingImageUrl", data_url},
                {"provisionalPath", stem + "3.bin"}, {"digest", sha256_hex(other)}}}));
    EXPECT_EQ(file_text(state.data_root / (stem + "0.bin")), picture);
    EXPECT_EQ(file_text(state.data_root / (stem + "3.bin")), other);
    EXPECT_FALSE(find_download_progress(state, key));

    download("https://elsewhere.test/", 0); // it is there already
    EXPECT_EQ(services.requests().size(), 1u);
    EXPECT_EQ(stored()["errors"], Json::array());
}

/// Relays that sell by chat add a link to download what the text shows.
TEST_F(Downloads, OfTheSameFileInOneAnswerCountOnce)
{
    support::AiServices services;
    for (const char* kind : {"image", "video"}) {
        const std::string file = kind == std::string("image") ? picture : "a film";
        for (const char* path : {"/1", "/download/1", "/2", "/again"})
            services.answer({{"path", path}, {"base64", base64_encode(file)}});
        journal.update({{"mediaKind", kind}, {"quantity", 2}, {"unitPriceYuan", 0.5}});
        journal["outputs"] = Json::array();
        const auto fetch = [&](std::vector<std::string> paths, std::uint64_t submission) {
            for (std::string& path : paths) path = services.origin() + path;
            note_results(state, journal, paths, submission);
            fetch_results(state, journal);
        };
        const auto count = [&](bool (*matches)(const Json&)) {
            return std::ranges::count_if(stored()["outputs"], matches);
        };
        fetch({"/1", "/download/1"}, 0);
        fetch({"/2"}, 1);
        EXPECT_EQ(count(is_output_delivered), 2) << "the second order was paid, whatever came of it";
        EXPECT_EQ(count(is_left_out), 1);
        EXPECT_EQ(estimate_cost(journal), 1.0);

        // A file that got lost is no copy of itself.
        journal["outputs"][0].erase("provisionalPath");
        journal["outputs"][0]["pendingImageUrl"] = services.origin() + "/again";
        fetch_results(state, journal);
        EXPECT_EQ(count(is_output_delivered), 2);
    }
}

TEST_F(Downloads, ThatFailWaitForTheRecovery)
{
    support::AiServices services;
    services.answer({{"path", "/gone"}, {"status", 404}, {"times", 2}});
    services.answer({{"path", "/half"}, {"base64", base64_encode(picture)}, {"breaksOff", true}});
    const struct {
        std::string reference, message;
    } cases[] = {
        {services.origin() + "/gone", "结果下载失败，已保留原任务供恢复"},
        {services.origin() + "/gone", "结果下载失败，已保留原任务供恢复"}, // noted once
        {services.origin() + "/half", "结果下载中断，已保留原任务供恢复"},
        {"ftp://a.test/b", "结果地址无效"},
        {"https://me:secret@a.test/b", "结果地址无效"},
        {"data:image/png,abc", "结果数据超过限制"},
        {"data:image/png;base64,a b=", "结果 Base64 无效"},
    };
    Json errors = Json::array();
    for (const auto& [reference, message] : cases) {
        download(reference);
        const Json text = "结果下载待恢复：" + message;
        if (!is_json_value_in_list(text, errors)) errors.push_back(text);
        EXPECT_EQ(stored()["errors"], errors);
        ASSERT_EQ(journal["outputs"].size(), 1u);
        EXPECT_TRUE(is_output_undelivered(journal["outputs"][0])) << reference;
    }
    EXPECT_EQ(errors.size(), 5u);
}

TEST_F(Downloads, RefuseWhatIsNoPictureUnlessItIsAVideo)
{
    const std::string reference = "data:image/png;base64," + base64_encode("no picture");
    download(reference);
    EXPECT_EQ(unusable.size(), 1u);
    EXPECT_EQ(stored()["errors"], Json::array());
    EXPECT_TRUE(is_output_undelivered(journal["outputs"][0]));

    journal["mediaKind"] = "video";
    download(reference);
    EXPECT_TRUE(stored()["outputs"][0]["provisionalPath"].is_string());

    journal["outputs"] = nullptr;
    EXPECT_EQ(refusal_of([&] { download(reference); }), "400  恢复记录输出无效");
}

TEST_F(Downloads, OfAPictureInAvifBecomeOneThatTheProgramReads)
{
    support::install_media_tools(state);
    const std::string avif = support::make_media(
        "-f lavfi -i color=c=red:s=64x48 -frames:v 1 -c:v libaom-av1 -still-picture 1", "a.avif");
    download("data:image/png;base64," + base64_encode(avif));
    EXPECT_TRUE(unusable.empty());
    const std::string stored_png
        = file_text(state.data_root / get_json_str(stored()["outputs"][0], "provisionalPath"));
    const Image red = decode_image_limited(stored_png, 10'000);
    EXPECT_EQ(red.width(), 64u);
    EXPECT_GT(red.at(9, 9)[0], 240);
    EXPECT_LT(red.at(9, 9)[1], 20);
}

TEST_F(Downloads, ShowHowFarTheyAre)
{
    const auto wait_for = [&](const char* name, const Json& value) {
        for (int i = 0; i < 1000; ++i) {
            const auto progress = find_download_progress(state, key);
            if (progress && (*progress)[name] == value) return *progress;
            std::this_thread::sleep_for(std::chrono::milliseconds(5));
        }
        ADD_FAILURE() << name << " never becomes " << value;
        return Json();
    };
    support::SlowDownload file(picture.size());
    std::jthread download_thread([&] { download(file.url); });
    Json progress = wait_for("phase", "downloading");
    EXPECT_EQ(progress["totalBytes"], nullptr);
    file.send(picture.substr(0, 10));
    progress = wait_for("receivedBytes", 10);
    EXPECT_EQ(progress["totalBytes"], picture.size());

    std::this_thread::sleep_for(std::chrono::milliseconds(300));
    file.send(picture.substr(10, 20));
    EXPECT_GT(wait_for("receivedBytes", 30)["bytesPerSecond"], 0);
    std::this_thread::sleep_for(std::chrono::milliseconds(2001));
    EXPECT_EQ(wait_for("receivedBytes", 30)["bytesPerSecond"], 0);

    file.send(picture.substr(30));
    download_thread.join();
    EXPECT_FALSE(find_download_progress(state, key));
    EXPECT_TRUE(stored()["outputs"][0]["provisionalPath"].is_string());
}

TEST(OutputNumbers, NeverMeet)
{
    std::set<std::uint64_t> numbers;
    for (std::uint64_t submission = 0; submission < 3; ++submission) {
        for (std::uint64_t k = 0; k < 5; ++k) numbers.insert(output_number({{"quantity", 3}}, submission, k));
    }
    EXPECT_EQ(numbers.size(), 15u);
    for (const Json& quantity : {Json(1), Json(0), Json("3"), Json(2.5)}) {
        EXPECT_EQ(output_number({{"quantity", quantity}}, 1, 2), 3u) << quantity;
    }
}

TEST(HostedBilling, CountsEachTransactionOnce)
{
    Json journal = Json::object();
    const auto merge
        = [&](Json billing) { merge_hosted_billing(journal, {{"_billing", std::move(billing)}}); };
    merge({{"ledgerTxId", "7"}, {"costCents", 3}});
    merge({{"ledgerTxId", "7"}, {"costCents", 3}});
    merge({{"ledgerTxId", "8"}, {"costCents", UINT64_MAX}, {"costPoints", 2}});
    merge({{"costCents", 5}});
    EXPECT_TRUE(json_equal(
        journal, {{"ledgerTxId", "7,8"}, {"costCents", UINT64_MAX}, {"costPoints", std::uint64_t(2)}}))
        << journal;
}

}
