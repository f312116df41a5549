#pragma once

#include "http/request.h"
#include "http/response.h"
#include "store/state.h"

/// Operations on the pixels of one picture on a canvas. Each stores its result as a new asset and leaves the
/// canvas document alone: the page places the asset itself.

/// Puts a generated result into its source, inside the selection only.
http::Response handle_mask_composite(AppState& state, const http::Request& request);

/// Grows or shrinks the picture's selection by similar colour, from one pixel on.
http::Response handle_magic_wand(AppState& state, const http::Request& request);

/// Cuts the selected part out, transparent where nothing is selected.
http::Response handle_extract(AppState& state, const http::Request& request);

http::Response handle_crop(AppState& state, const http::Request& request);
