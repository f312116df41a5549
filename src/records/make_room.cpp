/*
 * Measures the free space of the data folder's disk before an order or a deletion and, when it is
 * short, deletes files that can be made again. An order is measured a second time after that and
 * refused if there is still too little; a deletion goes on either way.
 */
#include "records/make_room.h"

#include <filesystem>

#include "base/error.h"
#include "store/data_folder.h"

namespace {

namespace fs = std::filesystem;

/// For the records of one deletion, app-data.json with its copy among them.
constexpr std::uintmax_t enough_room = 64u << 20;
constexpr std::uintmax_t least_room_for_order = 100'000'000;

bool has_room(const AppState& state, std::uintmax_t bytes)
{
    std::error_code failure;
    const fs::space_info room = fs::space(state.data_root, failure);
    // When the space can't be measured, it counts as enough, so that a failed query neither
    // deletes anything nor refuses an order.
    return failure || room.available >= bytes;
}

void remove_remakeable_files(const AppState& state)
{
    std::error_code failure;
    fs::remove_all(state.data_root / data_names::posters, failure);
    for (fs::directory_iterator canvas(state.data_root / data_names::canvases, failure), end;
        !failure && canvas != end; canvas.increment(failure)) {
        // Kept apart from `failure`, which ends the loop: a folder that can't be removed in one
        // canvas doesn't keep the others from being cleared.
        std::error_code ignored;
        for (const char* folder : remakeable_canvas_folders) fs::remove_all(canvas->path() / folder, ignored);
    }
}

}

void require_room_for_order(const AppState& state)
{
    if (has_room(state, least_room_for_order)) return;
    remove_remakeable_files(state);
    if (has_room(state, least_room_for_order)) return;
    throw ApiError(400, "数据目录所在磁盘的剩余空间不足 100 MB，未提交；请清理磁盘后重试",
        error_code::upstream_rejected);
}

void make_room_for_deletion(const AppState& state)
{
    if (!has_room(state, enough_room)) remove_remakeable_files(state);
}
