/*
 * Tests how events are read, checked and iterated, from single headers up to whole payloads and
 * the fields inside an event. Most inputs are written as hexadecimal words and go through helpers
 * that build an event or a payload around them. The tables run from plain input to lengths that
 * don't fit, and the expected values show where reading stops.
 */
#include "apimsg_subscriptiondata.h"

#include <gmock/gmock.h>

#include "apimsg_selfdescevent.h"
#include "apimsg_testevents.h"
#include "qenbb_blobutil.h"
#include "qenbb_pooledblobbufferfactory.h"
#include "qutl_testobserver.h"

using namespace Tarnwell;
using namespace Tarnwell::apimsg;
using testing::ElementsAre;
using Event = SubscriptionDataEvent;

namespace {

// Takes the iterator by value, so the caller's own doesn't move. The extra call after the loop
// checks that the end is lasting.
template <class Iterator>
std::vector<uint32_t> idsOf(Iterator events) {
    std::vector<uint32_t> ids;
    while (events.nextEvent()) ids.push_back(events.event().eventId());
    EXPECT_FALSE(events.nextEvent());
    return ids;
}

// The words start at byte 12 of the event: 00040001 is 4 words, or 16 bytes, with id 1, and
// 00050002 is 20 bytes with id 2, whose last word is body.
const std::string first = eventFromWords("00040001"), second = eventFromWords("00050002 00040007");

}  // namespace

