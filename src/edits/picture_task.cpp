#include "edits/picture_task.h"

#include "providers/fetch.h"
#include "providers/outputs.h"
#include "providers/protocols.h"
#include "providers/task_reply.h"

namespace {

constexpr std::uint64_t max_bytes = 64 * 1024 * 1024;

}

PictureTask ask_for_picture(const AppState& state, const UpstreamRoute& route, const std::string& task_id)
{
    Json reply = find_provider_protocol(route.protocol).ask(state, route, {{"taskId", task_id}});
    if (is_upstream_task_failed(reply)) return {"", extract_upstream_error_text(reply, route)};
    const auto pictures = extract_output_refs(reply, "image", route.base);
    if (pictures.empty()) return {};
    return {fetch_result_bytes(pictures.front(), max_bytes, &route), ""};
}
