#pragma once

#include "base/json.h"

/// Brings shapes and numbers of pictures that no card can have to the nearest that one can. A card of
/// `dataflow` keeps its own value instead. Notes in the plan's "adjusted" that something was replaced: the
/// user is asked then before anything is done. The plan may still have any form.
void fit_plan_values(Json& plan, const Json& dataflow);
