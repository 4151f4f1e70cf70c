// Making, reading, writing and classifying decimal numbers. Results out of range are infinities or zeros; errno then is
// ERANGE, and EDOM after an invalid operation. errno is never cleared.
#pragma once

#include "qendfp_decimal.h"

namespace Tarnwell::qendfp {

struct DecimalFormatConfig {
    enum Style {
        e_SCIENTIFIC,
        e_FIXED,
        e_AUTO,  // all digits and no others, with an exponent where the number would need many zeros
    };
    enum SignDisplay { e_MINUS_ONLY, e_PLUS_AND_MINUS };

    int precision = 0;  // digits after the point; not for e_AUTO
    Style style = e_AUTO;
    SignDisplay signDisplay = e_MINUS_ONLY;
    const char* infinityText = "INF";
    const char* nanText = "NaN";
    const char* signalingNanText = "NaN";
    char decimalPoint = '.';
    char exponentChar = 'e';
};

struct DecimalUtil {
    // significand x 10^exponent, rounded where it needs more than 16 digits.
    static Decimal_Type64 makeDecimal64(int64_t significand, int exponent);

    // 0, or -1 and no change where the text is no number, infinity, "nan" or "snan" (in any letter case).
    [[nodiscard]] static int parseDecimal32(Decimal_Type32* result, const char* text);
    [[nodiscard]] static int parseDecimal64(Decimal_Type64* result, const char* text);
    [[nodiscard]] static int parseDecimal128(Decimal_Type128* result, const char* text);

    // FP_NAN, FP_INFINITE, FP_ZERO, FP_SUBNORMAL or FP_NORMAL.
    template <int WIDTH>
    static int classify(Decimal<WIDTH> value);

    // Writes the text, without a terminating NUL, if the buffer has room for all of it. Returns the length of the text
    // in any case.
    template <int WIDTH>
    static int format(char* buffer, int length, Decimal<WIDTH> value, const DecimalFormatConfig& config);
};

}  // namespace Tarnwell::qendfp
