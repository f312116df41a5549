// What a turn of the canvas assistant costs before its model is asked.

#include <benchmark/benchmark.h>

#include "assistant/context.h"
#include "assistant/turn.h"
#include "image/encode.h"
#include "measure.h"
#include "pictures.h"
#include "records/canvas_assets.h"
#include "support/canvas.h"
#include "support/json_request.h"
#include "support/local_server.h"
#include "support/models.h"

namespace {

/// 500 nodes and 2,000 links. Among them 20 diamonds in a row: each node is shown by two others that join
/// again.
Json make_dataflow()
{
    Json nodes = Json::array(), links = Json::array();
    const auto add_link = [&](int from, const char* output, int to, const char* input) {
        links.push_back({{"from", {{"nodeId", std::to_string(from)}, {"portId", output}}},
            {"to", {{"nodeId", std::to_string(to)}, {"portId", input}}}});
    };
    for (int i = 0; i < 500; ++i) {
        nodes.push_back({{"id", std::to_string(i)}, {"kind", "image-display"}, {"title", "图像"}, {"x", i},
            {"y", i}, {"prompt", std::string(300, 'p')}});
    }
    nodes[0]["assetIds"] = {"a", "b", "c"};
    for (int i = 0; i < 60; i += 3) {
        for (const int side : {i + 1, i + 2}) {
            add_link(i, "outputs", side, "images");
            add_link(side, "outputs", i + 3, "images");
        }
    }
    for (int i = 0; links.size() < 2000; ++i) add_link(i % 400, "outputs", 400 + i % 100, "images");
    return {{"nodes", std::move(nodes)}, {"links", std::move(links)}};
}

void workflow_context(benchmark::State& run)
{
    const Json dataflow = make_dataflow(), document = Json::object();
    const EffectiveSettings settings(document);
    for (auto _ : run) {
        benchmark::DoNotOptimize(
            build_workflow_context(dataflow, document, settings, {{"includeCanvasImages", true}}));
    }
}
BENCHMARK(workflow_context)->Unit(benchmark::kMillisecond);

/// Eight photographs of 24 megapixels in one turn, stored as the argument says. The model answers at once.
void turn_with_pictures(benchmark::State& run, const char* mime_type)
{
    CanvasState state;
    const support::LocalServer model([](http::Request& request) {
        request.set_route({}, UINT64_MAX);
        request.body();
        return http::json(200, {{"output_text", "好"}});
    });
    {
        const DataLock lock(state);
        Json data = *load_app_data(lock);
        data["apiSettingsV2"] = make_model_settings(model.url(""), {{"talker", "openai-responses"}});
        save_app_data(lock, std::move(data));
    }
    const Json canvas = state.put_canvas();
    const Image picture = photograph(6000, 4000);
    const std::string file
        = mime_type == std::string("image/png") ? encode_png(picture) : encode_jpeg(picture, 90);
    const Json id = save_edit_asset(state, canvas, file, mime_type)["id"];
    const Json body{
        {"messages", {{{"role", "user"}, {"content", "看"}}}}, {"imageAssetIds", Json(Json::array_t(8, id))}};
    const PeakMemory peak(run);
    for (auto _ : run) {
        const auto request = support::make_json_request(body, {{"id", get_json_str(canvas, "id")}});
        if (handle_assistant_turn(state, request).status != 200) run.SkipWithError("refused");
    }
}
BENCHMARK_CAPTURE(turn_with_pictures, jpeg, "image/jpeg")->Apply(in_parallel);
BENCHMARK_CAPTURE(turn_with_pictures, png, "image/png")->Apply(in_parallel);

}
