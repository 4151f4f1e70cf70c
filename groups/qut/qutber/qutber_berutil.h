// The octets of single BER elements, between values and a stream buffer. Every function that returns an int gives 0, or
// -1 when the stream buffer ends or refuses octets, or where the octets or the value are invalid.
#pragma once

#include <concepts>
#include <cstdint>
#include <streambuf>
#include <string>
#include <vector>

#include "qendfp_decimal.h"
#include "qutber_berconstants.h"

namespace Tarnwell::qutber {

struct BerUtil {
    // Readers of headers add the octets that they have read to *octetCount.
    [[nodiscard]] static int getIdentifierOctets(std::streambuf* streamBuf, int* tagClass, int* tagType, int* tagNumber,
                                                 int64_t* octetCount) {
        const int octet = streamBuf->sbumpc();
        if (octet == END) return -1;
        ++*octetCount;
        *tagClass = octet & BerConstants::e_PRIVATE;
        *tagType = octet & BerConstants::e_CONSTRUCTED;
        *tagNumber = octet & LONG_TAG_NUMBER;
        return *tagNumber == LONG_TAG_NUMBER ? getLongTagNumber(streamBuf, tagNumber, octetCount) : 0;
    }
    [[nodiscard]] static int putIdentifierOctets(std::streambuf* streamBuf, int tagClass, int tagType, int tagNumber);

    // BerConstants::INDEFINITE_LENGTH for the form without a length.
    [[nodiscard]] static int getLength(std::streambuf* streamBuf, int* length, int64_t* octetCount) {
        *length = streamBuf->sbumpc();
        if (*length == END) return -1;
        ++*octetCount;
        return *length & CONTINUES ? getLongLength(streamBuf, length, octetCount) : 0;
    }
    [[nodiscard]] static int putLength(std::streambuf* streamBuf, int64_t length);
    [[nodiscard]] static int putIndefiniteLengthOctet(std::streambuf* streamBuf);
    [[nodiscard]] static int putEndOfContentsOctets(std::streambuf* streamBuf);

    // Reads the `length` octets of a value's contents. A string or byte vector grows as its octets arrive; an empty
    // one leaves a string as it was.
    template <std::integral Integer>
    [[nodiscard]] static int getValue(std::streambuf* streamBuf, Integer* value, int length);
    [[nodiscard]] static int getValue(std::streambuf* streamBuf, bool* value, int length);
    [[nodiscard]] static int getValue(std::streambuf* streamBuf, float* value, int length);
    [[nodiscard]] static int getValue(std::streambuf* streamBuf, double* value, int length);
    [[nodiscard]] static int getValue(std::streambuf* streamBuf, std::string* value, int length);
    [[nodiscard]] static int getValue(std::streambuf* streamBuf, std::vector<char>* value, int length);
    [[nodiscard]] static int getValue(std::streambuf* streamBuf, qendfp::Decimal_Type64* value, int length);

    // Writes a value's length and contents.
    template <std::integral Integer>
    [[nodiscard]] static int putValue(std::streambuf* streamBuf, Integer value);
    [[nodiscard]] static int putValue(std::streambuf* streamBuf, double value);
    [[nodiscard]] static int putValue(std::streambuf* streamBuf, const std::string& value);
    [[nodiscard]] static int putValue(std::streambuf* streamBuf, const std::vector<char>& value);
    [[nodiscard]] static int putValue(std::streambuf* streamBuf, const qendfp::Decimal_Type64& value);

    // The fewest octets that hold the value in two's complement.
    static int numBytesToEncode(int64_t value);
    // The last `length` octets of the value, 1 to 8, without a length octet.
    [[nodiscard]] static int putIntegerGivenLength(std::streambuf* streamBuf, int64_t value, int length);

private:
    static constexpr int END = std::char_traits<char>::eof();
    static constexpr int LONG_TAG_NUMBER = 0x1F;
    static constexpr int CONTINUES = 0x80;

    static int getLongTagNumber(std::streambuf* streamBuf, int* tagNumber, int64_t* octetCount);
    static int getLongLength(std::streambuf* streamBuf, int* length, int64_t* octetCount);

    // Reads up to `width` octets, signed, or one more where that is a leading 0 before an unsigned value.
    static int getInteger(std::streambuf* streamBuf, int64_t* value, int length, int width, bool isSigned);
    static int putUnsigned64(std::streambuf* streamBuf, uint64_t value);
};

template <std::integral Integer>
int BerUtil::getValue(std::streambuf* streamBuf, Integer* value, int length) {
    // A char counts as unsigned here: its number may stand behind a 0.
    constexpr bool isSigned = std::is_signed_v<Integer> && !std::is_same_v<Integer, char>;
    if (std::is_same_v<Integer, char> && length == 0) return -1;
    int64_t number = 0;
    if (getInteger(streamBuf, &number, length, sizeof(Integer), isSigned) != 0) return -1;
    *value = static_cast<Integer>(number);
    return 0;
}

template <std::integral Integer>
int BerUtil::putValue(std::streambuf* streamBuf, Integer value) {
    if constexpr (std::is_same_v<Integer, uint64_t>) return putUnsigned64(streamBuf, value);
    const int length = numBytesToEncode(static_cast<int64_t>(value));
    return putLength(streamBuf, length) || putIntegerGivenLength(streamBuf, static_cast<int64_t>(value), length) ? -1
                                                                                                                 : 0;
}

}  // namespace Tarnwell::qutber
