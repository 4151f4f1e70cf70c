// Numbers that are the same in every program: read whatever locale the host has set, and narrowed without undefined
// results.
#pragma once

#include <concepts>
#include <limits>

namespace Tarnwell::qenb {

struct NumberUtil {
    // As the C library's functions of these names do in the "C" locale.
    static double strtod(const char* text, char** end);
    static long long strtoll(const char* text, char** end, int radix);

    // Towards zero; the smallest integer where none can hold the value.
    template <std::signed_integral Integer, std::floating_point Real>
    static Integer truncate(Real value) {
        using Limits = std::numeric_limits<Integer>;
        constexpr Real beyond = -static_cast<Real>(Limits::min());
        return value > -beyond && value < beyond ? static_cast<Integer>(value) : Limits::min();
    }
};

}  // namespace Tarnwell::qenb
