#pragma once

#include <string>
#include <string_view>
#include <vector>

#include "base/json.h"
#include "models/effective.h"

/// The models that a kind of canvas node ("chat", "image", "speech", "video" or "mark") can start with, those
/// of featured series first. `models` is list_effective_models, `services` is resolve_service_model_defaults.
std::vector<std::string> list_default_candidates(
    const Json& models, const Json& services, std::string_view kind);

/// The model that each kind of canvas node starts with, without a key where there is no model: the
/// user's choice, else the service's default, else the first candidate.
Json compute_canvas_model_defaults(
    const EffectiveSettings& settings, const Json& models, const Json& services);
