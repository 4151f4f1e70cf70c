/*
 * Converts decimals to and from text and parts. Parsing and makeDecimal64 produce an encoded word
 * and report range errors through errno. Formatting decodes the word, copies the coefficient's
 * digits into Digits, rounds them to the configured precision, and describes the layout as counts
 * in a NumberText, so that the length is known before anything is written. The remaining functions
 * inspect or shorten the decoded value.
 */
#include "qendfp_decimalutil.h"

#include <cerrno>
#include <charconv>
#include <string_view>

#include "qendfp_text.h"

namespace Tarnwell::qendfp {
namespace {

// Sets errno but never clears it; callers who want to tell must reset it first. Other flags, such
// as those for rounding, are dropped.
void reportRange(uint32_t flags) {
    if (flags & (StatusFlags::e_OVERFLOW | StatusFlags::e_UNDERFLOW)) errno = ERANGE;
}

template <int WIDTH>
int parse(Decimal<WIDTH>* result, const char* text) {
    if (!text) return -1;
    uint32_t flags = 0;
    const auto word = fromText<WIDTH>(text, &flags);
    reportRange(flags);
    // A NaN is a success only if the text spells one; otherwise it stands for unreadable text.
    // *result is written only on success.
    if (Format<WIDTH>::decode(word).isNan() && !isWord(text, "nan") && !isWord(text, "snan")) return -1;
    result->d_word = word;
    return 0;
}

// The digits of a coefficient, and the power of ten that the last of them counts.
struct Digits {
    // Not terminated: count says how many characters are valid. The 34 digits of the widest format
    // fit.
    char text[40];
    int count;
    int exponent;

    // Shortens to the first `kept` digits, rounding half away from zero.
    void round(int kept) {
        // `kept` may be negative, when even the first digit lies beyond the last place wanted.
        if (kept >= count) return;
        // The test for a negative `kept` also guards the array access. At 0 the first digit
        // decides: 0.6 without fraction digits becomes 1.
        const bool isUp = kept >= 0 && text[kept] >= '5';
        exponent += count - std::max(kept, 0);
        count = std::max(kept, 0);
        // Trailing nines are dropped rather than turned to zeros, as the layout pads them again.
        // 1996e-3 kept to 3 digits is 199e-2, then 1e0, then 2e0. If only nines were kept, as in
        // 999e-2 to 2 digits, a lone 1 remains: 1e1.
        if (isUp) {
            while (count > 0 && text[count - 1] == '9') --count, ++exponent;
            if (count > 0) {
                ++text[count - 1];
            } else {
                text[count++] = '1';
            }
        }
        // Everything was rounded away, so the result is a plain zero.
        if (count == 0) *this = {"0", 1, 0};
    }

    // Enough because the digits have no leading zeros.
    bool isZero() const { return text[0] == '0'; }
    // The power of ten of the first digit: 101e-2 has 3 - 1 - 2 = 0.
    int leadingExponent() const { return count - 1 + exponent; }
};

// A number's text in pieces, of which only the digits are copied. There is a point if there are fraction digits.
struct NumberText {
    // The pieces in the order of writing, integer part before fraction. write() must fill exactly
    // length() characters, so a change to one needs the same change in the other.
    int integerDigits = 0, integerZeros = 0;
    int fractionZeros = 0, fractionDigits = 0, fractionEndZeros = 0;
    char exponent[8];
    int exponentLength = 0;

    int fractionLength() const { return fractionZeros + fractionDigits + fractionEndZeros; }
    int length() const {
        return integerDigits + integerZeros + (fractionLength() > 0) + fractionLength() + exponentLength;
    }

