#pragma once

#include "base/json.h"
#include "models/routes.h"

/// The model that each kind of canvas node starts with: {"chat", "image", "speech", "video", "mark"},
/// without a key where there is no model. `models` is list_effective_models, `services` is
/// resolve_service_model_defaults of the same settings.
Json compute_canvas_model_defaults(
    const EffectiveSettings& settings, const Json& models, const Json& services);
