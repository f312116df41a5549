#pragma once

#include <string>
#include <string_view>

#include "base/json.h"
#include "store/state.h"
#include "store/works.h"

/// Look-ups of works of the history and of their files. Those files are stored by records/work_files.h.

/// A copy of the local user's work with its `assets`, in their order. A deleted one is found as
/// well. Takes the data lock. Throws ApiError 404 "生成结果不存在".
Json load_own_work(AppState& state, std::string_view id);

/// The record of a file whose work the user still sees in the history. Throws ApiError 404 "图片不存在".
Json find_own_work_file(const Works& works, std::string_view user_id, std::string_view asset_id);

/// Its whole content. Throws as the two above, and InternalError.
std::string load_own_work_file(
    const AppState& state, const Works& works, std::string_view user_id, std::string_view asset_id);
