#pragma once

#include <functional>
#include <string>

#include "base/error.h"

/// Status, code and message of the answer that a failure of the action gives where failures are shown, such
/// as "400 UPSTREAM_REJECTED 满"; empty when it does not fail.
inline std::string refusal_of(const std::function<void()>& action)
{
    try {
        with_shown_errors(action);
    } catch (const ApiError& error) {
        return std::to_string(error.status()) + " " + std::string(error.code()) + " " + error.message();
    }
    return "";
}
