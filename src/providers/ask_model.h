#pragma once

#include <chrono>
#include <string>

#include "base/error.h"
#include "base/json.h"
#include "providers/json_body.h"
#include "providers/route.h"
#include "store/state.h"

namespace error_code {
inline constexpr std::string_view model_refused = "MODEL_REFUSED";
}

/// A model that does not want to answer; the message is what it says instead. The code is
/// error_code::model_refused.
class ModelRefusal : public ApiError {
public:
    explicit ModelRefusal(std::string words)
        : ApiError(502, std::move(words), error_code::model_refused)
    {
    }
};

/// Whether a model that only reads can do without the pictures of an order.
enum class Sight { needed, helpful };

/// Sends an order to a language model and returns what it says, never empty. The order has the form of the
/// Responses API; connections that know only chat completions, only streams or no `text.format` are asked
/// again in their way, since what they refused made nothing. Where sight is no more than helpful, models that
/// see no more than one picture get the first one, and those that only read none. What the answer has used is
/// recorded, as begun at `started`, for the owner of the canvas. Takes the data lock. Throws ModelRefusal,
/// the errors of providers/call.h, and ApiError 502 for an answer without words or with only a part of them.
std::string ask_model(AppState& state, const Json& canvas, const UpstreamRoute& route, JsonBody order,
    Sight sight, std::chrono::steady_clock::time_point started);

/// A picture file as a part of a message in `order`.
Json make_picture_part(JsonBody& order, std::string picture);
