/*
 * Counts costly calls by the lifetime of their OrderUnderWay objects and refuses new ones after a
 * stop. One mutex guards the counters and the flag together. So a call either is in the number
 * that stop_orders returns or does not begin. There is no way back from a stop.
 */
#include "http/orders.h"

#include <mutex>

#include "http/client.h"

namespace http {

namespace {

struct Orders {
    std::mutex mutex;
    int under_way = 0;
    std::uint64_t begun = 0;
    bool is_stopped = false;
};

/// Lives as long as the process: calls may still run while it ends.
Orders& orders()
{
    static auto* const all = new Orders;
    return *all;
}

}

OrderUnderWay::OrderUnderWay()
{
    const std::lock_guard lock(orders().mutex);
    // Thrown before counting: no destructor runs for an object whose constructor threw, so the
    // count would never come down again.
    if (orders().is_stopped) throw CallError(CallError::Failure::unreachable, false, "the program is ending");
    ++orders().under_way;
    ++orders().begun;
}

OrderUnderWay::~OrderUnderWay()
{
    const std::lock_guard lock(orders().mutex);
    --orders().under_way;
}

std::uint64_t count_orders()
{
    const std::lock_guard lock(orders().mutex);
    return orders().begun;
}

int stop_orders()
{
    const std::lock_guard lock(orders().mutex);
    orders().is_stopped = true;
    return orders().under_way;
}

bool are_orders_stopped()
{
    const std::lock_guard lock(orders().mutex);
    return orders().is_stopped;
}

}
