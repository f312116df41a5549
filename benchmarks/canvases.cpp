// Lists and saves of large canvases.

#include <benchmark/benchmark.h>

#include "base/ids.h"
#include "canvas/routes.h"
#include "http/router.h"
#include "records/canvas_assets.h"
#include "support/canvas.h"
#include "support/request.h"

namespace {

/// As large as the limits allow. `make_asset` gives an id for each item.
template <class MakeAsset>
Json make_large_state(const MakeAsset& make_asset)
{
    Json items = Json::array(), nodes = Json::array(), links = Json::array();
    for (int i = 0; i < 200; ++i) {
        items.push_back({{"id", new_uuid()}, {"assetId", make_asset()}, {"x", i * 1.25}, {"y", 2.0},
            {"width", 512}, {"height", 512}});
    }
    for (int i = 0; i < 500; ++i) {
        nodes.push_back({{"id", new_uuid()}, {"kind", "ai-image-openai"}, {"x", i * 17.5}, {"y", i},
            {"width", 340}, {"height", 148}, {"collapsed", false}, {"title", "AI 生图 · OpenAI"},
            {"status", "idle"}, {"prompt", "极简产品摄影，奶油白陶瓷杯，浅灰背景，窗边的柔和自然光。"},
            {"data", {{"aspectRatio", "16:9"}, {"generationId", new_uuid()}}}});
    }
    for (int i = 0; i < 2000; ++i) {
        links.push_back({{"id", new_uuid()}, {"from", {{"nodeId", new_uuid()}, {"portId", "images"}}},
            {"to", {{"nodeId", new_uuid()}, {"portId", "images"}}}});
    }
    return {{"items", items}, {"selectedId", nullptr}, {"view", {{"x", 0}, {"y", 0}, {"scale", 1}}},
        {"dataflow", {{"nodes", nodes}, {"links", links}}}};
}

http::Response send(
    AppState& state, const std::string& method, const std::string& path, std::string body = {})
{
    static const http::Router router = [] {
        http::Router routes;
        routes.add(canvas_routes());
        return routes;
    }();
    http::Request request
        = support::make_request(method, path, {{"content-type", "application/json"}}, std::move(body));
    return router.handle(state, request);
}

struct Library : CanvasState {
    explicit Library(int count)
    {
        const Json first = put_canvas();
        content = make_large_state(
            [&] { return store_canvas_asset(*this, first, "png", "image/png")["id"].get<std::string>(); });
        id = put_canvas({{"id", first["id"]}, {"state", content}})["id"];
        // A prompt of some length brings each canvas to 1,000 KB.
        Json large = content;
        large["dataflow"]["nodes"][0]["prompt"]
            = std::string(1'000'000 - json_value_to_string(content).size(), 'a');
        for (int i = 1; i < count; ++i) put_canvas({{"state", large}});
    }

    std::string id;
    Json content;
};

void list_300_canvases(benchmark::State& run)
{
    static Library library(300);
    const bool first = run.range(0);
    if (!first) send(library, "GET", "/api/ai-canvases");
    for (auto _ : run) {
        if (first) {
            AppState restarted;
            restarted.data_root = library.data_root;
            benchmark::DoNotOptimize(send(restarted, "GET", "/api/ai-canvases"));
        } else {
            benchmark::DoNotOptimize(send(library, "GET", "/api/ai-canvases"));
        }
    }
}
BENCHMARK(list_300_canvases)->ArgName("after_start")->Arg(1)->Arg(0)->Unit(benchmark::kMillisecond);

void list_300_published(benchmark::State& run)
{
    static Library library(300);
    send(library, "GET", "/api/ai-canvases/published");
    for (auto _ : run) benchmark::DoNotOptimize(send(library, "GET", "/api/ai-canvases/published"));
}
BENCHMARK(list_300_published)->Unit(benchmark::kMillisecond);

void save_large_canvas(benchmark::State& run)
{
    static Library library(1);
    for (auto _ : run) {
        run.PauseTiming();
        const Json canvas = *load_edit_canvas(library, library.id);
        std::string body = json_value_to_string({{"revision", canvas["revision"]}, {"state", canvas["state"]},
            {"replaceDataflow", run.range(0) == 1}});
        run.ResumeTiming();
        const http::Response saved
            = send(library, "PATCH", "/api/ai-canvases/" + library.id, std::move(body));
        if (saved.status != 200) run.SkipWithError("not saved");
    }
}
BENCHMARK(save_large_canvas)->ArgName("replace")->Arg(0)->Arg(1)->Unit(benchmark::kMillisecond);

}
