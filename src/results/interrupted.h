#pragma once

#include <optional>
#include <string>

#include "base/json.h"
#include "providers/route.h"

/// Why nothing can be expected of a request any more that was cut off before the provider gave a result or a
/// task number; nothing while it may still get its answer.
std::optional<std::string> explain_interrupted_journal(const Json& journal);

/// Why a provider's answer without a result has ended without one; nothing while its task still runs. Fit to
/// be stored and shown.
std::optional<std::string> explain_missing_output(const UpstreamRoute& route, const Json& reply);
