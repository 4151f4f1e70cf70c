// Integers in network byte order, the most significant byte first, at any address.
#pragma once

#include <concepts>
#include <cstddef>
#include <type_traits>

namespace Tarnwell::qors {

template <std::integral Integer>
Integer loadBigEndian(const void* bytes) {
    std::make_unsigned_t<Integer> value = 0;
    for (size_t i = 0; i < sizeof value; ++i) {
        value = static_cast<decltype(value)>(value << 8 | static_cast<const unsigned char*>(bytes)[i]);
    }
    return static_cast<Integer>(value);
}

template <std::integral Integer>
void storeBigEndian(void* bytes, std::type_identity_t<Integer> value) {
    const auto bits = static_cast<std::make_unsigned_t<Integer>>(value);
    for (size_t i = 0; i < sizeof bits; ++i) {
        static_cast<unsigned char*>(bytes)[i] = static_cast<unsigned char>(bits >> (8 * (sizeof bits - 1 - i)));
    }
}

}  // namespace Tarnwell::qors
