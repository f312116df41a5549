#include <algorithm>
#include <mutex>
#include <set>
#include <tuple>

#include "base/ids.h"
#include "base/number.h"
#include "base/parallel.h"
#include "base/text.h"
#include "library/failures.h"
#include "library/handlers.h"
#include "library/items.h"
#include "library/place.h"
#include "library/store.h"

namespace {

constexpr std::uint64_t usual_page = 36;
constexpr std::uint64_t longest_page = 100;

std::string trimmed_query(const http::Request& request, std::string_view name)
{
    return std::string(trim(request.query(name).value_or("")));
}

/// What the query asks for. An empty text does not filter.
struct Filter {
    std::string kind;
    std::string category;
    std::string scope;
    std::string author;
    std::string tag;
    std::string search; // in lower case

    explicit Filter(const http::Request& request)
        : kind(trimmed_query(request, "kind"))
        , category(trimmed_query(request, "category"))
        , scope(trimmed_query(request, "scope"))
        , author(trimmed_query(request, "author"))
        , tag(trimmed_query(request, "tag"))
        , search(unicode_lower(trimmed_query(request, "q")))
    {
    }

    bool accepts(const Item& item) const
    {
        return (kind.empty() || item.kind == kind) && (category.empty() || is_in_category(item.kind))
            && (scope.empty() || item.workflow_scope.value_or("canvas") == scope)
            && (author.empty() || item.author == author)
            && (tag.empty() || std::ranges::find(item.tags, tag) != item.tags.end())
            && (search.empty() || is_found(item));
    }

private:
    bool is_in_category(std::string_view item_kind) const
    {
        if (category == "media") return item_kind == "image" || item_kind == "video";
        return (category == "prompt" && item_kind == "prompt")
            || (category == "workflow" && item_kind == "template");
    }

    bool is_found(const Item& item) const
    {
        const auto holds
            = [&](std::string_view text) { return unicode_lower(text).find(search) != std::string::npos; };
        return holds(item.title) || holds(item.author) || std::ranges::any_of(item.tags, holds)
            || (item.prompt && holds(*item.prompt));
    }
};

/// What is to be shown of the records that the filter accepts, newest first.
struct Page {
    std::uint64_t offset;
    std::uint64_t limit;

    explicit Page(const http::Request& request)
        : offset(std::min<std::uint64_t>(parse_u64(trimmed_query(request, "offset")).value_or(0), UINT32_MAX))
        , limit(std::clamp<std::uint64_t>(
              parse_u64(trimmed_query(request, "limit")).value_or(usual_page), 1, longest_page))
    {
    }

    /// Sorts the items and drops those behind the page.
    void cut(std::vector<Item>& items) const
    {
        const auto end = items.begin() + std::min<std::uint64_t>(offset + limit, items.size());
        std::ranges::partial_sort(items, end, std::ranges::greater(),
            [](const Item& item) { return std::tie(item.updated_at, item.id); });
        items.erase(end, items.end());
    }
};

/// What is known of some of the library's records.
struct Findings {
    std::vector<Item> items; // that the filter accepts, up to the end of the page
    std::uint64_t total = 0; // that it accepts
    std::set<std::string> tags; // of all, whatever the filter says
    std::set<std::string> authors;

    void add(Item item, const Filter& filter)
    {
        tags.insert(item.tags.begin(), item.tags.end());
        authors.insert(item.author);
        if (!filter.accepts(item)) return;
        items.push_back(std::move(item));
        ++total;
    }

    void merge(Findings other)
    {
        std::ranges::move(other.items, std::back_inserter(items));
        total += other.total;
        tags.merge(other.tags);
        authors.merge(other.authors);
    }
};

/// The id in the name of a record file; nothing for all other files.
std::optional<std::string> read_item_id(std::string_view name, std::string_view suffix)
{
    if (!name.ends_with(suffix)) return std::nullopt;
    name.remove_suffix(suffix.size());
    const auto id = parse_uuid(name);
    return id == name ? id : std::nullopt;
}

Findings read_items(const SharedFolder& items, const LibraryContext& library, ItemState state,
    const Filter& filter, const Page& page)
{
    const std::vector<std::string> names = items.names();
    const std::string suffix = item_file_name("", state);
    const auto is_shown = [&](const Item& item) {
        return state == ItemState::live || item.can_delete || is_own_item(item, library.publisher_id);
    };
    Findings all;
    std::mutex mutex;
    run_in_parallel(names.size(), 64, [&](std::size_t begin, std::size_t end) {
        Findings some;
        std::string buffer;
        for (std::size_t i = begin; i < end; ++i) {
            const auto id = read_item_id(names[i], suffix);
            if (!id) continue;
            try {
                Item item = read_item_file(items.open_file(names[i]), *id, library.author_name, buffer);
                if (is_shown(item)) some.add(std::move(item), filter);
            } catch (const InternalError&) {
                // One damaged record does not hide the others.
            }
        }
        page.cut(some.items);
        const std::lock_guard lock(mutex);
        all.merge(std::move(some));
    });
    page.cut(all.items);
    return all;
}

/// By the form of its name.
bool is_library_file(const std::string& name)
{
    const std::string stem = name.substr(0, name.find('.'));
    return is_content_hash(stem) || parse_uuid(stem) == stem;
}

/// Removes what writes have left behind, and shares what older versions have made for their user alone.
/// Happens when the library is looked at for the first time since the start, or since it was connected.
void tidy_once(const LibraryContext& library)
{
    if (library.worker->was_looked_at.test_and_set()) return;
    library.worker->begin([folder = library.folder](const auto& progress) {
        const SharedFolder root = folder.with(progress);
        root.share(library_manifest_name);
        for (const char* name : library_folders) {
            root.share(name);
            const SharedFolder part = root.below(name);
            part.remove_leftovers();
            for (const std::string& file : part.names()) {
                if (is_library_file(file)) part.share(file);
            }
        }
    });
}

}

http::Response list_library_items(AppState& state, const http::Request& request)
{
    const Filter filter(request);
    const Page page(request);
    const LibraryContext library = open_shared_library(state);
    const ItemState view = request.query("deleted") == "1" ? ItemState::deleted : ItemState::live;
    Findings found = library.reach(
        [=](const SharedFolder& folder) {
            return read_items(folder.below("items"), library, view, filter, page);
        },
        [&] { return request.client_gone(); });
    tidy_once(library);

    Json items = Json::array();
    for (std::size_t i = page.offset; i < found.items.size(); ++i) {
        items.push_back(item_to_json(make_item_view(std::move(found.items[i]), library.publisher_id)));
    }
    return http::json(200,
        {{"items", std::move(items)}, {"total", found.total}, {"tags", std::move(found.tags)},
            {"authors", std::move(found.authors)}});
}
