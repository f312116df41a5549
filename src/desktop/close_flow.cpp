#include "desktop/close_flow.h"

#include <chrono>
#include <condition_variable>

#include "base/error.h"
#include "base/ids.h"
#include "desktop/commands.h"
#include "desktop/updates.h"
#include "server/activity.h"
#include "store/unwritten.h"

namespace {

constexpr std::chrono::seconds patience{4};

const Question unsaved_work{
    .title = "确认退出",
    .text
    = "画布还有未保存内容或未完成任务，或暂时无法确认任务状态。中断可能丢失内容或结果，供应商仍可能计费。",
    .yes = "中断并退出",
    .no = "继续等待",
};

/// The one flow of this program run.
struct CloseFlow {
    std::mutex mutex;
    bool has_page = false;
    bool is_running = false;
    std::string reason; // "restart", "update" or none
    std::string question; // the id of what the page was asked; empty when nobody waits
    std::optional<bool> answer;
    std::condition_variable answered;

    std::string take_reason()
    {
        const std::lock_guard lock(mutex);
        return std::exchange(reason, {});
    }

    /// The program goes on; a later request asks anew.
    void give_up()
    {
        const std::lock_guard lock(mutex);
        reason.clear();
        is_running = false;
    }
};

CloseFlow& flow_of(NativeState& native)
{
    return native.app.shared<CloseFlow>();
}

/// False also when the page does not answer in time: it may hang, or show a message of its own.
bool page_agrees(NativeState& native)
{
    CloseFlow& flow = flow_of(native);
    const std::string id = new_uuid();
    {
        const std::lock_guard lock(flow.mutex);
        if (!flow.has_page) return true; // nothing was written there yet
        flow.question = id;
        flow.answer.reset();
    }
    native.shell.send_event("desktop-can-close", json_value_to_string({{"requestId", id}}));

    std::unique_lock lock(flow.mutex);
    flow.answered.wait_for(lock, patience, [&] { return flow.answer.has_value(); });
    flow.question.clear();
    return flow.answer.value_or(false);
}

bool may_be_interrupted(NativeState& native)
{
    const bool agrees = page_agrees(native);
    try {
        if (agrees && !has_running_work(native.app)) return true;
    } catch (const std::exception&) {
        // The question names this case, too.
    }
    native.shell.show_window();
    return native.shell.ask(unsaved_work);
}

void run_close_flow(NativeState& native)
{
    CloseFlow& flow = flow_of(native);
    if (!may_be_interrupted(native)) return flow.give_up();
    write_unwritten(native.app);
    const std::string reason = flow.take_reason();
    if (reason == "restart") return native.shell.restart();
    if (reason == "update") {
        try {
            install_update(native);
        } catch (const std::exception& error) {
            native.shell.show_error("更新安装失败", error.what());
            return flow.give_up();
        }
    }
    native.shell.exit();
}

}

void on_window_close(NativeState& native)
{
    if (native.shell.has_tray())
        native.shell.hide_window();
    else
        request_exit(native);
}

void request_exit(NativeState& native, const std::string& reason)
{
    CloseFlow& flow = flow_of(native);
    const std::lock_guard lock(flow.mutex);
    if (!reason.empty()) flow.reason = reason;
    if (flow.is_running) return;
    flow.is_running = native.app.background.start([&native](std::stop_token) {
        try {
            run_close_flow(native);
        } catch (const std::exception& error) {
            flow_of(native).give_up();
            native.shell.show_error("无法退出", error.what());
        }
    });
}

void note_page(NativeState& native)
{
    CloseFlow& flow = flow_of(native);
    const std::lock_guard lock(flow.mutex);
    flow.has_page = true;
}

void desktop_close_response(NativeState& native, const PageCall& call)
{
    check_desktop_caller(native, call.page);
    const Json arguments = parse_json(call.arguments);
    const std::string& id = require_str_field(arguments, "requestId");
    const Json& can_close = get_json_member(arguments, "canClose");
    if (!can_close.is_boolean()) throw InternalError("参数 canClose 无效");

    CloseFlow& flow = flow_of(native);
    const std::lock_guard lock(flow.mutex);
    if (id != flow.question) return;
    flow.answer = can_close.get<bool>();
    flow.answered.notify_all();
}

bool has_running_work(AppState& app)
{
    const Json activity = scan_activity(app);
    return as_unsigned(activity["activeRequests"]) != 0 || as_unsigned(activity["pendingJobs"]) != 0;
}
