#include "records/canvas_assets.h"

#include <system_error>

#include "base/describe_failure.h"
#include "base/error.h"
#include "base/ids.h"
#include "records/canvases.h"
#include "records/media_types.h"
#include "records/work_files.h"
#include "store/data_folder.h"
#include "store/files.h"
#include "store/unwritten.h"

namespace {

namespace fs = std::filesystem;

std::string_view require_extension(std::string_view mime_type)
{
    const auto extension = extension_for_mime(mime_type);
    if (!extension) throw bad_request_error("不支持的素材格式");
    return *extension;
}

Json make_record(
    const Json& canvas, std::string_view mime_type, std::string_view extension, std::string id = {})
{
    if (id.empty()) id = new_uuid();
    return {{"id", id}, {"canvasId", get_json_str(canvas, "id")},
        {"ownerId", get_json_member(canvas, "ownerId")}, {"mimeType", mime_type},
        {"fileName", id + "." + std::string(extension)}};
}

fs::path record_path(const AppState& state, std::string_view canvas_id, std::string_view asset_id)
{
    return data_path(state, data_names::of_canvas(canvas_id, "assets", asset_id));
}

/// What the file of a record holds, unchecked.
Json read_record(const AppState& state, std::string_view canvas_id, std::string_view asset_id)
{
    const ApiError missing = make_not_found_error("素材不存在");
    if (!is_uuid_text(canvas_id) || !is_uuid_text(asset_id)) throw missing;
    try {
        return read_json_guarded(record_path(state, canvas_id, asset_id));
    } catch (const InternalError& error) {
        if (is_not_found_error(error)) throw missing;
        throw;
    }
}

void write_record(const AppState& state, const Json& record)
{
    write_surely(
        state, record_path(state, get_json_str(record, "canvasId"), get_json_str(record, "id")), record);
}

/// The record is written last.
bool is_stored(const AppState& state, const Json& record)
{
    std::error_code failure;
    return fs::exists(
               record_path(state, get_json_str(record, "canvasId"), get_json_str(record, "id")), failure)
        && fs::exists(canvas_asset_path(state, record), failure);
}

/// Puts the file that `write(path)` makes and its record in their places, if `check_canvas(lock)` still lets
/// it. What is stored under that id stays.
template <class Write, class Check>
void place_asset(AppState& state, const Json& record, const Write& write, const Check& check_canvas)
{
    if (is_stored(state, record)) return check_canvas(DataLock(state));
    const fs::path path = canvas_asset_path(state, record);
    fs::path temporary = path;
    temporary.replace_extension(new_uuid() + ".tmp"); // others may be bringing the same asset
    try {
        // A large file takes its time to reach the disk; others can work meanwhile.
        describe_failure("无法写入素材", [&] { write(temporary); });
        const DataLock lock(state);
        check_canvas(lock);
        require_data_folder(state); // it may have been written in its place
        std::error_code failure;
        fs::rename(temporary, path, failure);
        if (failure) throw InternalError("无法保存素材", InternalError(failure));
        write_record(state, record);
    } catch (...) {
        std::error_code ignored;
        fs::remove(temporary, ignored);
        throw;
    }
}

auto write_bytes(std::string_view bytes)
{
    return [bytes](const fs::path& path) { write_file(path, bytes); };
}

void check_canvas_still_there(const DataLock& lock, const Json& canvas)
{
    const SharedJson stored = load_edit_canvas(lock, require_str_field(canvas, "id"));
    if (!json_equal(get_json_member(*stored, "ownerId"), get_json_member(canvas, "ownerId"))) {
        throw ApiError(404, "画布已删除或不存在");
    }
}

template <class Write>
Json place_edit_asset(
    AppState& state, const Json& canvas, std::string_view mime_type, std::string id, const Write& write)
{
    check_canvas_still_there(DataLock(state), canvas);
    const fs::path folder = data_path(state, data_names::of_canvas(get_json_str(canvas, "id"), "assets"));
    describe_failure("无法创建素材目录", [&] { create_folders(folder); });
    const Json record
        = make_record(canvas, mime_type, edit_asset_extension_for_mime(mime_type), std::move(id));
    place_asset(state, record, write, [&](const DataLock& lock) { check_canvas_still_there(lock, canvas); });
    return record;
}

Json load_edit_record(const DataLock& lock, const std::string& canvas_id, std::string_view asset_id)
{
    const SharedJson canvas = load_edit_canvas(lock, canvas_id);
    Json record = read_record(lock.state(), canvas_id, asset_id);
    const std::string& file_name = require_str_field(record, "fileName");
    if (get_json_str(record, "id") != asset_id || get_json_str(record, "canvasId") != canvas_id
        || !json_equal(get_json_member(record, "ownerId"), get_json_member(*canvas, "ownerId"))
        || !file_name.starts_with(std::string(asset_id) + ".")
        || file_name.find_first_of("/\\") != std::string::npos) {
        throw ApiError(404, "素材不存在或无权访问");
    }
    return record;
}

}

