#pragma once

#include "base/json.h"

/// The checked content of a settings file: lists of connections and models, and the routes by model id.
struct SettingsTransfer {
    Json connections, models, routes;
};

/// Reads a file of either version. Throws ApiError 400 with the first thing that is wrong, and where.
SettingsTransfer parse_settings_transfer_file(const Json& file);
