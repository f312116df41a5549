#pragma once

#include <string>
#include <string_view>

#include "base/json.h"

/// Makes a finished frame of what an out-painting model returned: fitted to the frame, moved into register
/// with the source, its colours continuing those of the source, and the source's own pixels back in place.
/// `options` holds the offsets and perhaps `featherPercent`; `geometry` says which frame was submitted, null
/// when the result shows the whole frame. Without `feather` the source has hard edges. Returns a PNG. Throws
/// InternalError with a text for the user.
std::string align_outpaint_result(std::string_view source, std::string_view result, const Json& options,
    const Json& geometry, bool feather);
