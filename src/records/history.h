#pragma once

#include <cstdint>
#include <string_view>
#include <vector>

#include "base/json.h"
#include "store/state.h"

/// What the history keeps of a generation: one record in `generations` of the application data, and one in
/// `assets` for each of its files.

/// The first record of a generation, from its journal. What later saves renew is still missing.
Json build_generation_history_entry(const Json& journal);

/// A still picture stands right before its video in the order of files.
constexpr std::uint64_t video_sort_order(std::uint64_t output_index)
{
    return 2 * output_index + 1;
}
constexpr std::uint64_t poster_sort_order(std::uint64_t output_index)
{
    return 2 * output_index;
}

/// The record of a new file. `file` holds `filePath`, `mimeType`, `width`, `height` and the like.
Json build_output_record(
    Json file, const Json& generation_id, std::uint64_t sort_order, const std::string& time);

struct OutputFile {
    std::uint64_t sort_order;
    Json file;
    bool is_poster = false;
};

/// Files of a generation, those of earlier saves included.
struct HistoryFiles {
    std::vector<Json> inputs; // with `kind` and `sortOrder`
    std::vector<OutputFile> outputs;
};

/// Throws what save_generation_history throws when the history refuses the generation for good.
void check_history_takes(const DataLock& lock, const Json& journal);

/// Makes or renews the record of a generation and adds the files that the history does not have yet.
/// `still_expected`: more may arrive. Returns the record with its `assets`. Takes the data lock. Throws
/// ApiError: 404 "生成任务无权访问", 404 "这条历史记录已删除，不会重新创建" and others.
Json save_generation_history(
    AppState& state, const Json& journal, const HistoryFiles& files, bool still_expected);
