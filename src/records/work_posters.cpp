#include "records/work_posters.h"

#include <algorithm>
#include <optional>

#include "base/error.h"
#include "base/text.h"
#include "base/time.h"
#include "image/decode.h"
#include "records/history.h"
#include "records/work_files.h"
#include "store/app_data.h"
#include "store/data_folder.h"
#include "store/files.h"

namespace {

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

}

std::filesystem::path kept_frame_path(const AppState& state, std::string_view video_digest)
{
    // The number goes up when frames are taken in another way, so that older ones are made anew.
    return data_path(state, std::string(data_names::posters) + "/" + std::string(video_digest) + "-2.jpg");
}

Json save_poster_file(const AppState& state, std::string_view poster_jpeg)
{
    const ImageSize size = check_image_decodes(poster_jpeg);
    const std::string path = data_names::new_generated("jpg");
    save_work_file(state, path, poster_jpeg);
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
