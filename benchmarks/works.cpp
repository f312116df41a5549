// The running program with a history of 20, 2,000 and 20,000 works: what a person waits for, and memory.

#include <map>
#include <optional>

#include <benchmark/benchmark.h>

#include "base/hash.h"
#include "history.h"
#include "measure.h"
#include "support/server.h"

namespace {

/// A profile as a person leaves it after so many works, each with its files and the journal that made it.
class Profile {
public:
    explicit Profile(std::size_t works)
    {
        const std::filesystem::path data = folder_ / "profile/data";
        const std::string user = new_uuid();
        Json history = make_history(works);
        for (Json& work : history["generations"]) {
            work["userId"] = user;
            works_.push_back(work["id"]);
            const std::string key = hash_id_pair(user, works_.back());
            put_file(data / "image-generation-journals" / (key + ".json"),
                json_value_to_string({{"version", 1}, {"key", key}, {"userId", user},
                    {"requestId", works_.back()}, {"generationId", works_.back()}, {"state", "finalized"},
                    {"outputs", Json::array()}, {"tasks", Json::array()}}));
        }
        for (const Json& file : history["assets"]) put_file(data / get_json_str(file, "filePath"), "a");
        history["users"] = {{{"id", user}, {"email", "desktop-local"}, {"deletedAt", nullptr}}};
        put_file(data / "app-data.json", json_value_to_string(history));
        start();
    }

    void start() { program_.emplace(folder_ / "profile"); }

    void send(const std::string& method, const std::string& path, const Json& body = nullptr)
    {
        const http::Answer answer = program_->send(method, path, body);
        if (answer.status != 200) throw std::runtime_error(answer.body);
    }

    const std::string& oldest() const { return works_[deleted_]; }
    void delete_one() { send("DELETE", "/api/history/" + works_[deleted_++]); }
    double megabytes()
    {
        return read_process_memory("/proc/" + std::to_string(program_->process().id()) + "/status", "VmRSS:");
    }

private:
    TemporaryFolder folder_;
    std::vector<std::string> works_;
    std::size_t deleted_ = 0;
    std::optional<support::Server> program_;
};

/// They live for the whole run, since making one takes longer than most measurements.
Profile& profile(benchmark::State& run)
{
    static std::map<std::size_t, std::unique_ptr<Profile>> made;
    auto& profile = made[run.range()];
    if (!profile) profile = std::make_unique<Profile>(run.range());
    return *profile;
}

void with_history(benchmark::internal::Benchmark* benchmark)
{
    benchmark->ArgName("works")
        ->Arg(20)
        ->Arg(2'000)
        ->Arg(20'000)
        ->Unit(benchmark::kMillisecond)
        ->UseRealTime();
}

void first_page_after_start(benchmark::State& run)
{
    Profile& state = profile(run);
    for (auto _ : run) {
        run.PauseTiming();
        state.start();
        run.ResumeTiming();
        state.send("GET", "/api/history?limit=24");
    }
}
BENCHMARK(first_page_after_start)->Apply(with_history);

void first_page(benchmark::State& run)
{
    Profile& state = profile(run);
    for (auto _ : run) state.send("GET", "/api/history?limit=24");
}
BENCHMARK(first_page)->Apply(with_history);

void mark_one_work(benchmark::State& run)
{
    Profile& state = profile(run);
    bool favorite = false;
    for (auto _ : run)
        state.send("PATCH", "/api/history/" + state.oldest(), {{"isFavorite", favorite = !favorite}});
}
BENCHMARK(mark_one_work)->Apply(with_history);

void save_one_setting(benchmark::State& run)
{
    Profile& state = profile(run);
    for (auto _ : run) state.send("PUT", "/api/ai-canvases/dataflow-model-defaults", {{"mark", ""}});
}
BENCHMARK(save_one_setting)->Apply(with_history);

void delete_one_work(benchmark::State& run)
{
    Profile& state = profile(run);
    for (auto _ : run) state.delete_one();
}
BENCHMARK(delete_one_work)->Apply(with_history)->Iterations(15);

/// After all that.
void memory_at_rest(benchmark::State& run)
{
    Profile& state = profile(run);
    for (auto _ : run) run.counters["MB"] = state.megabytes();
}
BENCHMARK(memory_at_rest)->Apply(with_history)->Iterations(1);

}
