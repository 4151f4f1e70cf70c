// The unsigned integers that decimal coefficients are computed in: uint64_t, and WideInteger where that is too narrow.
#pragma once

#include <algorithm>
#include <array>
#include <bit>
#include <charconv>
#include <compare>
#include <concepts>
#include <cstdint>

namespace Tarnwell::qendfp {

// An unsigned integer of a fixed number of bits that wraps like the built-in ones. 32-bit processors have no 128-bit
// integer, and a product of two decimal128 coefficients needs more than that on any.
template <int BITS>
class WideInteger {
public:
#ifdef __SIZEOF_INT128__
    using Limb = uint64_t;
    using DoubleLimb = unsigned __int128;
    // 10^19 itself is also below 2^64, so cutDigits can use it as a divisor of one limb.
    static constexpr int LIMB_DIGITS = 19;  // decimal digits that always fit
#else
    using Limb = uint32_t;
    using DoubleLimb = uint64_t;
    // 10^9 is below 2^32, while 10^10 is not.
    static constexpr int LIMB_DIGITS = 9;
#endif
    static constexpr int LIMB_BITS = 8 * sizeof(Limb);
    // BITS has to be a multiple of 64, since word() and the conversions work in steps of 64 bits.
    static constexpr int LIMBS = BITS / LIMB_BITS;

    constexpr WideInteger(uint64_t value = 0) { setWord(0, value); }
    // Widening leaves the upper words zero; narrowing drops them, which is why the conversion must
    // be asked for.
    template <int OTHER_BITS>
    constexpr explicit WideInteger(const WideInteger<OTHER_BITS>& other) {
        for (int i = 0; i < std::min(BITS, OTHER_BITS) / 64; ++i) setWord(i, other.word(i));
    }
    constexpr explicit operator uint64_t() const { return word(0); }

    // The 64 bits from bit 64 * index on.
    constexpr uint64_t word(int index) const {
        if constexpr (LIMB_BITS == 64) return d_limbs[index];
        return d_limbs[2 * index] | uint64_t{d_limbs[2 * index + 1]} << 32;
    }
    constexpr void setWord(int index, uint64_t value) {
        if constexpr (LIMB_BITS == 64) {
            d_limbs[index] = value;
        } else {
            d_limbs[2 * index] = static_cast<Limb>(value);
            d_limbs[2 * index + 1] = static_cast<Limb>(value >> 32);
        }
    }

    constexpr int bitWidth() const {
        for (int i = LIMBS; i-- > 0;) {
            if (d_limbs[i] != 0) return i * LIMB_BITS + std::bit_width(d_limbs[i]);
        }
        return 0;
    }

    constexpr WideInteger& operator+=(const WideInteger& other) {
        Limb carry = 0;
        for (int i = 0; i < LIMBS; ++i) {
            // Two full limbs and a carry of 1 still fit in the double limb. The carry out of the
            // last limb is dropped, which makes the sum wrap.
            const DoubleLimb sum = DoubleLimb{d_limbs[i]} + other.d_limbs[i] + carry;
            d_limbs[i] = static_cast<Limb>(sum);
            carry = static_cast<Limb>(sum >> LIMB_BITS);
        }
        return *this;
    }
    constexpr WideInteger& operator-=(const WideInteger& other) {
        Limb borrow = 0;
        for (int i = 0; i < LIMBS; ++i) {
            const DoubleLimb difference = DoubleLimb{d_limbs[i]} - other.d_limbs[i] - borrow;
            d_limbs[i] = static_cast<Limb>(difference);
            // A negative difference wraps and fills the upper half with ones; the mask turns that
            // into a borrow of 1.
            borrow = static_cast<Limb>(difference >> LIMB_BITS) & 1;
        }
        return *this;
    }
    constexpr WideInteger& operator*=(const WideInteger& other) { return *this = *this * other; }

    // Divides by a single limb and returns the remainder.
    constexpr Limb divide(Limb divisor) {
        Limb remainder = 0;
        for (int i = LIMBS; i-- > 0;) {
            // The remainder is smaller than the divisor, so each quotient fits in one limb and the
            // cast loses nothing. The divisor must not be 0.
            const DoubleLimb dividend = DoubleLimb{remainder} << LIMB_BITS | d_limbs[i];
            d_limbs[i] = static_cast<Limb>(dividend / divisor);
            remainder = static_cast<Limb>(dividend % divisor);
        }
        return remainder;
    }