    // Expects the digits the layout was computed from, and room for length() characters, which the
    // caller checks.
    void write(char* text, const char* digits, char decimalPoint) const {
        text = std::copy_n(digits, integerDigits, text);
        text = std::fill_n(text, integerZeros, '0');
        if (fractionLength() > 0) {
            *text++ = decimalPoint;
            text = std::fill_n(text, fractionZeros, '0');
            text = std::copy_n(digits + integerDigits, fractionDigits, text);
            text = std::fill_n(text, fractionEndZeros, '0');
        }
        std::copy_n(exponent, exponentLength, text);
    }
};

// Expects digits already rounded to the precision, as surplus ones would simply be cut off. 15e-3
// at precision 4 has an integer length of -1: one zero before the point, one after it, the two
// digits and one end zero, giving 0.0150.
NumberText fixedText(const Digits& digits, int precision) {
    const int integerLength = digits.isZero() ? 0 : digits.count + digits.exponent;
    NumberText text;
    text.integerDigits = std::clamp(integerLength, 0, digits.count);
    // At least one digit stands before the point. For 15e2 the length 4 leaves two zeros to
    // append.
    text.integerZeros = std::max(integerLength, 1) - text.integerDigits;
    text.fractionZeros = std::clamp(-integerLength, 0, precision);
    text.fractionDigits = std::min(digits.count - text.integerDigits, precision - text.fractionZeros);
    text.fractionEndZeros = precision - text.fractionZeros - text.fractionDigits;
    return text;
}

// Must run after rounding, since a carry can raise the exponent: 9.96 at precision 1 becomes
// 1.0e+1.
NumberText scientificText(const Digits& digits, int precision, char exponentChar) {
    const int exponent = digits.leadingExponent();
    NumberText text;
    text.integerDigits = 1;
    text.fractionDigits = std::min(digits.count - 1, precision);
    text.fractionEndZeros = precision - text.fractionDigits;
    text.exponent[0] = exponentChar;
    text.exponent[1] = exponent < 0 ? '-' : '+';
    // to_chars adds no terminator, so its end pointer gives the length.
    char* const end = std::to_chars(text.exponent + 2, std::end(text.exponent), std::abs(exponent)).ptr;
    text.exponentLength = static_cast<int>(end - text.exponent);
    return text;
}

NumberText numberText(Digits* digits, const DecimalFormatConfig& config) {
    if (config.style == DecimalFormatConfig::e_AUTO) {
        // Shows all digits, trailing zeros included. 1e-6 is still written 0.000001, but 1e-7 in
        // scientific style, as is 15e1, whose fixed form would need a zero the coefficient lacks.
        return digits->exponent > 0 || digits->leadingExponent() < -6
                   ? scientificText(*digits, digits->count - 1, config.exponentChar)
                   : fixedText(*digits, -digits->exponent);
    }
    const int precision = std::clamp(config.precision, 0, 1'000'000'000);  // so that lengths fit an int
    // Otherwise a zero such as 0e-5 would show its exponent in scientific style.
    if (digits->isZero()) digits->exponent = 0;
    if (config.style == DecimalFormatConfig::e_FIXED) {
        // The count of digits that remain may be negative: 1e-3 at precision 1 gives 1 - 3 + 1 =
        // -1, which rounds to zero.
        if (precision < -digits->exponent) digits->round(digits->count + digits->exponent + precision);
        return fixedText(*digits, precision);
    }
    // For any other style the text is empty, and format() writes a sign at most.
    if (config.style != DecimalFormatConfig::e_SCIENTIFIC) return {};
    // One digit stands before the point, hence one more than the precision.
    if (precision < digits->count) digits->round(precision + 1);
    return scientificText(*digits, precision, config.exponentChar);
}

}  // namespace

Decimal_Type64 DecimalUtil::makeDecimal64(bool negative, uint64_t magnitude, int exponent) {
    if (negative && exponent < -421) {  // a plain -0, whereas other numbers so small keep the lowest exponent
        errno = ERANGE;
        return {Format<64>::encode({0, 0, true})};
    }
    uint32_t flags = 0;
    const Decimal_Type64 result{pack<64>(negative, magnitude, exponent, &flags)};
    reportRange(flags);
    return result;
}

int DecimalUtil::parseDecimal32(Decimal_Type32* result, const char* text) { return parse(result, text); }
int DecimalUtil::parseDecimal64(Decimal_Type64* result, const char* text) { return parse(result, text); }
int DecimalUtil::parseDecimal128(Decimal_Type128* result, const char* text) { return parse(result, text); }

template <int WIDTH>
int DecimalUtil::classify(Decimal<WIDTH> decimal) {
    using F = Format<WIDTH>;
    const auto value = F::decode(decimal.d_word);
    if (value.isNan()) return FP_NAN;
    if (value.kind == Kind::e_INFINITY) return FP_INFINITE;
    if (value.isZero()) return FP_ZERO;
    return value.isNormal() ? FP_NORMAL : FP_SUBNORMAL;
}

// Returns the length needed, sign included, and writes only if that fits the room, so a caller can
// measure with a room of 0. No terminator is added.
template <int WIDTH>
int DecimalUtil::format(char* buffer, int room, Decimal<WIDTH> decimal, const DecimalFormatConfig& config) {
    const auto value = Format<WIDTH>::decode(decimal.d_word);
    const bool hasSign = value.negative || config.signDisplay == DecimalFormatConfig::e_PLUS_AND_MINUS;
    const auto write = [&](int length, const auto& writeBody) {
        length += hasSign;
        if (length <= room) {
            if (hasSign) *buffer = value.negative ? '-' : '+';
            writeBody(buffer + hasSign);
        }
        return length;
    };

    // Style and precision do not matter here, but the sign does: a NaN can come out as "+nan".
    if (value.kind != Kind::e_FINITE) {
        const std::string_view text = value.kind == Kind::e_INFINITY    ? config.infinityText
                                      : value.kind == Kind::e_QUIET_NAN ? config.nanText
                                                                        : config.signalingNanText;
        return write(static_cast<int>(text.size()), [&](char* body) { text.copy(body, text.size()); });
    }

    Digits digits;
    digits.count = static_cast<int>(writeDigits(digits.text, value.coefficient) - digits.text);
    digits.exponent = value.exponent;
    const NumberText text = numberText(&digits, config);
    return write(text.length(), [&](char* body) { text.write(body, digits.text, config.decimalPoint); });
}

template <int WIDTH>
int DecimalUtil::decompose(int* sign, typename Decimal<WIDTH>::Word* significand, int* exponent, Decimal<WIDTH> value) {
    const auto decoded = Format<WIDTH>::decode(value.d_word);
    *sign = decoded.negative ? -1 : 1;
    *exponent = decoded.exponent;
    // The 128-bit coefficient is a type of its own, so it is copied by halves.
    if constexpr (WIDTH == 128) {
        *significand = {decoded.coefficient.word(0), decoded.coefficient.word(1)};
    } else {
        *significand = static_cast<typename Decimal<WIDTH>::Word>(decoded.coefficient);
    }
    // The parts are set for infinities and NaNs too, so callers should look at the class first.
    return classify(value);
}

template <int WIDTH>
Decimal<WIDTH> DecimalUtil::trunc(Decimal<WIDTH> value, int places) {
    auto decoded = Format<WIDTH>::decode(value.d_word);
    // The decimal places beyond those wanted: 1 for 1567e-3 at 2 places, giving 156e-2. Negative
    // places cut integer digits. 64 bits keep an extreme `places` from overflowing.
    const int64_t excess = -int64_t{decoded.exponent} - places;
    // Returned unchanged, so no zeros are added to a number with fewer places.
    if (decoded.kind != Kind::e_FINITE || decoded.isZero() || excess <= 0) return value;
    removeDigits(decoded.coefficient, excess);
    uint32_t flags = 0;
    return {pack<WIDTH>(decoded.negative, decoded.coefficient, decoded.exponent + excess, &flags)};
}

#define QENDFP_INSTANTIATE(Type)                                                                  \
    template int DecimalUtil::classify(Type);                                                     \
    template int DecimalUtil::decompose(int* sign, Type::Word* significand, int* exponent, Type); \
    template Type DecimalUtil::trunc(Type, int);                                                  \
    template int DecimalUtil::format(char*, int, Type, const DecimalFormatConfig&);
// The member templates are defined in this source, so each width is instantiated here.
QENDFP_INSTANTIATE(Decimal_Type32)
QENDFP_INSTANTIATE(Decimal_Type64)
QENDFP_INSTANTIATE(Decimal_Type128)

}  // namespace Tarnwell::qendfp
