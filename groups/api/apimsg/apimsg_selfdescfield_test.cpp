/*
 * Checks field headers of 4 and 8 octets, lengths that are invalid, and both encodings of
 * high-precision times.
 */
#include "apimsg_selfdescfield.h"

#include <gtest/gtest.h>

using namespace Tarnwell::apimsg;

TEST(SelfDescField, readsBothFormsOfItsHeader) {
    // 0x2008 >> 11 is 4, e_LONG, and its low 9 bits give length 8.
    const SelfDescField field("\x20\x08\x01\x02\x00\x00\x00\x05");
    EXPECT_EQ(field.dataType(), SelfDescDataType::e_LONG);
    EXPECT_EQ(field.id(), 0x102);
    EXPECT_EQ(field.length(), 8);
    EXPECT_EQ(field.data(), std::string_view("\0\0\0\5", 4));
    EXPECT_FALSE(field.isNull());

    // 0x5A08 has type 11 and EXTENDED_FLAG. The word 0x00800001 holds NULL_FLAG and 1, so the
    // length is 8 | 1 << 9 = 520.
    const SelfDescField extended("\x5A\x08\xFF\xFF\x00\x80\x00\x01");
    EXPECT_EQ(extended.dataType(), SelfDescDataType::e_STRING);
    EXPECT_EQ(extended.id(), 0xFFFF);
    EXPECT_EQ(extended.length(), 512 + 8);
    EXPECT_EQ(extended.data().size(), 512u);
    EXPECT_TRUE(extended.isNull());

    // 0x400000 << 9 sets the sign bit.
    EXPECT_LT(SelfDescField("\x5A\x08\xFF\xFF\x00\x40\x00\x00").length(), 0);
    // A length of 2 is less than the header, yet data() must come out empty and not wrap around.
    EXPECT_EQ(SelfDescField("\x20\x02\x01\x02").data().size(), 0u);
}

TEST(SelfDescHighPrecisionTime, isMillisecondsOrPicoseconds) {
    EXPECT_EQ(SelfDescHighPrecisionTime::decode({"\0\0\0\2", 4}), 2'000'000'000);
    EXPECT_EQ(SelfDescHighPrecisionTime::decode({"\xFF\xFF\xFF\xFF", 4}), -1'000'000'000);
    EXPECT_EQ(SelfDescHighPrecisionTime::decode({"\0\0\0\0\0\0\0\2", 8}), 2);
    EXPECT_EQ(SelfDescHighPrecisionTime::decode({"\0\0\0\0\0\2", 6}), std::nullopt);
}
