#pragma once

#include <string>
#include <string_view>

/// Unless asked for a format, some speech services send bare samples, "audio/pcm;rate=24000;channels=1", and
/// for some of their models they refuse any other. Nothing plays these without the head of a WAV file, which
/// they get here. Relays may name them like any other sound; `type` is in lower case. All else stays as it
/// is.
std::string make_playable(std::string sound, std::string_view type);
