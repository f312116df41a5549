#include <map>
#include <mutex>

#include "base/ids.h"
#include "pictures.h"
#include "protocols.h"
#include "store/state.h"

/// Pictures by task: the order gives a task, which runs at the first question and is done at the second.

namespace {

struct Task {
    std::string prompt;
    std::string size;
    int questions = 0;
};

struct Tasks {
    std::mutex mutex;
    std::map<std::string, Task> by_id;
};

http::Response order(AppState& state, const http::Request& request)
{
    const Json body = request.json();
    const std::string* const size = find_json_text(body, {"/parameters/size"});
    Task task{.size = size ? *size : ""};
    for (const Json& item : body.at("/input/messages/0/content"_json_pointer)) {
        if (item.contains("text")) task.prompt = item["text"];
    }
    auto& tasks = state.shared<Tasks>();
    const std::lock_guard lock(tasks.mutex);
    const std::string id = new_uuid();
    tasks.by_id[id] = std::move(task);
    return http::json(200, {{"output", {{"task_id", id}, {"task_status", "PENDING"}}}});
}

http::Response ask(AppState& state, const http::Request& request)
{
    auto& tasks = state.shared<Tasks>();
    const std::lock_guard lock(tasks.mutex);
    const std::string& id = request.path("id");
    const auto task = tasks.by_id.find(id);
    if (task == tasks.by_id.end()) return http::json(404, {{"message", "no such task"}});
    Json output{{"task_id", id}, {"task_status", "RUNNING"}};
    if (++task->second.questions > 1) {
        const std::string host(request.headers().get("host").value_or(""));
        output["task_status"] = "SUCCEEDED";
        output["results"] = Json::array({{{"url", "http://" + host + "/results/" + id + ".png"}}});
    }
    return http::json(200, {{"output", std::move(output)}});
}

http::Response result(AppState& state, const http::Request& request)
{
    auto& tasks = state.shared<Tasks>();
    const std::lock_guard lock(tasks.mutex);
    const std::string& file = request.path("file");
    const auto task = tasks.by_id.find(file.substr(0, file.find('.')));
    if (task == tasks.by_id.end()) return http::json(404, {{"message", "no such picture"}});
    return http::bytes(200, "image/png", paint_picture(task->second.prompt, task->second.size));
}

}

std::vector<http::Route> dashscope_tasks()
{
    return {{"POST", "/api/v1/services/aigc/image-generation/generation", order},
        {"GET", "/api/v1/tasks/{id}", ask}, {"GET", "/results/{file}", result}};
}
