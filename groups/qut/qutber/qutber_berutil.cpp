/*
 * Reads and writes the less simple parts of BER elements: long tag numbers and lengths, real
 * numbers, strings and decimals. Readers of contents rely on the length that the caller took from
 * the header, and check it before they interpret anything. Nothing is kept between calls but the
 * position of the stream buffer, which isn't turned back on failure. Writers put the length first,
 * so they work out the size of the contents beforehand.
 */
#include "qutber_berutil.h"

#include <algorithm>
#include <climits>
#include <cmath>
#include <limits>

namespace Tarnwell::qutber {
namespace {

// Contents of a single octet, for values that have no mantissa.
enum SpecialReal : int { PLUS_INFINITY = 0x40, MINUS_INFINITY = 0x41, NOT_A_NUMBER = 0x42 };
// Bits of the first contents octet. Below them are two bits for the scale and two for the length
// of the exponent.
enum RealFlag : int { IS_BINARY = 0x80, IS_NEGATIVE = 0x40, HAS_BASE_16 = 0x20, HAS_BASE_8 = 0x10 };

// False at the end of the stream.
bool getOctet(std::streambuf* streamBuf, int* octet) {
    *octet = streamBuf->sbumpc();
    // An octet arrives as 0 to 255, so 0xFF can't be mistaken for the end.
    return *octet != std::char_traits<char>::eof();
}

// The announced length may lie: memory grows with what has arrived.
template <class Bytes>
int getBytes(std::streambuf* streamBuf, Bytes* bytes, int length) {
    // An announced gigabyte of which ten octets arrive costs one block. A length of 100000 is read
    // as 65536 and 34464.
    constexpr int BLOCK_SIZE = 64 * 1024;
    if (length < 0) return -1;
    bytes->clear();
    while (length > 0) {
        const size_t offset = bytes->size();
        const int blockSize = std::min(length, BLOCK_SIZE);
        bytes->resize(offset + blockSize);
        // After a short read the value keeps what arrived, filled up with zeros to the end of the
        // block.
        if (streamBuf->sgetn(bytes->data() + offset, blockSize) != blockSize) return -1;
        length -= blockSize;
    }
    return 0;
}

// Decimal numbers of few digits need fewer octets than their encoding, which has a sign, 10 bits of exponent and 53 of
// coefficient. An encoding whose exponent begins with two set bits means something else: no short form has room for it.
struct CompressedDecimal {
    // In octets. It identifies the form when reading, so no two forms may share one, and the three
    // bit counts below must add up to 8 times this.
    int length;
    int signBits;
    int exponentBits;
    int coefficientBits;
    // What a short exponent of 0 stands for; the reader adds it, the writer subtracts it.
    uint64_t lowestExponent;
    // False for a form that is understood but not produced.
    bool isWritten = true;
};
// Shortest first, as the writer takes the first form that fits.
constexpr CompressedDecimal COMPRESSED_DECIMALS[] = {
    {1, 0, 1, 7, 396, false}, {2, 0, 2, 14, 395}, {3, 0, 3, 21, 392}, {4, 1, 5, 26, 382}, {5, 1, 5, 34, 382}};
constexpr int COEFFICIENT_BITS = 53;

}  // namespace

// Seven bits to an octet, highest first: 81 48 is 1 * 128 + 72 = 200. Five octets make 35 bits,
// which the 64-bit number holds until the range is checked.
int BerUtil::getLongTagNumber(std::streambuf* streamBuf, int* tagNumber, int64_t* octetCount) {
    int64_t number = 0;
    for (int i = 0; i < 5; ++i) {
        int octet = 0;
        if (!getOctet(streamBuf, &octet)) return -1;
        ++*octetCount;
        number = number << 7 | (octet & ~CONTINUES);
        if (octet & CONTINUES) continue;
        *tagNumber = static_cast<int>(number);
        return number <= INT_MAX ? 0 : -1;
    }
    return -1;
}

int BerUtil::putLongTagNumber(std::streambuf* streamBuf, int tagNumber) {
    // The index of the highest group in use. For 200, with 8 bits, it is 1, so one octet precedes
    // the last; for 31 it is 0.
    for (int group = (std::bit_width(static_cast<unsigned>(tagNumber)) - 1) / 7; group > 0; --group) {
        // The shifted number may still hold bits of higher groups: putOctet() drops them.
        if (putOctet(streamBuf, tagNumber >> (7 * group) | CONTINUES) != 0) return -1;
    }
    return putOctet(streamBuf, tagNumber & ~CONTINUES);
}

// On entry *length is the first octet, whose low seven bits count the octets that follow: 82 01 2C
// is 300.
int BerUtil::getLongLength(std::streambuf* streamBuf, int* length, int64_t* octetCount) {
    const int lengthSize = *length & ~CONTINUES;
    uint64_t number = 0;
    if (lengthSize > 4 || getOctets(streamBuf, &number, lengthSize) != 0) return -1;
    *octetCount += lengthSize;
    *length = static_cast<int>(number);
    return number <= INT_MAX ? 0 : -1;
}

int BerUtil::putLongLength(std::streambuf* streamBuf, int64_t length) {
    // putLength() also sends negative lengths here, to be refused.
    if (length < 0 || length > INT_MAX) return -1;
    const int lengthSize = (std::bit_width(static_cast<uint64_t>(length)) + 7) / 8;
    return putOctet(streamBuf, CONTINUES | lengthSize) ? -1 : putIntegerGivenLength(streamBuf, length, lengthSize);
}

int BerUtil::getRealValue(std::streambuf* streamBuf, float* value, int length) {
    double number = 0;
    if (getRealValue(streamBuf, &number, length) != 0) return -1;
    *value = static_cast<float>(number);
    return 0;
}

int BerUtil::getRealValue(std::streambuf* streamBuf, double* value, int length) {
    if (length < 0) return -1;
    *value = 0;
    if (length == 0) return 0;

    int flags = 0;
    if (!getOctet(streamBuf, &flags)) return -1;
    // What isn't binary must be one of the three special values: decimal notation is refused.
    if (!(flags & IS_BINARY)) {
        if (length != 1 || flags < PLUS_INFINITY || flags > NOT_A_NUMBER) return -1;
        using Limits = std::numeric_limits<double>;
        *value = flags == PLUS_INFINITY    ? Limits::infinity()
                 : flags == MINUS_INFINITY ? -Limits::infinity()
                                           : Limits::quiet_NaN();
        return 0;
    }

    int remaining = length - 1;
    // 0 to 2 stand for one to three octets; 3 means that the next octet holds the length.
    int exponentLength = (flags & 3) + 1;
    if (exponentLength == 4) {
        if (remaining == 0 || !getOctet(streamBuf, &exponentLength)) return -1;
        --remaining;
    }
    const int mantissaLength = remaining - exponentLength;
    int64_t exponent = 0;
    uint64_t mantissa = 0;
    // Also catches an exponent that claims more octets than are left, which makes mantissaLength
    // negative.
    if (exponentLength < 1 || exponentLength > 8 || mantissaLength < 1 || mantissaLength > 8) return -1;
    if (getIntegerValue(streamBuf, &exponent, exponentLength) || getOctets(streamBuf, &mantissa, mantissaLength))
        return -1;
    // Zero has a form of its own, the empty contents.
    if (mantissa == 0) return -1;

    constexpr int64_t BEYOND_DOUBLE = 10'000;
    const int bitsPerDigit = flags & HAS_BASE_16 ? 4 : flags & HAS_BASE_8 ? 3 : 1;
    const int scale = flags >> 2 & 3;
    // The clamp keeps the product within an int, at most 40003, and doesn't alter the result:
    // beyond it a double is infinite or 0 anyway.
    exponent = std::clamp(exponent, -BEYOND_DOUBLE, BEYOND_DOUBLE) * bitsPerDigit + scale;
    const double magnitude = std::ldexp(static_cast<double>(mantissa), static_cast<int>(exponent));
    *value = flags & IS_NEGATIVE ? -magnitude : magnitude;
    return 0;
}

int BerUtil::putRealValue(std::streambuf* streamBuf, double value) {
    // True for a negative zero too, whose sign is not kept.
    if (value == 0) return putLength(streamBuf, 0);
    if (!std::isfinite(value)) {
        const int special = std::isnan(value) ? NOT_A_NUMBER : value > 0 ? PLUS_INFINITY : MINUS_INFINITY;
        return putLength(streamBuf, 1) || putOctet(streamBuf, special) ? -1 : 0;
    }
    // The value as an odd integer times a power of 2.
    int exponent = 0;
    // A double has 53 significant bits, so the product is a whole number and the cast exact. For
    // 1.5 it is 0.75 * 2^53 with exponent 1; without its 51 trailing zeros that leaves 3 and the
    // exponent -1, written as 03 80 FF 03.
    auto mantissa = static_cast<int64_t>(std::ldexp(std::frexp(std::fabs(value), &exponent), 53));
    const int trailingZeros = std::countr_zero(static_cast<uint64_t>(mantissa));
    mantissa >>= trailingZeros;
    exponent += trailingZeros - 53;

    const int exponentLength = numBytesToEncode(exponent);
    const int mantissaLength = numBytesToEncode(mantissa);
    // A double's exponent takes one or two octets here, so its length fits the low bits without
    // the longer form.
    const int flags = IS_BINARY | (value < 0 ? IS_NEGATIVE : 0) | (exponentLength - 1);
    if (putLength(streamBuf, 1 + exponentLength + mantissaLength) || putOctet(streamBuf, flags)) return -1;
    if (putIntegerGivenLength(streamBuf, exponent, exponentLength) != 0) return -1;
    return putIntegerGivenLength(streamBuf, mantissa, mantissaLength);
}

int BerUtil::getStringValue(std::streambuf* streamBuf, std::string* value, int length) {
    return length == 0 ? 0 : getBytes(streamBuf, value, length);
}

int BerUtil::getStringValue(std::streambuf* streamBuf, std::vector<char>* value, int length) {
    return getBytes(streamBuf, value, length);
}

int BerUtil::putStringValue(std::streambuf* streamBuf, std::string_view value) {
    const auto size = static_cast<std::streamsize>(value.size());
    return putLength(streamBuf, size) || streamBuf->sputn(value.data(), size) != size ? -1 : 0;
}

int BerUtil::getDecimal64Value(std::streambuf* streamBuf, qendfp::Decimal_Type64* value, int length) {
    if (length == 8) return getIntegerValue(streamBuf, &value->d_word, length);
    const auto form = std::ranges::find(COMPRESSED_DECIMALS, length, &CompressedDecimal::length);
    uint64_t bits = 0;
    // Lengths without a form, such as 0, 6 or 7, are refused.
    if (form == std::end(COMPRESSED_DECIMALS) || getOctets(streamBuf, &bits, length) != 0) return -1;
    // A size of 0 gives a mask of 0, so a form without a sign bit reads as positive.
    const auto part = [bits](int position, int size) { return bits >> position & ((uint64_t{1} << size) - 1); };
    const int signPosition = form->coefficientBits + form->exponentBits;
    value->d_word = part(signPosition, form->signBits) << 63 |
                    (part(form->coefficientBits, form->exponentBits) + form->lowestExponent) << COEFFICIENT_BITS |
                    part(0, form->coefficientBits);
    return 0;
}

int BerUtil::putDecimal64Value(std::streambuf* streamBuf, qendfp::Decimal_Type64 value) {
    const auto put = [streamBuf](uint64_t bits, int length) {
        return putLength(streamBuf, length) ? -1 : putIntegerGivenLength(streamBuf, static_cast<int64_t>(bits), length);
    };
    const uint64_t sign = value.d_word >> 63;
    const uint64_t exponent = value.d_word >> COEFFICIENT_BITS & 0x3FF;
    const uint64_t coefficient = value.d_word & ((uint64_t{1} << COEFFICIENT_BITS) - 1);
    for (const CompressedDecimal& form : COMPRESSED_DECIMALS) {
        // An exponent below the lowest wraps around to a huge number, which the shift in the next
        // test then rejects.
        const uint64_t shortExponent = exponent - form.lowestExponent;
        if (!form.isWritten || sign >> form.signBits || shortExponent >> form.exponentBits ||
            coefficient >> form.coefficientBits) {
            continue;
        }
        // Exponent 396 with coefficient 1234 fits two octets: 396 - 395 = 1, and 1 << 14 | 1234 is
        // 44 D2.
        return put((sign << form.exponentBits | shortExponent) << form.coefficientBits | coefficient, form.length);
    }
    return put(value.d_word, 8);
}

}  // namespace Tarnwell::qutber
