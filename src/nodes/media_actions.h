#pragma once

#include "http/request.h"
#include "http/response.h"
#include "store/state.h"

/// What the nodes of a canvas do with their assets: "crop" and "wand" for pictures, "trim" for sounds and
/// videos, "speech" and "transcribe". Results become new assets; the canvas document stays as it is.
http::Response handle_media_action(AppState& state, const http::Request& request);
