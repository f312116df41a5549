#pragma once

#include <string>
#include <vector>

#include "base/json.h"

/// What an order says under one path: "a.b" is a member of an object, "a[]" an element of a list, and parts
/// of forms have their names.
struct OrderField {
    std::string path;
    Json value; // {"mimeType", "fileName", "data"} for a file
    bool is_file = false;
};

using OrderFields = std::vector<OrderField>;

/// The fields of a request that describe_request gives, for a service of rules.json. Throws Fault.
OrderFields read_order_fields(const Json& request, const Json& service);

/// A text as it is, all else as JSON.
std::string text_of(const Json& value);
