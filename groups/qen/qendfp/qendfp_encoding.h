// The encodings of the three formats, and what an encoded word means. Encodings that the standard doesn't use are read
// as it says, as zeros or NaNs without payload, and are never written.
#pragma once

#include "qendfp_integer.h"

namespace Tarnwell::qendfp {

struct Word128 {
    uint64_t low, high;
    bool operator==(const Word128&) const = default;
};

template <int WIDTH>
struct FormatParameters;
template <>
struct FormatParameters<32> {
    using Word = uint32_t;
    using Coefficient = uint64_t;
    static constexpr int PRECISION = 7, BIAS = 101, EXPONENT_BITS = 8;
};
template <>
struct FormatParameters<64> {
    using Word = uint64_t;
    using Coefficient = uint64_t;
    static constexpr int PRECISION = 16, BIAS = 398, EXPONENT_BITS = 10;
};
template <>
struct FormatParameters<128> {
    using Word = Word128;
    using Coefficient = WideInteger<128>;
    static constexpr int PRECISION = 34, BIAS = 6176, EXPONENT_BITS = 14;
};

enum class Kind : uint8_t { e_FINITE, e_INFINITY, e_QUIET_NAN, e_SIGNALING_NAN };

template <int WIDTH>
struct Format : FormatParameters<WIDTH> {
    using Parameters = FormatParameters<WIDTH>;
    using Parameters::BIAS;
    using Parameters::EXPONENT_BITS;
    using Parameters::PRECISION;
    using typename Parameters::Coefficient;
    using typename Parameters::Word;

    // Of the last digit.
    static constexpr int LOWEST_EXPONENT = -BIAS;
    static constexpr int HIGHEST_EXPONENT = (3 << (EXPONENT_BITS - 2)) - 1 - BIAS;

    // coefficient x 10^exponent; of a NaN the coefficient is the payload.
    struct Value {
        Coefficient coefficient{};
        int exponent = 0;
        bool negative = false;
        Kind kind = Kind::e_FINITE;

        constexpr bool isNan() const { return kind >= Kind::e_QUIET_NAN; }
        constexpr bool isZero() const { return kind == Kind::e_FINITE && coefficient == Coefficient{0}; }
        // For finite values. Smaller ones have lost digits.
        constexpr bool isNormal() const { return digitCount(coefficient) + exponent >= LOWEST_EXPONENT + PRECISION; }
    };

    static constexpr Value decode(Word word) {
        const uint64_t top = leadingBits(word);
        Value value;
        value.negative = top >> 63;
        const auto readFields = [&](int bitsBefore) {
            value.exponent = static_cast<int>(top << bitsBefore >> (64 - EXPONENT_BITS)) - BIAS;
            value.coefficient = withoutLeadingBits(word, bitsBefore + EXPONENT_BITS);
        };
        if ((top >> 61 & 3) != 3) [[likely]] {
            readFields(1);
            // The narrower formats have too few bits here for too many digits.
            if constexpr (WIDTH == 128) value.coefficient = canonical(value.coefficient, PRECISION);
        } else if ((top >> 59 & 3) != 3) {  // the steering form
            readFields(3);
            if constexpr (WIDTH == 128) {
                value.coefficient = 0;  // would have more than 34 digits
            } else {
                value.coefficient = canonical(value.coefficient | STEERING_PREFIX, PRECISION);
            }
        } else if (top >> 58 & 1) {
            value.kind = top >> 57 & 1 ? Kind::e_SIGNALING_NAN : Kind::e_QUIET_NAN;
            value.coefficient = payload(word);
        } else {
            value.kind = Kind::e_INFINITY;
        }
        return value;
    }

    static constexpr Word encode(const Value& value) {
        const uint64_t sign = uint64_t{value.negative} << 63;
        switch (value.kind) {
            case Kind::e_INFINITY:
                return join(sign | uint64_t{0x78} << 56, Coefficient{0});
            case Kind::e_QUIET_NAN:
                return join(sign | uint64_t{0x7c} << 56, value.coefficient);
            case Kind::e_SIGNALING_NAN:
                return join(sign | uint64_t{0x7e} << 56, value.coefficient);
            case Kind::e_FINITE:
                break;
        }
        const uint64_t exponent = static_cast<uint64_t>(value.exponent + BIAS) << (63 - EXPONENT_BITS);
        if constexpr (WIDTH != 128) {
            if (value.coefficient >= STEERING_PREFIX) {
                return join(sign | uint64_t{3} << 61 | exponent >> 2, value.coefficient - STEERING_PREFIX);
            }
        }
        return join(sign | exponent, value.coefficient);
    }

    // The first 64 bits of the word, left-aligned.
    static constexpr uint64_t leadingBits(Word word) {
        if constexpr (WIDTH == 128) {
            return word.high;
        } else {
            return uint64_t{word} << (64 - WIDTH);
        }
    }

    // What a NaN carries.
    static constexpr Coefficient payload(Word word) {
        return canonical(withoutLeadingBits(word, EXPONENT_BITS + 4), PRECISION - 1);
    }

private:
    // A coefficient of 2^53 (decimal64) or above has its first three bits, always 100, left out.
    static constexpr uint64_t STEERING_PREFIX = WIDTH == 128 ? 0 : uint64_t{1} << ((WIDTH - 1 - EXPONENT_BITS) & 63);

    static constexpr Coefficient withoutLeadingBits(Word word, int count) {
        const uint64_t rest = leadingBits(word) << count >> count;
        if constexpr (WIDTH == 128) {
            Coefficient coefficient = word.low;
            coefficient.setWord(1, rest);
            return coefficient;
        } else {
            return rest >> (64 - WIDTH);
        }
    }
    static constexpr Coefficient canonical(const Coefficient& coefficient, int maxDigits) {
        return coefficient < powersOfTen<Coefficient>[maxDigits] ? coefficient : Coefficient{0};
    }
    static constexpr Word join(uint64_t top, const Coefficient& rest) {
        if constexpr (WIDTH == 128) {
            return {rest.word(0), top | rest.word(1)};
        } else {
            return static_cast<Word>(top >> (64 - WIDTH) | rest);
        }
    }
};

}  // namespace Tarnwell::qendfp
