/*
 * Checks that ticks written to a payload are read back byte for byte, and which fields find room
 * in the slot, in the extension or nowhere. Small blob buffers and shortened payloads put the
 * iterator's reads to the test.
 */
#include "apimsg_classictick.h"

#include <gtest/gtest.h>

#include "apimsg_vocabulary.h"
#include "qenbb_blobutil.h"
#include "qenbb_pooledblobbufferfactory.h"

namespace Tarnwell::apimsg {
namespace {

// Lists the fields in visiting order, the slot's before those of the extension.
std::string fields(const ClassicTick& tick) {
    std::string text;
    tick.visitFields([&](const ClassicTick::Field& field) {
        text += std::to_string(field.id) + '=' + std::string(field.data) + ' ';
    });
    return text;
}

TEST(ClassicTick, comesBackFromAPayload) {
    qenbb::PooledBlobBufferFactory factory(10);  // so that every tick is split
    ClassicTickBlobWriter payload(&factory);
    ClassicTickWriter writer;
    writer.begin(77, 5, 1234, 1);
    writer.addField(ClassicFormat::SMALL_FORMAT, ClassicFieldType::STRING_TYPE, 7, "abc");  // in the slot
    writer.addField(ClassicFormat::SMALL_FORMAT, ClassicFieldType::STRING_TYPE, 8, "defg");
    // Three bytes would fit the slot, but field 7 has it, and the extension takes whole words
    // only.
    writer.addField(ClassicFormat::SMALL_FORMAT, ClassicFieldType::STRING_TYPE, 9, "odd");
    writer.addField(ClassicFormat::SMALL_FORMAT, ClassicFieldType::STRING_TYPE, 10, "12345678");
    // The slot adds nothing to the length: "defg" takes 4 + 4 bytes and "12345678" 4 + 8.
    EXPECT_EQ(24 + 8 + 12, writer.tick().size());
    payload.append(writer.tick());
    const std::string plain = std::string("\0\0\0\x63", 4) + std::string(16, '\0');
    payload.append(plain);

    ClassicTickIterator ticks(payload.blob());
    EXPECT_EQ(2, ticks.tickCount());
    ASSERT_TRUE(ticks.next());
    EXPECT_EQ(writer.tick(), ticks.tick().bytes());
    EXPECT_EQ(77, ticks.tick().monitorId());
    EXPECT_EQ(5, ticks.tick().tickType());
    EXPECT_EQ(1234, ticks.tick().time());
    EXPECT_EQ("7=abc 8=defg 10=12345678 ", fields(ticks.tick()));
    ASSERT_TRUE(ticks.next());
    EXPECT_EQ(plain, ticks.tick().bytes());
    EXPECT_EQ("", fields(ticks.tick()));
    EXPECT_FALSE(ticks.next());

    qenbb::Blob cut = payload.blob();
    // The count still says 2, but the plain tick has only 19 bytes left.
    cut.setLength(cut.length() - 1);
    ClassicTickIterator cutTicks(cut);
    EXPECT_TRUE(cutTicks.next());
    EXPECT_FALSE(cutTicks.next());
    cut.setLength(3);
    EXPECT_EQ(-1, ClassicTickIterator(cut).tickCount());
}

TEST(ClassicTick, keepsAFieldWithTheIdOfAFreeSlot) {
    ClassicTickWriter writer;
    writer.begin(1, 1, 1, 1);
    // An id of 0 goes to the extension at once, so the slot is still free for field 7.
    writer.addField(0, 2, 0, "zero");
    writer.addField(0, 2, 7, "slot");
    EXPECT_EQ("7=slot 0=zero ", fields(ClassicTick(writer.tick())));
}

TEST(ClassicTick, holds255WordsOfFields) {
    ClassicTickWriter writer;
    writer.begin(1, 1, 1, 1);
    writer.addField(0, 1, 1, "slot");
    const std::string words(252, 'x');
    for (int i = 0; i < 3; ++i) writer.addField(0, 2, 2, words);
    writer.addField(0, 2, 2, words.substr(0, 240));
    // Three fields of 1 + 63 words and one of 1 + 60 make 253. The 2 words left are too few for
    // the 3 of "too long" and just enough for "last".
    EXPECT_EQ(24 + 4 * 253, writer.tick().size());
    writer.addField(0, 2, 3, "too long");
    writer.addField(0, 2, 4, "last");
    EXPECT_EQ(24 + 4 * 255, writer.tick().size());
    EXPECT_EQ('\xff', writer.tick()[21]);
}

}  // namespace
}  // namespace Tarnwell::apimsg
