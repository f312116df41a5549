#include "desktop/stay_awake.h"

#include <condition_variable>

#include "desktop/close_flow.h"

namespace {

bool is_working(AppState& app)
{
    try {
        return has_running_work(app);
    } catch (const std::exception&) {
        return false; // a damaged record would keep the computer awake for good
    }
}

}

void stay_awake_for_work(NativeState& native, std::chrono::milliseconds pause)
{
    native.app.background.start([&native, pause](const std::stop_token& stop) {
        std::mutex mutex;
        std::condition_variable_any end;
        bool was_working = false;
        while (!stop.stop_requested()) {
            const bool works = is_working(native.app);
            if (works != was_working) native.shell.keep_awake(works);
            was_working = works;
            std::unique_lock lock(mutex);
            end.wait_for(lock, stop, pause, [] { return false; });
        }
    });
}
