#pragma once

#include "http/request.h"
#include "http/response.h"
#include "store/state.h"

/// PUT /api/ai-canvases/dataflow-model-defaults: the models that new canvas nodes start with.
http::Response put_dataflow_model_defaults(AppState& state, const http::Request& request);
