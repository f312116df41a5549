#pragma once

#include <cstdint>
#include <string>

/// A number as most file formats write it: the lowest byte first.
inline std::string little(std::uint64_t number, int size)
{
    std::string bytes;
    for (int i = 0; i < size; ++i) bytes += char(number >> (8 * i));
    return bytes;
}
