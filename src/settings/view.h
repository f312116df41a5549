#pragma once

#include <set>
#include <string>

#include "http/request.h"
#include "http/response.h"
#include "store/state.h"

/// GET /api/admin/v2/settings
http::Response get_admin_settings(AppState& state, const http::Request& request);

/// The model settings as the settings page sees them: keys only as a preview, with the number of models
/// bound to each connection and the tables of series and protocols. Every edit answers with it. `locked` are
/// the connections whose keys this computer cannot open (list_locked_records).
Json build_admin_settings_view(const Json& settings, const std::set<std::string>& locked = {});

/// Status 409: the request names a model, connection or route that is no longer there.
ApiError make_stale_settings_error();
