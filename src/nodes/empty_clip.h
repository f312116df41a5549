#pragma once

#include <string_view>

/// True for a WAV file without sound and an MP4 file without tracks, which is what ffmpeg makes of a range
/// behind the end of its input. What cannot be read as either is not empty.
bool is_empty_clip(std::string_view bytes);
