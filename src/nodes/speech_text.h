#pragma once

#include <string>
#include <string_view>

#include "base/json.h"

/// The node of that id that reads text aloud; null when there is none.
const Json* find_tts_node(const Json& nodes, std::string_view node_id);

/// What the node says: its own text, and the texts of the nodes that are wired to it. Each node is heard
/// once, at most 100 of them. Can be empty.
std::string gather_speech_text(const Json& dataflow, std::string_view node_id);
