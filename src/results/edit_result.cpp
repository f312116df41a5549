#include "results/edit_result.h"

#include "base/error.h"
#include "records/canvas_assets.h"
#include "records/canvases.h"
#include "records/jobs.h"
#include "records/work_files.h"
#include "retouch/patch.h"
#include "retouch/precision_edit.h"
#include "retouch/shape_error.h"

namespace {

void paste_back(AppState& state, const Json& journal, EditResult& result)
{
    const Json& canvas_id = get_json_member(journal, "aiCanvasId");
    const Json& request_id = get_json_member(journal, "requestId");
    if (!canvas_id.is_string() || !request_id.is_string()) return;
    const Json job = load_canvas_job(state, canvas_id.get<std::string>(), request_id.get<std::string>());
    if (!get_json_flag(job, "precisionEdit")) return;

    const SharedJson canvas = load_edit_canvas(state, canvas_id.get<std::string>());
    const auto read_asset = [&](const std::string& id) { return read_edit_asset(state, *canvas, id).bytes; };
    result.png = paste_back_precision_edit(read_asset, job, result.png);
    result.pasted_back = true;
}

void put_into_source(AppState& state, const Json& journal, const std::string& patch_path, EditResult& result)
{
    const Json& edit = get_json_member(journal, "localEdit");
    if (!edit.is_object()) return;
    const std::string source = read_asset_file(state, require_str_field(journal, "localSourcePath"));
    save_work_file(state, patch_path, result.png);
    result.patch = {{"kind", "input"}, {"mimeType", "image/png"}, {"filePath", patch_path}, {"sortOrder", 1},
        {"width", result.size.width}, {"height", result.size.height}};
    result.png = composite_local_edit_patch(source, result.png, edit, edit);
}

}

void finish_edit(AppState& state, const Json& journal, const std::string& patch_path, EditResult& result)
{
    try {
        paste_back(state, journal, result);
        put_into_source(state, journal, patch_path, result);
    } catch (const ResultShapeError& error) {
        result.refusal = error.full_text();
    } catch (const InternalError& error) {
        // A disk that refuses may be back soon; a source that is gone or damaged stays so.
        if (error.code() && !is_not_found_error(error)) throw;
        result.refusal = "原图无法读取，已保留生成结果，请在“历史记录”中查看：" + error.full_text();
    }
    result.size = read_image_size(result.png);
}
