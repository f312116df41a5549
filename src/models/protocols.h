#pragma once

#include <string_view>

#include "base/json.h"

/// The protocols that a user may choose for a model: {"image", "video", "audio", "chat"}, each a list
/// of {"id", "label"}.
const Json& build_protocol_options();

/// True when a model of this kind may use the protocol.
bool is_protocol_of_kind(std::string_view kind, std::string_view protocol);
