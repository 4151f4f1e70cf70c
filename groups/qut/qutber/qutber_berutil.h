// The octets of single BER elements, between values and a stream buffer. Every function that returns an int gives 0, or
// -1 when the stream buffer ends or refuses octets, or where the octets or the value are invalid.
#pragma once

#include <bit>
#include <concepts>
#include <cstdint>
#include <streambuf>
#include <string>
#include <string_view>
#include <variant>
#include <vector>

#include "qendfp_decimal.h"
#include "qent_datetimetz.h"
#include "qutber_berconstants.h"

namespace Tarnwell::qutber {

// Declared is enough: the functions here just hand the pointer on.
struct BerEncoderOptions;

// Functions without state of their own: the position is that of the stream buffer, so calls must
// follow the order of the octets, which is identifier, length, contents. After a failure the
// octets read or written so far are gone, and the element can't be tried again from the same
// position.
struct BerUtil {
    // Readers of headers add the octets that they have read to *octetCount.
    [[nodiscard]] static int getIdentifierOctets(std::streambuf* streamBuf, int* tagClass, int* tagType, int* tagNumber,
                                                 int64_t* octetCount);
    // Class and type are given as bits already in their places in the octet, and are simply
    // combined with the number.
    [[nodiscard]] static int putIdentifierOctets(std::streambuf* streamBuf, int tagClass, int tagType, int tagNumber);

    // BerConstants::INDEFINITE_LENGTH for the form without a length.
    [[nodiscard]] static int getLength(std::streambuf* streamBuf, int* length, int64_t* octetCount);
    // Accepts 0 to INT_MAX, the same range that getLength() accepts.
    [[nodiscard]] static int putLength(std::streambuf* streamBuf, int64_t length);
    // Whoever writes this must close the element with putEndOfContentsOctets(), or a reader takes
    // what follows for more contents.
    [[nodiscard]] static int putIndefiniteLengthOctet(std::streambuf* streamBuf);
    [[nodiscard]] static int putEndOfContentsOctets(std::streambuf* streamBuf);

    // Readers of values read the `length` octets of the contents; writers write the length and the contents. These two
    // take any of the types below.
    template <class T>
    [[nodiscard]] static int getValue(std::streambuf* streamBuf, T* value, int length);
    // The options matter to dates and times alone; other types ignore them.
    template <class T>
    [[nodiscard]] static int putValue(std::streambuf* streamBuf, const T& value,
                                      const BerEncoderOptions* options = nullptr);

    // Also chars and bools.
    template <std::integral Integer>
    [[nodiscard]] static int getIntegerValue(std::streambuf* streamBuf, Integer* value, int length);
    template <std::integral Integer>
    [[nodiscard]] static int putIntegerValue(std::streambuf* streamBuf, Integer value);

    // The fewest octets that hold the value in two's complement.
    static int numBytesToEncode(int64_t value);
    // The last `length` octets of the value, 1 to 8, without a length octet.
    [[nodiscard]] static int putIntegerGivenLength(std::streambuf* streamBuf, int64_t value, int length);

    [[nodiscard]] static int getRealValue(std::streambuf* streamBuf, float* value, int length);
    [[nodiscard]] static int getRealValue(std::streambuf* streamBuf, double* value, int length);
    // Serves floats as well: each float is exactly a double.
    [[nodiscard]] static int putRealValue(std::streambuf* streamBuf, double value);

    [[nodiscard]] static int getDecimal64Value(std::streambuf* streamBuf, qendfp::Decimal_Type64* value, int length);
    // Takes the shortest written form that holds the number exactly, else all 8 octets.
    [[nodiscard]] static int putDecimal64Value(std::streambuf* streamBuf, qendfp::Decimal_Type64 value);

    // The value grows as its octets arrive. Empty contents leave a string as it was, and empty a byte vector.
    [[nodiscard]] static int getStringValue(std::streambuf* streamBuf, std::string* value, int length);
    [[nodiscard]] static int getStringValue(std::streambuf* streamBuf, std::vector<char>* value, int length);
    [[nodiscard]] static int putStringValue(std::streambuf* streamBuf, std::string_view value);

