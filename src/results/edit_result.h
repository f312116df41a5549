#pragma once

#include <string>

#include "base/json.h"
#include "image/decode.h"
#include "store/state.h"

/// A model's picture, finished as its request asked for.
struct EditResult {
    std::string png;
    ImageSize size;
    bool pasted_back = false; // it was the answer to a precision edit and now stands in its source
    Json patch; // of a local edit: the model's own picture, stored as an input; else null
    std::string refusal; // why the picture is left as it came; empty when it is not
};

/// Puts the answer to an edit, of which `result` has the picture and its size, back into its source. Pictures
/// that belong to no edit stay as they are. One of the wrong shape, or whose source is gone, is no failure:
/// it has been paid for. `patch_path` is where the model's own picture is stored. Throws InternalError.
void finish_edit(AppState& state, const Json& journal, const std::string& patch_path, EditResult& result);
