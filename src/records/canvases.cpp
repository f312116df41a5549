#include "records/canvases.h"

#include <algorithm>
#include <iostream>
#include <limits>

#include "base/error.h"
#include "base/ids.h"
#include "base/parallel.h"
#include "base/time.h"
#include "store/app_data.h"
#include "store/data_folder.h"
#include "store/file_table.h"
#include "store/files.h"
#include "store/unwritten.h"

namespace {

struct CanvasTables {
    DocumentCache documents;
    FileTable<CanvasSummary> summaries;
};

ApiError missing_canvas()
{
    return make_not_found_error("画布不存在");
}

void check_canvas(const Json& canvas, std::string_view id)
{
    if (get_json_str(canvas, "id") != id || !get_json_member(canvas, "state").is_object()
        || !as_unsigned(get_json_member(canvas, "revision"))) {
        throw InternalError("画布格式无效");
    }
}

CanvasSummary summarize(const Json& canvas, std::size_t text_size)
{
    CanvasSummary summary;
    summary.text_size = text_size;
    summary.fields = copy_without(canvas, {"state", "published"});

    const Json& state = get_json_member(canvas, "state");
    summary.item_count = get_json_array(state, "items").size();
    summary.object_count = get_json_array(state, "objects").size();
    const Json& nodes = get_json_array(get_json_member(state, "dataflow"), "nodes");
    summary.node_count = nodes.size();
    for (const Json& node : nodes) {
        const std::string& id = get_json_str(get_json_member(node, "data"), "generationId");
        if (!id.empty()) summary.node_work_ids.push_back(id);
    }

    const Json& published = get_json_member(canvas, "published");
    if (!published.is_object()) return summary;
    summary.fields["published"] = copy_without(published, {"state"});
    const Json& items = get_json_array(get_json_member(published, "state"), "items");
    summary.published_item_count = items.size();
    const auto cover = std::find_if(items.begin(), items.end(),
        [](const Json& item) { return get_json_str(item, "kind") != "material"; });
    if (cover != items.end()) summary.published_cover = get_json_member(*cover, "assetId");
    return summary;
}

std::shared_ptr<const CanvasSummary> load_summary(const AppState& state, const std::filesystem::path& path)
{
    return state.shared<CanvasTables>().summaries.get(path, [](const auto& changed, FileIdentity& identity) {
        const Json canvas = read_json_guarded(changed, &identity);
        check_canvas(canvas, changed.stem().native());
        return summarize(canvas, identity.size);
    });
}

StoredDocument read_document(const AppState& state, std::string_view id)
{
    if (!is_uuid_text(id)) throw missing_canvas();
    try {
        return state.shared<CanvasTables>().documents.read(data_path(state, data_names::canvas(id)));
    } catch (const InternalError& error) {
        if (!is_not_found_error(error)) throw;
        require_data_folder(state);
        throw missing_canvas();
    }
}

void check_access(const Json& canvas, std::string_view owner_id, DeletedCanvases deleted)
{
    const bool hidden = deleted == DeletedCanvases::hidden && get_json_flag(canvas, "historyDeleted");
    if (get_json_str(canvas, "ownerId") != owner_id || hidden) throw missing_canvas();
}

}

StoredDocument read_canvas_file(const AppState& state, std::string_view id)
{
    StoredDocument canvas = read_document(state, id);
    check_canvas(*canvas, id);
    return canvas;
}

StoredDocument load_owned_canvas(
    const AppState& state, std::string_view id, std::string_view owner_id, DeletedCanvases deleted)
{
    StoredDocument canvas = read_canvas_file(state, id);
    check_access(*canvas, owner_id, deleted);
    return canvas;
}

SharedJson load_edit_canvas(const DataLock& lock, std::string_view id)
{
    SharedJson canvas = read_document(lock.state(), id).value;
    const auto user = find_local_user_id(*load_app_data(lock));
    if (!user) throw make_not_found_error("本机用户不存在");
    if (get_json_str(*canvas, "id") != id) throw missing_canvas();
    check_access(*canvas, *user, DeletedCanvases::hidden);
    return canvas;
}

SharedJson load_edit_canvas(AppState& state, std::string_view id)
{
    return load_edit_canvas(DataLock(state), id);
}

StoredDocument save_canvas(const DataLock& lock, Json canvas)
{
    const auto revision = as_unsigned(get_json_member(canvas, "revision"));
    if (!revision || *revision == std::numeric_limits<std::uint64_t>::max()) {
        throw bad_request_error("画布版本号无效");
    }
    canvas["revision"] = *revision + 1;
    canvas["updatedAt"] = format_now_rfc3339();
    return write_canvas(lock, std::move(canvas));
}

StoredDocument write_canvas(const DataLock& lock, Json canvas)
{
    const AppState& state = lock.state();
    const auto path = data_path(state, data_names::canvas(get_json_str(canvas, "id")));
    auto& tables = state.shared<CanvasTables>();
    StoredDocument stored = tables.documents.write(path, std::move(canvas));
    tables.summaries.put(path, stored.identity, summarize(*stored, stored.text->size()));
    return stored;
}

Json new_canvas_document(std::string_view owner_id, Json project_id)
{
    const std::string now = format_now_rfc3339();
    return {{"id", new_uuid()}, {"ownerId", owner_id}, {"projectId", std::move(project_id)},
        {"title", "未命名 AI 改图"}, {"revision", 0}, {"createdAt", now}, {"updatedAt", now},
        {"published", nullptr},
        {"state",
            {{"items", Json::array()}, {"selectedId", nullptr}, {"view", {{"x", 0}, {"y", 0}, {"scale", 1}}},
                {"dataflow", {{"nodes", Json::array()}, {"links", Json::array()}}}}}};
}

std::vector<std::shared_ptr<const CanvasSummary>> list_user_canvases(
    const AppState& state, std::string_view owner_id, DeletedCanvases deleted, UnreadableFiles* unreadable)
{
    const auto folder = data_path(state, data_names::canvases);
    std::vector<std::string> names = DataFolder(folder).names();
    std::erase_if(names, [](const std::string& name) { return !is_record_name(name); });

    std::vector<std::shared_ptr<const CanvasSummary>> canvases(names.size());
    const auto load = [&](const std::string& name) -> std::shared_ptr<const CanvasSummary> {
        try {
            return load_summary(state, folder / name);
        } catch (const InternalError& error) {
            if (!unreadable || is_disk_refusal(error)) throw;
            std::cerr << "画布 " + name + " 无法读取：" + describe_for_log(error) + "\n";
            return nullptr;
        }
    };
    // After a start all of them have to be parsed, which takes 20 ms for each of the largest.
    run_in_parallel(names.size(), 4, [&](std::size_t begin, std::size_t end) {
        for (std::size_t i = begin; i < end; ++i) canvases[i] = load(names[i]);
    });
    for (std::size_t i = 0; i < names.size(); ++i) {
        if (!canvases[i]) unreadable->push_back(std::string(data_names::canvases) + "/" + names[i]);
    }
    std::erase_if(canvases, [&](const auto& canvas) {
        return !canvas || get_json_str(canvas->fields, "ownerId") != owner_id
            || (deleted == DeletedCanvases::hidden && get_json_flag(canvas->fields, "historyDeleted"));
    });
    std::ranges::stable_sort(canvases, std::greater(),
        [](const auto& canvas) { return get_json_str(canvas->fields, "updatedAt"); });
    return canvases;
}

void append_canvas_text(const AppState& state, const CanvasSummary& canvas, std::string& answer)
{
    append_json_text(data_path(state, data_names::canvas(get_json_str(canvas.fields, "id"))), answer);
}
