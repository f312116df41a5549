#pragma once

#include "http/request.h"
#include "http/response.h"
#include "store/state.h"

/// The state of the media tools, see describe_media_tools.
http::Response handle_media_tools_status(AppState& state, const http::Request& request);

/// Downloads them, or downloads them again.
http::Response handle_media_tools_download(AppState& state, const http::Request& request);
