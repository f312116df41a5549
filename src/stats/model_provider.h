#pragma once

#include <string>
#include <string_view>

/// Who makes a model, guessed from its id and its name; empty when neither tells.
std::string_view classify_model_provider(std::string_view id, std::string_view label);