    // Dates and times are ISO 8601 text, or a number of days or milliseconds since 2020 (a time of day: since midnight)
    // behind the offset from UTC. The length tells which, and for a variant also whether there is an offset.
    template <class Local>
    using WithOrWithoutOffset = std::variant<Local, qent::WithOffset<Local>>;

    [[nodiscard]] static int getDateValue(std::streambuf*, qent::Date*, int length);
    [[nodiscard]] static int getTimeValue(std::streambuf*, qent::Time*, int length);
    [[nodiscard]] static int getDatetimeValue(std::streambuf*, qent::Datetime*, int length);
    [[nodiscard]] static int getDateTzValue(std::streambuf*, qent::DateTz*, int length);
    [[nodiscard]] static int getTimeTzValue(std::streambuf*, qent::TimeTz*, int length);
    [[nodiscard]] static int getDatetimeTzValue(std::streambuf*, qent::DatetimeTz*, int length);
    template <class Local>
    [[nodiscard]] static int getVariantValue(std::streambuf*, WithOrWithoutOffset<Local>*, int length);

    // Without options: text with 6 digits of the second's fraction.
    [[nodiscard]] static int putDateValue(std::streambuf*, const qent::Date&, const BerEncoderOptions*);
    [[nodiscard]] static int putTimeValue(std::streambuf*, const qent::Time&, const BerEncoderOptions*);
    [[nodiscard]] static int putDatetimeValue(std::streambuf*, const qent::Datetime&, const BerEncoderOptions*);
    [[nodiscard]] static int putDateTzValue(std::streambuf*, const qent::DateTz&, const BerEncoderOptions*);
    [[nodiscard]] static int putTimeTzValue(std::streambuf*, const qent::TimeTz&, const BerEncoderOptions*);
    [[nodiscard]] static int putDatetimeTzValue(std::streambuf*, const qent::DatetimeTz&, const BerEncoderOptions*);

private:
    // What sbumpc() and sputc() return at the end; it differs from every octet, as those are 0 to
    // 255.
    static constexpr int END = std::char_traits<char>::eof();
    // All five number bits set: the tag number follows in octets of its own.
    static constexpr int LONG_TAG_NUMBER = 0x1F;
    // The highest bit of an octet. In a tag number it announces another octet, in a length the
    // long form, and alone, as 0x80, the indefinite length.
    static constexpr int CONTINUES = 0x80;

    // Writes the lowest 8 bits and drops the rest. Callers count on that when they pass a shifted
    // number without masking it.
    static int putOctet(std::streambuf* streamBuf, int64_t octet) {
        return streamBuf->sputc(static_cast<char>(octet)) == END ? -1 : 0;
    }
    // Shifts the next octets into *number from the right.
    static int getOctets(std::streambuf* streamBuf, uint64_t* number, int length);