TEST(SubscriptionDataEvent, readsAllOfItsHeader) {
    // 3D0B1170 gives format 3, the extension, extended2 and trace bits, 11 words and the lower id
    // 0x1170; the next word adds 1 << 16, which makes 70000. 00000F95 announces a section of 5
    // words with subtype 3, paint 3, a seqno and a group id. The two EEEEEEEE words fill that
    // section and must be skipped before the body.
    const std::string bytes = fromWords(
        "80000001 00000002 00000003 3D0B1170 00000001 00000F95 0000000A 0000000B "
        "EEEEEEEE EEEEEEEE 02000000");
    ASSERT_TRUE(Event::holdsEvent(bytes));
    EXPECT_EQ(Event(bytes.data()).header(),
              (SubscriptionDataEventHeader{
                  0x80000001'00000002, 70000, 3, Event::SCHEMA_BASED, 10, {}, {}, 11, 3, 3, true, true, true}));
    EXPECT_EQ(toWords(Event(bytes.data()).body()), "02000000");

    // 0x92 announces a seqno and a group id in a section of 2 words. The second number would lie
    // in the body, so it counts as absent.
    const std::string tooFewWords = eventFromWords("04070001 00000092 0000000A 0000000B");
    EXPECT_EQ(Event(tooFewWords.data()).seqno(), 10u);
    EXPECT_EQ(Event(tooFewWords.data()).groupId(), std::nullopt);
}

// Codes 1 to 7 stand for lengths that don't fit the bytes or the header. Code 8 is a section too
// short for the numbers it announces, which holdsEvent() lets pass because those numbers read as
// absent.
TEST(SubscriptionDataEvent, isRefusedWhereItsLengthsDontFit) {
    const struct {
        const char* words;
        int code;
    } cases[] = {{"00040001", 0},          {"000400", 1},
                 {"00000001", 2},          {"00030001", 2},
                 {"00050001", 3},          {"01050001 FFFF0000", 3},
                 {"04040001", 4},          {"05050001 00000000", 4},
                 {"01040001", 5},          {"04050001 00000002", 6},
                 {"01040001 00000000", 7}, {"04040001 00000000", 7},
                 {"04050001 00000011", 8}};
    for (const auto& [words, code] : cases) {
        EXPECT_EQ(Event::validateEventSize(eventFromWords(words)), code) << words;
        EXPECT_EQ(Event::holdsEvent(eventFromWords(words)), code == 0 || code == 8) << words;
    }
}

TEST(SubscriptionDataEvent, isARecapTickByItsPaintOrByItsId) {
    const struct {
        const char* words;
        // Paint counts by its lowest bit: 0x501 has paint 1 and is a recap, 0xB01 has paint 2 and
        // isn't. The last row has the lower id bits of 9999, but its extension word makes the id
        // 0x1270F.
        bool isRecapTick, isComplete;
    } cases[] = {{"00040001", false, true},          {"0004270F", true, true},
                 {"00042710", true, true},           {"0405270F 00000801", true, true},
                 {"04050001 00000501", true, false}, {"04050001 00000B01", false, true},
                 {"0105270F 00000001", false, true}};
    for (const auto& row : cases) {
        const std::string bytes = eventFromWords(row.words);
        EXPECT_EQ(Event(bytes.data()).isRecapTick(), row.isRecapTick) << row.words;
        EXPECT_EQ(Event(bytes.data()).isRecapComplete(), row.isComplete) << row.words;
    }
}

TEST(SubscriptionDataMsgIterator, endsAtTheCountOrBeforeWhatDoesntFit) {
    const auto ids = [](const std::string& payload) { return idsOf(SubscriptionDataMsgIterator(payload)); };
    EXPECT_THAT(ids(payloadOf({first, second, first})), ElementsAre(1, 2, 1));
    EXPECT_THAT(ids(payloadOf({first}) + second), ElementsAre(1));
    EXPECT_THAT(ids(payloadOf({first, second.substr(0, 19)})), ElementsAre(1));
    // The huge count does no harm to the loop: the second event has a length of 0 and ends it.
    // FFFFFFFF below is read as -1, and the 7 bytes after that are too short for a head.
    EXPECT_THAT(ids(fromWords("00000000 7FFFFFFF") + first + eventFromWords("00000002") + first), ElementsAre(1));
    EXPECT_THAT(ids(fromWords("00000000 FFFFFFFF") + first), ElementsAre());
    EXPECT_THAT(ids(fromWords("00000000 000001")), ElementsAre());
    EXPECT_EQ(SubscriptionDataMsgIterator("").numEvents(), -1);
}

TEST(SubscriptionDataMsgIterator, followsATableOfOffsets) {
    const std::string payload = payloadOf({first, second});
    // The events lie at 8 and 24. UINT32_MAX is cut down to the end of the payload, where no event
    // fits, so the last offset is never reached.
    const uint32_t offsets[] = {24, 8, UINT32_MAX, 8};
    EXPECT_THAT(idsOf(SubscriptionDataMsgIterator(payload, offsets)), ElementsAre(2, 1));

    SubscriptionDataMsgIterator events(payload);
    ASSERT_TRUE(events.nextEvent() && events.nextEvent());
    EXPECT_EQ(events.offset(), 24u);
}

using SubscriptionDataLog = qutl::LoggerManagerTest;

TEST_F(SubscriptionDataLog, saysWhyAValidatingReaderEnds) {
    manager.categories().setAllThresholdLevels({.pass = qutl::Severity::INFO});
    // The second event fails with code 8 only, so the reader that doesn't validate still gives it.
    const std::string payload = payloadOf({first, eventFromWords("04050002 00000011")});
    EXPECT_THAT(idsOf(BufferBasedSubscriptionDataMsgIterator(payload, false)), ElementsAre(1, 2));
    EXPECT_THAT(idsOf(BufferBasedSubscriptionDataMsgIterator(fromWords("41000000 00000002") + first, false)),
                ElementsAre());
    BufferBasedSubscriptionDataMsgIterator events(payload, true);
    // The failed event isn't passed over, so the second attempt fails on it again and logs under
    // the other category.
    EXPECT_TRUE(events.nextEvent() && !events.nextEvent() && !events.nextValidatedEvent());
    EXPECT_THAT(
        observer->takeLines(),
        ElementsAre("WARN BufferBasedSubscriptionDataMsgIterato::ctor Invalid 'Number of Events' :2 Payload : A "
                    "Payload Length (bytes)24",
                    "INFO BufferBasedSubscriptionDataMsgIterator::nextEvent validateEventSize failed with error: 8",
                    "INFO SubscriptionDataMsgIterator::nextEvent validateEventSize failed with error: 8"));
}

TEST(SubscriptionDataPayload, isCopiedOnlyWhereItLiesInSeveralBuffers) {
    // With buffers of 32 bytes the first 20 lie in one and are shared, which the equal addresses
    // show; 36 bytes need two buffers and so a copy.
    qenbb::PooledBlobBufferFactory factory(32);
    qenbb::Blob blob(&factory);
    EXPECT_EQ(SubscriptionDataPayload(blob).bytes(), "");
    qenbb::BlobUtil::append(&blob, second.data(), 0, 20);
    EXPECT_EQ(SubscriptionDataPayload(blob).bytes(), second);
    EXPECT_EQ(SubscriptionDataPayload(blob).bytes().data(), blob.buffer(0).data());
    qenbb::BlobUtil::append(&blob, first.data(), 0, 16);
    EXPECT_EQ(SubscriptionDataPayload(blob).bytes(), second + first);
}

TEST(SelfDescEventIterator, givesTheFieldsThatLieWithinTheirPartOfTheEvent) {
    // The body is what differs between formats: a hybrid's fields begin behind value and size, 8
    // or 12 bytes in, and stop before two flags words if the event has them. A schema descriptor
    // of 6 bytes is followed by padding up to 8; one of 0 or 12 bytes doesn't fit and gives no
    // fields.
    const struct {
        const char* words;
        std::vector<int> ids;
    } cases[] = {
        {"00070001 20080007 00000001 00040008", {7, 8}},
        {"00070001 00060007 0000 00060008 0000", {7, 8}},                // no whole words
        {"00060001 00040007 20080008", {7}},                             // runs past the end
        {"00060001 00040007 22040008", {7}},                             // no room for its extension
        {"00070001 22080007 00400000 00040008", {}},                     // a negative length
        {"00060001 00020007 00040008", {}},                              // shorter than its header
        {"10070001 3F800000 00000002 00040007", {}},                     // CLASSIC
        {"20070001 3F800000 00000002 00040007", {7}},                    // CLASSIC_HYBRID
        {"22090001 3F800000 00000002 00040007 00040008 00040009", {7}},  // with flags words
        {"22060001 3F800000 00000002", {}},
        {"60080001 3FF00000 00000000 00000002 00040007", {7}},  // CLASSIC64_HYBRID
        {"40050001 00040007", {}},                              // RAW
        {"30060001 02000000 00040007", {}},                     // SCHEMA_BASED, with the short descriptor
        {"30070001 82000006 AABB0000 00040007", {7}},
        {"30060001 82000004 00040007", {7}},
        {"30060001 82000000 00040007", {}},
        {"30060001 8200000C 00040007", {}},
        {"30040001", {}},
    };
    for (const auto& row : cases) {
        const std::string bytes = eventFromWords(row.words);
        // Makes sure that the event as a whole is sound, so that a row tests the fields alone.
        ASSERT_TRUE(Event::holdsEvent(bytes)) << row.words;
        std::vector<int> ids;
        for (SelfDescEventIterator fields{Event(bytes.data())}; fields.next();) ids.push_back(fields.field().id());
        EXPECT_EQ(ids, row.ids) << row.words;
    }
}