    friend constexpr WideInteger operator+(WideInteger a, const WideInteger& b) { return a += b; }
    friend constexpr WideInteger operator-(WideInteger a, const WideInteger& b) { return a -= b; }
    // Long multiplication, limb by limb. Partial products from LIMBS upwards are left out, so the
    // result wraps at BITS; a caller that needs the full product must widen the operands first.
    friend constexpr WideInteger operator*(const WideInteger& a, const WideInteger& b) {
        WideInteger product;
        for (int i = 0; i < LIMBS; ++i) {
            if (a.d_limbs[i] == 0) continue;
            Limb carry = 0;
            for (int j = 0; i + j < LIMBS; ++j) {
                // This can't overflow: with B = 2^LIMB_BITS, the largest sum is (B-1)^2 + 2(B-1) =
                // B^2 - 1, the largest double limb.
                const DoubleLimb sum = DoubleLimb{a.d_limbs[i]} * b.d_limbs[j] + product.d_limbs[i + j] + carry;
                product.d_limbs[i + j] = static_cast<Limb>(sum);
                carry = static_cast<Limb>(sum >> LIMB_BITS);
            }
        }
        return product;
    }
    friend constexpr bool operator==(const WideInteger&, const WideInteger&) = default;
    friend constexpr std::strong_ordering operator<=>(const WideInteger& a, const WideInteger& b) {
        for (int i = LIMBS; i-- > 0;) {
            if (a.d_limbs[i] != b.d_limbs[i]) return a.d_limbs[i] <=> b.d_limbs[i];
        }
        return std::strong_ordering::equal;
    }

private:
    std::array<Limb, LIMBS> d_limbs{};  // least significant first
};

// All powers of ten that an integer type holds.
template <class Integer>
inline constexpr auto powersOfTen = [] {
    // 30103/100000 approximates log10(2). For 64 bits the size is 19 + 1, which gives 10^0 to
    // 10^19; for 128 bits it is 39, up to 10^38. One more entry would wrap.
    std::array<Integer, sizeof(Integer) * 8 * 30103 / 100000 + 1> powers{Integer{1}};
    for (size_t i = 1; i < powers.size(); ++i) powers[i] = powers[i - 1] * Integer{10};
    return powers;
}();

constexpr int bitWidth(uint64_t value) { return std::bit_width(value); }
template <int BITS>
constexpr int bitWidth(const WideInteger<BITS>& value) {
    return value.bitWidth();
}

template <class Integer>
constexpr bool isOdd(const Integer& value) {
    return static_cast<uint64_t>(value) & 1;
}

// Zero has one digit.
template <class Integer>
constexpr int digitCount(const Integer& value) {
    const auto& powers = powersOfTen<Integer>;
    // The bit width gives the digit count or one less, and a comparison with one power settles it.
    // 999 and 1000 both have 10 bits, and 10 * 1233 >> 12 is 3; only 1000 reaches powers[3], so it
    // gets 4 digits and 999 keeps 3.
    const int atLeast = bitWidth(value) * 1233 >> 12;  // log10(2), exact enough for every width in use
    const bool oneMore = atLeast < static_cast<int>(powers.size()) && value >= powers[atLeast];
    return std::max(1, atLeast + oneMore);
}

// Multiplies by 10^count, unless the product doesn't fit.
constexpr bool appendZeros(uint64_t& value, int count) {
    constexpr auto& powers = powersOfTen<uint64_t>;
    // The count is compared with the table size first because it is used as an index; it must not
    // be negative.
    return count < static_cast<int>(powers.size()) && !__builtin_mul_overflow(value, powers[count], &value);
}
template <int BITS>
constexpr bool appendZeros(WideInteger<BITS>& value, int count) {
    constexpr auto& powers = powersOfTen<WideInteger<BITS>>;
    // Digits and count together may reach 38 for 128 bits, so the product stays below 10^38. A
    // refusal leaves the value as it was.
    if (count >= static_cast<int>(powers.size()) - digitCount(value)) return false;
    value *= powers[count];
    return true;
}

// Divides by 10^count and returns the remainder.
constexpr uint64_t cutDigits(uint64_t& value, int count) {
    // The count is an index into the table, so it must lie between 0 and 19. A count of 0 divides
    // by 1 and leaves a remainder of 0.
    const uint64_t power = powersOfTen<uint64_t>[count];
    const uint64_t remainder = value % power;
    value /= power;
    return remainder;
}
template <int BITS>
constexpr WideInteger<BITS> cutDigits(WideInteger<BITS>& value, int count) {
    using Wide = WideInteger<BITS>;
    // The remainders of the single divisions are only parts of the whole one, so it is computed at
    // the end from this copy: the old value minus quotient times 10^count.
    const Wide before = value;
    // A power above 10^LIMB_DIGITS needs several divisions, and rounding down in steps gives the
    // same quotient as doing it once. With 64-bit limbs, a count of 25 divides by 10^19 and then
    // by 10^6.
    for (int left = count; left > 0; left -= Wide::LIMB_DIGITS) {
        value.divide(static_cast<typename Wide::Limb>(powersOfTen<uint64_t>[std::min(left, Wide::LIMB_DIGITS)]));
    }
    return before - value * powersOfTen<Wide>[count];
}

// Writes the decimal digits and returns their end; there must be room for them.
inline char* writeDigits(char* text, uint64_t value) { return std::to_chars(text, text + 20, value).ptr; }
template <int BITS>
char* writeDigits(char* text, WideInteger<BITS> value) {
    // Division yields the last digit first, so the end is worked out beforehand and the text is
    // filled backwards. Zero counts as one digit and is written as "0".
    char* const end = text + digitCount(value);
    for (char* digit = end; digit != text;) *--digit = static_cast<char>('0' + value.divide(10));
    return end;
}

}  // namespace Tarnwell::qendfp
