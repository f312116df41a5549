#pragma once

#include <cstddef>
#include <functional>

/// Splits the numbers from 0 to `count` into ranges of at least `smallest` and runs `work(begin, end)` for
/// each, on this thread and as many others as the machine has processors for. Returns when all are done. The
/// first exception is passed on; ranges that had not begun by then are left out.
void run_in_parallel(std::size_t count, std::size_t smallest,
    const std::function<void(std::size_t begin, std::size_t end)>& work);
