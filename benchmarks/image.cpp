#include <benchmark/benchmark.h>

#include "image/decode.h"
#include "image/encode.h"
#include "measure.h"
#include "pictures.h"

/// Reading, writing and resizing the largest pictures that the program accepts: 80 million pixels.

namespace {

const Image& large()
{
    static const Image picture = photograph(10'000, 8'000);
    return picture;
}

void encode_png(benchmark::State& state)
{
    large();
    const PeakMemory memory(state);
    for (auto _ : state) {
        const std::string png = encode_png(large(), int(state.range(0)));
        state.counters["MB"] = double(png.size()) / 1e6;
    }
}
BENCHMARK(encode_png)->Arg(fast_png_level)->Arg(2)->Apply(in_parallel);

void decode(benchmark::State& state, std::string (*encode)(const Image&))
{
    const std::string bytes = encode(large());
    const PeakMemory memory(state);
    for (auto _ : state) benchmark::DoNotOptimize(decode_image_limited(bytes).width());
}
BENCHMARK_CAPTURE(decode, png, [](const Image& image) { return encode_png(image); })->Apply(in_parallel);
BENCHMARK_CAPTURE(decode, jpeg, [](const Image& image) {
    return encode_jpeg(image, 90);
})->Apply(in_parallel);

void resample_large(benchmark::State& state, std::uint32_t width, std::uint32_t height, Filter filter)
{
    large();
    const PeakMemory memory(state);
    for (auto _ : state) benchmark::DoNotOptimize(resample(large(), width, height, filter).width());
}
BENCHMARK_CAPTURE(resample_large, lanczos_shift, 9'990, 7'990, Filter::lanczos3)->Apply(in_parallel);
BENCHMARK_CAPTURE(resample_large, lanczos_shrink, 2'048, 1'638, Filter::lanczos3)->Apply(in_parallel);
BENCHMARK_CAPTURE(resample_large, thumbnail, 512, 410, Filter::area)->Apply(in_parallel);

}
