#pragma once

#include <functional>
#include <optional>
#include <string>

#include "records/canvas_assets.h"

/// What an HDR film shows at a time in seconds, as a PNG with the colours of pictures. Nothing for all other
/// films, whose frames browsers read rightly, and where none can be taken. Throws InternalError.
std::optional<std::string> take_hdr_frame(
    AppState& state, const EditAssetFile& film, const Json& time, const std::function<bool()>& cancelled);
