#pragma once

#include "http/request.h"
#include "http/response.h"
#include "store/state.h"

/// The handlers behind account_routes(). The gateway is called without the data lock, so a handler that keeps
/// something of its answer makes sure that the same account is still logged in.

http::Response get_hosted_session(AppState& state, const http::Request& request);
http::Response log_in(AppState& state, const http::Request& request);
http::Response log_out(AppState& state, const http::Request& request);
http::Response choose_hosted_mode(AppState& state, const http::Request& request);

http::Response get_wallet_summary(AppState& state, const http::Request& request);
http::Response list_point_packs(AppState& state, const http::Request& request);
http::Response get_ledger_page(AppState& state, const http::Request& request);
http::Response create_topup_order(AppState& state, const http::Request& request);
http::Response get_topup_order(AppState& state, const http::Request& request);
