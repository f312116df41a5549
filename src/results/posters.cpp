#include "results/posters.h"

#include <filesystem>

#include "base/error.h"
#include "media/poster.h"
#include "records/work_files.h"
#include "records/work_posters.h"

std::optional<Json> make_video_poster(AppState& state, const std::string& video_file_path)
{
    try {
        const auto frame = extract_video_poster(
            state, resolve_asset_file(state, video_file_path), MediaTools::if_installed);
        return frame ? std::optional(save_poster_file(state, *frame)) : std::nullopt;
    } catch (const InternalError&) {
        return std::nullopt; // a video is worth saving without one
    }
}

bool add_missing_posters(AppState& state, const Json& work)
{
    const Json& assets = get_json_array(work, "assets");
    bool added = false;
    for (const Json& asset : assets) {
        if (get_json_str(asset, "kind") != "output" || !get_json_str(asset, "mimeType").starts_with("video/")
            || !lacks_poster(assets, asset)) {
            continue;
        }
        try {
            const auto video = resolve_asset_file(state, get_json_str(asset, "filePath"));
            const auto frame = extract_video_poster(state, video, MediaTools::if_installed);
            if (!frame) continue;
            save_video_poster_asset(state, video, *frame);
            added = true;
        } catch (const InternalError&) {
            continue;
        }
    }
    return added;
}
