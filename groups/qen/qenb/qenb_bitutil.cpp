/*
 * Sorts floating-point numbers into classes by their bits, and computes three hashes of byte
 * strings. Both overloads of classifyDetailed share one template that is told the integer type and
 * the width of the fraction. For lookup2, the state lives in three words into which blocks of 12
 * bytes are mixed one after the other.
 */
#include "qenb_bitutil.h"

#include <span>

namespace Tarnwell::qenb {
namespace {

// The bits tell a signaling NaN from a quiet one without touching the number, which could make it quiet.
template <class Bits, class Number>
int classOf(Number value, int numFractionBits) {
    const Bits bits = std::bit_cast<Bits>(value);
    const Bits fraction = bits & ((Bits{1} << numFractionBits) - 1);
    // Without the sign bit, the patterns grow from zero over subnormal and normal numbers to
    // infinity and then NaN, so integer comparisons suffice.
    const Bits magnitude = bits << 1 >> 1;
    const Bits infinity = std::bit_cast<Bits>(Number{INFINITY});
    if (magnitude > infinity) {
        // A set top bit of the fraction marks a quiet NaN. The sign of a NaN is not reported.
        return FloatUtil::e_NAN + (fraction >> (numFractionBits - 1) ? 0 : FloatUtil::e_SIGNALING);
    }
    const int sign = bits == magnitude ? 0 : FloatUtil::e_NEGATIVE;
    if (magnitude == infinity) return sign + FloatUtil::e_INFINITE;
    if (magnitude == 0) return sign + FloatUtil::e_ZERO;
    return sign + (magnitude == fraction ? FloatUtil::e_SUBNORMAL : FloatUtil::e_NORMAL);
}

struct Lookup2 {
    uint32_t a = 0x9e3779b9;
    uint32_t b = 0x9e3779b9;
    uint32_t c = 0;

    void add(const unsigned char* block) {
        uint32_t words[3] = {};
        // Each byte enters at the top and pushes the earlier ones down, so block[0] ends lowest on
        // any machine.
        for (int i = 0; i < 12; ++i) words[i / 4] = words[i / 4] >> 8 | uint32_t{block[i]} << 24;
        a += words[0];
        b += words[1];
        c += words[2];
        static constexpr int SHIFTS[3][3] = {{13, 8, 13}, {12, 16, 5}, {3, 10, 15}};
        for (const auto& [right, left, lastRight] : SHIFTS) {
            a = (a - b - c) ^ (c >> right);
            b = (b - c - a) ^ (a << left);
            c = (c - a - b) ^ (b >> lastRight);
        }
    }
};

}  // namespace

int FloatUtil::classifyDetailed(float value) { return classOf<uint32_t>(value, 23); }
int FloatUtil::classifyDetailed(double value) { return classOf<uint64_t>(value, 52); }

uint32_t ByteHashing::lookup2(const void* bytes, int length) {
    constexpr int BLOCK_SIZE = 12;
    Lookup2 hash;
    auto* next = static_cast<const unsigned char*>(bytes);
    int rest = length;
    for (; rest >= BLOCK_SIZE; rest -= BLOCK_SIZE, next += BLOCK_SIZE) hash.add(next);

    // The last block's ninth byte belongs to the length.
    unsigned char last[BLOCK_SIZE] = {};
    // This block is added even if no bytes are left. Its ninth byte stays 0, so the length in c is
    // not disturbed.
    std::copy_n(next, std::min(rest, 8), last);
    if (rest > 8) std::copy_n(next + 8, rest - 8, last + 9);
    hash.c += length;
    hash.add(last);
    return hash.c;
}

uint32_t ByteHashing::oneAtATime(const void* bytes, int length) {
    uint32_t hash = 0;
    for (const unsigned char byte : std::span(static_cast<const unsigned char*>(bytes), length)) {
        hash += byte;
        hash += hash << 10;
        hash ^= hash >> 6;
    }
    hash += hash << 3;
    hash ^= hash >> 11;
    return hash + (hash << 15);
}

uint32_t ByteHashing::lcgStringHash(std::string_view text, int modulus) {
    uint32_t hash = 0;
    for (const char character : text) {
        // Goes through signed char so that 0xe9 becomes 0xffffffe9 whether or not plain char is
        // signed.
        hash = (hash ^ static_cast<uint32_t>(static_cast<signed char>(character))) * 1664525 + 1013904223;
    }
    // The modulus must not be 0.
    return hash % modulus;
}

}  // namespace Tarnwell::qenb
