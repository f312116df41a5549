#pragma once

#include "base/error.h"

/// Runs one step. Its InternalErrors come out with `message` in front of what went wrong.
template <class Step>
auto describe_failure(const char* message, const Step& step)
{
    try {
        return step();
    } catch (const InternalError& error) {
        throw InternalError(message, error);
    }
}