    // The rare forms of headers.
    static int getLongTagNumber(std::streambuf* streamBuf, int* tagNumber, int64_t* octetCount);
    static int putLongTagNumber(std::streambuf* streamBuf, int tagNumber);
    static int getLongLength(std::streambuf* streamBuf, int* length, int64_t* octetCount);
    static int putLongLength(std::streambuf* streamBuf, int64_t length);
};

// Splits the first octet into two bits of class, one of type and five of number: A3 is
// context-specific, constructed, 3. The class and type keep their places in the octet, as
// putIdentifierOctets() expects them.
inline int BerUtil::getIdentifierOctets(std::streambuf* streamBuf, int* tagClass, int* tagType, int* tagNumber,
                                        int64_t* octetCount) {
    const int octet = streamBuf->sbumpc();
    if (octet == END) return -1;
    ++*octetCount;
    *tagClass = octet & BerConstants::e_PRIVATE;
    *tagType = octet & BerConstants::e_CONSTRUCTED;
    *tagNumber = octet & LONG_TAG_NUMBER;
    return *tagNumber == LONG_TAG_NUMBER ? getLongTagNumber(streamBuf, tagNumber, octetCount) : 0;
}

inline int BerUtil::putIdentifierOctets(std::streambuf* streamBuf, int tagClass, int tagType, int tagNumber) {
    // A negative number would otherwise pass the next test and spill its bits over class and type.
    if (tagNumber < 0) return -1;
    // One octet reaches up to 30, since 31 is the mark of the long form. 31 itself thus takes two
    // octets.
    if (tagNumber < LONG_TAG_NUMBER) return putOctet(streamBuf, tagClass | tagType | tagNumber);
    if (putOctet(streamBuf, tagClass | tagType | LONG_TAG_NUMBER) != 0) return -1;
    return putLongTagNumber(streamBuf, tagNumber);
}

// Up to 127 the octet is the length itself. 0x80 means that the contents run to their end mark,
// and anything above it that the length follows in further octets.
inline int BerUtil::getLength(std::streambuf* streamBuf, int* length, int64_t* octetCount) {
    *length = streamBuf->sbumpc();
    // By now *length is overwritten, so callers can't use it after a failure.
    if (*length == END) return -1;
    ++*octetCount;
    if (*length > CONTINUES) return getLongLength(streamBuf, length, octetCount);
    if (*length == CONTINUES) *length = BerConstants::INDEFINITE_LENGTH;
    return 0;
}

// Lengths up to 127 take one octet, 128 takes two: 81 80. A negative length fails in
// putLongLength().
inline int BerUtil::putLength(std::streambuf* streamBuf, int64_t length) {
    return length >= 0 && length < CONTINUES ? putOctet(streamBuf, length) : putLongLength(streamBuf, length);
}

inline int BerUtil::putIndefiniteLengthOctet(std::streambuf* streamBuf) { return putOctet(streamBuf, CONTINUES); }

// They read as an element with universal tag 0 and length 0, which no value here uses.
inline int BerUtil::putEndOfContentsOctets(std::streambuf* streamBuf) {
    return putOctet(streamBuf, 0) || putOctet(streamBuf, 0) ? -1 : 0;
}

// Doesn't clear *number first: the caller chooses what stands to the left of the new octets, zeros
// or the bits of a sign. With more than 8 octets the first ones drop out at the top.
inline int BerUtil::getOctets(std::streambuf* streamBuf, uint64_t* number, int length) {
    for (; length > 0; --length) {
        const int octet = streamBuf->sbumpc();
        if (octet == END) return -1;
        *number = *number << 8 | static_cast<uint64_t>(octet);
    }
    return 0;
}

inline int BerUtil::numBytesToEncode(int64_t value) {
    // Inverting a negative number gives the bits that differ from its sign: -128 becomes 127 and
    // needs 7 bits, -129 becomes 128 and needs 8. The results are 1 octet and 2. The range is 1 to
    // 8, even for the lowest int64_t.
    const auto magnitude = static_cast<uint64_t>(value < 0 ? ~value : value);
    return std::bit_width(magnitude) / 8 + 1;  // one bit more, for the sign
}

inline int BerUtil::putIntegerGivenLength(std::streambuf* streamBuf, int64_t value, int length) {
    // More than 8 octets would shift by 64 bits or more, which is undefined.
    if (length < 1 || length > 8) return -1;
    // Highest octet first. The shift repeats the sign, so -129 in two octets is FF 7F, and 300 is
    // 01 2C.
    for (int shift = 8 * (length - 1); shift >= 0; shift -= 8) {
        if (putOctet(streamBuf, value >> shift) != 0) return -1;
    }
    return 0;
}

// Reads two's complement of up to the type's width. Empty contents give 0, except for bools and
// chars, which need an octet. Shorter contents are extended by their sign, and longer ones
// accepted just where a leading 0 octet may be needed to keep a high bit from being a sign.
template <std::integral Integer>
int BerUtil::getIntegerValue(std::streambuf* streamBuf, Integer* value, int length) {
    constexpr bool isBool = std::same_as<Integer, bool>, isChar = std::same_as<Integer, char>;
    constexpr int width = sizeof(Integer);
    // So 65535 fits an unsigned short although it arrives in three octets, 00 FF FF.
    constexpr bool mayFollowZero = isChar || (std::is_unsigned_v<Integer> && !isBool);
    if (length < (isBool || isChar ? 1 : 0) || length > width + mayFollowZero) return -1;

    // Looks at the sign without taking the octet, which getOctets() reads again as part of the
    // number. At the end of the stream the seed below is meaningless, but then getOctets() fails.
    const int first = length > 0 ? streamBuf->sgetc() : 0;
    // Starts with all bits set for a negative number: the octets FF 7F shifted in from the right
    // then give -129.
    uint64_t number = first & 0x80 ? ~uint64_t{0} : 0;
    // The extra octet must be 0. For a 64-bit type it has left the number at the top once all nine
    // are read.
    if ((length > width && first != 0) || getOctets(streamBuf, &number, length) != 0) return -1;
    *value = static_cast<Integer>(number);
    return 0;
}

// Writes the length and the fewest octets of two's complement, whatever the width of the type: an
// int and an int64_t of 5 both become 01 05.
template <std::integral Integer>
int BerUtil::putIntegerValue(std::streambuf* streamBuf, Integer value) {
    const auto number = static_cast<int64_t>(value);
    // Just unsigned 64-bit numbers from 2^63 on get here. The cast made them negative, but their
    // bits are unchanged, so the 8 octets behind the 0 are right. getIntegerValue() accepts these
    // 9 octets for unsigned types.
    if (std::is_unsigned_v<Integer> && number < 0) {  // behind a 0, or its highest bit would be a sign
        return putOctet(streamBuf, 9) || putOctet(streamBuf, 0) || putIntegerGivenLength(streamBuf, number, 8) ? -1 : 0;
    }
    // At most 8, so a single octet holds the length and putLength() isn't needed.
    const int length = numBytesToEncode(number);
    return putOctet(streamBuf, length) ? -1 : putIntegerGivenLength(streamBuf, number, length);
}

// clang-format off
template <class T>
int BerUtil::getValue(std::streambuf* streamBuf, T* value, int length) {
    using std::same_as;
    // The choice is made at compile time, and the first match wins. Bools and chars count as
    // integers, index() recognizes the variants, and whatever is left must be a string or a byte
    // vector.
    if constexpr (std::integral<T>)                        return getIntegerValue(streamBuf, value, length);
    else if constexpr (std::floating_point<T>)             return getRealValue(streamBuf, value, length);
    else if constexpr (same_as<T, qendfp::Decimal_Type64>) return getDecimal64Value(streamBuf, value, length);
    else if constexpr (same_as<T, qent::Date>)             return getDateValue(streamBuf, value, length);
    else if constexpr (same_as<T, qent::Time>)             return getTimeValue(streamBuf, value, length);
    else if constexpr (same_as<T, qent::Datetime>)         return getDatetimeValue(streamBuf, value, length);
    else if constexpr (same_as<T, qent::DateTz>)           return getDateTzValue(streamBuf, value, length);
    else if constexpr (same_as<T, qent::TimeTz>)           return getTimeTzValue(streamBuf, value, length);
    else if constexpr (same_as<T, qent::DatetimeTz>)       return getDatetimeTzValue(streamBuf, value, length);
    else if constexpr (requires { value->index(); })       return getVariantValue(streamBuf, value, length);
    else                                                   return getStringValue(streamBuf, value, length);
}

// The counterpart of getValue(), with a branch for each type that it writes in its own way. The
// last one takes anything with data() and size() as plain octets; a variant has neither and
// doesn't compile here.
template <class T>
int BerUtil::putValue(std::streambuf* streamBuf, const T& value, const BerEncoderOptions* options) {
    using std::same_as;
    if constexpr (std::integral<T>)                        return putIntegerValue(streamBuf, value);
    else if constexpr (std::floating_point<T>)             return putRealValue(streamBuf, value);
    else if constexpr (same_as<T, qendfp::Decimal_Type64>) return putDecimal64Value(streamBuf, value);
    else if constexpr (same_as<T, qent::Date>)             return putDateValue(streamBuf, value, options);
    else if constexpr (same_as<T, qent::Time>)             return putTimeValue(streamBuf, value, options);
    else if constexpr (same_as<T, qent::Datetime>)         return putDatetimeValue(streamBuf, value, options);
    else if constexpr (same_as<T, qent::DateTz>)           return putDateTzValue(streamBuf, value, options);
    else if constexpr (same_as<T, qent::TimeTz>)           return putTimeTzValue(streamBuf, value, options);
    else if constexpr (same_as<T, qent::DatetimeTz>)       return putDatetimeTzValue(streamBuf, value, options);
    else                                                   return putStringValue(streamBuf, {value.data(), value.size()});
}
// clang-format on

}  // namespace Tarnwell::qutber
