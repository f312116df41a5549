#pragma once

#include "http/request.h"
#include "http/response.h"
#include "store/state.h"

/// POST /api/admin/v2/models
http::Response create_model(AppState& state, const http::Request& request);

/// PATCH /api/admin/v2/models/{id}. Of a built-in model only its routes and its switch change.
http::Response update_model(AppState& state, const http::Request& request);

/// POST /api/admin/v2/models/batch-save: creates and updates many models in one save. Each is written
/// as for the two calls above; one with the id of a stored model changes that. "refused" in the answer lists
/// those that stay as they were, each with its "index" and "error".
http::Response save_models(AppState& state, const http::Request& request);

/// DELETE /api/admin/v2/models/{id}
http::Response delete_model(AppState& state, const http::Request& request);
