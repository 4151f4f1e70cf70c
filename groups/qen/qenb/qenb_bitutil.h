// Bits looked at from outside: the classes of floating-point numbers, and hashes that are the same on every machine.
#pragma once

#include <algorithm>
#include <array>
#include <bit>
#include <cmath>
#include <cstdint>
#include <ostream>
#include <string_view>
#include <type_traits>

namespace Tarnwell::qenb {

struct FloatUtil {
    enum Class {
        e_ZERO = 1,
        e_NORMAL = 2,
        e_SUBNORMAL = 4,
        e_INFINITE = 8,
        e_NAN = 16,
        e_SIGNALING = 0x4000,  // added to e_NAN
        e_NEGATIVE = 0x8000    // added to the others
    };
    static int classifyDetailed(float value);
    static int classifyDetailed(double value);

    // The same without sign and signaling.
    template <class Number>
    static Class classify(Number value) {
        return static_cast<Class>(classifyDetailed(value) & ~(e_SIGNALING | e_NEGATIVE));
    }

    static bool isZero(auto value) { return classify(value) == e_ZERO; }
    static bool isNormal(auto value) { return classify(value) == e_NORMAL; }
    static bool isSubnormal(auto value) { return classify(value) == e_SUBNORMAL; }
    static bool isInfinite(auto value) { return classify(value) == e_INFINITE; }
    static bool isFinite(auto value) { return classify(value) < e_INFINITE; }
    static bool isNan(auto value) { return classify(value) == e_NAN; }
    static bool isQuietNan(auto value) { return classifyDetailed(value) == e_NAN; }
    static bool isSignalingNan(auto value) { return classifyDetailed(value) == e_NAN + e_SIGNALING; }
    static bool signBit(auto value) { return std::signbit(value); }  // also that of a NaN
};

struct ByteHashing {
    // Bob Jenkins' hashes: lookup2 of 1996, and one-at-a-time.
    static uint32_t lookup2(const void* bytes, int length);
    static uint32_t oneAtATime(const void* bytes, int length);

    // Of the bytes of a number or an address, the most significant one first.
    template <class Scalar>
    static uint32_t lookup2BigEndian(Scalar value) {
        return lookup2(networkOrder(value).data(), sizeof value);
    }
    template <class Scalar>
    static uint32_t oneAtATimeBigEndian(Scalar value) {
        return oneAtATime(networkOrder(value).data(), sizeof value);
    }

    static uint32_t lcgStringHash(std::string_view text, int modulus);

private:
    template <class Scalar>
    static auto networkOrder(Scalar value) {
        static_assert(std::is_scalar_v<Scalar>);
        auto bytes = std::bit_cast<std::array<char, sizeof value>>(value);
        if constexpr (std::endian::native == std::endian::little) std::reverse(bytes.begin(), bytes.end());
        return bytes;
    }
};

}  // namespace Tarnwell::qenb
