#include <algorithm>
#include <map>

#include "base/number.h"
#include "base/text.h"
#include "history/cleanup.h"
#include "history/handlers.h"
#include "history/view.h"
#include "records/canvas_work.h"
#include "records/canvases.h"
#include "store/app_data.h"

namespace {

/// What the page asks for. Odd values count as missing ones.
class HistoryQuery {
public:
    explicit HistoryQuery(const http::Request& request)
    {
        for (const auto& [name, value] : request.query()) values_[name] = value; // the last one counts
        deleted = flag("deleted");
        favorites_only_ = flag("favoritesOnly");
        without_public_names_ = flag("missingPublicMeta");
        without_project_name_ = flag("withoutProjectName");
        project_name_ = trim(values_["projectName"]);
        const bool filtered
            = favorites_only_ || without_public_names_ || without_project_name_ || !project_name_.empty();
        if (flag("all") && filtered) return;
        limit = std::clamp<std::uint64_t>(parse_u64(values_["limit"]).value_or(50), 1, 200);
        offset = parse_u64(values_["offset"]).value_or(0);
    }

    bool matches(const Json& entry) const
    {
        const auto name = [&](const char* key) { return trim(get_json_str(entry, key)); };
        if (favorites_only_ && !get_json_flag(entry, "isFavorite")) return false;
        if (without_public_names_) {
            return name("publicProjectName").empty() && name("publicProjectType").empty()
                && name("publicDrawingType").empty();
        }
        if (without_project_name_) return name("publicProjectName").empty();
        return project_name_.empty() || name("publicProjectName") == project_name_;
    }

    bool deleted = false;
    std::uint64_t limit = UINT64_MAX;
    std::uint64_t offset = 0;

private:
    bool flag(const char* name) { return values_[name] == "1"; }

    std::map<std::string_view, std::string_view> values_;
    std::string_view project_name_;
    bool favorites_only_ = false;
    bool without_public_names_ = false;
    bool without_project_name_ = false;
};

struct Entry {
    const Json* record; // a stored generation, or what the history tells of a canvas
    const CanvasSummary* canvas; // null for a generation
    std::string_view time; // what the list is sorted by
};

std::string_view history_sort_key(const Json& record)
{
    for (const char* key : {"completedAt", "submittedAt"}) {
        const Json& time = get_json_member(record, key);
        if (time.is_string()) return time.get_ref<const std::string&>();
    }
    return get_json_str(record, "createdAt");
}

bool has_content(const CanvasSummary& canvas)
{
    return canvas.item_count + canvas.object_count + canvas.node_count > 0;
}

void keep_page(std::vector<Entry>& entries, const HistoryQuery& query)
{
    entries.erase(entries.begin(),
        entries.begin() + std::ptrdiff_t(std::min<std::uint64_t>(query.offset, entries.size())));
    if (entries.size() > query.limit) entries.resize(query.limit);
}

std::string write_entries(const AppState& state, const std::vector<Entry>& entries, const Json& document)
{
    std::vector<const Json*> generations;
    std::size_t size = 2;
    for (const Entry& entry : entries) {
        if (!entry.canvas) generations.push_back(entry.record);
        size += entry.canvas ? entry.canvas->text_size + 1024 : 2048;
    }
    const std::vector<Json> views = build_history_entry_views(generations, document);

    std::string answer = "[";
    answer.reserve(size);
    auto view = views.begin();
    for (const Entry& entry : entries) {
        if (answer.size() > 1) answer += ',';
        if (entry.canvas) {
            answer += begin_canvas_entry_text(*entry.record);
            append_canvas_text(state, *entry.canvas, answer);
            answer += '}';
        } else {
            answer += json_value_to_string(*view++);
        }
    }
    return answer += ']';
}

}

http::Response list_history(AppState& state, const http::Request& request)
{
    const HistoryQuery query(request);
    const std::string user = ensure_local_user(state);
    const DataLock lock(state);
    const SharedJson document = load_app_data(lock);
    const auto canvases = list_user_canvases(state, user, DeletedCanvases::included);
    const GenerationIds used = collect_canvas_generation_ids(state, canvases);

    std::vector<Entry> entries;
    const auto add = [&](const Json& record, const CanvasSummary* canvas) {
        if (!query.deleted && query.matches(record))
            entries.push_back({&record, canvas, history_sort_key(record)});
    };
    for (const Json& generation : get_json_array(*document, "generations")) {
        if (get_json_str(generation, "userId") == user && !get_json_flag(generation, "historyDeleted")
            && !used.contains(get_json_str(generation, "id"))) {
            add(generation, nullptr);
        }
    }
    std::vector<Json> canvas_entries;
    canvas_entries.reserve(canvases.size()); // the entries point into it
    for (const auto& canvas : canvases) {
        if (get_json_flag(canvas->fields, "historyDeleted") || !has_content(*canvas)) continue;
        add(canvas_entries.emplace_back(
                build_canvas_history_entry(canvas->fields, canvas->item_count, *document)),
            canvas.get());
    }
    std::ranges::stable_sort(entries, std::greater(), &Entry::time);
    keep_page(entries, query);

    schedule_storage_cleanup(state, user);
    return http::bytes(200, "application/json", write_entries(state, entries, *document));
}
