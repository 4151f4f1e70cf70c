/*
 * Sends tables of texts through reread, which parses a text and writes the value back with six
 * fraction digits, so a row states its expected result as a string. Dates and times are read both
 * as a type without a zone and as one with it, to show where the two differ. The last two tests
 * leave parsing aside and check the output options and the bounds of a buffer.
 */
#include "qent_iso8601util.h"

#include <gtest/gtest.h>

#include <memory>
#include <sstream>

using namespace Tarnwell::qent;

namespace {

// Reads the text from memory that ends with it, and writes what was read; "-" where it isn't read.
template <class Value>
std::string reread(std::string_view text) {
    // The block has exactly the text's size and no NUL behind it, so a memory checker can catch a
    // read past the end.
    const auto exact = std::make_unique<char[]>(text.size());
    std::copy(text.begin(), text.end(), exact.get());
    Value value;
    // Kept to show that a failed parse leaves its target as it was.
    const Value before = value;
    Iso8601UtilConfiguration configuration;
    configuration.setFractionalSecondPrecision(6);
    if (Iso8601Util::parse(&value, {exact.get(), text.size()}) == 0) return Iso8601Util::toString(value, configuration);
    EXPECT_EQ(value, before) << text;
    return "-";
}

}  // namespace

// Datetime takes the UTC value and DatetimeTz keeps local time with its offset: 01:00 at +02:00 is
// 23:00 on the day before. The last two rows are valid local times whose UTC value falls outside
// years 1 to 9999, so only DatetimeTz reads them.
TEST(Iso8601Util, readsEveryFormOfADatetime) {
    // Fractions round half up to microseconds: .1234565 gives .123457, and .9999996 carries into
    // the new year, as second 60 does.
    const struct {
        const char *text, *utc, *local;
    } cases[] = {
        {"2021-03-05T01:00:00+02:00", "2021-03-04T23:00:00.000000", "2021-03-05T01:00:00.000000+02:00"},
        {"2021-03-05t13:04:05,1234565Z", "2021-03-05T13:04:05.123457", "2021-03-05T13:04:05.123457+00:00"},
        {"2021-03-05T13:04:05.12345649999999999999z", "2021-03-05T13:04:05.123456", "2021-03-05T13:04:05.123456+00:00"},
        {"2021-12-31T23:59:59.9999996", "2022-01-01T00:00:00.000000", "2022-01-01T00:00:00.000000+00:00"},
        {"2021-12-31T23:59:60Z", "2022-01-01T00:00:00.000000", "2022-01-01T00:00:00.000000+00:00"},
        {"2021-12-31T23:59:60.5-0530", "2022-01-01T05:30:00.500000", "2022-01-01T00:00:00.500000-05:30"},
        {"2021-03-05T24:00:00", "2021-03-05T24:00:00.000000", "2021-03-05T24:00:00.000000+00:00"},
        {"2021-03-05T24:00:00.000-00:00", "2021-03-05T24:00:00.000000", "2021-03-05T24:00:00.000000+00:00"},
        {"9999-12-31T23:30:00-01:00", "-", "9999-12-31T23:30:00.000000-01:00"},
        {"0001-01-01T00:30:00+01:00", "-", "0001-01-01T00:30:00.000000+01:00"},
    };
    for (const auto& c : cases) {
        EXPECT_EQ(reread<Datetime>(c.text), c.utc) << c.text;
        EXPECT_EQ(reread<DatetimeTz>(c.text), c.local) << c.text;
    }
}

// A zone needs two-digit hours and minutes, at most 23:59, and 24:00:00 allows neither a further
// nonzero part nor a nonzero offset. The two texts on 9999-12-31 are refused because rounding or
// second 60 would carry into year 10000.
TEST(Iso8601Util, refusesWhatIsNoDatetime) {
    for (const char* const text : {"",
                                   "2021-03-05",
                                   "2021-03-05T",
                                   "2021-03-05T13:04",
                                   "2021-03-05T13:04:05.",
                                   "2021-03-05T13:04:05 ",
                                   "2021-03-05T13:04:05+24:00",
                                   "2021-03-05T13:04:05+05:60",
                                   "2021-03-05T13:04:05+05:3",
                                   "2021-03-05T13:04:05+05:",
                                   "2021-03-05T13:04:05+05",
                                   "2021-03-05T13:04:05+5:00",
                                   "2021-03-05T13:04:05ZZ",
                                   "2021-03-05T24:00:00.001",
                                   "2021-03-05T24:00:00+01:00",
                                   "2021-03-05T24:00:01",
                                   "2021-03-05T24:00:60",
                                   "2021-03-05T23:60:00",
                                   "2021-03-05T23:59:61",
                                   "2021-03-05T25:00:00",
                                   "2021-03-05 13:04:05",
                                   "9999-12-31T23:59:59.9999996",
                                   "9999-12-31T23:59:60",
                                   "2021-02-29T00:00:00",
                                   "+021-02-28T00:00:00"}) {
        EXPECT_EQ(reread<DatetimeTz>(text), "-") << text;
        EXPECT_EQ(reread<Datetime>(text), "-") << text;
    }
}

