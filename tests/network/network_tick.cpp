#include "network_tick.h"

namespace Tarnwell::network {
namespace {

size_t paddingOf(size_t length) { return -length % 4; }

// A few numbers that are appended together: a feed makes millions of them a second.
class Numbers {
public:
    Numbers& put(uint64_t number, int numBytes) {
        for (int i = numBytes - 1; i >= 0; --i) d_bytes[d_length++] = static_cast<char>(number >> 8 * i);
        return *this;
    }
    operator std::string_view() const { return {d_bytes, d_length}; }

private:
    char d_bytes[24];
    size_t d_length = 0;
};

}  // namespace

std::string bigEndian(uint64_t number, int numBytes) { return std::string(Numbers().put(number, numBytes)); }

Tick Tick::classic(uint32_t eventId, float value, int32_t size, uint32_t secondsOfDay) {
    Tick tick(eventId, CLASSIC, bigEndian(std::bit_cast<uint32_t>(value), 4) + bigEndian(size, 4));
    tick.d_time = secondsOfDay;
    return tick;
}

Tick Tick::schemaBased(uint32_t eventId, const Payload& payload, bool hasRoomForFields) {
    const size_t length = 4 + payload.bytes.size() + paddingOf(payload.bytes.size());
    std::string body = hasRoomForFields ? bigEndian(0x80 | payload.encoding, 1) + bigEndian(length, 3)
                                        : bigEndian(payload.encoding, 1);
    body += payload.bytes;
    body.append(paddingOf(body.size()), '\0');
    return Tick(eventId, SCHEMA_BASED, std::move(body));
}

Tick& Tick::add(int fieldId, WireType::Value type, std::string_view data, bool isNull) {
    constexpr uint32_t IS_LONG = 0x200, IS_NULL = 0x800000;
    if (d_format == CLASSIC) d_format = CLASSIC_HYBRID;
    const size_t padding = paddingOf(data.size());
    const bool isLong = isNull || 4 + data.size() + padding > 511;
    const size_t length = (isLong ? 8 : 4) + data.size() + padding;
    Numbers header;
    header.put(type << 11 | (isLong ? IS_LONG : 0) | length % 512, 2).put(fieldId, 2);
    if (isLong) header.put((isNull ? IS_NULL : 0) | length / 512, 4);
    if (d_body.empty()) d_body.reserve(100);  // enough for most
    d_body.append(header).append(data);
    if (padding > 0) d_body.append(padding, '\0');
    return *this;
}

Tick& Tick::recap(Paint paint, Fragment fragment) {
    constexpr uint32_t NUM_WORDS = 1;
    d_extension2 = paint << 10 | fragment << 8 | NUM_WORDS;
    return *this;
}

void Tick::appendTo(std::string* bytes, int64_t streamId) const {
    constexpr int IS_LONG = 1, HAS_EXTENSION2 = 4;
    size_t numWords = 4 + d_extension2.has_value() + d_body.size() / 4;
    const bool isLong = numWords > 255 || d_eventId > 0xFFFF;
    numWords += isLong;
    const int format = d_format << 4 | (isLong ? IS_LONG : 0) | (d_extension2 ? HAS_EXTENSION2 : 0);
    Numbers header;
    header.put(streamId, 8).put(d_time, 4).put(format, 1).put(numWords, 1).put(d_eventId, 2);
    if (isLong) header.put(numWords >> 8, 2).put(d_eventId >> 16, 2);
    if (d_extension2) header.put(*d_extension2, 4);
    bytes->append(header).append(d_body);
}

Ticks& Ticks::add(int64_t streamId, const Tick& tick) {
    tick.appendTo(&d_events, streamId);
    ++d_count;
    return *this;
}

Ticks& Ticks::addBytes(int64_t streamId, std::string_view event) {
    d_events.append(bigEndian(streamId, 8)).append(event.substr(8));
    ++d_count;
    return *this;
}

Payload Ticks::payload() const { return {bigEndian(0, 4) + bigEndian(d_count, 4) + d_events, 0}; }

std::string Ticks::packet(int messageType) const { return toBytes({messageType, 0}, payload()); }

void Ticks::moveTo(std::string* packets) {
    MessageProlog header(MessageType::SUBSCRIPTION_DATA, 0);
    header.setPayloadNumBytes(static_cast<uint32_t>(8 + d_events.size()));
    packets->append(header.bytes()).append(Numbers().put(0, 4).put(d_count, 4)).append(d_events);
    d_events.clear();
    d_count = 0;
}

}  // namespace Tarnwell::network
