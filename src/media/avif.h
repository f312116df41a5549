#pragma once

#include <string>
#include <string_view>

#include "store/state.h"

/// Some services send AVIF in the place of a usual picture. Only ffmpeg reads it here.
bool is_avif(std::string_view bytes);

/// The same picture as PNG. Throws InternalError; ApiError with the code MEDIA_TOOLS_REQUIRED for missing
/// tools.
std::string convert_avif(AppState& state, std::string_view bytes);
