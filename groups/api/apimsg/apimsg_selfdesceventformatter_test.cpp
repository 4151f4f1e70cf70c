/*
 * Compares built events with expected words in hexadecimal and reads some of them back with the
 * iterators. The first tests fix the layout of headers and fields, the next ones the points at
 * which the header or the memory must grow. The rest cover the schema-based builder, the copying
 * utilities, the decompressing iterator and the message formatter.
 */
#include "apimsg_selfdesceventformatter.h"

#include <gtest/gtest.h>

#include "apimsg_selfdesceventutil.h"
#include "apimsg_subscriptiondata.h"
#include "apimsg_subscriptiondatamsgformatter.h"
#include "apimsg_testevents.h"
#include "qenbb_blobutil.h"
#include "qenbb_pooledblobbufferfactory.h"

using namespace Tarnwell;
using namespace Tarnwell::apimsg;
using Event = SubscriptionDataEvent;
using Wire = SelfDescDataType;

namespace {

// From the twelfth byte on.
std::string wordsOf(SelfDescEventFormatter builder) {
    // The builder comes by value, so a schema-based one is cut down to its base. That is enough as
    // long as its whole part was copied into the body and none is shared.
    const std::string bytes = bytesOf(builder);
    EXPECT_EQ(Event::validateEventSize(bytes), 0);
    return toWords(bytes.substr(12));
}

std::string bytesOf(const qenbb::Blob& blob) { return std::string(SubscriptionDataPayload(blob).bytes()); }

}  // namespace

