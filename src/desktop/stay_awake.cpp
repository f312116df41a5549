#include "desktop/stay_awake.h"

#include <condition_variable>

#include "desktop/close_flow.h"
#include "http/orders.h"

namespace {

class Watch {
public:
    explicit Watch(AppState& app)
        : app_(app)
    {
    }

    /// Reading all records takes a moment on a large profile. Without any work, only an order can bring some.
    bool is_working()
    {
        if (app_.active_requests > 0) return was_working_ = true;
        const std::uint64_t orders = http::count_orders();
        if (!was_working_ && orders == orders_) return false;
        orders_ = orders;
        return was_working_ = finds_work();
    }

private:
    bool finds_work() const
    {
        try {
            return has_running_work(app_);
        } catch (const std::exception&) {
            return false; // a damaged record would keep the computer awake for good
        }
    }

    AppState& app_;
    bool was_working_ = true; // there may be work of the last run
    std::uint64_t orders_ = 0;
};

}

void stay_awake_for_work(NativeState& native, std::chrono::milliseconds pause)
{
    native.app.background.start([&native, pause](const std::stop_token& stop) {
        std::mutex mutex;
        std::condition_variable_any end;
        Watch watch(native.app);
        bool is_awake = false;
        while (!stop.stop_requested()) {
            const bool is_working = watch.is_working();
            if (is_working != is_awake) native.shell.keep_awake(is_working);
            is_awake = is_working;
            std::unique_lock lock(mutex);
            end.wait_for(lock, stop, pause, [] { return false; });
        }
    });
}
