/*
 * Lets std::to_chars and std::from_chars do the rounding, and only moves the decimal point between
 * their scientific notation and DecimalForm.
 */
#include "qoxut_floatdecimalutil.h"

#include <charconv>
#include <cmath>
#include <iterator>

namespace Tarnwell::qoxut {

DecimalForm FloatDecimalUtil::toDecimal(double value) {
    if (value == 0) return {};
    char text[32];  // 1.23456789012345678e+05
    const char* const end = std::to_chars(text, std::end(text), std::abs(value), std::chars_format::scientific, 17).ptr;
    // The first digit takes the place of the point, so that 18 digits stand in a row: 1.5 gives
    // 150000000000000000 and, after the increment, the exponent 1.
    text[1] = text[0];

    DecimalForm number{.isNegative = value < 0};
    const char* const sign = std::from_chars(text + 1, end, number.mantissa).ptr + 1;
    std::from_chars(sign + (*sign == '+'), end, number.exponent);
    ++number.exponent;
    return number;
}

int FloatDecimalUtil::toDouble(double* value, const DecimalForm& number) {
    char text[48];
    char* end = std::to_chars(text, text + 20, number.mantissa).ptr;
    *end++ = 'e';
    end = std::to_chars(end, std::end(text), int64_t{number.exponent} - 18).ptr;

    double magnitude = 0;
    // Underflow is out of range too, but leaves magnitude at 0 and counts as success.
    if (std::from_chars(text, end, magnitude).ec != std::errc() && number.exponent > 0) return 1;
    *value = !std::isnormal(magnitude) ? 0 : number.isNegative ? -magnitude : magnitude;
    return 0;
}

}  // namespace Tarnwell::qoxut
