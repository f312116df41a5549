#include "records/history.h"

#include <algorithm>

#include "base/error.h"
#include "base/ids.h"
#include "base/time.h"
#include "records/costs.h"
#include "store/app_data.h"

namespace {

std::string_view history_status(const Json& journal, std::size_t saved, bool still_expected)
{
    if (saved == 0) return still_expected ? "partial" : "failed";
    if (still_expected || !get_json_array(journal, "errors").empty()) return "partial";
    const Json& quantity = get_json_member(journal, "quantity");
    return quantity.is_number() && saved < as_unsigned(quantity).value_or(1) ? "partial" : "success";
}

/// What was never ordered, since the user stopped or an earlier result failed.
std::string describe_unordered(const Json& journal)
{
    const std::uint64_t wanted = as_unsigned(get_json_member(journal, "quantity")).value_or(1);
    const std::size_t ordered = get_json_array(journal, "nativeSubmissionIndices").size();
    if (ordered == 0 || ordered >= wanted) return {};
    const char* const unit = get_json_str(journal, "mediaKind") == "video" ? " 个" : " 张";
    return "其余 " + std::to_string(wanted - ordered) + unit + "没有提交，未产生费用";
}

/// A line for each reason why results are missing; null without any.
Json explain_missing(const Json& journal)
{
    std::string text;
    const auto add = [&](const std::string& reason) {
        if (!text.empty() && !reason.empty()) text += "\n";
        text += reason;
    };
    for (const Json& error : get_json_array(journal, "errors")) {
        if (error.is_string()) add(error.get_ref<const std::string&>());
    }
    add(describe_unordered(journal));
    return text.empty() ? Json(nullptr) : Json(std::move(text));
}

void renew(Json& record, const Json& journal, std::string_view status, const std::string& time)
{
    const Json& name = get_json_member(journal, "modelName");
    if (name.is_string()) record["modelName"] = name;
    if (!read_unit_price(journal).is_null()) {
        record["unitPriceYuan"] = journal["unitPriceYuan"];
        record["estimatedCostYuan"] = estimate_cost(journal);
    }
    if (get_json_member(record, "localEdit").is_object()) record["localEdit"]["version"] = 1;
    record["status"] = status;
    record["errorMessage"] = explain_missing(journal);
    record["completedAt"] = time;
}

bool has_file(const Json& assets, std::string_view kind, std::uint64_t sort_order)
{
    return std::ranges::any_of(assets, [&](const Json& asset) {
        return get_json_str(asset, "kind") == kind
            && as_unsigned(get_json_member(asset, "sortOrder")) == sort_order;
    });
}

Json build_input_record(Json input, const Json& journal, const std::string& time)
{
    input["id"] = new_uuid();
    input["generationId"] = journal["generationId"];
    input["workflowState"] = nullptr;
    input["createdAt"] = get_json_member(journal, "submittedAt");
    input["updatedAt"] = time;
    return input;
}

void add_new_files(Json& assets, const Json& journal, const HistoryFiles& files, const std::string& time)
{
    for (const Json& input : files.inputs) {
        if (has_file(assets, "input", as_unsigned(get_json_member(input, "sortOrder")).value_or(0))) continue;
        assets.push_back(build_input_record(input, journal, time));
    }
    for (const OutputFile& output : files.outputs) {
        if (has_file(assets, "output", output.sort_order)) continue;
        assets.push_back(build_output_record(output.file, journal["generationId"], output.sort_order, time));
    }
}

bool differs_in_time_only(const Json& record, const Json& stored)
{
    Json same_time = record;
    same_time["completedAt"] = get_json_member(stored, "completedAt");
    return json_equal(same_time, stored);
}

}

Json build_work_record(const Json& journal)
{
    Json record{
        {"id", get_json_member(journal, "generationId")},
        {"createdAt", get_json_member(journal, "submittedAt")},
        {"isFavorite", false},
        {"isPublished", false},
        {"publishedAt", nullptr},
        {"upstreamLatencyMs", nullptr},
        {"publicTitle", nullptr},
        {"projectAssignmentVersion", 0},
    };
    for (const char* key : {"userId", "projectId", "reusedFromGenerationId", "modelId", "prompt",
             "aspectRatio", "resolution", "quantity", "submittedAt", "localEdit"}) {
        record[key] = get_json_member(journal, key);
    }
    if (journal.contains("mainRefusal")) record["mainRefusal"] = journal["mainRefusal"];
    return record;
}

Json build_output_record(
    Json file, const Json& generation_id, std::uint64_t sort_order, const std::string& time)
{
    file["id"] = new_uuid();
    file["generationId"] = generation_id;
    file["kind"] = "output";
    file["sortOrder"] = sort_order;
    file["workflowState"] = "draft";
    file["createdAt"] = time;
    file["updatedAt"] = time;
    return file;
}

void check_history_takes(const DataLock& lock, const Json& journal)
{
    if (find_local_user_id(*load_app_data(lock)) != require_str_field(journal, "userId"))
        throw ApiError(404, "生成任务无权访问");
    if (get_json_flag(journal, "historySaved")
        && !load_works(lock)->find(require_str_field(journal, "generationId")))
        throw ApiError(404, "生成历史已删除，不会重新创建");
}

Json save_work(AppState& state, const Json& journal, const HistoryFiles& files, bool still_expected)
{
    const std::string& id = require_str_field(journal, "generationId");
    const std::size_t saved = std::ranges::count(files.outputs, false, &OutputFile::is_poster);
    const std::string now = format_now_rfc3339();

    // Held to the end: whoever saves in between would be overwritten.
    const DataLock lock(state);
    check_history_takes(lock, journal);
    Json known, assets;
    {
        const SharedWorks works = load_works(lock);
        if (const Work* const work = works->find(id)) known = work->record();
        assets = works->file_records(id);
    }

    Json record = known.is_null() ? build_work_record(journal) : known;
    renew(record, journal, history_status(journal, saved, still_expected), now);
    const std::size_t known_files = assets.size();
    add_new_files(assets, journal, files, now);

    // Asked every few seconds while a task runs: the history is not written for a new time alone.
    if (assets.size() == known_files && differs_in_time_only(record, known)) {
        record = std::move(known);
    } else {
        change_works(lock, [&](Works& works) {
            works.put(record);
            for (std::size_t i = known_files; i < assets.size(); ++i) works.add_file(assets[i]);
        });
    }
    record["assets"] = std::move(assets);
    return record;
}
