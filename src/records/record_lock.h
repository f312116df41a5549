#pragma once

#include <mutex>
#include <string>

#include "store/state.h"

/// Lets one caller at a time finish the work of a record: fetching, aligning and storing one result takes
/// longer than the time between two questions for it. Whoever waited reads the record again and finds what
/// the first one has stored. Taken before the data lock and kept over outside calls. `key` is that of
/// records/running.h.
class RecordLock {
public:
    RecordLock(const AppState& state, const std::string& key);

private:
    std::unique_lock<std::mutex> lock_;
};
