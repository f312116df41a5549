#pragma once

#include "http/request.h"
#include "http/response.h"
#include "store/state.h"

/// POST /api/admin/config-transfer: merges a settings file into the settings. Nothing there is removed or
/// switched off, and no key is replaced.
http::Response import_api_settings(AppState& state, const http::Request& request);
