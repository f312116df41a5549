#pragma once

#include "base/json.h"
#include "retouch/selection.h"

/// Paints `maskPaths` (brush strokes and closed outlines) into the mask, later ones over earlier ones. Throws
/// InternalError with a text for the user, before anything is painted.
void paint_mask_paths(const Json& paths, SelectionMask& mask);
