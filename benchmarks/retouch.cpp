#include <cmath>
#include <random>

#include <benchmark/benchmark.h>

#include "image/blur.h"
#include "image/decode.h"
#include "image/draw.h"
#include "image/encode.h"
#include "measure.h"
#include "pictures.h"
#include "retouch/blend.h"
#include "retouch/magic_wand.h"
#include "retouch/outpaint_align.h"
#include "retouch/patch.h"
#include "retouch/selection.h"

/// The largest edits that the program accepts, most of them on 80 million pixels.

namespace {

Json rect(std::uint32_t x, std::uint32_t y, std::uint32_t width, std::uint32_t height)
{
    return {{"x", x}, {"y", y}, {"width", width}, {"height", height}};
}

/// 100 paths of 3,000 points that wander through the picture like a hand, or jump about at random.
Json mask_paths(const char* shape, bool wander)
{
    std::mt19937 random(5);
    std::uniform_real_distribution<double> turn(-0.3, 0.3), x(0, 10'000), y(0, 8'000);
    Json paths = Json::array();
    for (int i = 0; i < 100; ++i) {
        Json points = Json::array();
        double angle = i, px = x(random), py = y(random);
        for (int k = 0; k < 3000; ++k) {
            angle += turn(random);
            px = wander ? std::clamp(px + 12 * std::cos(angle), 0.0, 10'000.0) : x(random);
            py = wander ? std::clamp(py + 12 * std::sin(angle), 0.0, 8'000.0) : y(random);
            points.push_back({{"x", px}, {"y", py}});
        }
        paths.push_back(
            {{"points", points}, {"shape", shape}, {"size", 100}, {"mode", i % 5 ? "add" : "subtract"}});
    }
    return {{"selection", rect(0, 0, 1, 1)}, {"selectionBase", "empty"}, {"maskPaths", paths}};
}

void selection(benchmark::State& state, const char* shape, bool wander)
{
    const Json spec = mask_paths(shape, wander);
    const PeakMemory memory(state);
    for (auto _ : state) benchmark::DoNotOptimize(build_selection_mask(spec, 10'000, 8'000).values.data());
}
BENCHMARK_CAPTURE(selection, polygons, "polygon", true)->Apply(in_parallel);
BENCHMARK_CAPTURE(selection, random_polygons, "polygon", false)->Apply(in_parallel);
BENCHMARK_CAPTURE(selection, strokes, "brush", true)->Apply(in_parallel);

void feather(benchmark::State& state, const char* shape)
{
    const SelectionMask mask = build_selection_mask(mask_paths(shape, true), 10'000, 8'000);
    const PeakMemory memory(state);
    for (auto _ : state) {
        SelectionMask soft = mask;
        blur(soft, 64);
    }
}
BENCHMARK_CAPTURE(feather, strokes_everywhere, "brush")->Apply(in_parallel);

void feather_rectangle(benchmark::State& state)
{
    SelectionMask mask(10'000, 8'000);
    for (std::uint32_t y = 2000; y < 6000; ++y) std::fill_n(mask.row(y) + 2000, 6000, std::uint8_t(255));
    const PeakMemory memory(state);
    for (auto _ : state) {
        SelectionMask soft = mask;
        blur(soft, 64);
    }
}
BENCHMARK(feather_rectangle)->Apply(in_parallel);

void magic_wand(benchmark::State& state)
{
    const Image image(6'000, 4'000, 0x336699FF);
    const PeakMemory memory(state);
    for (auto _ : state) {
        benchmark::DoNotOptimize(
            magic_wand_fill(image, 3000, 2000, 0, false, SelectionMask(6'000, 4'000)).values.data());
    }
}
BENCHMARK(magic_wand)->Apply(in_parallel);

/// A source of `width` × `height` in a frame with a margin on every side, moved and darkened by the model.
void outpaint(benchmark::State& state, std::uint32_t width, std::uint32_t height, std::uint32_t margin)
{
    const Image whole = photograph(width + 2 * margin, height + 2 * margin);
    const std::string source = encode_png(crop(whole, margin, margin, width, height));
    const std::string answer
        = encode_png(resample(crop(whole, 30, 20, whole.width() - 60, whole.height() - 40), whole.width() / 2,
            whole.height() / 2, Filter::lanczos3));
    const Json options = {{"left", margin}, {"right", margin}, {"top", margin}, {"bottom", margin}};
    const PeakMemory memory(state);
    for (auto _ : state) {
        benchmark::DoNotOptimize(align_outpaint_result(source, answer, options, nullptr, true).size());
    }
}
BENCHMARK_CAPTURE(outpaint, 24_in_30_megapixels, 6'000, 4'000, 290)->Apply(in_parallel);
BENCHMARK_CAPTURE(outpaint, 80_megapixels, 9'000, 7'000, 480)->Apply(in_parallel);

void paste_20_patches(benchmark::State& state)
{
    const std::string source = encode_png(photograph(10'000, 8'000));
    const Image patch = photograph(1'024, 1'024);
    const PeakMemory memory(state);
    for (auto _ : state) {
        Image image = decode_image_limited(source);
        for (std::uint32_t i = 0; i < 20; ++i) {
            const Json area = rect(i * 400, i * 300, 1500, 1500);
            const Json record
                = {{"selection", area}, {"context", area}, {"sourceWidth", 10'000}, {"sourceHeight", 8'000}};
            composite_local_edit_patch(image, patch, record, {{"colorMatch", {{"enabled", true}}}});
        }
        benchmark::DoNotOptimize(encode_png(image).size());
    }
}
BENCHMARK(paste_20_patches)->Apply(in_parallel);

void mask_composite(benchmark::State& state)
{
    const std::string source = encode_png(photograph(10'000, 8'000));
    const std::string result = encode_png(Image(10'000, 8'000, 0x336699FF));
    const Json mask = {{"selection", rect(2000, 2000, 6000, 4000)}, {"featherPx", 20}};
    const PeakMemory memory(state);
    for (auto _ : state) {
        benchmark::DoNotOptimize(
            encode_png(blend_result_through_selection(source, result, mask, std::nullopt)).size());
    }
}
BENCHMARK(mask_composite)->Apply(in_parallel);

}
