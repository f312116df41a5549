#pragma once

#include "base/json.h"

/// The models that the assistant may put into new image and video nodes, each with the kind of node that runs
/// it: {"modelId", "kind", "label", "resolutions", "defaultResolution"}. `effective_models` is
/// list_effective_models of the same document; documents from before it have a list of their own.
Json list_workflow_models(const Json& document, const Json& effective_models);
