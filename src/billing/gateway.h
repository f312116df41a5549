#pragma once

#include <optional>
#include <string>

#include "base/json.h"
#include "store/state.h"

/// The service behind the hosted account. This build knows no address of it.
struct BillingGateway {
    std::optional<std::string> address; // "https://example.com"
};

/// Sends `body` by POST, or asks by GET without one. Returns what the gateway answers. Throws ApiError with
/// the gateway's own status and message, 502 when there is no answer, 400 when there is no gateway.
Json call_billing_gateway(const AppState& state, const std::string& path, const std::string& token,
    const std::optional<Json>& body = std::nullopt);
