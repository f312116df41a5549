#pragma once

#include "base/error.h"

/// A model's picture does not have the shape that was ordered, so it cannot be put back into its source. It
/// has been paid for: whoever catches this stores the picture as it came.
class ResultShapeError : public InternalError {
public:
    using InternalError::InternalError;
};
