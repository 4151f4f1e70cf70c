// Doubles as 18 decimal digits and back, correctly rounded both ways.
#pragma once

#include <cstdint>

namespace Tarnwell::qoxut {

// mantissa x 10^(exponent - 18): the exponent is the number of digits before the point.
struct DecimalForm {
    static constexpr uint64_t FIRST_PLACE = 100'000'000'000'000'000;

    bool isNegative = false;
    uint64_t mantissa = 0;  // below 10^18
    int exponent = 0;
};

struct FloatDecimalUtil {
    // Of a finite value. The first digit is 0 only for zero, which has no sign.
    static DecimalForm toDecimal(double value);

    // 1, and no change, where the number is too large. What is below the smallest normal double becomes +0.
    [[nodiscard]] static int toDouble(double* value, const DecimalForm& number);
};

}  // namespace Tarnwell::qoxut