TEST(SelfDescEventFormatter, writesHeaders) {
    EXPECT_EQ(toWords(bytesOf(SelfDescEventFormatter({0x01020304'05060708, 1, 9}))),
              "01020304 05060708 00000009 00040001");
    // 70000 is 0x11170: the low 16 bits stay in the first word and the 1 moves to the extension,
    // making five words.
    EXPECT_EQ(wordsOf(SelfDescEventFormatter({.eventId = 70000})), "01051170 00000001");
    EXPECT_EQ(wordsOf(SelfDescEventFormatter({.seqno = 5, .groupId = 6})), "04070000 00000093 00000005 00000006");
    EXPECT_EQ(wordsOf(SelfDescEventFormatter({.eventSubType = 1, .initpaintType = 3, .traceFlag = true})),
              "0C050000 00000D01");
    EXPECT_EQ(wordsOf(GeneralEventFormatter({.format = Event::RAW, .isExtended = true}, "abcde")),
              "41070000 00000000 61626364 65000000");

    // Going back to a small id keeps the extension word, now zero. The publisher id set last still
    // counts, as the header is written only when the event is asked for.
    SelfDescEventFormatter builder({.eventId = 70000});
    builder.setEventId(1);
    builder.header().publisherId = 7;
    EXPECT_EQ(wordsOf(builder), "05070001 00000000 00000022 00000007");
}

TEST(SelfDescEventFormatter, writesFields) {
    const auto fieldOf = [](auto append) {
        SelfDescEventFormatter builder;
        append(builder);
        SelfDescEventIterator fields(builder.event());
        EXPECT_TRUE(fields.next() && fields.field().id() == 7 &&
                    fields.field().bytes().size() == builder.body().size());
        return toWords(builder.body().substr(0, 12));
    };
#define FIELD_OF(call) fieldOf([](SelfDescEventFormatter& builder) { builder.call; })
    EXPECT_EQ(FIELD_OF(appendNumber(7, Wire::e_LONG, 1)), "20080007 00000001");
    // The null flag lies in the second header word, so even 4 bytes of data take the long header:
    // 8 + 4 = 12, the 0C here. The number is written all the same.
    EXPECT_EQ(FIELD_OF(appendNumber(7, Wire::e_LONG, 1, true)), "220C0007 00800000 00000001");
    EXPECT_EQ(FIELD_OF(appendNumber(7, Wire::e_SHORT, int16_t{-2})), "10080007 FFFE0000");
    EXPECT_EQ(FIELD_OF(appendNumber(7, Wire::e_BOOLEAN, true)), "68080007 01000000");
    EXPECT_EQ(FIELD_OF(appendNumber(7, Wire::e_IEEE_DOUBLE, 1.0)), "380C0007 3FF00000 00000000");
    // The longest data in whole words for a short header: 508 with the header fits into nine bits,
    // 512 on the next line doesn't.
    EXPECT_EQ(FIELD_OF(appendField(7, Wire::e_LONG, std::string(504, '\0'))), "21FC0007 00000000 00000000");
    EXPECT_EQ(FIELD_OF(appendField(7, Wire::e_LONG, std::string(508, '\0'))), "22040007 00000001 00000000");
    EXPECT_EQ(FIELD_OF(appendField(7, Wire::e_STRING, "abcde")), "580C0007 61626364 65000000");
    EXPECT_EQ(FIELD_OF(appendField(7, Wire::e_STRING, "abcdefgh")), "580C0007 61626364 65666768");
    EXPECT_EQ(FIELD_OF(appendHighPrecisionTime(7, 2'000'000'000)), "90080007 00000002");
    EXPECT_EQ(FIELD_OF(appendHighPrecisionTime(7, 1'500'000'000)), "900C0007 00000000 59682F00");
#undef FIELD_OF
}

TEST(SelfDescEventFormatter, extendsTheHeaderBeforeAFieldThatMightNeedIt) {
    // From 251 words, 1004 bytes, the check adds 8 for a header and 8 for the data and gets 1020,
    // the most a short header can say: three words are added. From 252 it gets 1024, so the header
    // grows by a word too, which restorePosition leaves in place.
    for (const auto& [wordsBefore, wordsAfter] : {std::pair(251u, 254u), {252u, 256u}}) {
        SelfDescEventFormatter builder({.seqno = 1});
        for (size_t words = 6; words < wordsBefore; ++words) builder.appendField(1, Wire::e_CHAR, "");
        const auto position = builder.savePosition();
        builder.appendNumber(2, Wire::e_LONG64, int64_t{3});
        EXPECT_EQ(builder.event().length(), 4 * wordsAfter);
        EXPECT_EQ(builder.event().seqno(), 1u);

        builder.setEventId(4);
        builder.restorePosition(position);
        EXPECT_EQ(builder.event().length(), 4 * (wordsAfter - 3));
        EXPECT_EQ(builder.event().eventId(), 0u);
    }
    // A plain body is judged by its true length: 24 + 996 = 1020 still fits, while 24 + 1000
    // doesn't and gets 4 bytes of header more.
    EXPECT_EQ(GeneralEventFormatter({.seqno = 1}, std::string(996, 'x')).event().length(), 1020u);
    EXPECT_EQ(GeneralEventFormatter({.seqno = 1}, std::string(1000, 'x')).event().length(), 1028u);
}

TEST(SelfDescEventFormatter, growsUpToWhatAHeaderCanSay) {
    SelfDescEventFormatter builder;
    // Makes 32'000 bytes of body. The first 64 fields fill the built-in 512 bytes, and from the
    // 65th on the memory doubles six times, each time copying what is there.
    for (int id = 0; id < 4000; ++id) builder.appendNumber(id, Wire::e_LONG, -id);
    // Together with the body this is all a header can count, with nothing left for the header
    // itself. The walk below shows that the throw changed nothing.
    EXPECT_THROW(builder.appendSpace(4 * 0xFFFFFF - 32'000), std::length_error);
    int id = 0;
    for (SelfDescEventIterator fields(builder.event()); fields.next(); ++id) {
        ASSERT_EQ(qors::loadBigEndian<int32_t>(fields.field().data().data()), -id);
    }
    EXPECT_EQ(id, 4000);
}

TEST(SchemaBasedEventFormatter, writesBothDescriptors) {
    SchemaBasedEventFormatter plain({}, 2, "0123456789"), withFields({}, 2, "0123456789", true);
    EXPECT_EQ(wordsOf(plain), "30070000 02303132 33343536 37383900");
    EXPECT_EQ(wordsOf(withFields), "30080000 82000010 30313233 34353637 38390000");
    // The padding belongs to the part: 12 bytes less a descriptor of 1, and below 16 less one of
    // 4.
    EXPECT_EQ(SchemaBasedEventReader(plain.event()).schemaPart().size(), 11u);
    EXPECT_EQ(SchemaBasedEventReader(withFields.event()).schemaPart().size(), 12u);
    EXPECT_EQ(SchemaBasedEventReader(withFields.event()).encodingType(), 2);
}

TEST(SchemaBasedEventFormatter, givesTheSameEventAroundABlobThatItShares) {
    // 0 and 3 leave no whole word to share, 8 leaves no rest, and 10 and 1003 have both.
    for (const size_t length : {0, 3, 8, 10, 1003}) {
        for (const bool withFields : {false, true}) {
            const std::string part(length, 'x');
            const qenbb::Blob shared = qenbb::BlobUtil::copyOf(part);
            SchemaBasedEventFormatter copying({.seqno = 1}, 5, part, withFields),
                sharing({.seqno = 1}, 5, shared, withFields);
            if (withFields) {
                // Takes 1024 bytes with its header, so the event needs the longer header at each
                // part length, whether the part is counted here or outside.
                for (auto* builder : {&copying, &sharing}) builder->appendField(7, Wire::e_RAW, std::string(1016, 'y'));
            }
            EXPECT_EQ(bytesOf(sharing.blob()), bytesOf(copying)) << length;
            if (length >= 4) {
                EXPECT_EQ(sharing.blob().buffer(1).data(), shared.buffer(0).data());
            }
        }
    }
}

TEST(SelfDescEventUtil, copiesSomeFieldsAndRoundsValues) {
    SelfDescEventFormatter source({.eventId = 1, .format = Event::CLASSIC64_HYBRID, .traceFlag = true});
    source.appendValueAndSize(1.0, 2);
    for (const int id : {7, 8}) source.appendField(id, Wire::e_CHAR, "");
    source.appendFlags(3, 4);

    bool hasFields = false;
    EXPECT_EQ(wordsOf(SelfDescEventUtil::filteredCopy(source.event(), {8}, &hasFields)),
              "620A0001 3FF00000 00000000 00000002 00040008 00000003 00000004");
    EXPECT_TRUE(hasFields);
    SelfDescEventUtil::filteredCopy(source.event(), {9}, &hasFields);
    EXPECT_FALSE(hasFields);
    // Ten words as in the copy above: field 7 is back, but the value has shrunk from 8 bytes to 4.
    EXPECT_EQ(wordsOf(SelfDescEventUtil::toClassic(source.event())),
              "2A0A0001 3F800000 00000002 00040007 00040008 00000003 00000004");
}

TEST(DecompressingEventIterator, givesWhatACompressedFieldStandsFor) {
    struct Plain : DecompressingEventIterator::Nested {
        explicit Plain(std::string_view data) : fields(data) {}
        const SelfDescField* next() override { return fields.next() ? &fields.field() : nullptr; }
        SelfDescEventIterator fields;
    };
    SelfDescEventFormatter builder;
    // Fields 2 and 3 take the place of field 1. Field 4 also holds the bytes of a field but isn't
    // COMPRESSED, so it stays closed, and the empty field 6 comes out itself.
    builder.appendField(1, Wire::e_COMPRESSED, fromWords("00040002 00040003"));
    builder.appendField(4, Wire::e_RAW, fromWords("00040005"));
    builder.appendField(6, Wire::e_COMPRESSED, "");
    DecompressingEventIterator fields(
        builder.event(), [](uint32_t, int, std::string_view data) { return std::make_unique<Plain>(data); });
    std::vector<int> ids;
    while (fields.next()) ids.push_back(fields.field().id());
    EXPECT_EQ(ids, (std::vector{2, 3, 4, 6}));
}

TEST(SubscriptionDataMsgFormatter, countsAndCopiesEvents) {
    qenbb::PooledBlobBufferFactory factory(32);
    for (const size_t length : {12, 1168}) {  // a short header, and an extended one
        const std::string body(length, 'x');
        GeneralEventFormatter event({.streamId = 1, .seqno = 5, .groupId = 6}, body);
        const std::string bare = bytesOf(GeneralEventFormatter({.streamId = 1}, body));

        SubscriptionDataMsgFormatter message(&factory);
        EXPECT_EQ(bytesOf(message.blob()), payloadOf({}));
        message.appendEvent(event.event());
        message.appendEventWithoutExtended2(event.event());
        message.appendEvent(qenbb::BlobUtil::copyOf(event.event().bytes()), true, false);
        message.appendEvent(2, event.event());
        const std::string original = bytesOf(event);
        // The events appended before must not follow this change, while the last one is expected
        // with the new stream.
        event.header().streamId = 2;
        EXPECT_EQ(bytesOf(message.blob()), payloadOf({original, bare, bare, bytesOf(event)}));
    }
}

TEST(SubscriptionDataMsgFormatter, writesIntoNoBufferThatOthersShare) {
    qenbb::PooledBlobBufferFactory factory(64);
    const std::string event = eventFromWords("00040001");
    qenbb::Blob target(&factory);
    qenbb::BlobUtil::append(&target, event.data(), 0, 16);
    // Shares the target's buffer, which has 48 of 64 bytes free. The message replaces the target's
    // content, and "more" is appended to this blob afterwards; if either wrote into bytes that the
    // other uses, one of the two comparisons would fail.
    qenbb::Blob shared(target, &factory);

    SubscriptionDataMsgFormatter message(&target, SubscriptionDataMsgFormatter::PLAIN, 4);
    message.appendEvent(shared);
    message.appendEvent(Event(event.data()));
    qenbb::BlobUtil::append(&shared, "more", 0, 4);
    EXPECT_EQ(bytesOf(target), std::string(4, '\0') + payloadOf({event, event}));
    EXPECT_EQ(bytesOf(shared), event + "more");
}
