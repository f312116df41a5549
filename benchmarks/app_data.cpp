// app-data.json with a history of 20,000 works.

#include <benchmark/benchmark.h>

#include "base/ids.h"
#include "store/app_data.h"
#include "support/state.h"

namespace {

Json make_history(std::size_t works)
{
    Json generations = Json::array(), assets = Json::array();
    for (std::size_t i = 0; i < works; ++i) {
        const std::string id = new_uuid();
        generations.push_back({{"id", id}, {"userId", new_uuid()}, {"modelId", "openai-image"},
            {"prompt", "极简产品摄影，奶油白陶瓷杯，浅灰背景，窗边的柔和自然光。"}, {"aspectRatio", "16:9"},
            {"resolution", "2K"}, {"quantity", 1}, {"status", "success"},
            {"createdAt", "2026-12-06T00:00:00.000Z"}, {"completedAt", "2026-12-06T00:00:40.000Z"}});
        for (const char* kind : {"input", "output"}) {
            assets.push_back({{"id", new_uuid()}, {"generationId", id}, {"kind", kind}, {"sortOrder", 0},
                {"filePath", "generated/" + id + ".png"}, {"mimeType", "image/png"}, {"width", 2048},
                {"height", 1152}, {"createdAt", "2026-12-06T00:00:40.000Z"}});
        }
    }
    return {{"generations", std::move(generations)}, {"assets", std::move(assets)}};
}

/// The state lives for the whole run, since making it takes longer than most measurements.
TestState& state_with_history()
{
    static TestState state;
    static const bool filled = [] {
        save_app_data(DataLock(state), make_history(20'000));
        ensure_local_user(state);
        return true;
    }();
    benchmark::DoNotOptimize(filled);
    return state;
}

void first_load(benchmark::State& run)
{
    TestState& state = state_with_history();
    for (auto _ : run) {
        AppState restarted;
        restarted.data_root = state.data_root;
        benchmark::DoNotOptimize(load_app_data_locked(restarted));
    }
    run.counters["MB"] = std::filesystem::file_size(state.data_root / "app-data.json") / 1e6;
}
BENCHMARK(first_load)->Unit(benchmark::kMillisecond);

/// What 200 requests for thumbnails ask for.
void two_hundred_users(benchmark::State& run)
{
    TestState& state = state_with_history();
    for (auto _ : run) {
        for (int i = 0; i < 200; ++i) {
            benchmark::DoNotOptimize(ensure_local_user(state));
            benchmark::DoNotOptimize(load_app_data_locked(state));
        }
    }
}
BENCHMARK(two_hundred_users)->Unit(benchmark::kMillisecond);

void copy_and_save(benchmark::State& run)
{
    TestState& state = state_with_history();
    for (auto _ : run) {
        const DataLock lock(state);
        save_app_data(lock, *load_app_data(lock));
    }
}
BENCHMARK(copy_and_save)->Unit(benchmark::kMillisecond);

}
