// Builds one event of subscription data. This class does it for the format SELF_DESCRIBING, which a header is of unless
// it says otherwise, and for the hybrid ones; those below are for the others:
//
//     SelfDescEventFormatter builder({.streamId = 5, .eventId = 1, .seqno = 17});
//     builder.appendNumber(priceId, SelfDescDataType::e_IEEE_DOUBLE, 99.5);
//     builder.appendField(nameId, SelfDescDataType::e_STRING, "text");
//     message.appendEvent(builder.event());
//
// The body grows behind a gap, into which the header is put when the event is asked for: so the header may change at
// any time, and nothing moves when it gets longer. An ordinary event allocates nothing. What would make an event longer
// than its header can say (64 MB) throws std::length_error and changes nothing.
#pragma once

#include <array>
#include <bit>
#include <cstring>
#include <span>
#include <utility>
#include <vector>

#include "apimsg_schemabasedevent.h"
#include "apimsg_selfdescfield.h"
#include "qenbb_blob.h"

namespace Tarnwell::apimsg {

class SelfDescEventFormatter {
public:
    SelfDescEventFormatter() {}  // leaves its room unwritten
    explicit SelfDescEventFormatter(const SubscriptionDataEventHeader& header) : d_header(header) {
        setEventId(header.eventId);
    }

    SubscriptionDataEventHeader& header() { return d_header; }
    const SubscriptionDataEventHeader& header() const { return d_header; }
    void setEventId(uint32_t eventId) {  // a header that has been extended stays so
        d_header.eventId = eventId;
        if (eventId > 0xFFFF) d_header.isExtended = true;
    }

    // Valid until the builder changes. As it writes the header, it is for one thread at a time.
    SubscriptionDataEvent event();
    std::string_view body() const { return {bytes() + GAP, d_length}; }

    // All that is appended is padded with zeros to whole words. So a text of 4 or 8 bytes gets no zero at its end.
    void appendBytes(std::string_view data) { fill(appendSpace(data.size()).data(), data); }
    std::span<char> appendSpace(size_t length);  // for the caller to fill

    // Self-describing fields. While there is ordinary room for one, appending it calls nothing.
    bool hasOrdinaryRoomFor(size_t dataLength) const {
        return d_length + 4 + padded(dataLength) <= d_maxOrdinaryLength;
    }
    void appendField(int id, int dataType, std::string_view data, bool isNull = false) {
        fill(appendFieldSpace(id, dataType, data.size(), isNull), data);
    }
    template <class Number>  // with as many bytes as its type has
    void appendNumber(int id, int dataType, Number number, bool isNull = false) {
        store(appendFieldSpace(id, dataType, sizeof number, isNull), number);
    }
    void appendHighPrecisionTime(int id, int64_t picoseconds, bool isNull = false);  // in 4 bytes where they do
    void appendHighPrecisionTimeMillis(int id, int32_t milliseconds, bool isNull = false) {
        appendNumber(id, SelfDescDataType::e_HP_TIME, milliseconds, isNull);
    }

    // The classic formats begin with the first, in the precision of the format, and may end with the second. Hybrid
    // events have both flags words or none.
    void appendValueAndSize(double value, int32_t size);
    void appendFlags(uint32_t shortFlags, std::optional<uint32_t> longFlags);

    struct Position {
        size_t length;
        uint32_t eventId;
        bool hasFlags;
    };
    Position savePosition() const { return {d_length, d_header.eventId, d_hasFlags}; }
    void restorePosition(const Position& position);  // drops what was appended since

protected:
    static size_t padded(size_t length) { return (length + 3) / 4 * 4; }
    static void fill(char* space, std::string_view data) {
        if (!data.empty()) std::memcpy(space, data.data(), data.size());
    }

    // Counts words of the body that are kept elsewhere.
    void addOutside(size_t length);
    std::string_view headerAndBody();

private:
    static constexpr size_t GAP = SubscriptionDataEventHeader::MAX_LENGTH, INIT_ARENA_SIZE = 512;

    template <class Number>
    static void store(char* space, Number number) {
        if constexpr (std::floating_point<Number>) {
            store(space, std::bit_cast<std::conditional_t<sizeof number == 4, uint32_t, uint64_t>>(number));
        } else if constexpr (sizeof number == 1) {
            *space = static_cast<char>(number);
        } else {
            qors::storeBigEndian<Number>(space, number);
        }
    }

    char* bytes() { return d_large.empty() ? d_small.data() : d_large.data(); }
    const char* bytes() const { return d_large.empty() ? d_small.data() : d_large.data(); }
    static uint32_t fieldHead(int id, int dataType, size_t length, bool isLong) {
        const uint32_t word = dataType << SelfDescField::TYPE_SHIFT | (isLong ? SelfDescField::EXTENDED_FLAG : 0) |
                              (length & SelfDescField::LENGTH_MASK);
        return word << 16 | (id & 0xFFFF);
    }
    char* appendFieldSpace(int id, int dataType, size_t dataLength, bool isNull) {
        const size_t length = 4 + padded(dataLength);
        if (isNull || !hasOrdinaryRoomFor(dataLength)) {
            return appendUnusualFieldSpace(id, dataType, dataLength, isNull);
        }
        char* const field = d_small.data() + GAP + std::exchange(d_length, d_length + length);
        if (dataLength % 4 != 0) std::memset(field + length - 4, 0, 4);
        store(field, fieldHead(id, dataType, length, false));
        return field + 4;
    }
    char* appendUnusualFieldSpace(int id, int dataType, size_t dataLength, bool isNull);
    void checkRoomFor(size_t length) const;
    void grow(size_t length);

    SubscriptionDataEventHeader d_header;
    bool d_hasFlags = false;
    size_t d_length = 0;  // of the body here
    size_t d_outsideLength = 0;
    // Up to here a field needs neither more memory nor a longer header, for itself or for the event. 0 once the body
    // is more than fields in d_small.
    size_t d_maxOrdinaryLength = std::min<size_t>(INIT_ARENA_SIZE, SelfDescField::LENGTH_MASK);
    std::vector<char> d_large;  // takes over when the other is full
    std::array<char, GAP + INIT_ARENA_SIZE> d_small;
};

// An event of the header's format with a given body.
class GeneralEventFormatter : public SelfDescEventFormatter {
public:
    GeneralEventFormatter(const SubscriptionDataEventHeader& header, std::string_view body)
        : SelfDescEventFormatter(header) {
        appendBytes(body);
    }
};

// A SCHEMA_BASED event, whatever format the header names. Fields may be appended only where it was made for them; then
// the schema part has at most 16 MB.
class SchemaBasedEventFormatter : public SelfDescEventFormatter {
public:
    SchemaBasedEventFormatter(const SubscriptionDataEventHeader& header, int encodingType, std::string_view schemaPart,
                              bool withSDEFields = false);
    // Shares the bytes of the schema part. The event isn't in one piece then: only blob() gives it.
    SchemaBasedEventFormatter(const SubscriptionDataEventHeader& header, int encodingType,
                              const qenbb::Blob& schemaPart, bool withSDEFields = false);

    qenbb::Blob blob();

private:
    // Returns the place of the part's bytes that are to lie here.
    char* appendDescriptor(int encodingType, size_t lengthHere, bool withSDEFields);

    size_t d_descriptorLength = 0;
    qenbb::Blob d_shared;  // whole words of the part
};

}  // namespace Tarnwell::apimsg
