// Integers in network byte order, the most significant byte first, at any address.
#pragma once

#include <bit>
#include <concepts>
#include <cstring>
#include <type_traits>

namespace Tarnwell::qors {

// Between the host's order and that of the network.
template <std::integral Integer>
Integer swapToBigEndian(Integer value) {
    static_assert(std::endian::native == std::endian::little);
    if constexpr (sizeof value == 8) return static_cast<Integer>(__builtin_bswap64(value));
    if constexpr (sizeof value == 4) return static_cast<Integer>(__builtin_bswap32(value));
    if constexpr (sizeof value == 2) return static_cast<Integer>(__builtin_bswap16(value));
    static_assert(sizeof value <= 8);
    return value;
}

template <std::integral Integer>
Integer loadBigEndian(const void* bytes) {
    Integer value;
    std::memcpy(&value, bytes, sizeof value);
    return swapToBigEndian(value);
}

template <std::integral Integer>
void storeBigEndian(void* bytes, std::type_identity_t<Integer> value) {
    value = swapToBigEndian(value);
    std::memcpy(bytes, &value, sizeof value);
}

}  // namespace Tarnwell::qors
