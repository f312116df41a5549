#pragma once

#include "desktop/state.h"

/// Saves a file for the page: `content`, with a limit that its refusals name, when `request` has a member
/// `base64`, else what the program's own server answers at `url`, whatever its size. It lands in the export
/// folder under a free name, or where the user says. Returns {"saved": true} or {"canceled": true}. Throws
/// InternalError; nothing is left behind then.
Json export_file(
    NativeState& native, const Json& request, const SharedText& content, std::uint64_t max_bytes = 256 << 20);
