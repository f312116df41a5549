#pragma once

#include <functional>
#include <thread>
#include <vector>

#include "base/descriptor.h"

/// Files that are open apart from all others of the program. While a thread hangs on a network share, the
/// system keeps all that its program has open, even after the program's end. These are closed all the same,
/// and their locks go with them.
class SeparateFiles {
public:
    /// Calls `open` on the thread that keeps them. What it throws comes out here.
    explicit SeparateFiles(const std::function<std::vector<Descriptor>()>& open);

private:
    std::jthread keeper_;
};
