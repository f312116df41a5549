#pragma once

#include "base/error.h"
#include "base/json.h"
#include "image/image.h"
#include "store/state.h"

/// A picture that was ordered as a cut-out and is none. The message is for the user.
class CutoutRejected : public InternalError {
public:
    using InternalError::InternalError;
};

/// Makes a cut-out of a picture whose journal asks for one: a model that returned a mask gets it applied to
/// the source, and so is the transparency of a cut-out that is smaller than its photo. Other pictures stay as
/// they are. Throws CutoutRejected.
void apply_cutout(AppState& state, const Json& journal, Image& image);
