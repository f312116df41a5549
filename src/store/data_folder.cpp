#include "store/data_folder.h"

#include <atomic>

#include "base/error.h"
#include "base/ids.h"
#include "store/files.h"

namespace {

std::string join(std::initializer_list<std::string_view> parts)
{
    std::string text;
    for (const std::string_view part : parts) text += part;
    return text;
}

struct KnownDataFolder {
    std::atomic<bool> is_known = false;
};

}

std::filesystem::path data_path(const AppState& state, std::string_view name)
{
    require_data_folder(state);
    return resolve_below(state.data_root, name);
}

void require_data_folder(const AppState& state)
{
    if (!state.shared<KnownDataFolder>().is_known) return;
    for (const std::string_view name : {data_names::app_data, data_names::last_good_app_data}) {
        if (identify_file(state.data_root / name)) return;
    }
    throw InternalError("找不到画布数据目录 " + state.data_root.string(),
        InternalError(std::make_error_code(std::errc::no_such_device)));
}

void note_data_folder(const AppState& state)
{
    state.shared<KnownDataFolder>().is_known = true;
}

bool is_record_name(std::string_view name)
{
    constexpr std::string_view ending = ".json";
    return name.ends_with(ending) && is_uuid_text(name.substr(0, name.size() - ending.size()));
}

namespace data_names {

std::string canvas(std::string_view canvas_id)
{
    if (!is_uuid_text(canvas_id)) throw InternalError("画布编号无效");
    return join({canvases, "/", canvas_id, ".json"});
}

std::string of_canvas(std::string_view canvas_id, std::string_view place)
{
    return join({canvases, "/", canvas_id, "/", place});
}

std::string of_canvas(std::string_view canvas_id, std::string_view place, std::string_view record_id)
{
    return join({canvases, "/", canvas_id, "/", place, "/", record_id, ".json"});
}

std::string journal(std::string_view key)
{
    return join({journals, "/", key, ".json"});
}

std::string journal_result(std::string_view key, std::uint64_t output_index)
{
    return join({journals, "/", key, ".output-", std::to_string(output_index), ".bin"});
}

std::string journal_sent_picture(std::string_view key)
{
    return join({journals, "/", key, ".precision-input.bin"});
}

std::string of_day(std::string_view folder, std::string_view day, std::string_view id)
{
    return join({folder, "/", day, "/", id, ".json"});
}

std::string pending_download(std::string_view generation_id)
{
    return join({"pending-image-downloads/", generation_id, ".json"});
}

std::string stored_result(std::string_view folder, std::string_view generation_id, std::uint64_t output_index,
    std::string_view extension)
{
    return join({folder, "/", generation_id, "-", std::to_string(output_index), ".", extension});
}

std::string new_upload(std::string_view extension)
{
    return join({"uploads/", new_uuid(), ".", extension});
}

std::string new_generated(std::string_view extension)
{
    return join({"generated/", new_uuid(), ".", extension});
}

}
