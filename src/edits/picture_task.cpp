#include "edits/picture_task.h"

#include "providers/answers.h"
#include "providers/fetch.h"
#include "providers/protocols.h"

namespace {

constexpr std::uint64_t max_bytes = 64 * 1024 * 1024;

}

PictureTask ask_for_picture(const AppState& state, const UpstreamRoute& route, const std::string& task_id)
{
    Json reply = find_provider_protocol(route.protocol).ask(state, route, {{"taskId", task_id}});
    const TaskAnswer answer = read_task_answer(route, reply, "image");
    if (answer.state == TaskState::failed || answer.state == TaskState::lost) return {"", answer.text};
    if (answer.state != TaskState::has_results) return {};
    return {fetch_result_bytes(answer.results.front(), max_bytes, &route), ""};
}
