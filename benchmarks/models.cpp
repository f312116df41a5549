// Model lists with 300 models of 3 routes each and 30 connections, beside a history of 20,000 works.

#include <benchmark/benchmark.h>

#include "history.h"
#include "models/entries.h"
#include "models/migrate.h"
#include "models/services.h"
#include "settings/model_lists.h"
#include "settings/view.h"
#include "support/app_data.h"
#include "support/state.h"

namespace {

Json make_settings()
{
    Json connections = Json::array(), models = Json::array(), routes = Json::object();
    for (int i = 0; i < 30; ++i) {
        connections.push_back(
            {{"id", "connection-" + std::to_string(i)}, {"name", "线路 " + std::to_string(i)},
                {"baseUrl", "https://relay-" + std::to_string(i) + ".example.com/v1"},
                {"apiKey", "sk-0123456789abcdef" + std::to_string(i)}, {"authMode", "bearer"},
                {"enabled", true}, {"maxImageBytes", nullptr}});
    }
    for (int i = 0; i < 300; ++i) {
        const std::string id = "model-" + std::to_string(i);
        const char* const kinds[] = {"image", "image", "image", "video", "chat"};
        models.push_back({{"id", id}, {"kind", kinds[i % 5]}, {"series", "seedream"}, {"label", "模型 " + id},
            {"description", "兼容中转预设，请按所绑定 API 的模型列表核对上游 ID。"}, {"enabled", true},
            {"builtin", false}, {"protocol", "openai-v1-images-generations"}, {"upstreamModelId", "up-" + id},
            {"resolutions", {"1K", "2K", "4K"}}, {"extra", {{"upstreamPath", "/v1/images/generations"}}}});
        for (int k = 0; k < 3; ++k) {
            routes[id].push_back({{"connectionId", "connection-" + std::to_string((i + k) % 30)},
                {"resolutions", {"1K", "2K"}}, {"imagePricesYuan", {{"1K", 0.2}, {"2K", 0.4}}}});
        }
    }
    return {{"version", 2}, {"connections", std::move(connections)}, {"models", std::move(models)},
        {"routes", std::move(routes)}};
}

TestState& state_with_models()
{
    static TestState state;
    [[maybe_unused]] static const bool filled = [] {
        put_app_data(state, make_history(20'000));
        put_app_data(state, {{"apiSettingsV2", make_settings()}});
        const DataLock lock(state);
        ensure_api_settings_v2(lock, load_and_migrate_model_settings(lock));
        return true;
    }();
    return state;
}

const SharedJson& document_with_models()
{
    static const SharedJson document = load_app_data(state_with_models());
    return document;
}

/// Once for each change of the data.
void effective_settings(benchmark::State& run)
{
    const Json& document = *document_with_models();
    for (auto _ : run) benchmark::DoNotOptimize(EffectiveSettings(document).hosted());
}
BENCHMARK(effective_settings)->Unit(benchmark::kMillisecond);

void listing_alone(benchmark::State& run)
{
    const EffectiveSettings settings(*document_with_models());
    for (auto _ : run) benchmark::DoNotOptimize(list_effective_models(settings));
}
BENCHMARK(listing_alone)->Unit(benchmark::kMillisecond);

void service_models(benchmark::State& run)
{
    const EffectiveSettings settings(*document_with_models());
    for (auto _ : run) benchmark::DoNotOptimize(resolve_service_model_defaults(settings));
}
BENCHMARK(service_models)->Unit(benchmark::kMillisecond);

/// From the request to its answer: lock, load, migrate, list, write.
void whole_request(benchmark::State& run, http::Response (*handler)(AppState&, const http::Request&))
{
    TestState& state = state_with_models();
    const http::Request request("GET", "/", {}, nullptr);
    for (auto _ : run) benchmark::DoNotOptimize(handler(state, request));
}
BENCHMARK_CAPTURE(whole_request, model_options, get_model_options)->Unit(benchmark::kMillisecond);
BENCHMARK_CAPTURE(whole_request, dataflow_models, get_dataflow_models)->Unit(benchmark::kMillisecond);
BENCHMARK_CAPTURE(whole_request, admin_settings, get_admin_settings)->Unit(benchmark::kMillisecond);

}
