// app-data.json with a history of 20,000 works.

#include <benchmark/benchmark.h>

#include "history.h"
#include "store/app_data.h"
#include "support/app_data.h"
#include "support/state.h"

namespace {

/// The state lives for the whole run, since making it takes longer than most measurements.
TestState& state_with_history()
{
    static TestState state;
    [[maybe_unused]] static const bool filled = [] {
        put_app_data(state, make_history(20'000));
        ensure_local_user(state);
        return true;
    }();
    return state;
}

void first_load(benchmark::State& run)
{
    TestState& state = state_with_history();
    for (auto _ : run) {
        AppState restarted;
        restarted.data_root = state.data_root;
        benchmark::DoNotOptimize(load_works(restarted));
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
            benchmark::DoNotOptimize(load_app_data(state));
        }
    }
}
BENCHMARK(two_hundred_users)->Unit(benchmark::kMillisecond);

}
