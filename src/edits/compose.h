#pragma once

#include "http/request.h"
#include "http/response.h"
#include "store/state.h"

/// Pastes the patches of a local edit into their source again, each as the user wants it, and stores the
/// picture in place of the work's result. With `regions` the work keeps up to 20 of them with all
/// their versions; without, it has its own patch only.
http::Response handle_compose_local_edit(AppState& state, const http::Request& request);
