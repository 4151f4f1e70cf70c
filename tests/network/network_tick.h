// Events of subscription data, in every format. Written apart from the library's own writers, so that a mistake there
// isn't made here too.
//
//     stream.send(Tick(MarketData::QUOTE).add(MarketData::BID, 41.25).add(MarketData::ASK, 41.5));
#pragma once

#include <bit>
#include <cstdint>
#include <optional>
#include <string>
#include <string_view>

#include "apimsg_selfdescfield.h"
#include "network_packet.h"

namespace Tarnwell::network {

using WireType = apimsg::SelfDescDataType;

// The lowest bytes of a number, as they travel.
std::string bigEndian(uint64_t number, int numBytes);

class Tick {
public:
    enum Format { SELF_DESCRIBING, CLASSIC, CLASSIC_HYBRID, SCHEMA_BASED, RAW, CLASSIC64, CLASSIC64_HYBRID };
    enum Paint { NO_RECAP = 0, UNSOLICITED = 1, SOLICITED = 3 };
    enum Fragment { WHOLE, START, INTERMEDIATE, END };

    explicit Tick(uint32_t eventId, Format format = SELF_DESCRIBING, std::string body = {})
        : d_eventId(eventId), d_format(format), d_body(std::move(body)) {}

    // A hybrid one, once it is given fields.
    static Tick classic(uint32_t eventId, float value, int32_t size, uint32_t secondsOfDay);
    // In BER, or with e_PRIVATE as the message's private data. Only one that has room for them may be given fields.
    static Tick schemaBased(uint32_t eventId, const Payload& payload, bool hasRoomForFields = false);

    // ---- Fields, whose data are filled up to whole words

    Tick& add(int fieldId, WireType::Value type, std::string_view data, bool isNull = false);
    Tick& add(int fieldId, int32_t value) { return add(fieldId, WireType::e_LONG, bigEndian(value, 4)); }
    Tick& add(int fieldId, int64_t value) { return add(fieldId, WireType::e_LONG64, bigEndian(value, 8)); }
    Tick& add(int fieldId, std::string_view text) { return add(fieldId, WireType::e_STRING, text); }
    Tick& add(int fieldId, double value) {
        return add(fieldId, WireType::e_IEEE_DOUBLE, bigEndian(std::bit_cast<uint64_t>(value), 8));
    }

    // Says so in a second extension of the header.
    Tick& recap(Paint paint, Fragment fragment = WHOLE);

    // With a long header where the id or the length need it.
    void appendTo(std::string* bytes, int64_t streamId) const;

private:
    uint32_t d_eventId;
    Format d_format;
    uint32_t d_time = 0;
    std::optional<uint32_t> d_extension2;
    std::string d_body;
};

// The payload of a packet of SUBSCRIPTION_DATA or ADMIN_DATA.
class Ticks {
public:
    Ticks& add(int64_t streamId, const Tick& tick);
    Ticks& addBytes(int64_t streamId, std::string_view event);  // a whole event, whose own stream id is replaced

    uint32_t count() const { return d_count; }
    Payload payload() const;
    std::string packet(int messageType = MessageType::SUBSCRIPTION_DATA) const;
    void moveTo(std::string* packets);  // appends that packet, and begins the next one

private:
    uint32_t d_count = 0;
    std::string d_events;
};

}  // namespace Tarnwell::network
