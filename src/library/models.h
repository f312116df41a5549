#pragma once

#include <set>
#include <string>

#include "base/json.h"
#include "models/effective.h"

/// The models from which the nodes of a template order. Most ids of models are made on each machine, so a
/// model travels with the name that its service knows, too: "providerModelId".

/// Adds these names to a graph that is published.
void name_template_models(const EffectiveSettings& settings, Json& graph);

/// Puts the models of this machine into a graph that came from the library. Returns the names of those that
/// it cannot order from: their nodes name none and take another one of its series.
std::set<std::string> find_template_models(const EffectiveSettings& settings, Json& graph);
