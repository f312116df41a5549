#include "records/generations.h"

#include <algorithm>
#include <optional>

#include "base/describe_failure.h"
#include "base/error.h"
#include "base/ids.h"
#include "base/text.h"
#include "base/time.h"
#include "image/decode.h"
#include "records/history.h"
#include "store/app_data.h"
#include "store/data_folder.h"
#include "store/files.h"

namespace {

/// By components: a folder "data2" beside "data" does not lie in it.
bool is_below(const std::filesystem::path& path, const std::filesystem::path& folder)
{
    return std::mismatch(path.begin(), path.end(), folder.begin(), folder.end()).second == folder.end();
}

/// The video of the user's history that lies at the path; null when it is none or was deleted.
Json find_video_record(
    const AppState& state, const Works& works, std::string_view user_id, const std::filesystem::path& path)
{
    const std::string name = path.filename();
    const std::string absolute = path.native();
    const std::string relative = path.lexically_relative(state.data_root).native();
    for (const WorkFile& file : works.files()) {
        if (!file.path.ends_with(name)) continue;
        const std::string file_path = replace_all(std::string(file.path), "\\", "/");
        if (file_path != relative && file_path != absolute) continue;
        if (!works.find_live(file.work_id, user_id)) continue;
        Json record = file.record();
        if (get_json_str(record, "kind") == "output"
            && get_json_str(record, "mimeType").starts_with("video/"))
            return record;
    }
    return nullptr;
}

/// The result at that place of the work that `file` belongs to; null when there is none.
const Json* find_output(const Json& assets, std::uint64_t sort_order, const Json& file)
{
    const auto found = std::ranges::find_if(assets, [&](const Json& asset) {
        return get_json_str(asset, "kind") == "output"
            && as_unsigned(get_json_member(asset, "sortOrder")) == sort_order
            && json_equal(get_json_member(asset, "generationId"), get_json_member(file, "generationId"));
    });
    return found == assets.end() ? nullptr : &*found;
}

/// Null as well for a video that has a still picture or no place for one.
Json find_video_without_poster(const DataLock& lock, const std::filesystem::path& path)
{
    const auto user_id = find_local_user_id(*load_app_data(lock));
    if (!user_id) return nullptr;
    const SharedWorks works = load_works(lock);
    Json video = find_video_record(lock.state(), *works, *user_id, path);
    if (video.is_null() || !lacks_poster(works->file_records(get_json_str(video, "generationId")), video))
        return nullptr;
    return video;
}

/// The part of a stored path below the data root; nothing for an absolute path that lies elsewhere.
std::optional<std::string> relative_to_data(const AppState& state, std::string_view file_path)
{
    const std::filesystem::path path = replace_all(std::string(file_path), "\\", "/");
    if (!path.is_absolute()) return path;
    if (!is_below(path, state.data_root)) return std::nullopt;
    return path.lexically_relative(state.data_root);
}

}

Json load_user_generation_with_assets(AppState& state, std::string_view generation_id)
{
    const ApiError missing(404, "生成结果不存在");
    if (!is_uuid_text(generation_id)) throw missing;
    const DataLock lock(state);
    const auto user_id = find_local_user_id(*load_app_data(lock));
    if (!user_id) throw ApiError(404, "本机用户不存在");

    const SharedWorks works = load_works(lock);
    const Work* const work = works->find(generation_id, *user_id);
    if (!work) throw missing;
    Json generation = work->record();
    generation["assets"] = works->file_records(generation_id);
    return generation;
}

void save_generation_asset(const AppState& state, std::string_view relative_path, std::string_view bytes)
{
    const std::filesystem::path path = data_path(state, relative_path);
    describe_failure("无法创建素材目录", [&] { create_folders(path.parent_path()); });

    auto part = path;
    part.replace_extension(new_uuid() + ".tmp");
    try {
        describe_failure("无法写入生成素材", [&] { write_file(part, bytes); });
        std::error_code failure;
        const auto existing = std::filesystem::symlink_status(path, failure).type();
        if (existing == std::filesystem::file_type::none)
            throw InternalError("无法读取素材文件", InternalError(failure));
        if (existing != std::filesystem::file_type::not_found
            && existing != std::filesystem::file_type::regular) {
            throw ApiError(400, "生成素材路径无效");
        }
        std::filesystem::rename(part, path, failure);
        if (failure) throw InternalError("无法保存生成素材", InternalError(failure));
    } catch (...) {
        std::error_code ignored;
        std::filesystem::remove(part, ignored);
        throw;
    }
}

