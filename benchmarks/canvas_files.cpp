// Uploads, downloads and thumbnails of canvas files, over HTTP.

#include <atomic>
#include <future>

#include <benchmark/benchmark.h>

#include "base/parallel.h"
#include "canvas/routes.h"
#include "history.h"
#include "http/client.h"
#include "http/router.h"
#include "image/encode.h"
#include "pictures.h"
#include "records/canvas_assets.h"
#include "support/app_data.h"
#include "support/canvas.h"
#include "support/local_server.h"

namespace {

struct Site : CanvasState {
    Site() { router.add(canvas_routes()); }

    std::string store(std::string_view bytes, const char* type)
    {
        return store_canvas_asset(*this, canvas, bytes, type)["id"];
    }

    http::Answer send(http::Call call) const
    {
        call.url = server.url("/api/" + call.url);
        http::Answer answer = http::send(std::move(call));
        if (answer.status >= 300) throw std::runtime_error(answer.body);
        return answer;
    }

    const Json canvas = put_canvas();
    const std::string path = "ai-canvases/" + get_json_str(canvas, "id");
    http::Router router;
    support::LocalServer server{[this](http::Request& request) { return router.handle(*this, request); }};
};

/// 50 places in a video of 200 MB, as a browser asks for them that seeks. The first time it has to be hashed.
void seek_in_video(benchmark::State& run)
{
    static Site site;
    constexpr std::size_t size = 200 << 20, piece = 256 << 10;
    const std::string video(size, 'v');
    std::string id = site.store(video, "video/mp4");
    for (auto _ : run) {
        if (run.range(0)) {
            run.PauseTiming();
            id = site.store(video, "video/mp4");
            run.ResumeTiming();
        }
        for (std::size_t i = 0; i < 50; ++i) {
            const std::size_t first = i * (size / 50);
            const std::string range
                = "bytes=" + std::to_string(first) + "-" + std::to_string(first + piece - 1);
            site.send({.url = site.path + "/assets/" + id, .headers = {{"range", range}}});
        }
    }
}
BENCHMARK(seek_in_video)
    ->ArgName("first")
    ->Arg(1)
    ->Arg(0)
    ->Unit(benchmark::kMillisecond)
    ->MeasureProcessCPUTime()
    ->UseRealTime();

/// 200 pictures of 2048 x 1152 on a canvas, as a page asks for them.
void get_200_thumbnails(benchmark::State& run)
{
    static Site site;
    static const std::vector<std::string> ids = [] {
        const std::string picture = encode_png(photograph(2048, 1152));
        std::vector<std::string> result;
        while (result.size() < 200) result.push_back(site.store(picture, "image/png"));
        return result;
    }();
    static int width = 500;
    const auto get_all = [&] {
        std::atomic<std::size_t> bytes = 0;
        run_in_parallel(ids.size(), 1, [&](std::size_t begin, std::size_t end) {
            for (std::size_t i = begin; i < end; ++i) {
                const std::string query = "?thumb=1&w=" + std::to_string(width);
                bytes += site.send({.url = site.path + "/assets/" + ids[i] + query}).body.size();
            }
        });
        run.counters["MB"] = double(bytes) / 1e6;
    };
    get_all();
    for (auto _ : run) {
        if (run.range(0)) ++width; // none is in memory then
        get_all();
    }
}
BENCHMARK(get_200_thumbnails)
    ->ArgName("first")
    ->Arg(1)
    ->Arg(0)
    ->Unit(benchmark::kMillisecond)
    ->MeasureProcessCPUTime()
    ->UseRealTime();

/// A photo of 80 million pixels arrives while the canvas is saved again and again.
void save_during_upload(benchmark::State& run)
{
    static Site site;
    static const std::string photo = encode_jpeg(photograph(10'000, 8'000), 85);
    const http::FormField field{.name = "file",
        .content = std::make_shared<const std::string>(photo),
        .file_name = "photo.jpg",
        .content_type = "image/jpeg"};
    const std::string title = ",\"title\":\"a\"}";
    double longest = 0;
    for (auto _ : run) {
        auto upload = std::async(std::launch::async,
            [&] { site.send({.method = "POST", .url = site.path + "/assets", .body = std::vector{field}}); });
        while (upload.wait_for(std::chrono::milliseconds(5)) != std::future_status::ready) {
            const Json revision
                = (*load_owned_canvas(site, get_json_str(site.canvas, "id"), site.user))["revision"];
            const auto begin = std::chrono::steady_clock::now();
            site.send({.method = "PATCH",
                .url = site.path,
                .headers = {{"content-type", "application/json"}},
                .body = "{\"revision\":" + revision.dump() + title});
            const std::chrono::duration<double, std::milli> time = std::chrono::steady_clock::now() - begin;
            longest = std::max(longest, time.count());
        }
        upload.get();
    }
    run.counters["longest_save_ms"] = longest;
}
BENCHMARK(save_during_upload)->Unit(benchmark::kMillisecond)->MeasureProcessCPUTime()->UseRealTime();

/// A small file of the newest of 20,000 works.
void get_history_file(benchmark::State& run)
{
    static Site site;
    static const std::string id = [] {
        Json data = make_history(20'000);
        data["generations"].back()["userId"] = site.user;
        Json& asset = data["assets"].back();
        asset["filePath"] = "generated/a.png";
        put_file(site.data_root / "generated/a.png", "png");
        const std::string result = asset["id"];
        put_app_data(site, data);
        return result;
    }();
    for (auto _ : run) site.send({.url = "assets/" + id});
}
BENCHMARK(get_history_file)->Unit(benchmark::kMicrosecond)->MeasureProcessCPUTime()->UseRealTime();

}
