// Edits of a picture of 80 million pixels through the program's own routes, with what they read and store.

#include <thread>

#include <benchmark/benchmark.h>

#include "edits/routes.h"
#include "http/router.h"
#include "image/draw.h"
#include "image/encode.h"
#include "measure.h"
#include "pictures.h"
#include "records/canvas_assets.h"
#include "records/jobs.h"
#include "records/own_works.h"
#include "support/journals.h"
#include "support/request.h"

namespace {

constexpr std::uint32_t width = 10'000, height = 8'000;

class Editor : public JournalState {
public:
    Editor() { router_.add(edits_routes()); }

    void post(const std::string& path, const Json& body)
    {
        http::Request request = support::make_request(
            "POST", "/api/" + path, {{"content-type", "application/json"}}, json_value_to_string(body));
        const http::Response response = router_.handle(*this, request);
        if (response.status != 200) throw std::runtime_error(std::get<std::string>(response.body));
    }

    Json put_file_of_work(const std::string& work, const char* kind, int order, std::string_view png)
    {
        const std::string path = "uploads/" + new_uuid() + ".png";
        save_work_file(*this, path, png);
        return {{"id", new_uuid()}, {"generationId", work}, {"kind", kind}, {"sortOrder", order},
            {"filePath", path}, {"mimeType", "image/png"}};
    }

private:
    http::Router router_;
};

void compose_20_regions(benchmark::State& run)
{
    Editor editor;
    const std::string source = encode_png(photograph(width, height));
    const std::string patch = encode_png(photograph(1'024, 1'024));
    Json works = Json::array(), files = Json::array(), regions = Json::array();
    for (std::uint32_t i = 0; i < 20; ++i) {
        const std::string id = new_uuid();
        const Json area{{"x", i * 400}, {"y", i * 300}, {"width", 1500}, {"height", 1500}};
        works.push_back({{"id", id}, {"userId", editor.user},
            {"localEdit",
                {{"version", 1}, {"selection", area}, {"context", area}, {"sourceWidth", width},
                    {"sourceHeight", height}}}});
        if (i == 0) files.push_back(editor.put_file_of_work(id, "input", 0, source));
        Json same_source = files[0];
        same_source["generationId"] = id;
        if (i > 0) files.push_back(same_source);
        files.push_back(editor.put_file_of_work(id, "input", 1, patch));
        regions.push_back({{"regionId", std::to_string(i)}, {"generationId", id}, {"featherPercent", 5}});
    }
    const std::string base = works[0]["id"];
    files.push_back(editor.put_file_of_work(base, "output", 0, patch));

    const PeakMemory memory(run);
    for (auto _ : run) {
        run.PauseTiming();
        editor.put_history(works, files);
        run.ResumeTiming();
        editor.post("generate/local-edit/compose", {{"generationId", base}, {"regions", regions}});
    }
}
BENCHMARK(compose_20_regions)->Apply(in_parallel);

/// The page asks again every 3 seconds, while one alignment takes longer than that. All askers together must
/// not take more time and memory than one.
void align_an_expansion_for(benchmark::State& run)
{
    constexpr std::uint32_t margin = 500;
    Editor editor;
    const Image whole = photograph(width, height);
    const Json canvas = editor.put_canvas();
    const std::string id = canvas["id"];
    const Json source = store_canvas_asset(editor, canvas,
        encode_png(crop(whole, margin, margin, width - 2 * margin, height - 2 * margin)), "image/png");
    const std::string work = new_uuid();
    editor.put_history(Json::array({{{"id", work}, {"userId", editor.user}, {"modelId", "painter"}}}),
        Json::array({editor.put_file_of_work(
            work, "output", 0, encode_png(resample(whole, width / 4, height / 4, Filter::lanczos3)))}));

    const PeakMemory memory(run);
    for (auto _ : run) {
        const std::string request = new_uuid();
        write_new_job_record(DataLock(editor), "jobs",
            {{"canvasId", id}, {"requestId", request}, {"ownerId", editor.user}, {"modelId", "painter"},
                {"status", "running"}, {"source", {{"id", new_uuid()}, {"assetId", source["id"]}}},
                {"outpaint", {{"left", margin}, {"right", margin}, {"top", margin}, {"bottom", margin}}}});
        std::vector<std::jthread> askers;
        for (int i = 0; i < run.range(0); ++i) {
            askers.emplace_back([&] {
                editor.post("ai-canvases/" + id + "/jobs/" + request,
                    {{"action", "complete"}, {"generationId", work}});
            });
        }
    }
}
BENCHMARK(align_an_expansion_for)->ArgName("askers")->Arg(1)->Arg(10)->Iterations(2)->Apply(in_parallel);

}
