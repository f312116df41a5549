#include "desktop/page_calls.h"

#include "desktop/close_flow.h"
#include "desktop/commands.h"

void answer_page_call(NativeState& native, PageCall call)
{
    note_page(native);
    const auto refuse = call.refuse;
    // Has to come back before the window closes, so it takes no turn behind other work.
    if (call.command == "desktop_close_response") {
        try {
            desktop_close_response(native, call);
            call.answer("null");
        } catch (const std::exception& error) {
            refuse(error.what());
        }
        return;
    }
    if (call.command != "desktop_command") {
        refuse("Command " + call.command + " not allowed by ACL");
        return;
    }
    const auto shared = std::make_shared<PageCall>(std::move(call));
    const bool started = native.app.background.start([&native, shared](std::stop_token) {
        try {
            shared->answer(json_value_to_string(handle_desktop_command(native, *shared)));
        } catch (const std::exception& error) {
            shared->refuse(error.what());
        }
    });
    if (!started) refuse("系统资源不足，请稍后重试");
}
