// What a turn of the canvas assistant costs before its model is asked.

#include <benchmark/benchmark.h>

#include "assistant/context.h"
#include "measure.h"
#include "pictures.h"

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

}
