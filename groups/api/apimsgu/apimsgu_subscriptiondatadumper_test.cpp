/*
 * Compares the dumps with exact text. One test sends a packet of several events through
 * MessageHexDumper to see the event lines. The other builds events from hexadecimal words, to see
 * how fields of many types are shown, among them nulls, arrays and data that are too short.
 */
#include "apimsgu_subscriptiondatadumper.h"

#include <gmock/gmock.h>

#include <sstream>

#include "apimsg_testevents.h"
#include "apimsg_vocabulary.h"
#include "apimsgu_messagedumper.h"
#include "qenbb_blobutil.h"

using namespace Tarnwell;
using namespace Tarnwell::apimsg;
using apimsgu::MessageUtil;
using Wire = SelfDescDataType;

TEST(SubscriptionDataDumper, showsTheEventsOfAPacket) {
    const MessageProlog prolog(MessageType::SUBSCRIPTION_DATA, 0);
    // The packet counts five events but shows four: the last announces 5 words, 20 bytes, while it
    // has only 16, so the walk stops there. In the second, 3FC00000 is the value 1.5 and FFFFFFFE
    // the size -2; then comes an empty array field, and the last two words are the flags 3 and -1.
    const qenbb::Blob payload = qenbb::BlobUtil::copyOf(
        payloadOf({bytesOf(SchemaBasedEventFormatter(
                       {.streamId = 255, .eventId = 70000, .groupId = 4, .initpaintType = 3}, 2, "")),
                   eventFromWords("22090001 3FC00000 FFFFFFFE 04040007 00000003 FFFFFFFF"),
                   eventFromWords("18050001 3FC00000"), eventFromWords("90040001"), eventFromWords("00050001")}));
    std::ostringstream text;
    text << MessageUtil::MessageHexDumper(&prolog, &payload);
    const std::string noNumbers = " seqno: - publisherId: - dataSourceId: - groupId: - eventTime: 9 eventLength: ";
    EXPECT_THAT(
        text.str(),
        testing::EndsWith(
            "-----------------\n numEvents: 5\n"
            "     format: DICTIONARY_BASED eventId: 70000 streamID: ff extended2: 1 traceFlag: 0 eventSubType: 0 "
            "initpaintType: 3 seqno: - publisherId: - dataSourceId: - groupId: 4 eventTime: 0 eventLength: 32\n"
            "     format: CLASSIC_HYBRID eventId: 1 streamID: 5 extended2: 0 traceFlag: 0" +
            noNumbers +
            "36 value: 1.5 size: -2\n         short flags: 3\n         long  flags: -1\n"
            "         fieldId: 7 datatype: CHAR datalength: 0 array, raw data: \n\n"
            "     format: CLASSIC eventId: 1 streamID: 5 extended2: 0 traceFlag: 1" +
            noNumbers +
            "20 value: 1.5\n"
            "     format: (* UNKNOWN *) eventId: 1 streamID: 5 extended2: 0 traceFlag: 0" +
            noNumbers + "16\n"));
}

TEST(SubscriptionDataDumper, showsFieldsByTheirType) {
    // The top five bits of the first word are the type; 04 in its first byte marks an array and 02
    // a null. Then come the length, which includes this word, and the field id: 10080007 is type 2
    // with 8 - 4 = 4 bytes of data and id 7. 38080007 is a double with just 4 bytes, so no value
    // is shown. 2774 is 10100, an id whose raw data are decoded.
    const struct {
        const char* words;
        const char* text;
    } cases[] = {{"00080007 41000000", "CHAR datalength: 4 data: A"},
                 {"10080007 FFFE0000", "SHORT datalength: 4 data: 65534"},
                 {"20080007 FFFFFFFF", "LONG datalength: 4 data: 4294967295"},
                 {"22080007 00800000", "LONG datalength: 0 data: NULL "},
                 {"24080007 0A0B0CFF", "LONG datalength: 4 array, raw data: 0A0B0CFF"},
                 {"30080007 3FC00000", "IEEE_FLOAT datalength: 4 data: 1.5"},
                 {"380C0007 3FF80000 00000000", "IEEE_DOUBLE datalength: 8 data: 1.5"},
                 {"38080007 3FF80000", "IEEE_DOUBLE datalength: 4"},
                 {"48080007 00000100", "TIME datalength: 4 data(as host int): 256"},
                 {"58080007 61620A00", "STRING datalength: 4 data: ab**"},
                 {"60080007 01000000", "COMPLEXTTYPE datalength: 4 data(as int): 1"},
                 {"68080007 02000000", "BOOLEAN datalength: 4 data: 1"},
                 {"700C0007 FFFFFFFF FFFFFFFF", "LONG64 datalength: 8 data: -1"},
                 {"90080007 00000002", "HP_TIME datalength: 4 data: 2000000000"},
                 {"88080007 30000000", "RAW datalength: 4"},
                 {"88082774 FF000000", "RAW datalength: 4Failed to decode TopicContext"},
                 {"F8040007", "(* UNKNOWN *) datalength: 0 data: TBD "}};
    const auto dump = [](const char* words) {
        GeneralEventFormatter builder({}, fromWords(words));
        // The event needs a variable, since the dumper keeps just its address.
        const SubscriptionDataEvent event = builder.event();
        return (std::ostringstream() << MessageUtil::SubscriptionDataEventDumper(&event)).str();
    };
    for (const auto& row : cases) {
        // One line break ends the field, the other the event.
        EXPECT_THAT(dump(row.words), testing::EndsWith(std::string(" datatype: ") + row.text + "\n\n"));
    }
    EXPECT_THAT(dump("88082775 3002A000"), testing::HasSubstr("datalength: 4\n TopicListRecap: \n"));
}
