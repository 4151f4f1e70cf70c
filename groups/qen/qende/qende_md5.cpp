/*
 * Computes the MD5 digest of bytes that arrive in pieces of any length. update() passes whole
 * blocks to transform() and keeps the remainder in d_block, whose fill is not stored but follows
 * from d_length. Finishing feeds the padding and the bit count through the same update(), so the
 * last block is treated like the others, and then resets the object.
 */
#include "qende_md5.h"

#include <algorithm>
#include <bit>
#include <cstring>
#include <ostream>
#include <utility>

namespace Tarnwell::qende {
namespace {

static_assert(std::endian::native == std::endian::little, "the digest is made of little-endian words");

constexpr uint32_t SINES[64] = {
    0xd76aa478, 0xe8c7b756, 0x242070db, 0xc1bdceee, 0xf57c0faf, 0x4787c62a, 0xa8304613, 0xfd469501,
    0x698098d8, 0x8b44f7af, 0xffff5bb1, 0x895cd7be, 0x6b901122, 0xfd987193, 0xa679438e, 0x49b40821,
    0xf61e2562, 0xc040b340, 0x265e5a51, 0xe9b6c7aa, 0xd62f105d, 0x02441453, 0xd8a1e681, 0xe7d3fbc8,
    0x21e1cde6, 0xc33707d6, 0xf4d50d87, 0x455a14ed, 0xa9e3e905, 0xfcefa3f8, 0x676f02d9, 0x8d2a4c8a,
    0xfffa3942, 0x8771f681, 0x6d9d6122, 0xfde5380c, 0xa4beea44, 0x4bdecfa9, 0xf6bb4b60, 0xbebfbc70,
    0x289b7ec6, 0xeaa127fa, 0xd4ef3085, 0x04881d05, 0xd9d4d039, 0xe6db99e5, 0x1fa27cf8, 0xc4ac5665,
    0xf4292244, 0x432aff97, 0xab9423a7, 0xfc93a039, 0x655b59c3, 0x8f0ccc92, 0xffeff47d, 0x85845dd1,
    0x6fa87e4f, 0xfe2ce6e0, 0xa3014314, 0x4e0811a1, 0xf7537e82, 0xbd3af235, 0x2ad7d2bb, 0xeb86d391,
};
constexpr int ROTATIONS[4][4] = {{7, 12, 17, 22}, {5, 9, 14, 20}, {4, 11, 16, 23}, {6, 10, 15, 21}};

}  // namespace

void Md5::update(const void* data, int length) {
    if (length <= 0) return;
    auto* bytes = static_cast<const unsigned char*>(data);
    size_t rest = length;
    const size_t held = d_length % BLOCK_SIZE;
    d_length += rest;
    if (held > 0) {
        const size_t count = std::min(rest, BLOCK_SIZE - held);
        std::memcpy(d_block.data() + held, bytes, count);
        if (held + count < BLOCK_SIZE) return;
        transform(d_block.data());
        bytes += count;
        rest -= count;
    }
    for (; rest >= BLOCK_SIZE; rest -= BLOCK_SIZE, bytes += BLOCK_SIZE) transform(bytes);
    std::memcpy(d_block.data(), bytes, rest);
}

void Md5::transform(const unsigned char* block) {
    uint32_t words[16];
    std::memcpy(words, block, sizeof words);
    uint32_t a = d_state[0], b = d_state[1], c = d_state[2], d = d_state[3];
    const auto round = [&](int number, int start, int step, auto mix) {
        for (int i = 0; i < 16; ++i) {
            // The steps are odd, so each round reads every word once: round 1 takes words 1, 6,
            // 11, 0 and so on.
            const uint32_t sum = a + mix(b, c, d) + words[(start + i * step) % 16] + SINES[16 * number + i];
            // Evaluated from the inside: b gets the new value, c the old b, d the old c and a the
            // old d.
            a = std::exchange(d, std::exchange(c, std::exchange(b, b + std::rotl(sum, ROTATIONS[number][i % 4]))));
        }
    };
    round(0, 0, 1, [](uint32_t x, uint32_t y, uint32_t z) { return z ^ (x & (y ^ z)); });
    round(1, 1, 5, [](uint32_t x, uint32_t y, uint32_t z) { return y ^ (z & (x ^ y)); });
    round(2, 5, 3, [](uint32_t x, uint32_t y, uint32_t z) { return x ^ y ^ z; });
    round(3, 0, 7, [](uint32_t x, uint32_t y, uint32_t z) { return y ^ (x | ~z); });
    d_state = {d_state[0] + a, d_state[1] + b, d_state[2] + c, d_state[3] + d};
}

void Md5::loadDigest(Digest* result) const {
    // Padding changes the state, so it is done on a copy and this object can go on taking bytes.
    Md5 copy = *this;
    copy.loadDigestAndReset(result);
}

void Md5::loadDigestAndReset(Digest* result) {
    static constexpr unsigned char PADDING[BLOCK_SIZE] = {0x80};
    // Taken before the padding, which update() adds to d_length too.
    const uint64_t numBits = d_length * 8;
    // From 1 to 64 bytes, so that 8 are left in the block for the bit count: 56 for an empty text,
    // 1 after 55 bytes, and 64 after 56, which then takes a second block.
    const int untilLength = (BLOCK_SIZE + 55 - d_length % BLOCK_SIZE) % BLOCK_SIZE + 1;
    update(PADDING, untilLength);
    update(&numBits, sizeof numBits);
    std::memcpy(result->data(), d_state.data(), result->size());
    reset();
}

bool Md5::operator==(const Md5& other) const {
    // Bytes of d_block past the held ones are leftovers of earlier blocks and must not count.
    return d_length == other.d_length && d_state == other.d_state &&
           std::memcmp(d_block.data(), other.d_block.data(), d_length % BLOCK_SIZE) == 0;
}

std::ostream& Md5::print(std::ostream& stream) const {
    Digest digest;
    loadDigest(&digest);
    for (const unsigned char byte : digest) stream << "0123456789abcdef"[byte >> 4] << "0123456789abcdef"[byte & 15];
    return stream;
}

}  // namespace Tarnwell::qende
