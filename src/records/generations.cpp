#include "records/generations.h"

#include <algorithm>

#include "base/error.h"
#include "base/ids.h"
#include "base/text.h"
#include "store/app_data.h"
#include "store/files.h"

namespace {

CodedApiError failed(const char* message, const std::exception& cause)
{
    return coded_error_from_internal(InternalError(message, cause));
}

}

Json load_user_generation_with_assets(AppState& state, std::string_view generation_id)
{
    const CodedApiError missing(404, "生成结果不存在");
    if (!is_uuid_text(generation_id)) throw missing;
    const SharedJson document = load_app_data_locked(state);
    const auto user_id = find_local_user_id(*document);
    if (!user_id) throw CodedApiError(404, "本机用户不存在");

    const Json& generations = get_json_array(*document, "generations");
    const auto found = std::find_if(generations.begin(), generations.end(), [&](const Json& generation) {
        return get_json_str(generation, "id") == generation_id
            && get_json_str(generation, "userId") == *user_id;
    });
    if (found == generations.end()) throw missing;

    Json generation = *found;
    Json& assets = generation["assets"] = Json::array();
    for (const Json& asset : get_json_array(*document, "assets")) {
        if (get_json_str(asset, "generationId") == generation_id) assets.push_back(asset);
    }
    return generation;
}

void save_generation_asset(const AppState& state, std::string_view relative_path, std::string_view bytes)
{
    std::filesystem::path path;
    try {
        path = validate_data_root(state.data_root, relative_path);
    } catch (const InternalError& error) {
        throw coded_error_from_internal(error);
    }
    try {
        create_folders(path.parent_path());
    } catch (const InternalError& error) {
        throw failed("无法创建素材目录", error);
    }

    auto part = path;
    part.replace_extension(new_uuid() + ".tmp");
    const auto refuse = [&part](CodedApiError refusal) {
        std::error_code ignored;
        std::filesystem::remove(part, ignored);
        throw refusal;
    };
    try {
        write_file(part, bytes);
    } catch (const InternalError& error) {
        refuse(failed("无法写入生成素材", error));
    }

    std::error_code error;
    const auto existing = std::filesystem::symlink_status(path, error);
    if (existing.type() == std::filesystem::file_type::none)
        refuse(failed("无法读取素材文件", InternalError(error)));
    if (existing.type() != std::filesystem::file_type::not_found
        && existing.type() != std::filesystem::file_type::regular) {
        refuse(CodedApiError(400, "生成素材路径无效"));
    }
    std::filesystem::rename(part, path, error);
    if (error) refuse(failed("无法保存生成素材", InternalError(error)));
}

std::filesystem::path resolve_asset_file(const AppState& state, std::string_view file_path)
{
    std::filesystem::path path = replace_all(std::string(file_path), "\\", "/");
    if (path.is_absolute()) {
        // By components: a folder "data2" beside "data" does not lie in it.
        const auto [rest, left]
            = std::mismatch(path.begin(), path.end(), state.data_root.begin(), state.data_root.end());
        if (left != state.data_root.end()) throw CodedApiError(404, "素材路径不在本机数据目录内");
        std::filesystem::path relative;
        for (auto part = rest; part != path.end(); ++part) relative /= *part;
        path = relative;
    }
    try {
        return validate_data_root(state.data_root, path.native());
    } catch (const InternalError& error) {
        throw coded_error_from_internal(error);
    }
}

std::string read_asset_file(AppState& state, std::string_view file_path)
{
    const auto path = resolve_asset_file(state, file_path);
    const DataLock lock(state);
    try {
        return read_file(path);
    } catch (const InternalError& error) {
        throw failed("生成素材无法读取", error);
    }
}
