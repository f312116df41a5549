#include "generation/edit_inputs.h"

#include <gtest/gtest.h>

#include "base/hash.h"
#include "base/ids.h"
#include "generation/references.h"
#include "image/decode.h"
#include "image/encode.h"
#include "records/canvas_assets.h"
#include "records/jobs.h"
#include "store/data_folder.h"
#include "store/digests.h"
#include "support/canvas.h"
#include "support/refusal.h"
#include "support/route.h"

namespace {

/// A canvas with one picture, and an order that belongs to a job on it.
class EditInputs : public testing::Test {
protected:
    void edit(const Image& source, Json job)
    {
        const Json canvas = state.put_canvas();
        const Json asset = store_canvas_asset(state, canvas, encode_png(source), "image/png");
        job["source"]["assetId"] = asset["id"];
        job.update(
            {{"canvasId", canvas["id"]}, {"requestId", request}, {"ownerId", state.user}, {"modelId", "m"}});
        write_new_job_record(DataLock(state), "jobs", job);
        order.canvas_job = std::move(job);
    }

    void prepare() { prepare_edit_inputs(state, order, journal); }

    static Image decode(const FormFilePart& file)
    {
        EXPECT_EQ(file.content_type, "image/png");
        return decode_image_limited(*file.bytes);
    }

    static std::string colour(const Image& image, std::uint32_t x, std::uint32_t y)
    {
        return to_hex({reinterpret_cast<const char*>(image.at(x, y)), 4});
    }

