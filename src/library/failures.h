#pragma once

#include "base/error.h"

/// What requests answer when something is wrong with the shared folder.

ApiError unreachable_library(); // 400: a folder or file cannot be reached, read or written
ApiError full_library(); // 400: its disk has no room
ApiError damaged_resource(); // 400: a record, file, name or value is not what it should be
ApiError missing_resource(); // 404: there is no such record or file

/// The answer for a failure of the system: unreachable_library() or full_library().
ApiError describe_library_failure(const InternalError& error);

/// Runs `step`, which needs a certain file. If that is missing, missing_resource() comes out; all other
/// errors do as they are.
template <class Step>
decltype(auto) need_library_file(Step&& step)
{
    try {
        return step();
    } catch (const InternalError& error) {
        if (is_not_found_error(error)) throw missing_resource();
        throw;
    }
}
