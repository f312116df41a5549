#include "server/activity.h"

#include "base/error.h"
#include "media/tools.h"
#include "records/journals.h"
#include "records/unfinished_work.h"

Json scan_activity(AppState& state)
{
    read_all_journals(state);
    const DataLock lock(state);
    std::uint32_t pending = count_unfinished_work(lock);
    if (is_media_tools_download_active(state)) ++pending;
    return {{"activeRequests", state.active_requests.load()}, {"pendingJobs", pending}};
}

http::Response get_activity(AppState& state, const http::Request&)
{
    try {
        return http::json(200, scan_activity(state));
    } catch (const InternalError& error) {
        return http::error(ApiError(503, error.message()));
    }
}
