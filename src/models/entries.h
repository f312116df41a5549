#pragma once

#include <optional>

#include "base/json.h"
#include "models/effective.h"

/// A model as the page and the assistant list it, from a model record or a public model view.
Json build_catalog_entry(const Json& record);

/// The entry of an enabled image or video model, with the resolutions and prices of its first usable
/// route and the attributes of its series. Nothing when the model cannot be offered.
std::optional<Json> build_effective_model_entry(const EffectiveSettings& settings, const Json& model);

/// The entries of all models that can be offered, in stored order.
Json list_effective_models(const EffectiveSettings& settings);

/// Moves the objects whose `id` is in `listed` to the front. Both parts keep their order.
void sort_listed_first(Json& objects, const Json& listed);
