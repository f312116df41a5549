/*
 * Lists the results whose addresses are known but whose files are not saved yet, for one work or
 * for a whole canvas, and fetches a chosen one on request. Listing and retry both read the journal
 * of a work if there is one, and otherwise the addresses kept in its pending downloads record. A
 * retry first turns that record into a journal, then hands the whole journal to the recovery and
 * answers with the file found at the chosen place. The index a client sends is a position in the
 * pending list, so listing and retry must keep the same order.
 */
#include <algorithm>
#include <set>

#include "base/error.h"
#include "generation/binary_response.h"
#include "generation/handlers.h"
#include "records/canvases.h"
#include "records/history.h"
#include "records/journals.h"
#include "records/own_works.h"
#include "records/pending_downloads.h"
#include "records/reclaim_canvas.h"
#include "records/work_files.h"
#include "results/find_journal.h"
#include "results/recover.h"
#include "store/app_data.h"
#include "store/files.h"

namespace {

// Bounds the places that are looked at, whatever quantity a work states: a quantity of 5000 gives
// places 0 to 99.
constexpr std::uint64_t max_places = 100;

/// The results of a journal that the history does not have yet, in their order.
std::vector<Json> collect_pending_outputs(const Json& journal)
{
    std::vector<Json> pending;
    for (const Json& output : get_json_array(journal, "outputs")) {
        // An address alone is not enough: once `savedAsset` is set, the result counts as delivered
        // and drops out of the numbering that clients use.
        if (get_json_member(output, "pendingImageUrl").is_string()
            && get_json_member(output, "savedAsset").is_null()) {
            pending.push_back(output);
        }
    }
    return pending;
}

/// The places among the results of a work that no file has taken.
std::vector<std::uint64_t> list_free_output_positions(
    const std::set<std::uint64_t>& taken, std::uint64_t quantity)
{
    // With places 0 and 2 taken and a quantity of 4, this gives 1 and 3. Taken places at or beyond
    // the quantity have no effect.
    std::vector<std::uint64_t> free;
    for (std::uint64_t place = 0; place < quantity; ++place) {
        if (!taken.contains(place)) free.push_back(place);
    }
    return free;
}

/// Saved results first, then those whose addresses an older version has kept.
Json build_outputs(const Json& work, const std::vector<std::string>& urls)
{
    Json outputs = Json::array();
    std::set<std::uint64_t> taken;
    for (const Json& asset : get_json_array(work, "assets")) {
        if (get_json_str(asset, "kind") != "output") continue;
        const Json& place = get_json_member(asset, "sortOrder");
        // A sort order that is no unsigned number takes no place, but its file is still kept among
        // the outputs with that value as its index.
        if (const auto number = as_unsigned(place)) taken.insert(*number);
        outputs.push_back({{"index", place}, {"savedAsset", asset}});
    }
    const std::uint64_t quantity = as_unsigned(get_json_member(work, "quantity")).value_or(1);
    const auto free = list_free_output_positions(taken, std::min(quantity, max_places));
    // A quantity of 4 with files at 0 and 2 has room for two addresses, which go to 1 and 3 in
    // their order; a third one ends here. Nothing has been written by then, so the record of the
    // addresses is untouched. Fewer addresses than free places are accepted.
    if (free.size() < urls.size()) {
        throw ApiError(409, "待下载图片数量与历史记录不一致，原地址已保留");
    }
    for (std::size_t i = 0; i < urls.size(); ++i) {
        outputs.push_back({{"index", free[i]}, {"pendingImageUrl", urls[i]}});
    }
    return outputs;
}

// Lays three layers over each other, later ones winning: all fields of the work, those of a new
// journal, then the fixed ones below. Another order would let fields of the work replace those of
// the journal.
Json build_download_journal(const Json& work, const std::string& request_id, Json outputs)
{
    Json journal = work;
    journal.update(new_journal(get_json_str(work, "userId"), request_id));
    // The last text found wins, so `createdAt` only stands in where `submittedAt` is missing or no
    // text. With neither, the journal keeps what the layers above gave it.
    for (const char* key : {"createdAt", "submittedAt"}) {
        if (get_json_member(work, key).is_string()) journal["submittedAt"] = work[key];
    }
    journal.update({
        {"generationId", work["id"]},
        {"historySaved", true},
        {"legacyPendingDownloads", true},
        {"mediaKind", "image"},
        {"state", "ready"},
        {"outputs", std::move(outputs)},
    });
    return journal;
}

/// A journal for the addresses that an older version has kept of this work, so that they are fetched
/// like all others.
Json make_download_journal(AppState& state, const Json& work)
{
    const std::string& id = require_str_field(work, "id");
    const std::string& user_id = require_str_field(work, "userId");
    // Derived from the id of the work, so that every retry arrives at the same path. The lock
    // below covers the look at that path and the writing, so two requests cannot both create the
    // journal.
    const std::string request_id = "download-recovery:" + id;

    const DataLock lock(state);
    const std::vector<std::string> urls = read_pending_downloads_record(lock, id);
    if (urls.empty()) throw ApiError(404, "待恢复记录不存在");
    const auto path = resolve_journal_path(state, user_id, request_id);
    if (identify_file(path)) return read_json_guarded(path); // another request has just made it

    // The work was loaded before the lock was taken and may have been deleted since. Without this
    // second look, a journal would be written for a work that is gone.
    if (find_local_user_id(*load_app_data(lock)) != user_id || !load_works(lock)->find(id, user_id)) {
        throw ApiError(404, "生成历史已删除");
    }
    Json journal = build_download_journal(work, request_id, build_outputs(work, urls));
    write_new_journal(lock, path, journal);
    return journal;
}

/// Where the file of a result stands among the files of its work.
Json file_place(const Json& journal, const Json& output)
{
    const Json& place = get_json_member(output, "index");
    // Files of a video are numbered by `video_sort_order`, not by the index of the result. An
    // index that is no unsigned number is passed on as it stands.
    const auto index = as_unsigned(place);
    return index && get_json_str(journal, "mediaKind") == "video" ? Json(video_sort_order(*index)) : place;
}

// The lock is taken only when there is no journal, and lasts until the record has been read.
std::vector<std::string> list_pending_urls(AppState& state, const Json& work)
{
    const auto journal = find_journal_of_work(state, work);
    return journal ? collect_pending_image_urls(get_json_member(*journal, "outputs"))
                   : read_pending_downloads_record(DataLock(state), get_json_str(work, "id"));
}

// The reference points into `work`, which must outlive it. No file at the place means that the
// recovery came back without this result, hence 502 and not 404.
const Json& find_output_file(const Json& work, const Json& place)
{
    for (const Json& asset : get_json_array(work, "assets")) {
        if (get_json_str(asset, "kind") == "output" && json_equal(get_json_member(asset, "sortOrder"), place))
            return asset;
    }
    throw ApiError(502, "恢复下载暂未完成，已保留原结果，请稍后重试");
}

}

