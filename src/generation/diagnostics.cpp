#include <algorithm>

#include "base/error.h"
#include "generation/binary_response.h"
#include "generation/handlers.h"
#include "image/decode.h"
#include "image/encode.h"
#include "image/picture_slot.h"
#include "records/jobs.h"
#include "records/journals.h"
#include "records/work_files.h"
#include "store/data_folder.h"

namespace {

ApiError missing_picture()
{
    return {404, "诊断图片不存在"};
}

/// The journal of the job's generation; null when it has none or it belongs to another canvas.
Json load_job_journal(const AppState& state, const http::Request& request, const Json& job)
{
    auto journal
        = load_generation_journal(state, require_str_field(job, "ownerId"), request.path("request_id"));
    if (!journal || get_json_str(*journal, "aiCanvasId") != request.path("id")) return nullptr;
    return std::move(*journal);
}

bool has_same_generation(const Json& journal, const Json& job)
{
    return json_equal(get_json_member(journal, "generationId"), get_json_member(job, "generationId"));
}

/// The first result as the model gave it; empty when it is not there.
std::string returned_path(const Json& journal)
{
    const Json& outputs = get_json_array(journal, "outputs");
    const auto first = std::ranges::find_if(
        outputs, [](const Json& output) { return as_unsigned(get_json_member(output, "index")) == 0u; });
    return first == outputs.end() ? "" : get_json_str(*first, "provisionalPath");
}

/// Only the file that the pipeline itself wrote for this journal is served, whatever the journal says.
std::string find_picture(const Json& journal, bool sent)
{
    const std::string path = sent ? get_json_str(get_json_member(journal, "precisionDiagnosticInput"), "path")
                                  : returned_path(journal);
    const std::string& key = get_json_str(journal, "key");
    const std::string expected
        = sent ? data_names::journal_sent_picture(key) : data_names::journal_result(key, 0);
    if (path == expected) return path;
    throw ApiError(404, sent ? "该历史任务没有保存实际发送图" : "该任务没有可用的模型原始回图");
}

}

http::Response handle_job_diagnostics(AppState& state, const http::Request& request)
{
    const Json job = load_canvas_job(state, request.path("id"), request.path("request_id"));
    if (!get_json_flag(job, "precisionEdit")) return http::json(200, {{"precisionEdit", false}});
    const Json journal = load_job_journal(state, request, job);
    const bool matches = journal.is_object()
        && (get_json_member(job, "generationId").is_null() || has_same_generation(journal, job));
    return http::json(200,
        {{"precisionEdit", true},
            {"sent", matches && get_json_member(journal, "precisionDiagnosticInput").is_object()},
            {"returned", matches && !returned_path(journal).empty()}});
}

http::Response handle_job_diagnostic_image(AppState& state, const http::Request& request)
{
    const std::string& kind = request.path("kind");
    if (kind != "sent" && kind != "returned") throw missing_picture();
    const Json job = load_canvas_job(state, request.path("id"), request.path("request_id"));
    if (!get_json_flag(job, "precisionEdit") || get_json_str(job, "status") != "completed")
        throw missing_picture();
    const Json journal = load_job_journal(state, request, job);
    if (!journal.is_object() || !has_same_generation(journal, job)) throw missing_picture();

    const std::string bytes = read_asset_file(state, find_picture(journal, kind == "sent"));
    const PictureSlot slot({bytes});
    return binary_no_store_response(encode_png(decode_image_limited(bytes)), "image/png");
}
