#pragma once

#include "base/json.h"
#include "image/image.h"
#include "retouch/patch_settings.h"

/// Shifts the colours of a patch towards those around the place (`area`, in the source) where it is going to
/// lie, or towards those of the reference rectangle in the settings, which come from normalize_color_match.
void match_patch_colours(Image& patch, const Image& source, const EditRect& area, const Json& settings);
