#pragma once

#include <cstddef>
#include <cstdint>
#include <string_view>

/// Whole numbers within foreign bytes. Beyond the end everything reads as 0.
enum class ByteOrder { little, big };

inline std::uint32_t read_number(std::string_view bytes, std::size_t offset, int size, ByteOrder order)
{
    if (offset > bytes.size() || bytes.size() - offset < std::size_t(size)) return 0;
    std::uint32_t number = 0;
    for (int i = 0; i < size; ++i) {
        const int place = order == ByteOrder::big ? size - 1 - i : i;
        number |= std::uint32_t(std::uint8_t(bytes[offset + i])) << (8 * place);
    }
    return number;
}

inline std::uint32_t little16(std::string_view bytes, std::size_t offset)
{
    return read_number(bytes, offset, 2, ByteOrder::little);
}

inline std::uint32_t little32(std::string_view bytes, std::size_t offset)
{
    return read_number(bytes, offset, 4, ByteOrder::little);
}
