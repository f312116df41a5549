#pragma once

#include <optional>
#include <string>
#include <string_view>

#include "base/json.h"

/// Why nothing can be expected of a request any more that was cut off before the provider gave a result or a
/// task number; nothing while it may still get its answer.
std::optional<std::string> explain_interrupted_journal(const Json& journal);

/// Why a provider's answer without a result has ended without one; nothing while its task still runs.
std::optional<std::string> explain_missing_output(std::string_view protocol, const Json& reply);
