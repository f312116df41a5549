#include "server/activity.h"

Json scan_activity(AppState& state)
{
    return {{"activeRequests", state.active_requests.load()}, {"pendingJobs", 0}};
}

http::Response get_activity(AppState& state, const http::Request&)
{
    return http::json(200, scan_activity(state));
}
