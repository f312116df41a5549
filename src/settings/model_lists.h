#pragma once

#include "http/request.h"
#include "http/response.h"
#include "store/state.h"

/// GET /api/model-options
http::Response get_model_options(AppState& state, const http::Request& request);

/// GET /api/ai-canvases/dataflow-models
http::Response get_dataflow_models(AppState& state, const http::Request& request);
