// The MD5 digest (RFC 1321), which marks log records so that a changed one shows. It protects no secrets.
#pragma once

#include <array>
#include <cstdint>
#include <iosfwd>

namespace Tarnwell::qende {

class Md5 {
public:
    using Digest = std::array<unsigned char, 16>;

    Md5() = default;
    Md5(const void* data, int length) { update(data, length); }

    void update(const void* data, int length);
    void loadDigest(Digest* result) const;
    void loadDigestAndReset(Digest* result);
    void reset() { *this = Md5(); }

    bool operator==(const Md5& other) const;
    std::ostream& print(std::ostream& stream) const;  // the digest as 32 hexadecimal digits

private:
    static constexpr size_t BLOCK_SIZE = 64;

    void transform(const unsigned char* block);

    std::array<uint32_t, 4> d_state{0x67452301, 0xefcdab89, 0x98badcfe, 0x10325476};
    uint64_t d_length = 0;
    std::array<unsigned char, BLOCK_SIZE> d_block{};  // the bytes that don't fill a block yet
};

}  // namespace Tarnwell::qende