http::Response handle_pending_downloads_list(AppState& state, const http::Request& request)
{
    const Json work = load_own_work(state, request.path("id"));
    return http::json(200, {{"urls", list_pending_urls(state, work)}});
}

http::Response handle_canvas_pending_downloads(AppState& state, const http::Request& request)
{
    const std::string user = ensure_local_user(state);
    const std::string& canvas_id = request.path("id");
    load_owned_canvas(state, canvas_id, user);
    // The lock ends with this statement, as `list_pending_urls` takes it again where needed. Works
    // can vanish in between, which is why a missing one is skipped below.
    const WorkIds ids = find_works_of_canvas_alone(DataLock(state), user, canvas_id);
    const SharedWorks works = load_works(state);
    Json urls = Json::array();
    for (const std::string& id : ids) {
        const Work* const work = works->find(id, user);
        if (!work || !work->is_partial) continue;
        for (std::string& url : list_pending_urls(state, work->record())) urls.push_back(std::move(url));
    }
    return http::json(200, {{"urls", std::move(urls)}});
}

http::Response handle_pending_downloads_retry(AppState& state, const http::Request& request)
{
    const Json body = request.json();
    const Json work = load_own_work(state, request.path("id"));
    auto journal = find_journal_of_work(state, work);
    if (!journal) journal = make_download_journal(state, work);

    const std::vector<Json> pending = collect_pending_outputs(*journal);
    const auto chosen = as_unsigned(get_json_member(body, "index"));
    // A missing, negative or too large index ends here, before anything is fetched. A journal made
    // just above stays on disk even then.
    if (!chosen || *chosen >= pending.size()) throw ApiError(400, "图片不存在");
    // Has to be worked out before the journal is moved away in the next step.
    const Json place = file_place(*journal, pending[*chosen]);

    const Json answer = recover_generation(state, std::move(*journal));
    const Json& file = find_output_file(get_json_member(answer, "generation"), place);
    std::string bytes = read_asset_file(state, require_str_field(file, "filePath"));
    return binary_no_store_response(std::move(bytes), require_str_field(file, "mimeType"));
}