void share_stored_file(const std::filesystem::path& file, const std::filesystem::path& target)
{
    std::error_code failure;
    std::filesystem::create_hard_link(file, target, failure);
    if (failure) write_file(target, describe_failure("生成素材无法读取", [&] { return read_file(file); }));
}

void share_generation_asset(const AppState& state, std::string_view file_path, std::string_view relative_path)
{
    const std::filesystem::path target = data_path(state, relative_path);
    describe_failure("无法创建素材目录", [&] { create_folders(target.parent_path()); });
    describe_failure(
        "无法写入生成素材", [&] { share_stored_file(resolve_asset_file(state, file_path), target); });
}

std::filesystem::path resolve_asset_file(const AppState& state, std::string_view file_path)
{
    const auto relative = relative_to_data(state, file_path);
    if (!relative) throw ApiError(404, "素材路径不在本机数据目录内");
    return data_path(state, *relative);
}

std::filesystem::path resolve_data_file_path(const AppState& state, std::string_view file_path)
{
    const auto relative = relative_to_data(state, file_path);
    if (!relative) throw bad_request_error("素材路径超出本机数据目录");
    return data_path(state, *relative);
}

Json find_owned_generation_asset(const Works& works, std::string_view user_id, std::string_view asset_id)
{
    const WorkFile* const file = works.find_file(asset_id);
    if (!file || !works.find_live(file->work_id, user_id)) throw make_not_found_error("图片不存在");
    return file->record();
}

std::string load_owned_generation_asset(
    const AppState& state, const Works& works, std::string_view user_id, std::string_view asset_id)
{
    const Json asset = find_owned_generation_asset(works, user_id, asset_id);
    return read_file(resolve_data_file_path(state, get_json_str(asset, "filePath")));
}

std::string read_asset_file(const AppState& state, std::string_view file_path)
{
    const auto path = resolve_asset_file(state, file_path);
    return describe_failure("生成素材无法读取", [&] { return read_file(path); });
}

std::filesystem::path kept_frame_path(const AppState& state, std::string_view video_digest)
{
    // The number goes up when frames are taken in another way, so that older ones are made anew.
    return data_path(state, std::string(data_names::posters) + "/" + std::string(video_digest) + "-2.jpg");
}

Json save_poster_file(const AppState& state, std::string_view poster_jpeg)
{
    const ImageSize size = check_image_decodes(poster_jpeg, large_pixel_cap);
    const std::string path = data_names::new_generated("jpg");
    save_generation_asset(state, path, poster_jpeg);
    return {{"filePath", path}, {"mimeType", "image/jpeg"}, {"width", size.width}, {"height", size.height}};
}

bool lacks_poster(const Json& assets, const Json& video)
{
    const auto place = as_unsigned(get_json_member(video, "sortOrder"));
    return place && *place % 2 == 1 && !find_output(assets, *place - 1, video);
}

bool is_poster(const Json& assets, const Json& picture)
{
    const auto place = as_unsigned(get_json_member(picture, "sortOrder"));
    if (!place || !get_json_str(picture, "mimeType").starts_with("image/")) return false;
    const Json* const next = find_output(assets, *place + 1, picture);
    return next && get_json_str(*next, "mimeType").starts_with("video/");
}

void save_video_poster_asset(
    AppState& state, const std::filesystem::path& video_path, std::string_view poster_jpeg)
{
    if (!is_below(video_path, state.data_root)) throw ApiError(404, "视频路径无效");
    if (find_video_without_poster(DataLock(state), video_path).is_null()) return;
    const Json file = save_poster_file(state, poster_jpeg);
    const DataLock lock(state);
    const Json video = find_video_without_poster(lock, video_path);
    if (video.is_null()) {
        std::error_code ignored;
        std::filesystem::remove(resolve_asset_file(state, get_json_str(file, "filePath")), ignored);
        return;
    }
    const Json poster = build_output_record(
        file, video["generationId"], *as_unsigned(video["sortOrder"]) - 1, format_now_rfc3339());
    change_works(lock, [&](Works& works) { works.add_file(poster); });
}
