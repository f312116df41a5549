// Recovery beside a history of 20,000 works, 40,000 files and 20,000 journals.

#include <benchmark/benchmark.h>

#include "history.h"
#include "image/encode.h"
#include "records/own_works.h"
#include "results/find_journal.h"
#include "results/recover.h"
#include "results/save.h"
#include "support/journals.h"

namespace {

constexpr std::size_t works = 20'000;

/// A state that lives for the whole run, since making it takes longer than most measurements. Every work has
/// the journal that made it.
class Archive : public JournalState {
public:
    Archive()
    {
        Json history = make_history(works);
        for (std::size_t i = 0; i < works; ++i) {
            Json& work = history["generations"][i];
            work["userId"] = user;
            Json journal = make_journal("request-" + std::to_string(i),
                {{"generationId", work["id"]}, {"state", "finalized"}, {"historySaved", true},
                    {"outputs", {{{"index", 0}, {"savedAsset", history["assets"][2 * i + 1]}}}}});
            const std::string text = json_value_to_string(journal);
            put_file(
                data_root / "image-generation-journals" / (get_json_str(journal, "key") + ".json"), text);
        }
        put_history(history["generations"], history["assets"]);
    }

    Json work(std::size_t number) { return load_works(*this)->works()[number].record(); }
};

Archive& archive()
{
    static Archive state;
    return state;
}

/// Once after each start of the program.
void find_first_journal(benchmark::State& run)
{
    Archive& state = archive();
    const Json work = state.work(works / 2);
    for (auto _ : run) {
        AppState restarted;
        restarted.data_root = state.data_root;
        benchmark::DoNotOptimize(find_journal_of_work(restarted, work));
    }
}
BENCHMARK(find_first_journal)->Unit(benchmark::kMillisecond)->Iterations(3);

/// What opening an entry of the history asks for.
void find_journal(benchmark::State& run)
{
    Archive& state = archive();
    const Json work = state.work(works / 2);
    find_journal_of_work(state, work);
    for (auto _ : run) benchmark::DoNotOptimize(find_journal_of_work(state, work));
}
BENCHMARK(find_journal)->Unit(benchmark::kMillisecond);

void recover_finished_work(benchmark::State& run)
{
    Archive& state = archive();
    const Json journal = state.stored_journal("request-7");
    for (auto _ : run) benchmark::DoNotOptimize(recover_generation(state, journal));
}
BENCHMARK(recover_finished_work)->Unit(benchmark::kMillisecond);

/// What a call every 3.5 seconds costs while a second task still runs.
void save_nothing_new(benchmark::State& run)
{
    Archive& state = archive();
    Json journal = state.make_journal("unfinished", {{"quantity", 2}});
    state.add_result(journal, 0, encode_png(Image(64, 64, 0x336699FF)));
    save_recovered_outputs(state, journal, true);
    for (auto _ : run) benchmark::DoNotOptimize(save_recovered_outputs(state, journal, true));
}
BENCHMARK(save_nothing_new)->Unit(benchmark::kMillisecond);

/// From the fetched file to the history, for a picture of `side` pixels each way.
void save_picture(benchmark::State& run)
{
    Archive& state = archive();
    const auto side = std::uint32_t(run.range(0));
    const std::string picture = encode_jpeg(Image(side, side, 0x336699FF), 90);
    for (auto _ : run) {
        run.PauseTiming();
        Json journal = state.make_journal("r");
        state.add_result(journal, 0, picture);
        run.ResumeTiming();
        benchmark::DoNotOptimize(save_recovered_outputs(state, journal, false));
    }
}
BENCHMARK(save_picture)->Arg(64)->Arg(2048)->Arg(8192)->Unit(benchmark::kMillisecond)->UseRealTime();

}
