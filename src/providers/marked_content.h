#pragma once

#include <optional>
#include <string>
#include <string_view>

#include "base/json.h"
#include "store/state.h"

/// Two picture files of the same size.
struct MarkedPicture {
    std::string picture;
    std::string mask; // shows what is meant
};

/// Asks the model of the service "mark" for a short Chinese name of what the mask shows: {"label"}. Takes the
/// data lock. Throws ApiError: those of resolve_service_route and ask_model.
Json label_marked_content(AppState& state, const Json& canvas, MarkedPicture marked,
    std::string_view instruction, std::optional<std::string_view> model_id = std::nullopt);
