/*
 * Prints subscription data as text. The dumper of a payload walks its events and hands each to the
 * event dumper, which writes the header line and, for self-describing and hybrid events, the flags
 * and a line for each field. A field is first sorted out as null or array; just plain values reach
 * the switch on their type. Data that are too short or can't be decoded shorten a line or leave a
 * note in it, and the walk goes on.
 */
#include "apimsgu_subscriptiondatadumper.h"

#include <bit>
#include <cstring>
#include <ostream>

#include "apimsg_delivery.h"
#include "apimsg_selfdescevent.h"
#include "apimsg_subscriptiondata.h"
#include "apimsg_vocabulary.h"
#include "apimsgu_printnumber.h"
#include "qenat_print.h"
#include "qensb_fixedmemstreambuf.h"

namespace Tarnwell::apimsgu {
namespace {

using apimsg::SubscriptionDataEvent;
using Wire = apimsg::SelfDescDataType;

// Fields of type RAW with other ids show just their length.
constexpr int TOPIC_CONTEXT_ID = 10100, TOPIC_LIST_RECAP_ID = 10101;

// The names stand in the order of the format numbers, 0 to 6; a 9, for example, gets the text for
// unknown ones.
const char* formatName(size_t format) {
    static constexpr const char* names[] = {
        "SELF_DESCRIBING", "CLASSIC", "CLASSIC_HYBRID", "DICTIONARY_BASED", "RAW", "CLASSIC64", "CLASSIC64_HYBRID"};
    return format < std::size(names) ? names[format] : "(* UNKNOWN *)";
}

template <class T>
void printEncoded(std::ostream& stream, std::string_view data, const char* name) {
    qensb::FixedMemInStreamBuf source(data.data(), data.size());
    T value;
    if (MessageUtil::decodePayload(&value, apimsg::Encoding::e_BER, &source) != 0) {
        stream << "Failed to decode " << name;
    } else {
        qenat::print(stream << "\n " << name << ": \n", value, 0, 4);
    }
}

void printValue(std::ostream& stream, const apimsg::SelfDescField& field) {
    const std::string_view data = field.data();
    switch (field.dataType()) {
        case Wire::e_CHAR:
        case Wire::e_UCHAR:
            return printNumber<char>(stream, data);
        // Signed types print as unsigned here and for LONG: the bits FFFE show as 65534.
        case Wire::e_SHORT:
        case Wire::e_USHORT:
            return printNumber<uint16_t>(stream, data);
        case Wire::e_LONG:
        case Wire::e_ULONG:
            return printNumber<uint32_t>(stream, data);
        case Wire::e_IEEE_FLOAT:
            // The bits are read as an integer first, which puts the bytes in host order, and then
            // taken as a float: 3FC00000 gives 1.5.
            return printNumber<float, uint32_t>(stream, data);
        case Wire::e_IEEE_DOUBLE:
            return printNumber<double, uint64_t>(stream, data);
        case Wire::e_DATE:
        case Wire::e_TIME:
        case Wire::e_DATETIME:
            return printNumber<uint32_t>(stream, data, " data(as host int): ");
        case Wire::e_LONG64:
            return printNumber<int64_t>(stream, data);
        case Wire::e_ULONG64:
            return printNumber<uint64_t>(stream, data);
        case Wire::e_STRING:
            stream << " data: ";
            // Line breaks and bytes above '~' turn into '*', so a string can't break its line.
            for (const char character : data) stream << (character >= ' ' && character <= '~' ? character : '*');
            break;
        case Wire::e_COMPLEXTTYPE:
            if (int32_t littleEndian; data.size() >= sizeof littleEndian) {
                // Taken in the byte order of the host, unlike the numbers above: 01000000 gives 1
                // on a little-endian machine.
                std::memcpy(&littleEndian, data.data(), sizeof littleEndian);
                stream << " data(as int): " << littleEndian;
            }
            break;
        case Wire::e_BOOLEAN:
            if (!data.empty()) stream << " data: " << int{data[0] != 0};
            break;
        case Wire::e_RAW:
            if (field.id() == TOPIC_CONTEXT_ID) printEncoded<apimsg::TopicContext>(stream, data, "TopicContext");
            if (field.id() == TOPIC_LIST_RECAP_ID) printEncoded<apimsg::TopicListRecap>(stream, data, "TopicListRecap");
            break;
        case Wire::e_HP_TIME:
            // Four bytes are seconds, shown in nanoseconds: 00000002 gives 2000000000.
            if (const auto time = apimsg::SelfDescHighPrecisionTime::decode(data)) stream << " data: " << *time;
            break;
        default:
            stream << " data: TBD ";
    }
}

void printField(std::ostream& stream, const apimsg::SelfDescField& field) {
    stream << "         fieldId: " << field.id() << " datatype: " << Wire::toString(field.dataType())
           << " datalength: " << field.data().size();
    // Null is tested first, so a null array isn't shown as an empty one.
    if (field.isNull()) {
        stream << " data: NULL ";
    } else if (field.isArray()) {
        stream << " array, raw data: ";
        constexpr const char* digits = "0123456789ABCDEF";
        for (const unsigned char byte : field.data()) stream << digits[byte >> 4] << digits[byte & 0xF];
    } else {
        printValue(stream, field);
    }
    stream << '\n';
}

void printHeader(std::ostream& stream, const SubscriptionDataEvent& event) {
    // std::dec must follow the stream id, as std::hex would stick to the stream for the numbers
    // behind it.
    stream << "     format: " << formatName(event.format()) << " eventId: " << event.eventId()
           << " streamID: " << std::hex << event.streamId() << std::dec << " extended2: " << int{event.hasExtended2()}
           << " traceFlag: " << int{event.traceFlag()};
    if (event.hasExtended2()) {
        stream << " eventSubType: " << event.eventSubType() << " initpaintType: " << event.initpaintType();
    }
    // The first entry names std::pair, from which the type of the list is deduced; the others can
    // then be plain braces. A missing number prints as "-".
    for (const auto& [label, number] : {std::pair(" seqno: ", event.seqno()),
                                        {" publisherId: ", event.publisherId()},
                                        {" dataSourceId: ", event.dataSourceId()},
                                        {" groupId: ", event.groupId()}}) {
        stream << label << (number ? std::to_string(*number) : "-");
    }
    stream << " eventTime: " << event.eventTime() << " eventLength: " << event.length();
    if (const auto value = event.value()) stream << " value: " << *value;
    if (const auto size = event.size()) stream << " size: " << *size;
}

}  // namespace

std::ostream& operator<<(std::ostream& stream, const MessageUtil::SubscriptionDataDumper& dumper) {
    const apimsg::SubscriptionDataPayload payload(dumper.d_payload);
    apimsg::SubscriptionDataMsgIterator events(payload.bytes());
    stream << " numEvents: " << events.numEvents() << '\n';
    while (events.nextEvent()) stream << MessageUtil::SubscriptionDataEventDumper(&events.event());
    return stream;
}

std::ostream& operator<<(std::ostream& stream, const MessageUtil::SubscriptionDataEventDumper& dumper) {
    if (!dumper.d_event) return stream;
    const SubscriptionDataEvent& event = *dumper.d_event;
    printHeader(stream, event);
    if (event.format() == event.SELF_DESCRIBING || event.isHybrid()) {
        stream << '\n';
        // The last 8 bytes hold the short flags, then the long ones. Without the test of the size
        // the subtraction could wrap around, and substr would throw.
        if (const std::string_view body = event.body(); event.hasFlags() && body.size() >= 8) {
            printNumber<int32_t>(stream, body.substr(body.size() - 8), "         short flags: ");
            printNumber<int32_t>(stream, body.substr(body.size() - 4), "\n         long  flags: ");
            stream << '\n';
        }
        for (apimsg::SelfDescEventIterator fields(event); fields.next();) printField(stream, fields.field());
    }
    // Ends the header line of an event without fields; behind fields it makes an empty line.
    return stream << '\n';
}

}  // namespace Tarnwell::apimsgu
