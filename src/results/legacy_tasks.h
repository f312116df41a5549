#pragma once

#include <functional>
#include <optional>
#include <string_view>

#include "base/json.h"
#include "store/state.h"

/// Older versions kept the video tasks that they waited for in one list. Makes a journal of the first entry
/// of this user that fits, once; from then on it is recovered like any other. `fits` gets the entry. Nothing
/// when there is none. Takes the data lock. Throws InternalError; the list stays as it is.
std::optional<Json> import_legacy_h3_task(
    AppState& state, std::string_view user_id, const std::function<bool(const Json& entry)>& fits);
