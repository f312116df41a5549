#pragma once

#include "base/error.h"

/// What requests answer when something is wrong with the shared folder.

ApiError unreachable_library(); // 400: a folder or file cannot be reached, read or written
ApiError damaged_resource(); // 400: a record, file, name or value is not what it should be
ApiError missing_resource(); // 404: there is no such record or file

/// The answer for a file of the library that cannot be opened, read or moved.
ApiError map_library_io_error(const InternalError& error);

/// Runs a step that touches the folder. Its InternalErrors come out as unreachable_library(), answers as they
/// are.
template <class Step>
decltype(auto) reach_library(Step&& step)
{
    try {
        return step();
    } catch (const ApiError&) {
        throw;
    } catch (const InternalError&) {
        throw unreachable_library();
    }
}
