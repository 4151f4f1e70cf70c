// One event of subscription data: a header that names its stream and its kind, and a body in one of several formats.
//
//     stream id (8)  time (4)  format and bits (1)  length in words (1)  event id (2)
//     extended:   the upper bits of the length (2) and of the event id (2)
//     extended2:  a word with the section's length, subtype and paint, and up to four numbers that it announces
#pragma once

#include <algorithm>
#include <cstdint>
#include <optional>
#include <string_view>

#include "qors_bigendian.h"

namespace Tarnwell::apimsg {

struct SubscriptionDataEventHeader;

// An event where it lies. Whoever makes one has checked it with holdsEvent(): whoever gets one may read all of it.
class SubscriptionDataEvent {
public:
    enum Format : int { SELF_DESCRIBING, CLASSIC, CLASSIC_HYBRID, SCHEMA_BASED, RAW, CLASSIC64, CLASSIC64_HYBRID };
    enum SubType : int { WHOLE, FRAGMENT_START, FRAGMENT_INTERMEDIATE, FRAGMENT_END };
    enum InitPaintType : int { NO_PAINT = 0, UNSOLICITED_PAINT = 1, SOLICITED_PAINT = 3 };
    enum RecapType : int { NO_RECAP, SOLICITED_RECAP, UNSOLICITED_RECAP };
    static constexpr uint32_t RECAP_TICK_TYPE = 9999, FORCED_RECAP_TICK_TYPE = 10000;  // event ids

    // Of byte 12, and of the extended2 word.
    static constexpr uint32_t EXTENSION_BIT = 1, FLAGS_BIT = 2, EXTENSION2_BIT = 4, TRACE_BIT = 8, FORMAT_SHIFT = 4;
    static constexpr uint32_t SEQNO_BIT = 0x10, PUBLISHER_ID_BIT = 0x20, DATA_SOURCE_ID_BIT = 0x40, GROUP_ID_BIT = 0x80;
    static constexpr uint32_t EVENT_SUBTYPE_MASK = 0x300, INIT_PAINT_MASK = 0xC00, EXTENDED2_LENGTH_MASK = 0xF;

    static constexpr size_t SHORT_HEADER_LENGTH = 16, EXTENDED_HEADER_LENGTH = 20;

    // Whether the bytes begin with a whole event, whose length covers its header.
    static bool holdsEvent(std::string_view bytes);
    // Stricter, and says what is wrong: 0, or a code from 1 to 8.
    static int validateEventSize(std::string_view bytes);

    explicit SubscriptionDataEvent(const char* start = nullptr) : d_start(start) {}

    std::string_view bytes() const { return {d_start, length()}; }
    std::string_view body() const { return {d_start + headerLength(), length() - headerLength()}; }
    size_t length() const { return 4 * (load<uint8_t>(13) | (isExtended() ? size_t{load<uint16_t>(16)} << 8 : 0)); }
    size_t headerLength() const { return extended2Offset() + extended2Length(); }

    uint64_t streamId() const { return load<uint64_t>(0); }
    uint32_t eventTime() const { return load<uint32_t>(8); }
    uint32_t eventId() const { return load<uint16_t>(14) | (isExtended() ? uint32_t{load<uint16_t>(18)} << 16 : 0); }
    int format() const { return load<uint8_t>(12) >> FORMAT_SHIFT; }
    bool isExtended() const { return load<uint8_t>(12) & EXTENSION_BIT; }
    bool hasFlags() const { return load<uint8_t>(12) & FLAGS_BIT; }
    bool hasExtended2() const { return load<uint8_t>(12) & EXTENSION2_BIT; }
    bool traceFlag() const { return load<uint8_t>(12) & TRACE_BIT; }

