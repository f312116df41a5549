#pragma once

#include "base/json.h"

/// The protocols that a user may choose for a model: {"image", "video", "audio", "chat"}, each a list
/// of {"id", "label"}.
const Json& build_protocol_options();
