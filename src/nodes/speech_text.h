#pragma once

#include <string>

#include "records/port_values.h"

/// What an "ai-tts" node reads aloud, as its card shows it: the text that is wired to it, its own, or both.
/// Can be empty.
std::string find_speech_text(PortValues& values, const Json& node);
