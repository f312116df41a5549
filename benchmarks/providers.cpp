#include <atomic>
#include <chrono>

#include <benchmark/benchmark.h>

#include "base/hash.h"
#include "base/number.h"
#include "image/decode.h"
#include "image/encode.h"
#include "measure.h"
#include "pictures.h"
#include "providers/call.h"
#include "providers/outputs.h"
#include "providers/shrink.h"
#include "providers/submit.h"
#include "support/listener.h"

/// The heaviest traffic with providers: large references out, large pictures in.

namespace {

using Clock = std::chrono::steady_clock;

/// Takes orders, keeps nothing of them and answers "{}".
class Sink {
public:
    const std::string& url() const { return listener_.url; }

    std::atomic<Clock::time_point> first_byte;

private:
    void take_order(int client)
    {
        std::string bytes(1 << 20, '\0');
        std::uint64_t expected = UINT64_MAX, received = 0;
        while (received < expected) {
            const ssize_t count = ::recv(client, bytes.data(), bytes.size(), 0);
            if (count <= 0) return;
            if (expected == UINT64_MAX) {
                first_byte = Clock::now();
                const std::string_view text(bytes.data(), std::size_t(count));
                const std::string_view length = text.substr(text.find("Content-Length: ") + 16);
                expected = *parse_u64(length.substr(0, length.find('\r'))) + text.find("\r\n\r\n") + 4;
            }
            received += std::uint64_t(count);
        }
        support::Listener::answer(client, "{}");
    }

    support::Listener listener_{[this](int client) { take_order(client); }};
};

/// Four results from three references of 20 MB each.
void order_with_references(benchmark::State& state)
{
    Sink sink;
    AppState app;
    UpstreamRoute route;
    route.base = sink.url();
    route.protocol = "openai-v1-chat-image";
    GenerationFiles files;
    for (int i = 0; i < 3; ++i) {
        files.references.push_back(
            {"", "a.png", "image/png", std::make_shared<std::string>(20'000'000, char(i))});
    }
    const PeakMemory memory(state);
    for (auto _ : state) {
        Clock::duration waited{};
        for (int i = 0; i < 4; ++i) {
            const auto begin = Clock::now();
            submit_generation_upstream(files, app, route, {{"prompt", "山"}});
            waited = std::max(waited, sink.first_byte.load() - begin);
        }
        state.counters["first byte ms"] = std::chrono::duration<double, std::milli>(waited).count();
    }
}
BENCHMARK(order_with_references)->Apply(in_parallel);

void read_pictures_of_an_answer(benchmark::State& state)
{
    const std::string picture = base64_encode(std::string(18'750'000, '\x5A'));
    Json item{{"b64_json", picture}};
    const std::string body = json_value_to_string({{"data", {item, item, item, item}}});
    const PeakMemory memory(state);
    for (auto _ : state) {
        Json reply = read_upstream_response({200, {}, body, ""}, {});
        benchmark::DoNotOptimize(extract_output_refs(reply, "image", "").size());
    }
}
BENCHMARK(read_pictures_of_an_answer)->Apply(in_parallel);

void fit_photograph(benchmark::State& state)
{
    const FormFilePart reference{
        "", "a.jpg", "image/jpeg", std::make_shared<std::string>(encode_jpeg(photograph(10'000, 8'000), 95))};
    const FileRules rules{.bytes = std::uint64_t(state.range(0)) * 1'000'000};
    const PeakMemory memory(state);
    for (auto _ : state) {
        const FormFilePart result
            = encode_reference(reference, decode_image_limited(*reference.bytes), rules);
        state.counters["MB"] = double(result.bytes->size()) / 1e6;
    }
    state.counters["MB before"] = double(reference.bytes->size()) / 1e6;
}
BENCHMARK(fit_photograph)->Arg(5)->Arg(20)->Apply(in_parallel);

}
