#include "records/make_room.h"
#include "store/data_folder.h"

#include <filesystem>

namespace {

namespace fs = std::filesystem;

/// For the records of one deletion, app-data.json with its copy among them.
constexpr std::uintmax_t enough_room = 64u << 20;

}

void make_room_for_deletion(const AppState& state)
{
    std::error_code failure;
    const fs::space_info room = fs::space(state.data_root, failure);
    if (failure || room.available >= enough_room) return;
    fs::remove_all(state.data_root / data_names::posters, failure);
    for (fs::directory_iterator canvas(state.data_root / data_names::canvases, failure), end;
         !failure && canvas != end; canvas.increment(failure)) {
        std::error_code ignored;
        fs::remove_all(canvas->path() / "audio-cache", ignored);
    }
}
