/*
 * Reads works and their files for one user, and answers with a 404 error when the id is unknown or
 * belongs to somebody else. load_own_work takes the data lock itself; the other two work on the
 * `Works` they are given.
 */
#include "records/own_works.h"

#include "base/error.h"
#include "base/ids.h"
#include "records/work_files.h"
#include "store/app_data.h"
#include "store/files.h"

Json load_own_work(AppState& state, std::string_view id)
{
    const ApiError missing(404, "生成结果不存在");
    if (!is_uuid_text(id)) throw missing;
    const DataLock lock(state);
    const auto user_id = find_local_user_id(*load_app_data(lock));
    if (!user_id) throw ApiError(404, "本机用户不存在");

    const SharedWorks works = load_works(lock);
    const Work* const found = works->find(id, *user_id);
    if (!found) throw missing;
    Json work = found->record();
    // The files are kept apart from the work's record, so they are added to this local one before
    // it is returned.
    work["assets"] = works->file_records(id);
    return work;
}

Json find_own_work_file(const Works& works, std::string_view user_id, std::string_view asset_id)
{
    const WorkFile* const file = works.find_file(asset_id);
    // A file has no user of its own here: it is found only through its work, which must be live
    // and the user's.
    if (!file || !works.find_live(file->work_id, user_id)) throw make_not_found_error("图片不存在");
    return file->record();
}

std::string load_own_work_file(
    const AppState& state, const Works& works, std::string_view user_id, std::string_view asset_id)
{
    const Json asset = find_own_work_file(works, user_id, asset_id);
    return read_file(resolve_data_file_path(state, get_json_str(asset, "filePath")));
}
