#pragma once

#include <string>

#include "providers/route.h"
#include "store/state.h"

/// What has become of a provider's task that makes one picture.
struct PictureTask {
    std::string picture; // the file; empty while there is none
    std::string failure; // why there will be none; empty while there may be one
};

/// Asks for a DashScope task, and fetches its picture. Throws ApiError when either does not work now; it can
/// be asked again.
PictureTask ask_for_picture(const AppState& state, const UpstreamRoute& route, const std::string& task_id);
