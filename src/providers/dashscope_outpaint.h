#pragma once

#include <string>
#include <string_view>

#include "base/json.h"
#include "providers/route.h"

/// The message of an order whose answer never came.
inline constexpr const char* outpaint_uncertain = "扩图提交状态不明，请恢复原任务，避免重复提交";

/// Uploads a picture to DashScope's storage and orders its out-painting, once. `offsets` as in
/// validate_outpaint_offsets. Returns the id of the task. Throws ApiError; only the code "UPSTREAM_REJECTED"
/// means that nothing was started.
std::string submit_dashscope_outpaint(
    std::string_view picture, const UpstreamRoute& route, const Json& offsets);
