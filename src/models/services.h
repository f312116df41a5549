#pragma once

#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "base/json.h"
#include "models/effective.h"

/// Models that serve a feature of the program: "chat" (assistant), "mark" (names a marked region),
/// "speech" and "transcription".

/// The connection of a service: {"modelId" (the upstream id), "apiId" (the connection's id), "type"
/// (null), "baseUrl", "endpoint", "apiKey", "authMode", "authHeaderName", "authHeaderPrefix"}.
/// Without a requested id the default model of the kind is taken, and where none of its routes is usable the
/// first one that has any. Nothing when there is none; a requested id never falls back to another model.
std::optional<Json> resolve_service_connection(const EffectiveSettings& settings, std::string_view kind,
    std::optional<std::string_view> requested_id = std::nullopt);

/// The models that serve the kind and have a connection, in stored order. They live in `settings`.
std::vector<const Json*> list_usable_service_models(const EffectiveSettings& settings, std::string_view kind);

/// The mark model that the canvas uses; nothing when the chat model does its work.
std::optional<std::string> resolve_mark_model_id(const EffectiveSettings& settings);

/// {"chat", "mark", "speech"}, each {"modelIds", "defaultModelId" (missing without a model), "models":
/// [{"id", "label"}], "refusal" (why there is none, where the address of a connection is the reason)}.
/// Without a mark model "mark" equals "chat".
Json resolve_service_model_defaults(const EffectiveSettings& settings);
