#include "apimsgu_messagedumper.h"

#include <algorithm>
#include <bit>
#include <cmath>
#include <cstring>
#include <ostream>
#include <utility>

#include "apimsg_resolution.h"
#include "apimsg_sapmsgs.h"
#include "apimsg_serviceregistration.h"
#include "apimsg_stream.h"
#include "apimsg_subscription.h"
#include "apimsg_topicstring.h"
#include "apimsg_vocabulary.h"
#include "apimsgu_printnumber.h"
#include "apimsgu_subscriptiondatadumper.h"
#include "qenat_print.h"
#include "qenb_print.h"
#include "qenbb_blobstreambuf.h"
#include "qenbb_blobutil.h"

namespace Tarnwell::apimsgu {
namespace {

using apimsg::ClassicFieldType;
using apimsg::ClassicTick;
using apimsg::MessageProlog;
using apimsg::MessageType;
using apimsg::OptionType;

template <class T>
void printAs(std::ostream& stream, int encoding, const qenbb::Blob& payload) {
    qenbb::InBlobStreamBuf source(&payload);
    T value;
    if (const int result = MessageUtil::decodePayload(&value, encoding, &source)) {
        stream << "decoding failed rc: " << result << '\n';
    } else {
        qenat::print(stream, value, 0, 4);
    }
}

template <class Dumper>
void printBy(std::ostream& stream, int, const qenbb::Blob& payload) {
    stream << Dumper(&payload);
}

constexpr struct {
    int messageType;
    void (*print)(std::ostream& stream, int encoding, const qenbb::Blob& payload);
} payloadPrinters[] = {
    {MessageType::TICKDATA, printBy<MessageUtil::TickDataDumper>},
    {MessageType::SUBSCRIPTION_DATA, printBy<MessageUtil::SubscriptionDataDumper>},
    {MessageType::RESOLVE_REQUEST, printAs<apimsg::ResolveRequest>},
    {MessageType::RESOLVE_RESPONSE, printAs<apimsg::ResolveResponse>},
    {MessageType::SUBSCRIPTION_REQUEST, printAs<apimsg::SubscriptionRequest>},
    {MessageType::SUBSCRIPTION_RESPONSE, printAs<apimsg::SubscriptionResponse>},
    {MessageType::UNSUBSCRIPTION_REQUEST, printAs<apimsg::DesubscriptionRequest>},
    {MessageType::UNSUBSCRIPTION_RESPONSE, printAs<apimsg::DesubscriptionResponse>},
    {MessageType::SUBSCRIPTION_LOST, printAs<apimsg::SubscriptionLost>},
    {MessageType::RESUBSCRIPTION_REQUEST, printAs<apimsg::ResubscriptionRequest>},
    {MessageType::RESUBSCRIPTION_RESPONSE, printAs<apimsg::ResubscriptionResponse>},
    {MessageType::SAP_REGISTRATION_REQUEST, printAs<apimsg::RegistrationRequest>},
    {MessageType::SAP_REGISTRATION_RESPONSE, printAs<apimsg::RegistrationResponse>},
    {MessageType::SAP_DEREGISTRATION_REQUEST, printAs<apimsg::DeregistrationRequest>},
    {MessageType::SAP_DEREGISTRATION_RESPONSE, printAs<apimsg::DeregistrationResponse>},
    {MessageType::SAP_SERVICESTATECHANGE_INDICATION, printAs<apimsg::ServiceStateChange>},
    {MessageType::SAP_REROUTE_INDICATION, printAs<apimsg::RerouteIndication>},
    {MessageType::SAP_LOAD_INDICATION, printAs<apimsg::LoadIndication>},
    {MessageType::SERVICE_STATE_INDICATION, printAs<apimsg::ServiceCodeStateIndication>},
    {MessageType::SUB_SERVICE_CODE_STATUS, printAs<apimsg::SubServiceCodeStatus>},
    {MessageType::RESOLUTION_REQUEST, printAs<apimsg::ResolutionRequest>},
    {MessageType::RESOLUTION_RESPONSE, printAs<apimsg::ResolutionResponse>},
    {MessageType::ROUTE_REQUEST, printAs<apimsg::RouteRequest>},
    {MessageType::ROUTE_RESPONSE, printAs<apimsg::RouteResponse>},
    {MessageType::RESOLVEANDROUTE_REQUEST, printAs<apimsg::ResolveAndRouteRequest>},
    {MessageType::RESOLVEANDROUTE_RESPONSE, printAs<apimsg::ResolveAndRouteResponse>},
    {MessageType::OPEN_REQUEST, printAs<apimsg::OpenRequest>},
    {MessageType::OPEN_RESPONSE, printAs<apimsg::OpenResponse>},
    {MessageType::CLOSE, printAs<apimsg::Close>},
};

void printOption(std::ostream& stream, const MessageProlog::Option& option) {
    stream << "option: " << OptionType::toString(option.type()) << '(' << option.type()
           << ") payloadLen: " << option.data().size() << '\n';
    if (apimsg::isSecretOption(option.type())) return;
    if (option.type() == OptionType::PROTOCOL_OPTION_SRC_ADDR ||
        option.type() == OptionType::PROTOCOL_OPTION_DEST_ADDR) {
        stream << "\n optionPayloadHexDump: \n";
    }
    qenb::Print::hexDump(stream, option.data()) << '\n';
}

template <class T>
T loadLittleEndian(std::string_view data) {
    T value{};
    std::memcpy(&value, data.data(), std::min(sizeof value, data.size()));
    return value;
}

void printFieldData(std::ostream& stream, int type, std::string_view data) {
    switch (type) {
        case ClassicFieldType::BOOL_TYPE:
            if (!data.empty()) stream << " data: " << int{data[0] != 0};
            break;
        case ClassicFieldType::STRING_TYPE:
            stream << " data: ";
            for (const char character : data) stream << (character >= ' ' && character <= '~' ? character : '*');
            break;
        case ClassicFieldType::BYTE_TYPE:
        case ClassicFieldType::UBYTE_TYPE:
            if (!data.empty()) stream << " data: " << data[0];
            break;
        case ClassicFieldType::SHORT_TYPE:
            printNumber<int16_t>(stream, data);
            break;
        case ClassicFieldType::USHORT_TYPE:
            printNumber<uint16_t>(stream, data);
            break;
        case ClassicFieldType::LONG_TYPE:
            printNumber<int32_t>(stream, data);
            break;
        case ClassicFieldType::ULONG_TYPE:
            printNumber<uint32_t>(stream, data);
            break;
        case ClassicFieldType::FLOAT_TYPE:
            if (data.size() >= 4) {
                stream << " data: " << std::bit_cast<float>(qors::loadBigEndian<uint32_t>(data.data()));
            }
            break;
        case ClassicFieldType::DOUBLE_TYPE:
            if (data.size() >= 8) stream << " data: " << loadLittleEndian<double>(data);
            break;
        case ClassicFieldType::KVTIME_TYPE:
        case ClassicFieldType::FLOAT_PE_TYPE:
            if (data.size() >= 4) stream << " data(as host int): " << loadLittleEndian<int32_t>(data);
            break;
        default:
            stream << " data: TBD ";
    }
}

// A hexadecimal floating-point number: sign, 7 bits of exponent to the base 16, 24 bits of fraction.
float toPrice(uint32_t word) {
    const int exponent = static_cast<int>(word >> 24 & 0x7f);
    const uint32_t fraction = word & 0xffffff;
    if (word == 0) return 0;
    if (fraction == 0 || exponent < 33 || exponent > 95) return NAN;
    const double magnitude = std::ldexp(fraction, 4 * (exponent - 64) - 24);
    return static_cast<float>(word >> 31 ? -magnitude : magnitude);
}

constexpr int MARKET_DEPTH = 156;  // a tick of this type holds a side and five levels

void printMarketDepth(std::ostream& stream, const ClassicTick& tick) {
    constexpr int sideOffset = 28, firstLevel = 32, levelLength = 12, numLevels = 5;
    constexpr float notAvailable = -0x1p30f;
    const int length = static_cast<int>(tick.bytes().size());
    stream << "     type: market depth ";
    if (length >= sideOffset + 4) stream << (tick.word(sideOffset) == 2 ? "BID" : "ASK");
    stream << " monId: " << std::hex << tick.monitorId() << std::dec << " time: " << tick.time() << "\n   ";
    for (int i = 0; i < numLevels; ++i) {
        const int offset = firstLevel + i * levelLength;
        if (offset + levelLength > length) break;
        const float price = toPrice(tick.word(offset));
        const uint32_t size = tick.word(offset + 4);
        stream << "  " << i + 1 << ": [";
        if (price == notAvailable) {
            stream << "N.A/";
        } else {
            stream << price << '/';
        }
        if (size == 0xc0000000) {
            stream << "N.A]";
        } else {
            stream << static_cast<int32_t>(size) << ']';
        }
    }
    stream << '\n';
}

}  // namespace

std::ostream& operator<<(std::ostream& stream, const MessageUtil::MessageHexDumper& dumper) {
    const MessageProlog& prolog = dumper.d_prolog;
    const qenbb::Blob& payload = dumper.d_payload;
    std::string image(prolog.prologNumBytes(), '\0');
    (void)prolog.store(image.data(), prolog.prologNumBytes(), false);

    stream << "\nheader dump: \n";
    qenb::Print::hexDump(stream, std::string_view(image).substr(0, 4 * prolog.headerNumWords()))
        << "\nheader contents:\n-----------------\n"
        << prolog << "\noptions dump: \n";
    for (const auto& option : prolog.options()) printOption(stream, option);

    stream << "payload dump: \n";
    if (apimsg::hasSecretPayload(prolog.messageType(), prolog.serviceCode())) {
        return stream << payload.length() << " bytes\n";
    }
    qenbb::BlobUtil::hexDump(stream, payload, 0, payload.length()) << "\npayload contents:\n-----------------\n";
    const auto printer = std::find_if(std::begin(payloadPrinters), std::end(payloadPrinters),
                                      [&](const auto& entry) { return entry.messageType == prolog.messageType(); });
    if (printer == std::end(payloadPrinters)) {
        return stream << "TBD: add this message to MessageUtil::MessageHexDumper\n";
    }
    printer->print(stream, prolog.encoding(), payload);
    return stream;
}

std::ostream& operator<<(std::ostream& stream, const MessageUtil::TickDataDumper& dumper) {
    apimsg::ClassicTickIterator ticks(dumper.d_payload);
    stream << " numTicks: " << ticks.tickCount() << '\n';
    while (ticks.next()) stream << MessageUtil::TickDumper(&ticks.tick());
    return stream;
}

std::ostream& operator<<(std::ostream& stream, const MessageUtil::TickDumper& dumper) {
    const ClassicTick& tick = dumper.d_tick;
    if (tick.tickType() == MARKET_DEPTH) {
        printMarketDepth(stream, tick);
        return stream;
    }
    stream << "     type: " << tick.tickType() << " monId: " << std::hex << tick.monitorId() << std::dec
           << " value: " << tick.value() << " size: " << tick.size() << " time: " << tick.time()
           << " tickSize: " << tick.bytes().size() << " extendedSize: " << tick.extensionLength() << '\n';
    tick.visitFields([&](const ClassicTick::Field& field) {
        stream << "         fieldId: " << field.id << " datatype: " << ClassicFieldType::toString(field.type)
               << " format: " << apimsg::ClassicFormat::toString(field.format) << " datalength: " << field.data.size();
        printFieldData(stream, field.type, field.data);
        stream << '\n';
    });
    return stream;
}

std::ostream& operator<<(std::ostream& stream, const MessageUtil::TraceOptionPrinter& printer) {
    const char* separator = "";
    for (const auto& option : printer.d_prolog.options()) {
        if (option.type() != OptionType::PROTOCOL_OPTION_TRACE) continue;
        const std::string_view data = option.data();
        stream << std::exchange(separator, printer.d_separator) << data.substr(0, data.find('\0'));
    }
    return stream;
}

std::ostream& operator<<(std::ostream& stream, const BufferChainDumper& dumper) {
    const int length =
        std::min(dumper.d_length < 0 ? BufferChainDumper::MAX_LENGTH : dumper.d_length, BufferChainDumper::MAX_LENGTH);
    const int available = std::max(dumper.d_data.length() - dumper.d_offset, 0);
    return qenbb::BlobUtil::hexDump(stream, dumper.d_data, dumper.d_offset, std::min(length, available));
}

}  // namespace Tarnwell::apimsgu
