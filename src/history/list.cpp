/*
 * Answers with one page of the history, works and canvases mixed, the newest first. The query is
 * read once, matching entries are collected as small sets of pointers, the page is cut out of
 * them, and only what is on it is turned into text. The entries point into the loaded works, the
 * canvases and `canvas_entries`, which must stay alive and unmoved until the answer is written. A
 * work used by a canvas that is not deleted is left out unless it still waits for a result.
 */
#include <algorithm>
#include <map>

#include "base/number.h"
#include "base/text.h"
#include "history/cleanup.h"
#include "history/handlers.h"
#include "history/view.h"
#include "records/canvas_works.h"
#include "records/canvases.h"
#include "records/journals.h"
#include "store/app_data.h"
#include "store/data_folder.h"

namespace {

/// What the page asks for. Odd values count as missing ones.
class HistoryQuery {
public:
    // Names and values are kept as views, so the request must outlive the query.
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
        // `all` works only together with a filter: with `favoritesOnly` it lifts the limit and
        // ignores the offset, while alone it still gives a page of 50.
        if (flag("all") && filtered) return;
        // A limit of 0 becomes 1, 1000 becomes 200, and a missing or unreadable one 50.
        limit = std::clamp<std::uint64_t>(parse_u64(values_["limit"]).value_or(50), 1, 200);
        offset = parse_u64(values_["offset"]).value_or(0);
    }

    // The text of a work is parsed only if a filter asks for names, and only after the cheaper
    // look at the favourite flag.
    bool matches(const Work& work) const
    {
        if (favorites_only_ && !work.is_favorite) return false;
        if (!without_public_names_ && !without_project_name_ && project_name_.empty()) return true;
        return matches_names(
            parse_json_members(work.text, {"publicProjectName", "publicProjectType", "publicDrawingType"}));
    }
    bool matches(const Json& canvas_entry) const
    {
        if (favorites_only_ && !get_json_flag(canvas_entry, "isFavorite")) return false;
        return matches_names(canvas_entry);
    }

    bool deleted = false;
    std::uint64_t limit = UINT64_MAX;
    std::uint64_t offset = 0;

private:
    // Only "1" switches a flag on; "true" does not. A name that was not sent is added with an
    // empty value, so this cannot be const.
    bool flag(const char* name) { return values_[name] == "1"; }

    // At most one filter on names takes effect, in this order: all three names blank, project name
    // blank, project name equal. With `missingPublicMeta` set, a `projectName` sent along is
    // ignored. Names are compared without surrounding blanks.
    bool matches_names(const Json& entry) const
    {
        const auto name = [&](const char* key) { return trim(get_json_str(entry, key)); };
        if (without_public_names_) {
            return name("publicProjectName").empty() && name("publicProjectType").empty()
                && name("publicDrawingType").empty();
        }
        if (without_project_name_) return name("publicProjectName").empty();
        return project_name_.empty() || name("publicProjectName") == project_name_;
    }

    std::map<std::string_view, std::string_view> values_;
    std::string_view project_name_;
    bool favorites_only_ = false;
    bool without_public_names_ = false;
    bool without_project_name_ = false;
};

/// A work, or a canvas with what the history tells of it.
struct Entry {
    // A view into the work or the canvas entry. Either `work` is set, or `canvas` and
    // `canvas_entry` together.
    std::string_view time;
    std::size_t place; // among those of the same time
    const Work* work = nullptr;
    const CanvasSummary* canvas = nullptr;
    const Json* canvas_entry = nullptr;
};

std::string_view sort_time(const Json& canvas_entry)
{
    // The entry has to contain this key, if only as null, because reading through a const Json
    // does not add a missing one.
    const Json& updated = canvas_entry["completedAt"];
    return updated.is_string() ? updated.get_ref<const std::string&>()
                               : get_json_str(canvas_entry, "createdAt");
}

bool has_content(const CanvasSummary& canvas)
{
    return canvas.item_count + canvas.object_count + canvas.node_count > 0;
}

/// Whether a result is paid and made, but could not be fetched yet. Only the history can do that later.
bool waits_for_result(const AppState& state, const Work& work)
{
    // A complete work needs no look at its journal. For the others only journals already known are
    // found, which is why `list_history` reads them all beforehand.
    if (!work.is_partial) return false;
    const auto journal = find_known_journal(state, work.user_id, std::string(work.id));
    return journal && journal->has_undelivered;
}

// Takes its own copy of the list because it erases from it; the caller uses the same list twice,
// for canvases in use and for deleted ones.
WorkIds collect_works_of_canvases(const AppState& state,
    std::vector<std::shared_ptr<const CanvasSummary>> canvases, bool are_deleted, UnreadableFiles& unreadable)
{
    std::erase_if(canvases,
        [&](const auto& canvas) { return get_json_flag(canvas->fields, "historyDeleted") != are_deleted; });
    return collect_canvas_work_ids(state, canvases, &unreadable);
}

