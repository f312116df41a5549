// The list of a shared library, which an open page asks for every three seconds.

#include <map>

#include "base/time.h"
#include "library/items.h"
#include "library/routes.h"
#include "measure.h"
#include "support/canvas.h"
#include "support/request.h"

namespace {

/// A library of 30 publishers.
struct Library : CanvasState {
    explicit Library(std::int64_t items)
    {
        const auto root = folder / "library";
        routes.add(library_routes());
        put_file(root / "library-manifest.json", R"({"version":1})");
        put_file(app_dir / "storage.json",
            json_value_to_string(
                {{"sharedLibraryRoot", root.string()}, {"authorName", "0"}, {"sharedPublisherId", "0"}}));
        for (std::int64_t i = 0; i < items; ++i) {
            const std::string author = std::to_string(i % 30), hash = std::string(64, 'a');
            Item item{.id = new_uuid(),
                .title = "极简产品摄影 Ceramic cup " + std::to_string(i),
                .author = author,
                .updated_at = format_utc_rfc3339_millis(TimePoint() + std::chrono::minutes(i * 7919 % items)),
                .kind = i % 3 ? "image" : "prompt",
                .tags = {"产品", "tag " + std::to_string(i % 50)}};
            item.publisher = make_publisher_hash(item.id, author);
            if (i % 3)
                item.file = item.cover = hash + ".png";
            else
                item.prompt = "极简产品摄影，奶油白陶瓷杯，浅灰背景，窗边的柔和自然光。 A cup by the window.";
            put_file(root / "items" / (item.id + ".json"), json_value_to_string(item_to_json(item)));
        }
    }

    http::Router routes;
};

void list_library(benchmark::State& run, const std::string& query)
{
    static std::map<std::int64_t, Library> libraries;
    Library& library = libraries.try_emplace(run.range(0), run.range(0)).first->second;
    const PeakMemory peak(run);
    for (auto _ : run) {
        http::Request request = support::make_request("GET", "/api/shared-library/items?limit=24&" + query);
        const http::Response response = library.routes.handle(library, request);
        if (response.status != 200) throw std::runtime_error(std::get<std::string>(response.body));
    }
}
BENCHMARK_CAPTURE(list_library, all, "")->Arg(5'000)->Arg(20'000)->Apply(in_parallel);
BENCHMARK_CAPTURE(list_library, search, "q=CUP+19")->Arg(5'000)->Arg(20'000)->Apply(in_parallel);

}
