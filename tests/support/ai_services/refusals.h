#pragma once

#include <string>
#include <string_view>

#include "http/response.h"

/// Why a service does not take an order.
struct Fault {
    enum Kind { unknown, missing, value, multiple, too_large, key, two_keys, call };

    Kind kind;
    std::string field; // empty when no single one is to blame
    std::string message;

    std::string text() const { return field.empty() ? message : field + ": " + message; }
};

/// The same in the words of a service.
http::Response make_refusal(std::string_view service, const Fault& fault);