/// The newest first. Only the page itself is brought into order, not what comes after it.
void keep_page(std::vector<Entry>& entries, const HistoryQuery& query)
{
    // An offset beyond the last entry gives an empty page. With 70 entries, offset 60 and limit
    // 50, the page runs from 60 up to 70.
    const auto begin
        = entries.begin() + std::ptrdiff_t(std::min<std::uint64_t>(query.offset, entries.size()));
    const auto end = begin + std::ptrdiff_t(std::min<std::uint64_t>(query.limit, entries.end() - begin));
    // Sorts from the very first entry up to the end of the page, since what is skipped must be
    // known too. Times are compared as text, so they have to be written in a form that sorts by
    // time. At the same time, the lower place comes first.
    std::ranges::partial_sort(entries, end, [](const Entry& a, const Entry& b) {
        const int order = a.time.compare(b.time);
        return order != 0 ? order > 0 : a.place < b.place;
    });
    // The tail goes first: erasing the front would invalidate `end`, while this leaves `begin`
    // usable.
    entries.erase(end, entries.end());
    entries.erase(entries.begin(), begin);
}

std::string write_entries(
    const AppState& state, const std::vector<Entry>& entries, const Works& works, const Json& document)
{
    // Only an estimate to spare reallocations; a longer answer still grows as needed.
    std::size_t size = 2;
    for (const Entry& entry : entries) size += entry.canvas ? entry.canvas->text_size + 1024 : 2048;

    std::string answer = "[";
    answer.reserve(size);
    for (const Entry& entry : entries) {
        if (answer.size() > 1) answer += ',';
        if (entry.canvas) {
            // The text of the canvas is put between the two halves of its entry and so does not
            // have to be built as Json.
            const CanvasEntryText text(*entry.canvas_entry);
            answer += text.before;
            append_canvas_text(state, *entry.canvas, answer);
            answer += text.after;
        } else {
            answer += json_value_to_string(build_history_entry_view(entry.work->record(), works, document));
        }
    }
    return answer += ']';
}

}

http::Response list_history(AppState& state, const http::Request& request)
{
    const HistoryQuery query(request);
    const std::string user = ensure_local_user(state);
    read_all_journals(state); // they are found by their work from then on
    // Held until the answer is complete, so that the application data, works and canvases are read
    // under the same lock.
    const DataLock lock(state);
    const SharedJson document = load_app_data(lock);
    const SharedWorks works = load_works(lock);
    UnreadableFiles unreadable; // the list of canvases names them
    const auto canvases = list_user_canvases(state, user, DeletedCanvases::included, &unreadable);
    const WorkIds used = collect_works_of_canvases(state, canvases, false, unreadable);
    const WorkIds gone = collect_works_of_canvases(state, canvases, true, unreadable);
    // Use by a canvas that is not deleted is decided first, even if a deleted one uses the work
    // too. A work used only by deleted canvases disappears with them, unless it is a favourite.
    const auto is_listed = [&](const Work& work) {
        if (used.contains(work.id)) return waits_for_result(state, work);
        return work.is_favorite || !gone.contains(work.id);
    };

    std::vector<Entry> entries;
    std::vector<Json> canvas_entries;
    if (!query.deleted) {
        entries.reserve(works->works().size() + canvases.size());
        // Each canvas adds at most one element, so this room suffices. Growing would move the
        // elements and leave the pointers in `entries` dangling.
        canvas_entries.reserve(canvases.size()); // the entries point into it
        // Newer ones mostly stand further behind, and are found sooner this way.
        for (std::size_t i = works->works().size(); i-- > 0;) {
            const Work& work = works->works()[i];
            // The cheap checks come first; `is_listed` may have to look up a journal.
            if (work.user_id == user && !work.is_deleted && query.matches(work) && is_listed(work))
                entries.push_back({.time = work.time, .place = i, .work = &work});
        }
        for (const auto& canvas : canvases) {
            if (get_json_flag(canvas->fields, "historyDeleted") || !has_content(*canvas)) continue;
            const Json& entry = canvas_entries.emplace_back(
                build_canvas_history_entry(canvas->fields, canvas->item_count, *document));
            if (!query.matches(entry)) continue;
            // Places of canvases follow those of all works: with 10 works at 0 to 9, the first
            // canvas gets 11. At equal times, works therefore stand before canvases.
            entries.push_back({.time = sort_time(entry),
                .place = works->works().size() + canvas_entries.size(),
                .canvas = canvas.get(),
                .canvas_entry = &entry});
        }
    }
    keep_page(entries, query);

    schedule_storage_cleanup(state);
    return http::bytes(200, "application/json", write_entries(state, entries, *works, *document));
}
