#pragma once

#include <cstdint>

namespace http {

/// A call that costs money, from before it is sent until its answer is there.
class OrderUnderWay {
public:
    /// Throws CallError, as for a server that cannot be reached, once the program is ending.
    OrderUnderWay();
    ~OrderUnderWay();
    OrderUnderWay(const OrderUnderWay&) = delete;
};

/// How many of them were begun in this run of the program.
std::uint64_t count_orders();

/// From now on no call that costs money is sent. Returns how many are still under way.
int stop_orders();
bool are_orders_stopped();

}
