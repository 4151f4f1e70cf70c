#include "network_tick.h"

namespace Tarnwell::network {
namespace {

size_t paddingOf(size_t length) { return -length % 4; }

}  // namespace

std::string bigEndian(uint64_t number, int numBytes) {
    std::string bytes(numBytes, '\0');
    for (int i = numBytes - 1; i >= 0; --i, number >>= 8) bytes[i] = static_cast<char>(number);
    return bytes;
}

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
    d_body += bigEndian(type << 11 | (isLong ? IS_LONG : 0) | length % 512, 2) + bigEndian(fieldId, 2);
    if (isLong) d_body += bigEndian((isNull ? IS_NULL : 0) | length / 512, 4);
    d_body.append(data).append(padding, '\0');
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
    *bytes += bigEndian(streamId, 8);
    *bytes += bigEndian(d_time, 4) + bigEndian(format, 1) + bigEndian(numWords, 1) + bigEndian(d_eventId, 2);
    if (isLong) *bytes += bigEndian(numWords >> 8, 2) + bigEndian(d_eventId >> 16, 2);
    if (d_extension2) *bytes += bigEndian(*d_extension2, 4);
    *bytes += d_body;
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

}  // namespace Tarnwell::network
