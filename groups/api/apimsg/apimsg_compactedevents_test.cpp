/*
 * Compares compacted messages with their expected bytes, sends events through both directions, and
 * feeds the reader payloads that end early or make no sense. The helpers build ordinary events as
 * strings, so that whole events can be compared byte by byte.
 */
#include "apimsg_compactedevents.h"

#include <gtest/gtest.h>

#include <cmath>

#include "apimsg_subscriptiondata.h"
#include "apimsg_subscriptiondatamsgformatter.h"
#include "apimsg_testevents.h"
#include "qenbb_pooledblobbufferfactory.h"

using namespace Tarnwell;
using namespace Tarnwell::apimsg;
using Event = SubscriptionDataEvent;

namespace {

// Calls appendEventCompacted() directly, since that takes the excluded field ids.
std::string compact(const std::vector<std::string>& events, const std::set<int>& excludedFieldIds = {}) {
    qenbb::PooledBlobBufferFactory factory(32);
    SubscriptionDataMsgFormatter message(&factory, SubscriptionDataMsgFormatter::COMPACTED);
    for (const std::string& bytes : events) {
        const Event event(bytes.data());
        message.appendEventCompacted(event.streamId(), event.eventId(), event, true, true, excludedFieldIds);
    }
    return std::string(SubscriptionDataPayload(message.blob()).bytes());
}

// Each event is copied before the reader moves on and replaces it.
std::vector<std::string> expand(const std::string& payload) {
    std::vector<std::string> events;
    for (CompactedMsgIterator reader(payload); reader.nextCompactedEvent();)
        events.emplace_back(reader.event().bytes());
    return events;
}

std::string classic(int format, double value, std::optional<uint32_t> shortFlags = {},
                    std::optional<uint32_t> longFlags = {}) {
    SelfDescEventFormatter builder({.streamId = 5, .eventId = 2, .eventTime = 300, .format = format});
    builder.appendValueAndSize(value, 7);
    // A hybrid has fields too. They go between the value and the flags, the order in which the
    // reader rebuilds an event.
    if (format == Event::CLASSIC_HYBRID || format == Event::CLASSIC64_HYBRID) builder.appendNumber(1, 4, 1);
    if (shortFlags) builder.appendFlags(*shortFlags, longFlags);
    return bytesOf(builder);
}

std::string general(const SubscriptionDataEventHeader& header, const char* words = "") {
    return bytesOf(GeneralEventFormatter(header, fromWords(words)));
}

}  // namespace

// In the first row 5B is event id 2 (40) with stream id (10), time (8), single value (2) and size
// (1). Then come 05, 300 as 822C, the value 1 and 07. The second event repeats all of it and
// shrinks to 40. In the last row the excluded field 9 takes 2 of the 4 words with it, so the
// length is 02.
TEST(CompactedEvents, leaveOutWhatTheEventBeforeHasSaid) {
    const struct {
        std::vector<std::string> events;
        const char* bytes;
        std::set<int> excludedFieldIds{};
    } cases[] = {
        {{classic(Event::CLASSIC, 1), classic(Event::CLASSIC, 1)}, "00000002 5B 05 822C 3F800000 07 40"},
        {{classic(Event::CLASSIC, NAN), classic(Event::CLASSIC, NAN)}, "00000002 5B 05 822C 7FC00000 07 42 7FC00000"},
        {{general({.streamId = 1ull << 63, .eventId = 4})}, "00000001 9800 04 81808080808080808000 00 00"},
        {{general({.eventId = 1, .publisherId = 3}),
          general({.eventId = 1, .seqno = 5, .publisherId = 3, .groupId = 6})},
         "00000002 B80804 00 00 03 00 A00843 06 05 00"},
        {{general({.eventId = 1}, "00040007 20080009 00000001 0004000C")},
         "00000001 B800 00 00 02 00040007 0004000C",
         {9}},
    };
    for (const auto& row : cases) {
        EXPECT_EQ(toWords(compact(row.events, row.excludedFieldIds)), toWords(fromWords(row.bytes)));
    }
}

TEST(CompactedEvents, comeBackAsTheyWentIn) {
    // The order matters, as each event is compacted against those before it. The first eight go
    // through all seven entries of flagsCodes, and the fourth has new long flags that announce two
    // extra words.
    const std::vector events = {
        classic(Event::CLASSIC, 1.5),
        classic(Event::CLASSIC, 1.5, 1),
        classic(Event::CLASSIC, 2.5, 1),
        classic(Event::CLASSIC64, 2.5, 1, 0x00020003),
        classic(Event::CLASSIC64, 0.1, 1, 0x00020003),
        classic(Event::CLASSIC_HYBRID, 2.5, 2, 0x00020003),
        classic(Event::CLASSIC64_HYBRID, 0.1, 3, 4),
        classic(Event::CLASSIC_HYBRID, 3.5),
        general({.streamId = UINT64_MAX, .eventId = 70000, .seqno = 0, .dataSourceId = 9, .initpaintType = 3},
                "220C0007 00800000 00000001"),
        general({.format = Event::SCHEMA_BASED, .dataSourceId = 9, .eventSubType = 2}, "02010203"),
        general({.format = Event::RAW, .hasExtended2 = true}),
        general({.format = 9}, "01020304")};
    EXPECT_EQ(expand(compact(events)), events);
}

TEST(CompactedEvents, endBeforeWhatIsCutOffOrUndefined) {
    // In the third row 90 has its top bit set, so 81, 80 and 01 are skipped as flags; 00 is then
    // the data length and 40 the second event. In the fourth, 50 announces a stream id, and 81 a
    // further byte of it that isn't there.
    const struct {
        const char* bytes;
        size_t numEvents;
    } cases[] = {{"00000003 40 40", 2},
                 {"00000001 40 40", 1},
                 {"00000002 A090 8180 01 00 40", 2},  // further bytes of flags
                 {"00000002 40 50 81", 1},
                 {"00000002 46 3FF0000000000000 40", 0},     // both kinds of value
                 {"00000002 C017 40", 0},                    // no such flags words
                 {"00000001 A040 8480808001 01020304", 0},   // a length that wraps in 32 bits
                 {"00000001 A000 01 20080007 00000001", 0},  // a field that is longer than the data
                 {"000000", 0}};
    for (const auto& row : cases) EXPECT_EQ(expand(fromWords(row.bytes)).size(), row.numEvents) << row.bytes;
}
