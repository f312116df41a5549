#include "retouch/precision_edit.h"

#include <array>
#include <map>

#include <gtest/gtest.h>

#include "image/decode.h"
#include "image/encode.h"
#include "retouch/shape_error.h"
#include "support/errors.h"

namespace {

using Assets = std::map<std::string, std::string>;

AssetReader reader(const Assets& assets)
{
    return [&assets](const std::string& id) {
        const auto asset = assets.find(id);
        if (asset == assets.end()) throw make_not_found_error("素材不存在");
        return asset->second;
    };
}

Json rect(int x, int y, int width, int height)
{
    return {{"x", x}, {"y", y}, {"width", width}, {"height", height}};
}

/// A job on a source of 40 × 40 whose frame of 20 × 20 at (10, 10) was sent at twice its size.
Json job(Json source = Json::object())
{
    source["assetId"] = "source";
    Json frame = rect(10, 10, 20, 20);
    frame.update({{"outputWidth", 40}, {"outputHeight", 40}});
    return {{"source", source}, {"precisionFrame", frame}};
}

TEST(PrecisionEdit, DrawsTheAnswerOverItsFrame)
{
    const Assets assets = {{"source", encode_png(Image(40, 40, 0x646464FF))}};
    Image answer(40, 40, 0xC8C8C8FF);
    for (std::uint32_t y = 0; y < 40; ++y)
        std::fill_n(answer.row(y), 20 * 4, std::uint8_t(0)); // left half clear
    const auto paste = [&](const Json& value) {
        return decode_image_limited(paste_back_precision_edit(reader(assets), value, encode_png(answer)));
    };
    const auto values = [](const Image& image, std::uint32_t y) {
        return std::array<int, 4>{
            image.at(5, y)[0], image.at(12, y)[0], image.at(27, y)[0], image.at(35, y)[0]};
    };
    EXPECT_EQ(values(paste(job()), 20), (std::array{100, 100, 200, 100}));
    EXPECT_EQ(values(paste(job()), 5), (std::array{100, 100, 100, 100}));
    Json moved = job();
    moved["precisionFrame"]["x"] = -15;
    moved["precisionFrame"]["y"] = 2.5; // no whole number
    EXPECT_EQ(paste(moved).at(2, 3)[0], 200);

    // Only the selection takes the edit, and its edge softens outwards.
    Json masked = job({{"selection", rect(24, 0, 16, 40)}, {"featherPx", 0.2}});
    masked["nativePrecisionCoverage"] = true;
    const Image sharp = paste(masked);
    EXPECT_EQ(sharp.at(23, 20)[0], 100);
    EXPECT_EQ(sharp.at(24, 20)[0], 200);
    masked.erase("nativePrecisionCoverage");
    masked["precisionFrame"]["version"] = 2;
    masked["source"]["featherPx"] = 2;
    const Image soft = paste(masked);
    EXPECT_GT(soft.at(23, 20)[0], 120);
    EXPECT_LT(soft.at(23, 20)[0], 180);
    EXPECT_EQ(soft.at(24, 20)[0], 200);
}

TEST(PrecisionEdit, RefusesWhatDoesNotFit)
{
    const Assets assets = {{"source", encode_png(Image(40, 40, 0x646464FF))}};
    const std::string square = encode_png(Image(40, 40, 0)), high = encode_png(Image(40, 41, 0));
    const auto paste = [&](const Json& value, const std::string& answer) {
        return error_of([&] { paste_back_precision_edit(reader(assets), value, answer); });
    };
    EXPECT_EQ(paste(job(), high), "模型回图比例不一致，已保留生成结果，请在历史中查看");
    EXPECT_THROW(paste_back_precision_edit(reader(assets), job(), high), ResultShapeError);
    Json empty = job(), native = job(), nameless = job();
    empty["precisionFrame"]["width"] = 0;
    native["precisionFrame"]["nativeMask"] = true;
    nameless["source"].erase("assetId");
    EXPECT_EQ(paste(empty, square), "精准编辑回贴尺寸无效");
    EXPECT_EQ(paste(native, square), "精准编辑蒙版尺寸与原图不一致");
    EXPECT_EQ(paste(nameless, square), "参数 assetId 无效");
}

TEST(PrecisionEdit, MaskUnitesSelectionAndRegions)
{
    Image region(20, 20, 0xFFFFFF00);
    region.at(3, 3)[3] = 90;
    const Assets assets = {{"region", encode_png(region)}, {"small", encode_png(Image(19, 20, 0xFF))},
        {"raster", encode_png(region)}};
    const auto mask
        = [&](const Json& request) { return build_local_edit_mask(reader(assets), request, 20, 20); };
    const Json regions = {{{"maskAssetId", "region"}}};
    const Json corner = {{"selection", rect(0, 0, 5, 1)}, {"editRegions", regions}, {"featherPx", 30}};

    EXPECT_EQ(mask({{"editRegions", Json::array()}}).row(19)[19], 255);
    EXPECT_EQ(mask({{"editRegions", regions}}).row(3)[3], 90);
    EXPECT_EQ(mask({{"editRegions", regions}}).row(0)[0], 0);
    EXPECT_EQ(mask(corner).row(0)[4], 255);
    EXPECT_EQ(mask(corner).row(0)[5], 0); // never feathered
    EXPECT_EQ(mask(corner).row(3)[3], 90);
    EXPECT_EQ(mask({{"selection", rect(0, 0, 1, 1)}, {"rasterMaskAssetId", "raster"}}).row(3)[3], 90);

    const auto refusal = [&](const Json& request) { return error_of([&] { mask(request); }); };
    EXPECT_EQ(refusal({{"editRegions", {{{"maskAssetId", "small"}}}}}), "对象遮罩与原图尺寸不一致");
    EXPECT_EQ(refusal({{"editRegions", {nullptr}}}), "参数 maskAssetId 无效");
    EXPECT_EQ(
        refusal({{"selection", rect(0, 0, 1, 1)}, {"selectionBase", "empty"}}), "请先点选内容或绘制修改范围");
    EXPECT_EQ(refusal({{"selection", rect(0, 0, 1, 1)}, {"rasterMaskAssetId", "gone"}}), "素材不存在");
}

}
