#pragma once

#include <optional>
#include <string_view>

#include "providers/route.h"
#include "store/state.h"

/// The route of a service: "chat", "mark" (the chat service when no mark model is set), "speech" or
/// "transcription". Its protocol is that kind, its `extra` the connection, with the whole address of the
/// service under "endpoint". Without a model id the default model serves. Takes the data lock. Throws
/// ApiError: 400 when the chosen model cannot serve, 503 when none can.
UpstreamRoute resolve_service_route(
    AppState& state, std::string_view kind, std::optional<std::string_view> model_id = std::nullopt);
