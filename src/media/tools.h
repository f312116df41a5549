#pragma once

#include "store/state.h"

/// True while the media tools are being downloaded or checked.
bool is_media_tools_download_active(AppState& state);
