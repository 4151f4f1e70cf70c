#include "qenb_bitutil.h"

#include <gtest/gtest.h>

#include <bit>
#include <cmath>
#include <cstring>
#include <iomanip>
#include <sstream>

#include "qenb_bigendian.h"

namespace Tarnwell::qenb {
namespace {

TEST(BitRangeUtil, printsTheHighestWordFirst) {
    const uint64_t words[] = {0x0000abcd, 1, 2, 3, 4, 0xf05};
    struct {
        const uint64_t* words;
        uint64_t numBits;
        int level;
        int spacesPerLevel;
        const char* expected;
    } cases[] = {
        {words, 0, 0, -1, "[ ]"},
        {words, 0, 1, 2, "  [\n  ]\n"},
        {words, 4, 0, -1, "[ d ]"},
        {words, 32, 0, -1, "[ 0000abcd ]"},
        {words, 65, 1, 2, "  [\n    1 000000000000abcd\n  ]\n"},
        {words, 330, 0, 1,
         "[\n"
         "                                                305 0000000000000004\n"
         " 0000000000000003 0000000000000002 0000000000000001 000000000000abcd\n"
         "]\n"},
    };
    for (const auto& c : cases) {
        std::ostringstream stream;
        BitRangeUtil::print(stream << std::setfill('*'), c.words, c.numBits, c.level, c.spacesPerLevel);
        EXPECT_EQ(stream.str(), c.expected);
        EXPECT_EQ(stream.fill(), '*');
    }
}

TEST(FloatUtil, tellsEveryClass) {
    const std::pair<uint32_t, int> floats[] = {
        {0, 1},          {0x80000000, 0x8001}, {0x7f800000, 8},  {0xff800000, 0x8008}, {1, 4},
        {0x3f800000, 2}, {0x7fa00000, 16'400}, {0x7fc00000, 16}, {0xffc00000, 16},     {0x807fffff, 0x8004},
    };
    for (const auto& [bits, expected] : floats) {
        EXPECT_EQ(FloatUtil::classifyDetailed(std::bit_cast<float>(bits)), expected) << std::hex << bits;
    }
    EXPECT_EQ(FloatUtil::classifyDetailed(-1.0), 0x8002);
    EXPECT_EQ(FloatUtil::classifyDetailed(std::nan("")), 16);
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
    for (const auto& c : cases) {
        EXPECT_EQ(ByteHashing::lookup2(c.bytes, static_cast<int>(std::strlen(c.bytes))), c.expected) << c.bytes;
    }
    EXPECT_EQ(ByteHashing::lookup2BigEndian(1), ByteHashing::lookup2("\0\0\0\1", 4));
    EXPECT_EQ(ByteHashing::lookup2BigEndian(int64_t{1}), ByteHashing::lookup2("\0\0\0\0\0\0\0\1", 8));

    EXPECT_EQ(ByteHashing::lcgStringHash("", 7), 0);
    EXPECT_EQ(ByteHashing::lcgStringHash("\xe9z", 1000), 789);
}

TEST(BigEndian, liesOverAPacketAndPrintsItsValue) {
    const char packet[] = "\0\0\1\2\xff\xfe";
    struct Fields {
        BigEndianUint32 count;
        BigEndianInt16 offset;
    } fields;
    static_assert(sizeof fields == 6);
    std::memcpy(&fields, packet, sizeof fields);
    std::ostringstream stream;
    fields.count.print(stream, 1, 4);
    fields.offset.print(stream, 0, -1);
    EXPECT_EQ(stream.str(), "    258\n-2");
    EXPECT_EQ(BigEndianInt64(-5), -5);
}

}  // namespace
}  // namespace Tarnwell::qenb
