#pragma once

#include <optional>
#include <string_view>

#include "base/json.h"

/// What the page sends for a turn of the conversation. The checks throw ApiError 400.

/// The model that the user chose; only a text is a choice. Valid as long as `body`.
std::optional<std::string_view> chosen_model_id(const Json& body);

/// The conversation: 1 to 40 messages, the last one the user's.
const Json& check_messages(const Json& body);

/// The ids of the pictures that the model is to see, 8 at most. They are not known to be texts yet.
const Json& check_image_ids(const Json& body);

/// What a workflow turn tells of the user's view of the canvas.
void check_workflow_options(const Json& options);