Json store_canvas_asset(
    const AppState& state, const Json& canvas, std::string_view bytes, std::string_view mime_type)
{
    const Json record = make_record(canvas, mime_type, require_extension(mime_type));
    create_folders(canvas_asset_path(state, record).parent_path());
    write_file(canvas_asset_path(state, record), bytes); // checked again, now that its folders exist
    write_record(state, record);
    return record;
}

Json add_canvas_asset(
    AppState& state, const Json& canvas, std::string_view bytes, std::string_view mime_type, std::string id)
{
    const Json record = make_record(canvas, mime_type, require_extension(mime_type), std::move(id));
    create_folders(canvas_asset_path(state, record).parent_path());
    place_asset(state, record, write_bytes(bytes), [&](const DataLock&) {
        load_owned_canvas(state, get_json_str(canvas, "id"), get_json_str(canvas, "ownerId"));
    });
    return record;
}

void remove_canvas_asset(const AppState& state, const Json& record)
{
    std::error_code ignored;
    fs::remove(canvas_asset_path(state, record), ignored);
    fs::remove(record_path(state, get_json_str(record, "canvasId"), get_json_str(record, "id")), ignored);
}

Json load_canvas_asset(const AppState& state, std::string_view canvas_id, std::string_view asset_id)
{
    const ApiError missing = make_not_found_error("素材不存在");
    Json record = read_record(state, canvas_id, asset_id);
    const auto extension = extension_for_mime(get_json_str(record, "mimeType"));
    if (get_json_str(record, "id") != asset_id || get_json_str(record, "canvasId") != canvas_id || !extension
        || get_json_str(record, "fileName") != std::string(asset_id) + "." + std::string(*extension)) {
        throw missing;
    }
    std::error_code failure;
    const fs::file_status file = fs::status(canvas_asset_path(state, record), failure);
    if (failure) throw InternalError(failure);
    if (!fs::is_regular_file(file)) throw missing;
    return record;
}

Json restore_canvas_asset(
    const DataLock& lock, const Json& canvas, std::string_view mime_type, const std::string& asset_id)
{
    const Json record = make_record(canvas, mime_type, edit_asset_extension_for_mime(mime_type), asset_id);
    if (!is_uuid_text(asset_id) || !identify_file(canvas_asset_path(lock.state(), record)))
        throw make_not_found_error("素材不存在");
    write_record(lock.state(), record);
    return record;
}

fs::path canvas_asset_path(const AppState& state, const Json& record)
{
    return data_path(state,
        data_names::of_canvas(
            get_json_str(record, "canvasId"), "assets/" + get_json_str(record, "fileName")));
}

Json save_edit_asset(
    AppState& state, const Json& canvas, std::string_view bytes, std::string_view mime_type, std::string id)
{
    return place_edit_asset(state, canvas, mime_type, std::move(id), write_bytes(bytes));
}

Json share_edit_asset(
    AppState& state, const Json& canvas, const fs::path& file, std::string_view mime_type, std::string id)
{
    return place_edit_asset(state, canvas, mime_type, std::move(id),
        [&](const fs::path& path) { share_stored_file(file, path); });
}

EditAssetFile find_edit_asset(AppState& state, const Json& canvas, std::string_view asset_id)
{
    EditAssetFile asset;
    asset.record = load_edit_record(DataLock(state), require_str_field(canvas, "id"), asset_id);
    asset.path = canvas_asset_path(state, asset.record);
    describe_failure("素材无法读取", [&] {
        const auto file = identify_file(asset.path);
        if (!file) throw InternalError(std::make_error_code(std::errc::no_such_file_or_directory));
        asset.size = file->size;
    });
    return asset;
}

EditAsset read_edit_asset(AppState& state, const Json& canvas, std::string_view asset_id)
{
    EditAssetFile asset = find_edit_asset(state, canvas, asset_id);
    return {std::move(asset.record), read_edit_asset_file(asset)};
}

std::string read_edit_asset_file(const EditAssetFile& asset)
{
    return describe_failure("素材无法读取", [&] { return read_file(asset.path); });
}
