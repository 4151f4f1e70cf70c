/*
 * Holds the number classes, the hashes and the big-endian integers against fixed expected values.
 * Numbers are given as bit patterns where a literal could not express the case, and the hashes of
 * scalars are compared with those of their bytes written out.
 */
#include "qenb_bitutil.h"

#include <gtest/gtest.h>

#include <bit>
#include <cmath>
#include <cstring>
#include <limits>
#include <sstream>
#include <vector>

#include "qenb_bigendian.h"

namespace Tarnwell::qenb {
namespace {

TEST(FloatUtil, tellsEveryClass) {
    // The expected values are sums of flags: 0x80000000 is a negative zero, 0x8000 + 1, and
    // 0x7fa00000 a signaling NaN, 0x4000 + 16 = 16400. 0xffc00000 has its sign bit set but gives
    // plain 16, as a NaN's sign is left out.
    const std::pair<uint32_t, int> floats[] = {
        {0, 1},          {0x80000000, 0x8001}, {0x7f800000, 8},  {0xff800000, 0x8008}, {1, 4},
        {0x3f800000, 2}, {0x7fa00000, 16'400}, {0x7fc00000, 16}, {0xffc00000, 16},     {0x807fffff, 0x8004},
    };
    for (const auto& [bits, expected] : floats) {
        float value = 0;
        std::memcpy(&value, &bits, sizeof value);  // on 32-bit x86, a function's result is never a signaling NaN
        EXPECT_EQ(FloatUtil::classifyDetailed(value), expected) << std::hex << bits;
    }
    EXPECT_EQ(FloatUtil::classifyDetailed(-1.0), 0x8002);
    EXPECT_EQ(FloatUtil::classifyDetailed(std::nan("")), 16);
}

TEST(FloatUtil, answersSingleQuestions) {
    // Each question gets values that must be answered with yes and others with no. 4e-320 lies
    // below the smallest normal double, about 2.2e-308, and so is subnormal.
    const double signaling = std::numeric_limits<double>::signaling_NaN();
    const double quiet = std::numeric_limits<double>::quiet_NaN();
    struct {
        bool (*question)(double value);
        std::vector<double> yes, no;
    } cases[] = {
        {FloatUtil::isZero<double>, {0.0, -0.0}, {1.0, 4e-320, quiet}},
        {FloatUtil::isNormal<double>, {-1.0}, {0.0, 4e-320, INFINITY}},
        {FloatUtil::isSubnormal<double>, {4e-320, -4e-320}, {0.0, 1.0}},
        {FloatUtil::isInfinite<double>, {INFINITY, -INFINITY}, {1.0, quiet}},
        {FloatUtil::isFinite<double>, {0.0, -4e-320, 1.0}, {-INFINITY, quiet, signaling}},
        {FloatUtil::isNan<double>, {quiet, signaling}, {INFINITY}},
        {FloatUtil::isQuietNan<double>, {quiet}, {signaling, 1.0}},
        {FloatUtil::isSignalingNan<double>, {signaling}, {quiet, 1.0}},
        {FloatUtil::signBit<double>, {-0.0, -1.0, -INFINITY}, {0.0, 1.0}},
    };
    for (size_t i = 0; i < std::size(cases); ++i) {
        for (const double value : cases[i].yes) EXPECT_TRUE(cases[i].question(value)) << i << ' ' << value;
        for (const double value : cases[i].no) EXPECT_FALSE(cases[i].question(value)) << i << ' ' << value;
    }
}

TEST(ByteHashing, agreesWithOtherPrograms) {
    struct {
        const char* bytes;
        uint32_t expected;
    } cases[] = {
        {"", 0xbd49d10d},
        {"abc", 0x251e4793},
        {"0123456789a", 0x90d7829e},
        {"0123456789ab", 0x92f31ad0},
        {"a longer text of several blocks", 0xc1bb0308},
    };
    // The lengths matter: 0 and 12 bytes end in a last block without text, and 11 fill it
    // completely.
    for (const auto& c : cases) {
        EXPECT_EQ(ByteHashing::lookup2(c.bytes, static_cast<int>(std::strlen(c.bytes))), c.expected) << c.bytes;
    }
    // The length is given because the text contains zero bytes, at which strlen would stop. It
    // enters the hash too, so a 1 of 8 bytes needs its own comparison.
    EXPECT_EQ(ByteHashing::lookup2BigEndian(1), ByteHashing::lookup2("\0\0\0\1", 4));
    EXPECT_EQ(ByteHashing::lookup2BigEndian(int64_t{1}), ByteHashing::lookup2("\0\0\0\0\0\0\0\1", 8));

    // The double 1.0 has the bits 0x3ff0000000000000.
    EXPECT_EQ(ByteHashing::lookup2BigEndian(1.0), ByteHashing::lookup2("\x3f\xf0\0\0\0\0\0\0", 8));

    EXPECT_EQ(ByteHashing::oneAtATime("a", 1), 0xca2e9442);
    EXPECT_EQ(ByteHashing::oneAtATime("The quick brown fox jumps over the lazy dog", 43), 0x519e91f5);
    EXPECT_EQ(ByteHashing::oneAtATimeBigEndian(short{0x6162}), ByteHashing::oneAtATime("ab", 2));

    EXPECT_EQ(ByteHashing::lcgStringHash("", 7), 0);
    // The first byte is negative as a signed char, which exercises the sign extension.
    EXPECT_EQ(ByteHashing::lcgStringHash("\xe9z", 1000), 789);
}

TEST(BigEndian, liesOverAPacketAndPrintsItsValue) {
    const char packet[] = "\0\0\1\2\xff\xfe";
    struct Fields {
        BigEndianUint32 count;
        BigEndianInt16 offset;
    } fields;
    // Byte arrays need no alignment, so the fields lie without padding as in the packet; plain
    // integers would usually take 8 bytes.
    static_assert(sizeof fields == 6);
    std::memcpy(&fields, packet, sizeof fields);
    std::ostringstream stream;
    fields.count.print(stream, 1, 4);
    fields.offset.print(stream, 0, -1);
    // The bytes 0, 0, 1, 2 make 256 + 2 = 258, and 0xfffe is -2 in 16 bits. Negative spaces per
    // level suppress the newline.
    EXPECT_EQ(stream.str(), "    258\n-2");
    EXPECT_EQ(BigEndianInt64(-5), -5);
}

}  // namespace
}  // namespace Tarnwell::qenb
