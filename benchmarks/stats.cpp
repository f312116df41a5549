// A month of heavy use: 20,000 calls of each kind, with 20,000 works and 60,000 files in app-data.json.

#include <benchmark/benchmark.h>

#include "base/time.h"
#include "history.h"
#include "http/router.h"
#include "stats/routes.h"
#include "support/journals.h"
#include "support/request.h"

namespace {

struct Month : JournalState {
    Month()
    {
        routes.add(stats_routes());
        Json history = make_history(20'000);
        Json &works = history["generations"], &files = history["assets"];
        for (std::size_t i = 0; i < works.size(); ++i) {
            works[i]["userId"] = user;
            files.push_back(files[2 * i]);
            put_call(i, get_json_str(works[i], "id"));
        }
        put_history(works, files);
    }

    void put_call(std::size_t number, const std::string& id)
    {
        const TimePoint time = std::chrono::system_clock::now() - std::chrono::minutes(2 * number);
        const std::string name = "/" + format_log_day(time) + "/" + id + ".json";
        const std::string model = "openai-image-" + std::to_string(number % 12);
        Json record{{"id", id}, {"userId", user}, {"modelId", model}, {"modelName", model},
            {"startedAt", format_utc_rfc3339_millis(time)}, {"durationMs", 40'000}, {"billingMode", "byok"},
            {"costCents", nullptr}, {"costPoints", nullptr}, {"ledgerTxId", nullptr}};
        Json tokens = record;
        tokens.update({{"inputTokens", 4000}, {"cachedInputTokens", 1000}, {"outputTokens", 500},
            {"totalTokens", 4500}});
        put_file(data_root / ("token-usage" + name), json_value_to_string(tokens));
        record.update({{"generationId", id}, {"mediaKind", "image"}, {"status", "success"}, {"quantity", 1},
            {"errors", Json::array()}, {"attempts", {{{"url", "https://api.example.com/v1"}}}},
            {"unitPriceYuan", 0.5}, {"estimatedCostYuan", 0.5}});
        put_file(data_root / ("call-logs" + name), json_value_to_string(record));
    }

    http::Router routes;
};

void count_a_month(benchmark::State& run, const std::string& view)
{
    static Month month;
    for (auto _ : run) {
        http::Request request = support::make_request("GET", "/api/desktop/stats?days=30&view=" + view);
        const http::Response response = month.routes.handle(month, request);
        if (response.status != 200) throw std::runtime_error(std::get<std::string>(response.body));
        run.counters["MB"] = double(http::body_size(response.body)) / 1e6;
    }
}
BENCHMARK_CAPTURE(count_a_month, images, "images")->Unit(benchmark::kMillisecond)->UseRealTime();
BENCHMARK_CAPTURE(count_a_month, tokens, "tokens")->Unit(benchmark::kMillisecond)->UseRealTime();

}
