#pragma once

#include <functional>
#include <string>

#include "base/error.h"

/// Status, code and message of the ApiError that the action throws, such as "400 UPSTREAM_REJECTED 满";
/// empty when it throws none.
inline std::string refusal_of(const std::function<void()>& action)
{
    try {
        action();
    } catch (const ApiError& error) {
        return std::to_string(error.status()) + " " + std::string(error.code()) + " " + error.message();
    }
    return "";
}