    CanvasState state;
    const std::string request = new_uuid();
    GenerationOrder order{.user_id = state.user,
        .request_id = request,
        .model_id = "m",
        .route = make_route("https://a.test"),
        .prompt = "加上大海"};
    Json journal{{"key", "k"}, {"prompt", order.prompt}, {"inputAssets", Json::array()}};
};

TEST_F(EditInputs, SharesTheBytesOfAPictureThatWasReadHere)
{
    const std::string photo = encode_png(Image(20, 10, 0x336699FF));
    const auto stored
        = canvas_asset_path(state, store_canvas_asset(state, state.put_canvas(), photo, "image/png"));
    state.shared<DigestTable>().digest(stored);
    const auto save = [&](const std::string& bytes) {
        return data_path(state, get_json_str(save_uploaded_input(state, make_file(bytes), 0), "filePath"));
    };
    const auto links = [](const auto& path) { return std::filesystem::hard_link_count(path); };
    EXPECT_EQ(file_text(save(photo)), photo);
    EXPECT_EQ(links(save(photo)), 3u);
    std::filesystem::remove(stored);
    EXPECT_EQ(file_text(save(photo)), photo);

    EXPECT_EQ(links(save("drawn by the page")), 1u);
    EXPECT_EQ(links(save("drawn by the page")), 2u) << "as when an order is repeated";
}

TEST_F(EditInputs, OutpaintingSendsTheSourceInAWhiteFrame)
{
    edit(Image(100, 80, 0x00000080), {{"outpaint", {{"left", 10}, {"top", 0}, {"right", 0}, {"bottom", 5}}}});
    order.files.references = {make_file("other")};
    prepare();
    ASSERT_EQ(order.files.references.size(), 2u);
    const Image frame = decode(order.files.references[0]);
    EXPECT_EQ(frame.width(), 110u);
    EXPECT_EQ(frame.height(), 85u);
    EXPECT_EQ(colour(frame, 9, 0), "ffffffff");
    EXPECT_EQ(colour(frame, 10, 0), "7f7f7fff") << "half black over white";
    EXPECT_EQ(colour(frame, 10, 80), "ffffffff");
    EXPECT_EQ(journal["nativeOutputSize"], "110x85");
    EXPECT_EQ(journal["prompt"],
        "请仅填充新增区域，保留原图内容。目标画幅 110x85；原图位于 x=10,y=0,width=100,height=80。加上大海");

    order.canvas_job["outpaint"]["left"] = order.canvas_job["outpaint"]["bottom"] = 0;
    EXPECT_EQ(refusal_of([&] { prepare(); }), "400  请先扩展至少一边，单边最多 4096 像素");
}

TEST_F(EditInputs, PrecisionEditSendsTheSourceWithItsMask)
{
    edit(Image(40, 30, 0x336699FF),
        {{"precisionEdit", true},
            {"source", {{"selection", {{"x", 10}, {"y", 5}, {"width", 20}, {"height", 16}}}}}});
    order.files.references = {make_file("replaced"), make_file("second")};
    order.files.mask = make_file("replaced");
    prepare();
    EXPECT_EQ(colour(decode(order.files.references[0]), 0, 0), "336699ff");
    EXPECT_EQ(*order.files.references[1].bytes, "second");
    const Image mask = decode(*order.files.mask);
    EXPECT_EQ(colour(mask, 10, 5), "ffffff00");
    EXPECT_EQ(colour(mask, 9, 5), "ffffffff");

    const Json job = load_canvas_job(state, get_json_str(order.canvas_job, "canvasId"), request);
    EXPECT_EQ(job["nativePrecisionCoverage"], true);
    EXPECT_EQ(job["precisionFrame"],
        Json({{"x", 0}, {"y", 0}, {"width", 40}, {"height", 30}, {"sourceWidth", 40}, {"sourceHeight", 30},
            {"outputWidth", 40}, {"outputHeight", 30}, {"version", 3}, {"nativeMask", true}}));
    EXPECT_EQ(journal["nativeOutputSize"], "40x30");
    const std::string& sent = get_json_str(journal["precisionDiagnosticInput"], "path");
    EXPECT_EQ(sent, "image-generation-journals/k.precision-input.bin");
    EXPECT_EQ(file_text(state.data_root / sent), *order.files.references[0].bytes);

    order.route.protocol = "google-v1beta-image";
    prepare();
    EXPECT_EQ(order.canvas_job["precisionFrame"]["nativeMask"], false);
}

TEST_F(EditInputs, LocalEditSendsWhatIsAroundTheSelection)
{
    Image source(2000, 1000, 0x336699FF);
    source.at(380, 180)[0] = 0;
    const FormFilePart whole = make_file(encode_png(source), "image/png", "a.png");
    const auto rect = [](int x, int y, int width, int height) {
        return Json{{"x", x}, {"y", y}, {"width", width}, {"height", height}};
    };
    const struct {
        Json selection, context;
    } cases[] = {
        {rect(10, 10, 100, 50), rect(0, 0, 174, 124)},
        {rect(1900, 900, 100, 100), rect(1836, 836, 164, 164)},
        {rect(500, 300, 1000, 400), rect(380, 180, 1240, 640)},
    };
    for (const auto& [selection, context] : cases) {
        order.local_edit = {{"selection", selection}, {"sketch", 1}};
        order.files.references = {whole, make_file("second")};
        prepare();
        EXPECT_EQ(journal["localEdit"],
            Json({{"selection", selection}, {"sketch", 1}, {"context", context}, {"sourceWidth", 2000},
                {"sourceHeight", 1000}, {"state", "generated"}, {"featherPercent", 5}}));
        const Image sent = decode(order.files.references[0]);
        EXPECT_EQ(sent.width(), context["width"]);
        EXPECT_EQ(sent.height(), context["height"]);
    }
    EXPECT_EQ(decode(order.files.references[0]).at(0, 0)[0], 0);
    ASSERT_EQ(journal["inputAssets"].size(), 1u);
    EXPECT_EQ(journal["localSourcePath"], journal["inputAssets"][0]["filePath"]);
    EXPECT_EQ(file_text(state.data_root / get_json_str(journal, "localSourcePath")), *whole.bytes);

    order.quantity = 2;
    EXPECT_EQ(refusal_of([&] { prepare(); }), "400  局部修改需要原图和单个生成结果");
}

}
