#pragma once

#include <string>

#include "base/error.h"

/// What went wrong in `action`, causes included; empty when nothing did.
template <class Action>
std::string error_of(Action&& action)
{
    try {
        action();
    } catch (const std::exception& error) {
        return describe_error(error);
    }
    return {};
}
