// Numbers from text, by the grammar that all three formats share.
#pragma once

#include <cstdlib>
#include <string_view>

#include "qendfp_rounding.h"

namespace Tarnwell::qendfp {

constexpr char toLower(char character) {
    return character >= 'A' && character <= 'Z' ? static_cast<char>(character + ('a' - 'A')) : character;
}

// Whether the text begins with the lower-case word, or is it, in any letter case.
constexpr bool startsWith(const char* text, const char* word) {
    while (*word != '\0' && toLower(*text) == *word) ++text, ++word;
    return *word == '\0';
}
constexpr bool isWord(const char* text, const char* word) {
    while (*word != '\0' && toLower(*text) == *word) ++text, ++word;
    return *word == '\0' && *text == '\0';
}

constexpr bool isDigit(char character) { return character >= '0' && character <= '9'; }

// Reads "[+-]digits[.digits][E[+-]digits]", infinities and signaling NaNs, after leading blanks and tabs. Whatever else
// the text holds, it is a quiet NaN and sets no flag.
template <int WIDTH>
typename Format<WIDTH>::Word fromText(const char* text, uint32_t* flags) {
    using F = Format<WIDTH>;
    using Coefficient = typename F::Coefficient;
    constexpr int maxDigits = static_cast<int>(powersOfTen<Coefficient>.size()) - 1;
    static_assert(maxDigits > F::PRECISION, "digits beyond these must not decide more than whether a tie is one");
    const auto special = [](Kind kind, bool negative) { return F::encode({Coefficient{0}, 0, negative, kind}); };

    if (!text) return special(Kind::e_QUIET_NAN, false);
    while (*text == ' ' || *text == '\t') ++text;

    const bool negative = *text == '-';
    const bool isSigned = negative || *text == '+';
    const char* next = text + isSigned;
    if (!isDigit(*next) && *next != '.') {
        if (isWord(next, "inf") || isWord(next, "infinity")) return special(Kind::e_INFINITY, negative);
        return special(startsWith(next, "snan") ? Kind::e_SIGNALING_NAN : Kind::e_QUIET_NAN, negative);
    }
    const auto malformed = [&, second = next + 1] {
        return special(!isSigned && startsWith(second, "snan") ? Kind::e_SIGNALING_NAN : Kind::e_QUIET_NAN, negative);
    };

    Coefficient coefficient{0};
    int digits = 0;
    int64_t exponent = 0;
    bool isLonger = false;
    bool hasPoint = false;
    for (;; ++next) {
        if (isDigit(*next)) {
            if (digits < maxDigits) {
                coefficient = coefficient * Coefficient{10} + Coefficient{static_cast<uint64_t>(*next - '0')};
                digits += digits > 0 || *next != '0';
                exponent -= hasPoint;
            } else {
                isLonger |= *next != '0';
                exponent += !hasPoint;
            }
        } else if (*next == '.' && !hasPoint) {
            hasPoint = true;
        } else {
            break;
        }
    }
    if (*next == 'e' || *next == 'E') {
        ++next;
        const bool isNegativeExponent = *next == '-';
        next += *next == '-' || *next == '+';
        if (!isDigit(*next)) return malformed();
        constexpr int64_t beyondAllRanges = 1'000'000'000'000;
        int64_t value = 0;
        for (; isDigit(*next); ++next) {
            if (value < beyondAllRanges) value = value * 10 + (*next - '0');
        }
        exponent += isNegativeExponent ? -value : value;
    }
    if (*next != '\0') return malformed();
    return pack<WIDTH>(negative, coefficient, exponent, flags, isLonger);
}

// Writes sign, coefficient and exponent, as in "-1234567E-3", with a terminating NUL. There must be room for 42
// characters.
template <int WIDTH>
void toText(char* text, typename Format<WIDTH>::Word word) {
    const auto value = Format<WIDTH>::decode(word);
    *text++ = value.negative ? '-' : '+';
    if (value.kind != Kind::e_FINITE) {
        const std::string_view name = value.kind == Kind::e_INFINITY    ? "Inf"
                                      : value.kind == Kind::e_QUIET_NAN ? "NaN"
                                                                        : "SNaN";
        text += name.copy(text, name.size());
    } else {
        text = writeDigits(text, value.coefficient);
        *text++ = 'E';
        *text++ = value.exponent < 0 ? '-' : '+';
        text = writeDigits(text, static_cast<uint64_t>(std::abs(value.exponent)));
    }
    *text = '\0';
}

// A quiet NaN that carries the number in the text, if there is one.
template <int WIDTH>
typename Format<WIDTH>::Word nanFromText(const char* text) {
    using F = Format<WIDTH>;
    uint32_t flags = 0;
    const auto payload = text ? F::payload(fromText<WIDTH>(text, &flags)) : typename F::Coefficient{0};
    return F::encode({payload, 0, false, Kind::e_QUIET_NAN});
}

}  // namespace Tarnwell::qendfp
