#pragma once

#include <string>

#include "base/json.h"

/// A model that talks. It knows a few answers; everything else it takes up politely. `messages` may have the
/// form of the Responses API or that of chat completions.
std::string talk(const std::string& instructions, const Json& messages);
