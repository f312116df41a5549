#pragma once

#include <string>
#include <string_view>
#include <vector>

#include "base/json.h"

/// What the names and the protocol of a model tell about it, for records that do not say it themselves.
/// Stored settings, the canvas assistant and the import of older settings each have rules of their own.

/// For stored settings: the series of an image model, "other" when nothing tells.
std::string_view detect_image_series(const Json& config);
std::string_view detect_chat_series(std::string_view id);

/// For the assistant: "openai", "flux" and so on, "image-tools" for models that only work on pictures,
/// "other" when nothing tells.
std::string_view detect_workflow_image_series(const Json& model);
/// "minimax", "dreamina", both or none.
std::vector<std::string> detect_workflow_video_series(const Json& model);

/// For the import: whether an image configuration is a tool that works on pictures.
bool is_legacy_image_tool(const Json& config);
