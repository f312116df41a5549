#pragma once

#include <optional>
#include <string_view>

#include "base/json.h"
#include "store/state.h"

/// The public view of a model with the connection fields of its first usable route, to call MiniMax's
/// own video API. Nothing when the model has no usable route. Takes the data lock. Throws InternalError
/// when the settings cannot be loaded.
std::optional<Json> resolve_minimax_h3_native_route(AppState& state, std::string_view model_id);

/// True when the record describes an H3 model that is reached over MiniMax's own video API.
bool is_minimax_h3_native_video_model(const Json& record);
