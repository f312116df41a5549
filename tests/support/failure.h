#pragma once

#include <functional>
#include <string>

#include "base/error.h"

/// The message of the InternalError that the action throws; empty when it throws none.
inline std::string failure_of(const std::function<void()>& action)
{
    try {
        action();
    } catch (const InternalError& error) {
        return error.message();
    }
    return "";
}