TEST(Iso8601Util, readsDatesAndTimesAlone) {
    // Date drops the zone without shifting the day. 1752-09-10 is refused because it lies in the
    // days skipped by the British change to the Gregorian calendar.
    const struct {
        const char *text, *date, *local;
    } dates[] = {
        {"2020-02-29", "2020-02-29", "2020-02-29+00:00"},
        {"2021-03-05z", "2021-03-05", "2021-03-05+00:00"},
        {"2021-03-05-23:59", "2021-03-05", "2021-03-05-23:59"},
        {"1752-09-10", "-", "-"},
        {"2021-3-05", "-", "-"},
        {"2021-03-05 ", "-", "-"},
        {"0000-03-05", "-", "-"},
    };
    for (const auto& c : dates) {
        EXPECT_EQ(reread<Date>(c.text), c.date) << c.text;
        EXPECT_EQ(reread<DateTz>(c.text), c.local) << c.text;
    }
    // With no date to carry into, Time wraps at midnight: 00:30 at +01:00 becomes 23:30. 24:00:00
    // stays distinct from 00:00:00.
    const struct {
        const char *text, *utc, *local;
    } times[] = {
        {"00:30:00+01:00", "23:30:00.000000", "00:30:00.000000+01:00"},
        {"23:59:60", "00:00:00.000000", "00:00:00.000000+00:00"},
        {"23:59:59.9999995", "00:00:00.000000", "00:00:00.000000+00:00"},
        {"24:00:00.000", "24:00:00.000000", "24:00:00.000000+00:00"},
        {"24:00:00+01:00", "-", "-"},
        {"13:04", "-", "-"},
    };
    for (const auto& c : times) {
        EXPECT_EQ(reread<Time>(c.text), c.utc) << c.text;
        EXPECT_EQ(reread<TimeTz>(c.text), c.local) << c.text;
    }
}

TEST(Iso8601Util, readsAndWritesDurations) {
    // Units are normalised when written: 8 days, 25 hours and 61 minutes become 1 week, 2 days, 2
    // hours and 1 minute. The limit is a signed 64-bit count of seconds, so 9223372036854775807 is
    // read, but not with a fraction that rounds up to one more.
    const struct {
        const char *text, *written;  // "-": it isn't read
    } cases[] = {
        {"PT0S", "PT0.000000S"},
        {"P1W1DT0S", "P1W1DT0.000000S"},
        {"P8DT25H61M0.5S", "P1W2DT2H1M0.500000S"},
        {"PT1M", "PT1M0.000000S"},
        {"PT59.9999999996S", "PT1M0.000000S"},
        {"P1W", "P1WT0.000000S"},
        {"PT9223372036854775807S", "P15250284452471W3DT15H30M7.000000S"},
        {"P", "-"},
        {"PT", "-"},
        {"P1DT", "-"},
        {"P1D1W", "-"},
        {"P1H", "-"},
        {"PT1.5H", "-"},
        {"PT1", "-"},
        {"PT1S ", "-"},
        {"P15250284452472W", "-"},
        {"PT9223372036854775808S", "-"},
        {"PT9223372036854775807.9999999999S", "-"},
    };
    for (const auto& c : cases) EXPECT_EQ(reread<Tarnwell::qors::TimeInterval>(c.text), c.written) << c.text;
}

TEST(Iso8601Util, writesAsConfigured) {
    const Datetime datetime(2021, 3, 5, 13, 4, 5, 123, 456);
    Iso8601UtilConfiguration configuration;
    EXPECT_EQ(Iso8601Util::toString(datetime), "2021-03-05T13:04:05.123");
    EXPECT_EQ(Iso8601Util::toString(DatetimeTz(datetime, 0)), "2021-03-05T13:04:05.123+00:00");
    configuration.setFractionalSecondPrecision(-1);
    configuration.setUseZAbbreviationForUtc(true);
    EXPECT_EQ(Iso8601Util::toString(DatetimeTz(datetime, 0), configuration), "2021-03-05T13:04:05Z");
    // Anything above six is held at six, while the -1 before it wrote no fraction at all.
    configuration.setFractionalSecondPrecision(7);
    configuration.setUseCommaForDecimalSign(true);
    configuration.setOmitColonInZoneDesignator(true);
    // Z is used only for offset zero, so -330 minutes is still written as -0530.
    EXPECT_EQ(Iso8601Util::toString(DatetimeTz(datetime, -330), configuration), "2021-03-05T13:04:05,123456-0530");

    std::ostringstream stream;
    stream << configuration;
    // Unlike operator<<, print names the values; the negative spacing keeps them on one line.
    configuration.print(stream, 0, -1);
    EXPECT_EQ(stream.str(),
              "[ 6 true true true ]"
              "[ fractionalSecondPrecision = 6 omitColonInZoneDesignator = true useCommaForDecimalSign = true"
              " useZAbbreviationForUtc = true ]");
}

TEST(Iso8601Util, writesIntoABufferWhatFits) {
    char buffer[] = "###########";
    // Five characters fit and no NUL is added, yet the return value is the full length of 10.
    EXPECT_EQ(Iso8601Util::generate(buffer, 5, Date(2021, 3, 5)), 10);
    EXPECT_STREQ(buffer, "2021-######");
    // With one byte to spare, a NUL follows the text.
    EXPECT_EQ(Iso8601Util::generate(buffer, 11, Date(2021, 3, 5)), 10);
    EXPECT_STREQ(buffer, "2021-03-05");
    EXPECT_EQ(Iso8601Util::generate(buffer, 0, Time()), 12);
}
