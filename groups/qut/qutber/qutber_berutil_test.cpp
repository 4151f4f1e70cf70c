/*
 * Checks how BerUtil encodes identifiers, lengths, integers, reals, decimals and strings, mostly
 * by comparing tables of values with their octets in hex. One helper writes a value with its
 * length, another reads bare contents, and a third writes a value and reads it back through the
 * same buffer. Failures turn into "failed" or an empty optional, so tables can list refusals
 * beside results. Other cases feed in octets that BerUtil wouldn't write itself, such as foreign
 * reals, or input that ends too early.
 */
#include "qutber_berutil.h"

#include <gtest/gtest.h>

#include <climits>
#include <cmath>
#include <limits>

#include "qendfp_decimalutil.h"
#include "qutber_testutil.h"

using namespace Tarnwell;
using namespace Tarnwell::qutber;

namespace {

// The hex begins with the length, so 0 gives "01 00".
template <class T>
std::string written(T value) {
    std::stringbuf buffer;
    return BerUtil::putValue(&buffer, value) == 0 ? toHex(buffer.str()) : "failed";
}

// Reads contents of exactly these octets; none of those behind them may be touched.
template <class T>
std::optional<T> read(const std::string& octets, int length = -1) {
    // The octet FF behind the contents must be the only one left. A length larger than the
    // contents can be passed to let the input run out.
    std::stringbuf buffer(octets + "\xFF");
    T value{};
    if (BerUtil::getValue(&buffer, &value, length < 0 ? int(octets.size()) : length) != 0) return {};
    EXPECT_EQ(buffer.in_avail(), 1) << toHex(octets);
    return value;
}

// The length that was written is read first and then handed to getValue, which must use up the
// buffer exactly. The first step that fails ends the chain.
template <class T>
std::optional<T> rewritten(T value) {
    std::stringbuf buffer;
    int64_t count = 0;
    int length = 0;
    T result{};
    if (BerUtil::putValue(&buffer, value) || BerUtil::getLength(&buffer, &length, &count) ||
        BerUtil::getValue(&buffer, &result, length)) {
        return {};
    }
    EXPECT_EQ(buffer.in_avail(), 0);
    return result;
}

TEST(BerUtil, ReadsTheIdentifiersThatItWrites) {
    // Class and constructed bit make A0, to which numbers up to 30 are added. From 31 on the low
    // five bits are all set and groups of seven bits follow, with the top bit set on all but the
    // last: 200 is 1 * 128 + 72, hence 81 48.
    const struct {
        int tagNumber;
        const char* octets;
    } cases[] = {{0, "A0"},         {30, "BE"},        {31, "BF 1F"},  {127, "BF 7F"},
                 {128, "BF 81 00"}, {200, "BF 81 48"}, {-1, "failed"}, {INT_MAX, "BF 87 FF FF FF 7F"}};
    for (const auto& [tagNumber, octets] : cases) {
        std::stringbuf buffer;
        const int result = BerUtil::putIdentifierOctets(&buffer, BerConstants::e_CONTEXT_SPECIFIC,
                                                        BerConstants::e_CONSTRUCTED, tagNumber);
        EXPECT_EQ(result ? "failed" : toHex(buffer.str()), octets);
        if (result != 0) continue;

        int tagClass = 0, tagType = 0, number = 0;
        int64_t count = 0;
        const auto size = std::ssize(buffer.str());
        EXPECT_EQ(BerUtil::getIdentifierOctets(&buffer, &tagClass, &tagType, &number, &count), 0);
        EXPECT_EQ(tagClass, BerConstants::e_CONTEXT_SPECIFIC);
        EXPECT_EQ(tagType, BerConstants::e_CONSTRUCTED);
        EXPECT_EQ(number, tagNumber);
        EXPECT_EQ(count, size);
    }
}

TEST(BerUtil, RefusesTagNumbersThatWouldWrap) {
    // The first number is 2^32 + 1 and would wrap to 1, the second is 2^31, one more than INT_MAX,
    // and the third has six groups of seven bits. The rest end before the number is complete.
    for (const char* octets : {"BF 90 80 80 80 01", "BF 88 80 80 80 00", "BF FF FF FF FF FF 01", "BF 81", "BF", ""}) {
        std::stringbuf buffer(fromHex(octets));
        int tagClass = 0, tagType = 0, number = 0;
        int64_t count = 0;
        EXPECT_EQ(BerUtil::getIdentifierOctets(&buffer, &tagClass, &tagType, &number, &count), -1) << octets;
    }
}

TEST(BerUtil, ReadsTheLengthsThatItWrites) {
    // Up to 127 the length is a single octet. Beyond that the first octet is 80 plus the count of
    // octets that follow, so 256 is 82 01 00.
    const struct {
        int64_t length;
        const char* octets;
    } cases[] = {{0, "00"},         {127, "7F"},
                 {128, "81 80"},    {255, "81 FF"},
                 {256, "82 01 00"}, {INT_MAX, "84 7F FF FF FF"},
                 {-1, "failed"},    {int64_t{INT_MAX} + 1, "failed"}};
    for (const auto& [length, octets] : cases) {
        std::stringbuf buffer;
        const int result = BerUtil::putLength(&buffer, length);
        EXPECT_EQ(result ? "failed" : toHex(buffer.str()), octets);
        int read = 0;
        int64_t count = 0;
        if (result != 0) continue;
        EXPECT_EQ(BerUtil::getLength(&buffer, &read, &count), 0);
        EXPECT_EQ(read, length);
    }
    // In turn: five length octets, a length above INT_MAX, a length cut short, and no octets at
    // all.
    for (const std::string octets : {"\x85\x01\x01\x01\x01\x01", "\x84\x80\x01\x01\x01", "\x82\x01", ""}) {
        std::stringbuf buffer(octets);
        int length = 0;
        int64_t count = 0;
        EXPECT_EQ(BerUtil::getLength(&buffer, &length, &count), -1) << toHex(octets);
    }
}

TEST(BerUtil, WritesIntegersInTheFewestOctets) {
    // The top bit of the first octet is the sign. So 128 needs a 0 before its 80, while -128 is 80
    // alone, and -129 again needs two octets.
    const struct {
        int64_t value;
        const char* octets;
    } cases[] = {{0, "01 00"},    {127, "01 7F"},         {128, "02 00 80"},
                 {-128, "01 80"}, {-129, "02 FF 7F"},     {32767, "02 7F FF"},
                 {-1, "01 FF"},   {32768, "03 00 80 00"}, {INT64_MIN, "08 80 00 00 00 00 00 00 00"}};
    for (const auto& [value, octets] : cases) {
        EXPECT_EQ(written(value), octets);
        EXPECT_EQ(rewritten(value), value);
    }
    // Unsigned values with the top bit set get a leading 0, one octet more than their type has.
    EXPECT_EQ(written(UINT64_MAX), "09 00 FF FF FF FF FF FF FF FF");
    EXPECT_EQ(written(UINT_MAX), "05 00 FF FF FF FF");
    EXPECT_EQ(rewritten(UINT64_MAX), UINT64_MAX);
    EXPECT_EQ(rewritten(UINT_MAX), UINT_MAX);
    EXPECT_EQ(rewritten<unsigned short>(65535), 65535);
    EXPECT_EQ(rewritten<short>(SHRT_MIN), SHRT_MIN);
    EXPECT_EQ(rewritten('\xFF'), '\xFF');
    EXPECT_EQ(rewritten(true), true);
}

TEST(BerUtil, ReadsIntegersOfTheLengthsThatFitTheirType) {
    using std::string;
    // Empty contents are 0 for an int, but a failure for a char below.
    EXPECT_EQ(read<int>(""), 0);
    EXPECT_EQ(read<int>("\x80"), -128);
    EXPECT_EQ(read<int>(string(5, '\0')), std::nullopt);
    // Only three octets are in the buffer, counting the one that read adds, so four can't be read.
    EXPECT_EQ(read<int>("\1\2", 4), std::nullopt);
    EXPECT_EQ(read<int64_t>(string(9, '\0')), std::nullopt);

    // Unsigned values may come with a leading 0, or without one and then short.
    EXPECT_EQ(read<unsigned>("\xFF"), UINT_MAX);
    // A fifth octet is accepted only if it is a leading 0; with 1 in its place the value wouldn't
    // fit.
    EXPECT_EQ(read<unsigned>(string("\0\x80\0\0\1", 5)), 0x80000001u);
    EXPECT_EQ(read<unsigned>(string("\1\x80\0\0\1", 5)), std::nullopt);
    EXPECT_EQ(read<unsigned short>(string("\0\xFF\xFF", 3)), 65535);
    // A short value is extended by its sign even for an unsigned type, so 80 fills the upper
    // octets with FF.
    EXPECT_EQ(read<uint64_t>("\x80"), 0xFFFFFFFFFFFFFF80u);
    EXPECT_EQ(read<uint64_t>('\0' + string(8, '\xFF')), UINT64_MAX);

    EXPECT_EQ(read<char>(string("\0\xE9", 2)), '\xE9');
    EXPECT_EQ(read<char>("\1\2"), std::nullopt);
    EXPECT_EQ(read<char>(""), std::nullopt);
    // Any bit set means true, not just the value 1.
    EXPECT_EQ(read<bool>("\2"), true);
    EXPECT_EQ(read<bool>("\1\1"), std::nullopt);
}

TEST(BerUtil, ReadsTheRealsThatItWrites) {
    using Limits = std::numeric_limits<double>;
    // After the length come an octet of flags, the exponent and the mantissa. The mantissa is made
    // odd by moving factors of 2 into the exponent: 0.5 is 1 * 2^-1, so FF and 01. The sign is in
    // the flags, C0 instead of 80 for -2.0. An exponent that needs two octets, such as -1074 for
    // denorm_min, changes 80 to 81.
    const struct {
        double value;
        const char* octets;
    } cases[] = {{0.0, "00"},
                 {-0.0, "00"},
                 {1.0, "03 80 00 01"},
                 {0.5, "03 80 FF 01"},
                 {-2.0, "03 C0 01 01"},
                 {0.1, "09 80 C9 0C CC CC CC CC CC CD"},
                 {Limits::denorm_min(), "04 81 FB CE 01"},
                 {Limits::max(), "0A 81 03 CB 1F FF FF FF FF FF FF"},
                 {Limits::infinity(), "01 40"},
                 {-Limits::infinity(), "01 41"}};
    for (const auto& [value, octets] : cases) {
        EXPECT_EQ(written(value), octets);
        // For -0.0 this holds because it equals 0.0; its sign is not written.
        EXPECT_EQ(rewritten(value), value);
    }
    // NaN is unequal even to itself, so it can't be in the table above.
    EXPECT_TRUE(std::isnan(rewritten(Limits::quiet_NaN()).value()));
    EXPECT_EQ(rewritten(Limits::min()), Limits::min());
    EXPECT_EQ(rewritten(0.25f), 0.25f);
}

TEST(BerUtil, ReadsForeignRealsWithinTheirLength) {
    // A4 selects base 16 and a scale of 1 bit: 1 * 2 * 16^1 = 32. Exponents of eight octets are
    // read in full, and a result out of range becomes infinity or 0. An empty value marks contents
    // that must be refused. The decimal case is split into two literals because the escape would
    // otherwise take in the digit 1.
    const struct {
        std::string octets;
        std::optional<double> value;
    } cases[] = {{{"\x83\1\0\1", 4}, 1.0},    // the length of the exponent in an octet of its own
                 {{"\x80\0\xFF", 3}, 255.0},  // the mantissa has no sign
                 {{"\xA4\1\1", 3}, 32.0},     // base 16, scaled by 2
                 {{"\x90\2\1", 3}, 64.0},     // base 8
                 {{"\x83\x08\x7F\xFF\xFF\xFF\xFF\xFF\xFF\xFF\1", 11}, std::numeric_limits<double>::infinity()},
                 {{"\x83\x08\x80\0\0\0\0\0\0\0\1", 11}, 0.0},
                 {"\x43", {}},         // no such special value
                 {{"\x40\0", 2}, {}},  // more than the special value
                 {"\x03"
                  "1.5",
                  {}},                   // decimal
                 {{"\x80\0\0", 3}, {}},  // a mantissa of 0
                 {{"\x80\0", 2}, {}},    // none
                 {"\x80", {}},
                 {"\x83", {}},
                 {{"\x83\0\1", 3}, {}},
                 {{"\x83\x09\0\0\0\0\0\0\0\0\0\1", 12}, {}},
                 {{"\x80\0\1\1\1\1\1\1\1\1\1", 11}, {}}};
    for (const auto& [octets, value] : cases) EXPECT_EQ(read<double>(octets), value) << toHex(octets);
}

TEST(BerUtil, WritesDecimalNumbersInTheirShortestForm) {
    // The pairs sit on the limits of each size. Two octets hold a coefficient up to 2^14 - 1 with
    // exponents from -3 to 0, so 2^14 or an exponent of 1 needs three. Negative numbers take at
    // least four. An exponent of 16 or a coefficient of 2^34 is too large for five octets and
    // takes eight.
    const struct {
        int64_t coefficient;
        int exponent;
        const char* octets;
    } cases[] = {{1, 0, "02 C0 01"},
                 {(1 << 14) - 1, -3, "02 3F FF"},
                 {1 << 14, -3, "03 60 40 00"},
                 {1, 1, "03 E0 00 01"},
                 {1, 2, "04 48 00 00 01"},
                 {-1, 0, "04 C0 00 00 01"},
                 {1 << 26, 15, "05 7C 04 00 00 00"},
                 {1, 16, "08 33 C0 00 00 00 00 00 01"},
                 {int64_t{1} << 34, 0, "08 31 C0 00 04 00 00 00 00"},
                 {9'999'999'999'999'999, 0, "08 6C 73 86 F2 6F C0 FF FF"}};
    for (const auto& [coefficient, exponent, octets] : cases) {
        const auto value = qendfp::DecimalUtil::makeDecimal64(coefficient, exponent);
        EXPECT_EQ(written(value), octets);
        // Comparing the words shows that coefficient and exponent are unchanged, which equality of
        // the numbers wouldn't.
        EXPECT_EQ(rewritten(value).value().d_word, value.d_word) << octets;
    }
    // A single octet can be read though 1 is written with two: the upper two bits of 85 are 2, for
    // an exponent of 2 - 3 = -1, and the lower six are 5.
    EXPECT_EQ(read<qendfp::Decimal_Type64>("\x85")->d_word, qendfp::DecimalUtil::makeDecimal64(5, -1).d_word);
    for (const size_t length : {0, 6, 7, 9}) {
        EXPECT_FALSE(read<qendfp::Decimal_Type64>(std::string(length, '\1'))) << length;
    }
}

TEST(BerUtil, GrowsStringsWithTheOctetsThatArrive) {
    const std::string text(200'000, 'x');
    EXPECT_EQ(rewritten(text), text);
    EXPECT_EQ(rewritten(std::vector<char>{'a', '\0'}), (std::vector<char>{'a', '\0'}));

    // Three octets arrive where INT_MAX are announced. The capacity must follow the octets that
    // arrive, not the announced length, or a few octets could claim gigabytes.
    std::stringbuf buffer("abc");
    std::string value;
    EXPECT_EQ(BerUtil::getValue(&buffer, &value, INT_MAX), -1);
    EXPECT_LT(value.capacity(), 100'000u);
    EXPECT_EQ(BerUtil::getValue(&buffer, &value, BerConstants::INDEFINITE_LENGTH), -1);

    // Length 0 succeeds without touching the string, so a caller who reuses one must clear it
    // first to get an empty result.
    value = "kept";
    EXPECT_EQ(BerUtil::getValue(&buffer, &value, 0), 0);
    EXPECT_EQ(value, "kept");
}

}  // namespace