    // The extended2 section. Without one all are 0 or absent; so is a number that lies outside the section.
    size_t extended2Offset() const { return isExtended() ? EXTENDED_HEADER_LENGTH : SHORT_HEADER_LENGTH; }
    size_t extended2Length() const {
        return hasExtended2() ? 4 * std::max(extended2Word() & EXTENDED2_LENGTH_MASK, 1u) : 0;
    }
    uint32_t extended2Word() const { return hasExtended2() ? load<uint32_t>(extended2Offset()) : 0; }
    int eventSubType() const { return (extended2Word() & EVENT_SUBTYPE_MASK) >> 8; }
    int initpaintType() const { return (extended2Word() & INIT_PAINT_MASK) >> 10; }
    std::optional<uint32_t> seqno() const { return announcedBy(SEQNO_BIT); }
    std::optional<uint32_t> publisherId() const { return announcedBy(PUBLISHER_ID_BIT); }
    std::optional<uint32_t> dataSourceId() const { return announcedBy(DATA_SOURCE_ID_BIT); }
    std::optional<uint32_t> groupId() const { return announcedBy(GROUP_ID_BIT); }

    SubscriptionDataEventHeader header() const;

    // Two rules. What answers a request for a recap is told by its paint or by its id; what the application is told
    // goes by the id only where there is no extended2 section.
    bool hasRecapId() const { return eventId() == RECAP_TICK_TYPE || eventId() == FORCED_RECAP_TICK_TYPE; }
    bool isRecapTick() const { return initpaintType() & UNSOLICITED_PAINT || hasRecapId(); }
    RecapType recapType() const {
        if (!(hasExtended2() ? initpaintType() & UNSOLICITED_PAINT : hasRecapId())) return NO_RECAP;
        const bool isSolicited = hasExtended2() ? initpaintType() == SOLICITED_PAINT : eventId() == RECAP_TICK_TYPE;
        return isSolicited ? SOLICITED_RECAP : UNSOLICITED_RECAP;
    }
    bool isRecapComplete() const { return eventSubType() == WHOLE || eventSubType() == FRAGMENT_END; }

    // The classic formats begin with a value and a size; the hybrid ones have fields behind them. What the format or
    // the body has no room for is absent.
    bool isHybrid() const { return format() == CLASSIC_HYBRID || format() == CLASSIC64_HYBRID; }
    size_t valueLength() const {  // 0 for other formats
        return format() == CLASSIC || format() == CLASSIC_HYBRID       ? 4
               : format() == CLASSIC64 || format() == CLASSIC64_HYBRID ? 8
                                                                       : 0;
    }
    std::optional<double> value() const;
    std::optional<int32_t> size() const;
    std::optional<uint32_t> shortFlags() const;
    std::optional<uint32_t> longFlags() const;

private:
    template <class Integer>
    Integer load(size_t offset) const {
        return qors::loadBigEndian<Integer>(d_start + offset);
    }
    std::optional<uint32_t> announcedBy(uint32_t bit) const;
    std::string_view flagsWords() const;

    const char* d_start;
};

// What the header of an event says, for those who write one. The length follows from the body.
struct SubscriptionDataEventHeader {
    static constexpr size_t MAX_LENGTH = 40;

    uint64_t streamId = 0;
    uint32_t eventId = 0;
    uint32_t eventTime = 0;
    int format = SubscriptionDataEvent::SELF_DESCRIBING;

    // Any of these brings the extended2 section.
    std::optional<uint32_t> seqno{}, publisherId{}, dataSourceId{}, groupId{};
    int eventSubType = SubscriptionDataEvent::WHOLE;
    int initpaintType = SubscriptionDataEvent::NO_PAINT;
    bool hasExtended2 = false;  // also where it says nothing

    bool isExtended = false;  // also where neither the id nor the length needs it
    bool traceFlag = false;

    size_t extended2Length() const {
        const size_t numbers = !!seqno + !!publisherId + !!dataSourceId + !!groupId;
        return numbers || eventSubType || initpaintType || hasExtended2 ? 4 + 4 * numbers : 0;
    }

    // Writes the header so that it ends at this address, and returns its start.
    char* storeBefore(char* body, size_t bodyLength, bool hasFlags) const;

    bool operator==(const SubscriptionDataEventHeader&) const = default;
};

inline bool SubscriptionDataEvent::holdsEvent(std::string_view bytes) {
    if (bytes.size() < SHORT_HEADER_LENGTH) return false;
    const SubscriptionDataEvent event(bytes.data());
    if (bytes.size() < event.extended2Offset() + (event.hasExtended2() ? 4 : 0)) return false;
    return event.headerLength() <= event.length() && event.length() <= bytes.size();
}

}  // namespace Tarnwell::apimsg
