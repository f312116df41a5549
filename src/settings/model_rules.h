#pragma once

#include <optional>
#include <string_view>

#include "base/json.h"

/// What every edit of models holds to.

/// Also the protocols that nobody chooses in the settings: stored models may have those of the canvas's tools
/// and of older versions.
bool is_known_protocol(std::string_view kind, std::string_view id);

/// The routes of a model of this kind as they are stored, made from those of a request. Throws ApiError 400.
Json parse_model_routes(const Json& settings, std::string_view kind, const Json& value);

/// The texts of a list, at most 16.
Json parse_resolution_list(const Json& value);

/// The price of one image in yuan, kept to four decimal places. Nothing for unknown resolutions and for
/// what is no price.
std::optional<double> parse_image_price(std::string_view resolution, const Json& value);

/// Throws ApiError 400 when a route leads an image model to MiniMax's own API, which cannot serve it.
void check_minimax_official_routes(const Json& settings, const Json& model, const Json& routes);
