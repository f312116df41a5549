// The history page and deletions, with 20,000 works, 40,000 files, 20,000 journals and 300 canvases.

#include <benchmark/benchmark.h>

#include "base/hash.h"
#include "history.h"
#include "history/routes.h"
#include "http/router.h"
#include "records/journals.h"
#include "support/app_data.h"
#include "support/canvas.h"
#include "support/request.h"

namespace {

struct Archive : CanvasState {
    Archive()
    {
        routes.add(history_routes());
        Json history = make_history(20'000);
        for (Json& generation : history["generations"]) generation["userId"] = user;
        put_app_data(*this, history);
        const DataLock lock(*this);
        for (int i = 0; i < 20'000; ++i) {
            const std::string request = std::to_string(i), key = hash_id_pair(user, request);
            put_file(data_root / "image-generation-journals" / (key + ".json"),
                json_value_to_string({{"version", 1}, {"key", key}, {"userId", user}, {"requestId", request},
                    {"state", "finalized"}, {"outputs", Json::array()}, {"tasks", Json::array()}}));
        }
        for (int i = 0; i < 300; ++i) {
            const Json canvas = new_canvas_document(user, nullptr);
            Json filled = canvas;
            filled["updatedAt"] = i < 5 ? "2027" : "2025";
            filled["state"]["items"].push_back({{"text", std::string(100'000, 'x')}});
            write_canvas(lock, filled);
            for (int job = 0; job < 20; ++job) {
                put_file(
                    data_root / "ai-canvases" / get_json_str(canvas, "id") / "jobs" / (new_uuid() + ".json"),
                    json_value_to_string({{"ownerId", user}, {"canvasId", canvas["id"]},
                        {"generationId", new_uuid()}, {"status", "completed"}}));
            }
        }
    }

    http::Response send(AppState& state, const char* method, const std::string& path) const
    {
        http::Request request = support::make_request(method, "/api/history" + path);
        http::Response response = routes.handle(state, request);
        if (response.status != 200) throw std::runtime_error(std::get<std::string>(response.body));
        return response;
    }

    http::Router routes;
};

Archive& archive()
{
    static Archive made;
    return made;
}

void list_24_entries(benchmark::State& run)
{
    Archive& state = archive();
    for (auto _ : run) {
        if (run.range(0)) {
            AppState restarted;
            restarted.data_root = state.data_root;
            benchmark::DoNotOptimize(state.send(restarted, "GET", "?limit=24"));
            run.PauseTiming(); // for the pass in the background
            restarted.background.end();
            run.ResumeTiming();
        } else {
            benchmark::DoNotOptimize(state.send(state, "GET", "?limit=24"));
        }
    }
}
BENCHMARK(list_24_entries)
    ->ArgName("after_start")
    ->Arg(1)
    ->Arg(0)
    ->Unit(benchmark::kMillisecond)
    ->UseRealTime();

void delete_canvas_with_200_files(benchmark::State& run)
{
    Archive& state = archive();
    state.send(state, "GET", "?limit=24");
    for (auto _ : run) {
        run.PauseTiming();
        const std::string id = get_json_str(state.put_canvas(), "id");
        for (int i = 0; i < 200; ++i) {
            put_file(state.data_root / "ai-canvases" / id / "assets" / (new_uuid() + ".png"),
                std::string(1'000'000, 'x'));
        }
        run.ResumeTiming();
        state.send(state, "DELETE", "/" + id);
    }
}
BENCHMARK(delete_canvas_with_200_files)->Unit(benchmark::kMillisecond)->UseRealTime();

void delete_work(benchmark::State& run)
{
    Archive& state = archive();
    for (auto _ : run) {
        run.PauseTiming();
        const std::string id = std::string(load_works(state)->works().back().id);
        run.ResumeTiming();
        state.send(state, "DELETE", "/" + id);
    }
}
BENCHMARK(delete_work)->Unit(benchmark::kMillisecond)->UseRealTime();

}
