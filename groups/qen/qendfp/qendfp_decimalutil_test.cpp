/*
 * Checks the making, reading, classifying, printing, taking apart and cutting of decimals, and
 * also their numeric limits and their equality. Most cases go in as text through parsed() and come
 * out again through text(), so a mistake in reading or in writing shows up in several tests at
 * once. The library sets errno but never clears it, so a test that checks errno sets it to 0
 * first.
 */
#include "qendfp_decimalutil.h"

#include <gmock/gmock.h>

#include <cerrno>
#include <cmath>
#include <string>

#include "qendfp_encoding.h"

namespace Tarnwell::qendfp {
namespace {

// Formats twice. The first call has no room and yields only the length; the second gets a buffer
// of exactly that size and must report the same length. A '?' left in the result marks a character
// that was not written.
template <int WIDTH>
std::string text(Decimal<WIDTH> value, const DecimalFormatConfig& config = {}) {
    std::string result(DecimalUtil::format(nullptr, 0, value, config), '?');
    EXPECT_EQ(result.size(), DecimalUtil::format(result.data(), static_cast<int>(result.size()), value, config));
    return result;
}

// A failed expectation doesn't stop the test, so the text is added to the message to tell which
// case went wrong.
Decimal_Type64 parsed(const char* text) {
    Decimal_Type64 value;
    EXPECT_EQ(0, DecimalUtil::parseDecimal64(&value, text)) << text;
    return value;
}

TEST(DecimalUtil, makesNumbersFromSignificandAndExponent) {
    // The exponent of the last digit ends at 369, so 1e384 is held as 10^15 x 10^369 and prints 15
    // zeros, while 12e384 has no room left. A zero just has its exponent lowered to 369, without
    // an error. 15e-399 is 1.5 steps of 1e-398, a tie that goes to the even 2; 5e-399 ties to 0.
    const struct {
        int64_t significand;
        int exponent;
        const char* text;
        int error;
    } cases[] = {
        {1, 384, "1.000000000000000e+384", 0},
        {12, 384, "INF", ERANGE},
        {-5, 400, "-INF", ERANGE},
        {0, 1000, "0e+369", 0},
        {15, -399, "2e-398", ERANGE},
        {5, -399, "0e-398", ERANGE},
        {-7, -422, "-0", ERANGE},
        {12345678901234565, 0, "1.234567890123456e+16", 0},
        {INT64_MIN, 0, "-9.223372036854776e+18", 0},
        {-242453626619898, -28, "-2.42453626619898e-14", 0},
    };
    for (const auto& [significand, exponent, expected, error] : cases) {
        errno = 0;
        EXPECT_EQ(expected, text(DecimalUtil::makeDecimal64(significand, exponent)));
        EXPECT_EQ(error, errno) << expected;
    }
}

TEST(DecimalUtil, readsNumbersAndNothingElse) {
    // Trailing zeros count as digits, so "1.50" keeps its two places. The long number looks like a
    // tie after 16 digits until its very last 1, which must still push the result up to ...457.
    const struct {
        const char* text;
        const char* printed;
        int error;
    } numbers[] = {
        {" \t+1.50", "1.50", 0},
        {".5e1", "5", 0},
        {"-00.0", "-0.0", 0},
        {"1e999", "INF", ERANGE},
        {"-iNfinity", "-INF", 0},
        {"1e-99999999999999999999", "0e-398", ERANGE},
        {"9999999999999999.5", "1.000000000000000e+16", 0},
        {"1234567890123456500000000000000000000000001", "1.234567890123457e+42", 0},
    };
    for (const auto& [text, printed, error] : numbers) {
        errno = 0;
        // The qualified name is needed because the loop's own variable text hides the function.
        EXPECT_EQ(printed, qendfp::text(parsed(text)));
        EXPECT_EQ(error, errno) << text;
    }

    const Decimal_Type64 before = DecimalUtil::makeDecimal64(77, 0);
    // A sign or leading blanks are taken before numbers but not before "nan", and nothing may
    // follow the number, not even a blank. Comparing the encoded words shows that a failure left
    // the result alone, down to its exponent.
    for (const char* text : {"", "abc", "-nan", " nan", "nan1", "1 ", "1e", "1e+", "1.2.3", "5snan", "infinite"}) {
        Decimal_Type64 value = before;
        EXPECT_EQ(-1, DecimalUtil::parseDecimal64(&value, text)) << text;
        EXPECT_EQ(before.d_word, value.d_word) << text;
    }
    Decimal_Type128 wide;
    EXPECT_EQ(-1, DecimalUtil::parseDecimal128(&wide, "1E5x"));
    EXPECT_EQ(-1, DecimalUtil::parseDecimal128(&wide, nullptr));

    // Rounded once: to seven digits first, it would be a tie.
    Decimal_Type32 narrow;
    // The value is 1.49999999e-101, and decimal32 has steps of 1e-101 there. Seven digits first
    // would give 1.500000e-101, and that tie would go to the even 2e-101.
    EXPECT_EQ(0, DecimalUtil::parseDecimal32(&narrow, "0." + std::string(100, '0') + "149999999"));
    EXPECT_EQ("1e-101", text(narrow));
}

TEST(DecimalUtil, classifies) {
    // The border lies at 1e-383. 999999999999999e-398 has only 15 digits at the lowest exponent,
    // one too few to be normal.
    const std::pair<const char*, int> cases[] = {
        {"NAN", FP_NAN},       {"sNaN", FP_NAN},         {"-inf", FP_INFINITE},
        {"-0e5", FP_ZERO},     {"1e-398", FP_SUBNORMAL}, {"999999999999999e-398", FP_SUBNORMAL},
        {"1e-383", FP_NORMAL}, {"-7", FP_NORMAL},
    };
    for (const auto& [text, expected] : cases) EXPECT_EQ(expected, DecimalUtil::classify(parsed(text))) << text;
}

TEST(DecimalUtil, writesNaturally) {
    // Equal values may print differently, because the text follows the stored exponent: "1.5e+3"
    // is 15 x 10^2 and "1500" is 1500 x 10^0.
    for (const char* same : {"12.34", "1.5e+3", "1500", "0.000001", "1e-7", "0.00", "0e+3", "-0", "-1.5e-397"}) {
        EXPECT_EQ(same, text(parsed(same)));
    }
}

TEST(DecimalUtil, writesAFixedNumberOfDigits) {
    const auto config = [](DecimalFormatConfig::Style style, int precision) {
        DecimalFormatConfig config;
        config.style = style;
        config.precision = precision;
        return config;
    };
    const auto fixed = [&](int precision) { return config(DecimalFormatConfig::e_FIXED, precision); };
    const auto scientific = [&](int precision) { return config(DecimalFormatConfig::e_SCIENTIFIC, precision); };
    // Ties go away from zero here, unlike in parsing: 1.005 becomes 1.01 and 0.5 becomes 1. A
    // carry may add a digit, as in 10.00, and may even print 1.00e+385, which decimal64 itself
    // can't hold.
    const struct {
        const char* value;
        DecimalFormatConfig config;
        const char* expected;
    } cases[] = {
        {"1.005", fixed(2), "1.01"},
        {"9.995", fixed(2), "10.00"},
        {"0.5", fixed(0), "1"},
        {"0.05", fixed(0), "0"},
        {"-0.001", fixed(2), "-0.00"},
        {"15e2", fixed(1), "1500.0"},
        {"0e3", fixed(2), "0.00"},
        {"0.0001234", fixed(5), "0.00012"},
        {"123456", scientific(3), "1.235e+5"},
        {"5", scientific(0), "5e+0"},
        {"0e9", scientific(3), "0.000e+0"},
        {"9.999999999999999e384", scientific(2), "1.00e+385"},
        {"1e-398", scientific(1), "1.0e-398"},
    };
    for (const auto& [value, config, expected] : cases) EXPECT_EQ(expected, text(parsed(value), config));
}

TEST(DecimalUtil, writesNothingWithoutRoomForAll) {
    DecimalFormatConfig config;
    config.signDisplay = DecimalFormatConfig::e_PLUS_AND_MINUS;
    for (const char* value : {"1.25", "inf"}) {
        std::string buffer = "????";
        // "+INF" would fit the four characters of the string, but only three are announced, so
        // nothing may be written.
        const int length = DecimalUtil::format(buffer.data(), 3, parsed(value), config);
        EXPECT_EQ(1 + std::string(value).size(), length);
        EXPECT_EQ("????", buffer);
    }
}

TEST(DecimalUtil, takesNumbersApart) {
    int sign = 0, exponent = 0;
    uint64_t significand = 0;
    EXPECT_EQ(FP_NORMAL, DecimalUtil::decompose(&sign, &significand, &exponent, parsed("-12.50")));
    EXPECT_EQ(-1, sign);
    EXPECT_EQ(1250, significand);
    EXPECT_EQ(-2, exponent);

    Decimal_Type128 value;
    Word128 wideSignificand;
    // This is 2^64 + 1, so both halves of the significand must arrive as 1.
    ASSERT_EQ(0, DecimalUtil::parseDecimal128(&value, std::string("18446744073709551617e7")));
    EXPECT_EQ(FP_NORMAL, DecimalUtil::decompose(&sign, &wideSignificand, &exponent, value));
    EXPECT_EQ((Word128{1, 1}), wideSignificand);
    EXPECT_EQ(7, DecimalUtil::getExponent(value));
}

TEST(DecimalUtil, cutsDecimalPlaces) {
    // Places beyond those present add no zeros, and a negative count cuts before the point: -1
    // leaves no tens, but the sign and the exponent 1 stay.
    const std::pair<int, const char*> cases[] = {{3, "-1.999"}, {2, "-1.99"}, {0, "-1"}, {-1, "-0e+1"}, {4, "-1.999"}};
    for (const auto& [places, expected] : cases) {
        EXPECT_EQ(expected, text(DecimalUtil::trunc(parsed("-1.999"), places)));
    }
    EXPECT_EQ("INF", text(DecimalUtil::trunc(parsed("inf"), 0)));
}

template <class Type>
std::string limits() {
    using Limits = std::numeric_limits<Type>;
    std::string all;
    for (const Type limit : {Limits::min(), Limits::max(), Limits::lowest(), Limits::epsilon(), Limits::round_error(),
                             Limits::denorm_min(), Limits::infinity(), Limits::quiet_NaN()}) {
        all += text(limit) + ' ';
    }
    return all;
}

TEST(Decimal, knowsItsLimits) {
    // The smallest normal number is 10^6 steps of 1e-101 for seven digits, and epsilon is
    // 10^(1-7).
    EXPECT_EQ("1e-95 9.999999e+96 -9.999999e+96 0.000001 1 1e-101 INF NaN ", limits<Decimal_Type32>());
    EXPECT_EQ("1e-383 9.999999999999999e+384 -9.999999999999999e+384 1e-15 1 1e-398 INF NaN ",
              limits<Decimal_Type64>());
    EXPECT_EQ(
        "1e-6143 9.999999999999999999999999999999999e+6144 -9.999999999999999999999999999999999e+6144 1e-33 1 "
        "1e-6176 INF NaN ",
        limits<Decimal_Type128>());
}

TEST(Decimal, equalsByValue) {
    EXPECT_TRUE(parsed("1.5") == parsed("1.50"));
    EXPECT_TRUE(parsed("0e5") == parsed("-0"));
    EXPECT_TRUE(parsed("1e16") == parsed("1000000000000000e1"));
    EXPECT_FALSE(parsed("1.5") == parsed("-1.5"));
    EXPECT_FALSE(parsed("15") == parsed("15e-300"));
    EXPECT_FALSE(parsed("0") == parsed("1e-398"));
    EXPECT_TRUE(parsed("inf") == parsed("inf"));
    EXPECT_FALSE(parsed("inf") == parsed("0"));
    EXPECT_FALSE(parsed("inf") == parsed("-inf"));

    // Comparing a quiet NaN is merely false, whereas a signaling one is also an invalid operation
    // and sets EDOM.
    errno = 0;
    EXPECT_FALSE(parsed("nan") == parsed("nan"));
    EXPECT_EQ(0, errno);
    EXPECT_FALSE(parsed("snan") == parsed("1"));
    EXPECT_EQ(EDOM, errno);
}

}  // namespace
}  // namespace Tarnwell::qendfp
