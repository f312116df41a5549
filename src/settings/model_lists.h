#pragma once

#include "http/request.h"
#include "http/response.h"
#include "store/state.h"

/// GET /api/model-options
http::Response get_model_options(AppState& state, const http::Request& request);

/// GET /api/ai-canvases/dataflow-models
http::Response get_dataflow_models(AppState& state, const http::Request& request);

/// GET /api/ai-canvases/models: the image models of the canvas with the resolutions that their routes allow.
http::Response get_canvas_models(AppState& state, const http::Request& request);

/// GET /api/ai-canvases/capabilities: which operations on canvas pictures have a model, and what they cost.
http::Response get_canvas_capabilities(AppState& state, const http::Request& request);
