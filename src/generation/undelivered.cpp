#include <algorithm>
#include <set>

#include "base/error.h"
#include "generation/binary_response.h"
#include "generation/handlers.h"
#include "records/generations.h"
#include "records/history.h"
#include "records/journals.h"
#include "records/pending_downloads.h"
#include "records/work_files.h"
#include "results/find_journal.h"
#include "results/recover.h"
#include "store/app_data.h"
#include "store/files.h"

namespace {

constexpr std::uint64_t max_places = 100;

/// The results of a journal that the history does not have yet, in their order.
std::vector<Json> collect_pending_outputs(const Json& journal)
{
    std::vector<Json> pending;
    for (const Json& output : get_json_array(journal, "outputs")) {
        if (get_json_member(output, "pendingImageUrl").is_string()
            && get_json_member(output, "savedAsset").is_null()) {
            pending.push_back(output);
        }
    }
    return pending;
}

/// The places among the results of a generation that no file has taken.
std::vector<std::uint64_t> list_free_output_positions(
    const std::set<std::uint64_t>& taken, std::uint64_t quantity)
{
    std::vector<std::uint64_t> free;
    for (std::uint64_t place = 0; place < quantity; ++place) {
        if (!taken.contains(place)) free.push_back(place);
    }
    return free;
}

/// Saved results first, then those whose addresses an older version has kept.
Json build_outputs(const Json& generation, const std::vector<std::string>& urls)
{
    Json outputs = Json::array();
    std::set<std::uint64_t> taken;
    for (const Json& asset : get_json_array(generation, "assets")) {
        if (get_json_str(asset, "kind") != "output") continue;
        const Json& place = get_json_member(asset, "sortOrder");
        if (const auto number = as_unsigned(place)) taken.insert(*number);
        outputs.push_back({{"index", place}, {"savedAsset", asset}});
    }
    const std::uint64_t quantity = as_unsigned(get_json_member(generation, "quantity")).value_or(1);
    const auto free = list_free_output_positions(taken, std::min(quantity, max_places));
    if (free.size() < urls.size()) {
        throw ApiError(409, "待下载图片数量与历史记录不一致，原地址已保留");
    }
    for (std::size_t i = 0; i < urls.size(); ++i) {
        outputs.push_back({{"index", free[i]}, {"pendingImageUrl", urls[i]}});
    }
    return outputs;
}

Json build_download_journal(const Json& generation, const std::string& request_id, Json outputs)
{
    Json journal = generation;
    journal.update(new_journal(get_json_str(generation, "userId"), request_id));
    for (const char* key : {"createdAt", "submittedAt"}) {
        if (get_json_member(generation, key).is_string()) journal["submittedAt"] = generation[key];
    }
    journal.update({
        {"generationId", generation["id"]},
        {"historySaved", true},
        {"legacyPendingDownloads", true},
        {"mediaKind", "image"},
        {"state", "ready"},
        {"outputs", std::move(outputs)},
    });
    return journal;
}

/// A journal for the addresses that an older version has kept of this generation, so that they are fetched
/// like all others.
Json make_download_journal(AppState& state, const Json& generation)
{
    const std::string& id = require_str_field(generation, "id");
    const std::string& user_id = require_str_field(generation, "userId");
    const std::string request_id = "download-recovery:" + id;

    const DataLock lock(state);
    const std::vector<std::string> urls = read_pending_downloads_record(lock, id);
    if (urls.empty()) throw ApiError(404, "待恢复记录不存在");
    const auto path = resolve_journal_path(state, user_id, request_id);
    if (identify_file(path)) return read_json_guarded(path); // another request has just made it

    if (find_local_user_id(*load_app_data(lock)) != user_id || !load_works(lock)->find(id, user_id)) {
        throw ApiError(404, "这条历史记录已删除");
    }
    Json journal = build_download_journal(generation, request_id, build_outputs(generation, urls));
    write_new_journal(lock, path, journal);
    return journal;
}

/// Where the file of a result stands among the files of its generation.
Json file_place(const Json& journal, const Json& output)
{
    const Json& place = get_json_member(output, "index");
    const auto index = as_unsigned(place);
    return index && get_json_str(journal, "mediaKind") == "video" ? Json(video_sort_order(*index)) : place;
}

const Json& find_output_file(const Json& generation, const Json& place)
{
    for (const Json& asset : get_json_array(generation, "assets")) {
        if (get_json_str(asset, "kind") == "output" && json_equal(get_json_member(asset, "sortOrder"), place))
            return asset;
    }
    throw ApiError(502, "恢复下载暂未完成，已保留原结果，请稍后重试");
}

}

http::Response handle_pending_downloads_list(AppState& state, const http::Request& request)
{
    const std::string& id = request.path("id");
    const Json generation = load_user_generation_with_assets(state, id);
    Json urls = Json::array();
    if (const auto journal = find_journal_by_generation(state, generation)) {
        for (const Json& output : collect_pending_outputs(*journal))
            urls.push_back(output["pendingImageUrl"]);
    } else {
        urls = read_pending_downloads_record(DataLock(state), id);
    }
    return http::json(200, {{"urls", std::move(urls)}});
}

http::Response handle_pending_downloads_retry(AppState& state, const http::Request& request)
{
    const Json body = request.json();
    const Json generation = load_user_generation_with_assets(state, request.path("id"));
    auto journal = find_journal_by_generation(state, generation);
    if (!journal) journal = make_download_journal(state, generation);

    const std::vector<Json> pending = collect_pending_outputs(*journal);
    const auto chosen = as_unsigned(get_json_member(body, "index"));
    if (!chosen || *chosen >= pending.size()) throw ApiError(400, "图片不存在");
    const Json place = file_place(*journal, pending[*chosen]);

    const Json answer = recover_generation(state, std::move(*journal));
    const Json& file = find_output_file(get_json_member(answer, "generation"), place);
    std::string bytes = read_asset_file(state, require_str_field(file, "filePath"));
    return binary_no_store_response(std::move(bytes), require_str_field(file, "mimeType"));
}
