// The fields of self-describing events. Each says its id, the type of its data, and its length.
#pragma once

#include <cstdint>
#include <optional>
#include <string_view>

#include "qors_bigendian.h"

namespace Tarnwell::apimsg {

struct SelfDescDataType {
    enum Value : int {
        e_CHAR,
        e_UCHAR,
        e_SHORT,
        e_USHORT,
        e_LONG,
        e_ULONG,
        e_IEEE_FLOAT,
        e_IEEE_DOUBLE,
        e_DATE,      // YYYYMMDD
        e_TIME,      // seconds since midnight
        e_DATETIME,  // either of the two
        e_STRING,
        e_COMPLEXTTYPE,
        e_BOOLEAN,
        e_LONG64,
        e_ULONG64,
        e_DATETIME_TZ,
        e_RAW,
        e_HP_TIME,
        e_COMPRESSED,
        e_ENCODED
    };

    static const char* toString(int dataType);
};

// A field where it lies in the event. Whoever makes one has checked that the event holds all of its length.
class SelfDescField {
public:
    // Of the first 16 bits, and of the word that follows the id in an extended header.
    static constexpr uint32_t LENGTH_MASK = 0x1FF, EXTENDED_FLAG = 0x200, ARRAY_FLAG = 0x400, TYPE_SHIFT = 11;
    static constexpr uint32_t EXTENSION_MASK = 0x7FFFFF, NULL_FLAG = 0x800000;

    // The length of the whole field that the bytes begin with; 0 if they don't. A walk from field to field waits for
    // each length, so the form that nearly all have, whose length is one octet, has a way of its own.
    static size_t wholeLength(std::string_view bytes) {
        if (bytes.size() < 4) return 0;
        const SelfDescField field(bytes.data());
        size_t length = static_cast<uint8_t>(bytes[1]);
        if (bytes[0] & (EXTENDED_FLAG | LENGTH_MASK) >> 8) [[unlikely]] {
            if (field.isExtended() && bytes.size() < 8) return 0;
            length = static_cast<size_t>(field.length());
        }
        return 4 <= length && length <= bytes.size() ? length : 0;
    }

    explicit SelfDescField(const void* start) : d_start(static_cast<const char*>(start)) {}

    std::string_view bytes() const { return {d_start, static_cast<size_t>(length())}; }
    int dataType() const { return head() >> TYPE_SHIFT; }
    bool isArray() const { return head() & ARRAY_FLAG; }
    int id() const { return qors::loadBigEndian<uint16_t>(d_start + 2); }
    bool isNull() const { return isExtended() && extension() & NULL_FLAG; }

    // With the header, which has 4 or 8 octets. Not positive where it's invalid.
    int length() const {
        const uint32_t low = head() & LENGTH_MASK;
        return static_cast<int>(isExtended() ? low | (extension() & EXTENSION_MASK) << 9 : low);
    }
    std::string_view data() const {
        const int headerLength = isExtended() ? 8 : 4;
        const int dataLength = length() > headerLength ? length() - headerLength : 0;
        return {d_start + headerLength, static_cast<size_t>(dataLength)};
    }

private:
    uint32_t head() const { return qors::loadBigEndian<uint16_t>(d_start); }
    uint32_t extension() const { return qors::loadBigEndian<uint32_t>(d_start + 4); }
    bool isExtended() const { return head() & EXTENDED_FLAG; }

    const char* d_start;
};

struct SelfDescHighPrecisionTime {
    // Picoseconds since midnight, from 4 octets of milliseconds or 8 of picoseconds; nothing for other lengths.
    static std::optional<int64_t> decode(std::string_view data) {
        if (data.size() == 4) return qors::loadBigEndian<int32_t>(data.data()) * int64_t{1'000'000'000};
        if (data.size() == 8) return qors::loadBigEndian<int64_t>(data.data());
        return {};
    }
};

}  // namespace Tarnwell::apimsg
