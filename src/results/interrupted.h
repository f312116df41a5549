#pragma once

#include <optional>
#include <string>

#include "base/json.h"

/// Why nothing can be expected of a request any more that was cut off before the provider gave a result or a
/// task number; nothing while it may still get its answer.
std::optional<std::string> explain_interrupted_journal(const Json& journal);
