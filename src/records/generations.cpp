#include "records/generations.h"

#include "base/error.h"
#include "base/ids.h"
#include "records/work_files.h"
#include "store/app_data.h"
#include "store/files.h"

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
