#pragma once

#include <string_view>

#include "base/json.h"

/// The protocols that a user may choose for a model: {"image", "video", "audio", "chat"}, each a list
/// of {"id", "label"}.
const Json& build_protocol_options();

/// True when a model of this kind may use the protocol.
bool is_protocol_of_kind(std::string_view kind, std::string_view protocol);

/// The protocol of a film model. Older versions stored some with one for pictures: those are ordered as
/// services with an OpenAI-compatible address want it.
std::string_view choose_video_protocol(std::string_view stored);
