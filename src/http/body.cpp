#include "http/body.h"

#include <algorithm>

namespace http {

Refusal body_too_large()
{
    return {413, "Request body too large"};
}

std::size_t LimitedBody::read(char* target, std::size_t size)
{
    const std::size_t count = source_.read(target, size);
    if (count > left_) throw body_too_large();
    left_ -= count;
    taken_ += count;
    return count;
}

std::uint64_t LimitedBody::max_left() const
{
    const auto length = source_.length();
    return length ? std::min(left_, *length - std::min(*length, taken_)) : left_;
}

}
