#pragma once

#include <string>
#include <string_view>
#include <vector>

#include "base/json.h"

/// What older model settings leave open: which series a model without one belongs to.

/// "openai", "flux" and so on, by the model's protocol and names; "image-tools" for models that only work on
/// pictures, "other" when nothing tells.
std::string_view detect_workflow_image_series(const Json& model);

/// "minimax", "dreamina", both or none.
std::vector<std::string> detect_workflow_video_series(const Json& model);
