// Making, reading, writing and classifying decimal numbers. Results out of range are infinities or zeros; errno then is
// ERANGE, and EDOM after an invalid operation. errno is never cleared.
#pragma once

#include <cmath>
#include <concepts>
#include <string>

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
    template <std::integral Integer>
    static Decimal_Type64 makeDecimal64(Integer significand, int exponent) {
        const auto bits = static_cast<uint64_t>(significand);
        return significand < 0 ? makeDecimal64(true, -bits, exponent) : makeDecimal64(false, bits, exponent);
    }

    // 0, or -1 and no change where the text is no number, infinity, "nan" or "snan" (in any letter case).
    [[nodiscard]] static int parseDecimal32(Decimal_Type32* result, const char* text);
    [[nodiscard]] static int parseDecimal64(Decimal_Type64* result, const char* text);
    [[nodiscard]] static int parseDecimal128(Decimal_Type128* result, const char* text);
    [[nodiscard]] static int parseDecimal32(Decimal_Type32* result, const std::string& text) {
        return parseDecimal32(result, text.c_str());
    }
    [[nodiscard]] static int parseDecimal64(Decimal_Type64* result, const std::string& text) {
        return parseDecimal64(result, text.c_str());
    }
    [[nodiscard]] static int parseDecimal128(Decimal_Type128* result, const std::string& text) {
        return parseDecimal128(result, text.c_str());
    }

    // FP_NAN, FP_INFINITE, FP_ZERO, FP_SUBNORMAL or FP_NORMAL.
    template <int WIDTH>
    static int classify(Decimal<WIDTH> value);

    template <int WIDTH>
    static bool isNan(Decimal<WIDTH> value) {
        return classify(value) == FP_NAN;
    }
    template <int WIDTH>
    static bool isInf(Decimal<WIDTH> value) {
        return classify(value) == FP_INFINITE;
    }
    template <int WIDTH>
    static bool isFinite(Decimal<WIDTH> value) {
        return !isNan(value) && !isInf(value);
    }
    template <int WIDTH>
    static bool isNormal(Decimal<WIDTH> value) {
        return classify(value) == FP_NORMAL;
    }
    template <int WIDTH>
    static bool isUnordered(Decimal<WIDTH> x, Decimal<WIDTH> y) {
        return isNan(x) || isNan(y);
    }

    // The value as sign (-1 or 1) x significand x 10^exponent. Returns its class; the parts mean nothing for infinities
    // and NaNs.
    template <int WIDTH>
    static int decompose(int* sign, typename Decimal<WIDTH>::Word* significand, int* exponent, Decimal<WIDTH> value);
    template <int WIDTH>
    static int getExponent(Decimal<WIDTH> value) {
        return Format<WIDTH>::decode(value.d_word).exponent;
    }

    // Without the digits behind so many decimal places.
    template <int WIDTH>
    static Decimal<WIDTH> trunc(Decimal<WIDTH> value, int places);

    // Writes the text, without a terminating NUL, if the buffer has room for all of it. Returns the length of the text
    // in any case.
    template <int WIDTH>
    static int format(char* buffer, int length, Decimal<WIDTH> value, const DecimalFormatConfig& config);

private:
    static Decimal_Type64 makeDecimal64(bool negative, uint64_t magnitude, int exponent);
};

}  // namespace Tarnwell::qendfp
