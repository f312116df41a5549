#pragma once

#include "base/json.h"
#include "generation/intake.h"
#include "store/state.h"

/// Makes the pictures that an edit sends: the enlarged frame of an out-painting, the source and mask of a
/// precision edit, the crop around the selection of a local edit. Changes the files of the order and adds to
/// its journal what puts the answer back in its place. Leaves all other orders as they are. Throws
/// InternalError.
void prepare_edit_inputs(AppState& state, GenerationOrder& order, Json& journal);
