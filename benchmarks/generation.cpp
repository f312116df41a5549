// What the user of the running program feels while it generates: one run of each is enough.

#include <algorithm>
#include <future>
#include <thread>
#include <vector>

#include <benchmark/benchmark.h>

#include "pictures.h"
#include "support/generation.h"

namespace {

double max_megabytes(support::Studio& studio)
{
    std::ifstream status("/proc/" + std::to_string(studio.server->process().id()) + "/status");
    for (std::string word; status >> word;) {
        if (word != "VmHWM:") continue;
        double kilobytes = 0;
        status >> kilobytes;
        return kilobytes / 1024;
    }
    return 0;
}

struct Waits {
    std::vector<double> milliseconds;

    template <class Work>
    void measure(const Work& work)
    {
        const auto start = std::chrono::steady_clock::now();
        work();
        const std::chrono::duration<double, std::milli> time = std::chrono::steady_clock::now() - start;
        milliseconds.push_back(time.count());
    }

    void report(benchmark::State& state, const std::string& name)
    {
        std::ranges::sort(milliseconds);
        state.counters[name + " median ms"] = milliseconds[milliseconds.size() / 2];
        state.counters[name + " worst ms"] = milliseconds.back();
    }
};

/// Four results of 20 MB that come inside the provider's answers. Meanwhile the page asks how far the
/// generation is, and saves its canvas.
void GenerateFourLargeResults(benchmark::State& state)
{
    const std::string picture = encode_png(photograph(3300, 2500));
    for (auto _ : state) {
        support::Studio studio;
        for (int i = 0; i < 4; ++i) studio.services.answer(support::picture_answer(picture));
        const auto created = studio.server->send("POST", "/api/ai-canvases", Json::object());
        Json canvas = parse_json(created.body)["canvas"];
        Waits polls, saves;
        auto answer = std::async(std::launch::async,
            [&] { return studio.generate({{"clientRequestId", "r1"}, {"quantity", "4"}}); });
        while (answer.wait_for(std::chrono::milliseconds(10)) != std::future_status::ready) {
            polls.measure([&] { studio.progress("r1"); });
            saves.measure([&] {
                const auto saved
                    = studio.server->send("PATCH", "/api/ai-canvases/" + get_json_str(canvas, "id"),
                        {{"revision", canvas["revision"]}, {"title", "画布"}});
                canvas = parse_json(saved.body)["canvas"];
            });
        }
        if (answer.get().status != 200) state.SkipWithError("the generation failed");
        polls.report(state, "poll");
        saves.report(state, "save");
        state.counters["picture MB"] = double(picture.size()) / 1e6;
        state.counters["server MB"] = max_megabytes(studio);
    }
}
BENCHMARK(GenerateFourLargeResults)->Unit(benchmark::kMillisecond)->Iterations(1)->UseRealTime();

/// The longest form that is accepted, then references of the largest size. The provider refuses both at once.
void SendLargeForm(benchmark::State& state)
{
    const bool pictures = state.range(0) != 0;
    const auto content = std::make_shared<const std::string>(
        pictures ? encode_jpeg(photograph(10'000, 8'000), 85) : std::string(45u << 20, 'x'));
    const std::vector<http::FormField> files(
        pictures ? 6 : 4, {pictures ? "referenceFiles" : "other", content, "a.jpg", "image/jpeg"});
    for (auto _ : state) {
        support::Studio studio;
        studio.services.answer({{"status", 400}});
        const auto answer = studio.generate({{"clientRequestId", "r1"}}, files);
        if (answer.status != 200) state.SkipWithError(answer.body.c_str());
        state.counters["form MB"] = double(content->size() * files.size()) / 1e6;
        state.counters["server MB"] = max_megabytes(studio);
    }
}
BENCHMARK(SendLargeForm)->Arg(0)->Arg(1)->Unit(benchmark::kMillisecond)->Iterations(1)->UseRealTime();

}
