/*
 * Checks the binary and the text form of dates and times against literal octets and characters.
 * The helpers write a value with BerUtil and strip the length octet, or read contents whose length
 * they pass themselves, so each form can be tested in both directions. A failure to write becomes
 * the string "failed" and a failure to read an empty optional, which lets refusals be compared
 * like results.
 */
#include <gtest/gtest.h>

#include "qutber_berencoderoptions.h"
#include "qutber_berutil.h"
#include "qutber_testutil.h"

using namespace Tarnwell;
using namespace qutber;

namespace {

constexpr BerEncoderOptions BINARY{.encodeDateAndTimeTypesAsBinary = true};

// "failed", or the contents without their length.
template <class T>
std::string binary(const T& value) {
    std::stringbuf buffer;
    if (BerUtil::putValue(&buffer, value, &BINARY) != 0) return "failed";
    // Contents this short have a single length octet, which must count everything behind it.
    EXPECT_EQ(buffer.str()[0], std::ssize(buffer.str()) - 1);
    return toHex(buffer.str().substr(1));
}
// Three digits are the default because the binary form holds milliseconds too, so both forms give
// back the same value.
template <class T>
std::string text(const T& value, int precision = 3) {
    std::stringbuf buffer;
    const BerEncoderOptions options{.datetimeFractionalSecondPrecision = precision};
    return BerUtil::putValue(&buffer, value, &options) ? "failed" : buffer.str().substr(1);
}

template <class T>
std::optional<T> readDate(const std::string& octets) {
    // The extra octet must still be there after reading, which shows that no more than the given
    // length was consumed.
    std::stringbuf buffer(octets + '\0');
    T value{};
    if (BerUtil::getValue(&buffer, &value, static_cast<int>(octets.size())) != 0) return {};
    EXPECT_EQ(buffer.in_avail(), 1);
    return value;
}

const qent::Date epoch(2020, 1, 1), lastDay(9999, 12, 31);
const qent::Time lastMillisecond(23, 59, 59, 999);

template <class T>
void expectBothForms(const T& value, const std::string& octets, const std::string& characters) {
    EXPECT_EQ(binary(value), octets);
    EXPECT_EQ(text(value), characters);
    std::stringbuf buffer;
    // The test has to stop here on failure, since substr(1) throws on an empty string.
    ASSERT_EQ(BerUtil::putValue(&buffer, value, &BINARY), 0);
    EXPECT_EQ(readDate<T>(buffer.str().substr(1)), value) << octets;
    EXPECT_EQ(readDate<T>(characters), value) << characters;
}

TEST(BerUtilDates, ReadsBothFormsThatItWrites) {
    using namespace qent;
    expectBothForms(epoch, "00", "2020-01-01");
    expectBothForms(Date(2019, 12, 31), "FF", "2019-12-31");
    expectBothForms(lastDay, "2C 79 4A", "9999-12-31");
    // This is the first day after the gap of 1752, day -97,628.
    expectBothForms(Date(1752, 9, 14), "FE 82 A4", "1752-09-14");
    expectBothForms(DateTz(epoch, 0), "00", "2020-01-01+00:00");
    // FF C4 is the offset of -60 minutes and 00 01 the day, widened to two octets so that the
    // total exceeds 3.
    expectBothForms(DateTz(Date(2020, 1, 2), -60), "FF C4 00 01", "2020-01-02-01:00");

    // 01:02:03.004 is 3,723,004 milliseconds, or 38 CE FC.
    expectBothForms(Time(1, 2, 3, 4), "38 CE FC", "01:02:03.004");
    expectBothForms(lastMillisecond, "05 26 5B FF", "23:59:59.999");
    expectBothForms(TimeTz(Time(0), 1439), "05 9F 00 00 00", "00:00:00.000+23:59");
    expectBothForms(TimeTz(lastMillisecond, -1439), "FA 61 05 26 5B FF", "23:59:59.999-23:59");

    expectBothForms(Datetime(epoch), "00", "2020-01-01T00:00:00.000");
    expectBothForms(Datetime(Date(2019, 12, 31), lastMillisecond), "FF", "2019-12-31T23:59:59.999");
    // The number E5 08 73 B8 F3 FF needs a leading 0 to stay positive. That makes 7 octets, too
    // many to stand alone, so an offset of 0 goes first.
    expectBothForms(Datetime(lastDay, lastMillisecond), "00 00 00 E5 08 73 B8 F3 FF", "9999-12-31T23:59:59.999");
    expectBothForms(DatetimeTz(Datetime(epoch), 60), "00 3C 00 00 00 00 00", "2020-01-01T00:00:00.000+01:00");
}

TEST(BerUtilDates, DropsWhatAFormHasNoRoomFor) {
    // 24:00 is written as 0, the same as midnight, although 86,400,000 is read as 24:00.
    EXPECT_EQ(binary(qent::Time()), "00");
    EXPECT_EQ(readDate<qent::Time>({"\5\x26\x5C\0", 4}), qent::Time());
    // The 999 microseconds are cut off, not rounded up to 2 milliseconds.
    EXPECT_EQ(binary(qent::Time(0, 0, 0, 1, 999)), "01");
    EXPECT_EQ(text(qent::Time(1, 2, 3, 4, 5), 6), "01:02:03.004005");
    EXPECT_EQ(text(qent::Time(1, 2, 3, 4, 5), 0), "01:02:03");
    EXPECT_EQ(readDate<qent::Time>("01:02:03.004" + std::string(100, '0')), qent::Time(1, 2, 3, 4));
    EXPECT_EQ(readDate<qent::DatetimeTz>(text(qent::DatetimeTz())), qent::DatetimeTz());
}

// Without options the form is text with six fractional digits.
TEST(BerUtilDates, WritesMicrosecondsWithoutOptions) {
    std::stringbuf buffer;
    EXPECT_EQ(BerUtil::putTimeValue(&buffer, qent::Time(1, 2, 3, 4, 5), nullptr), 0);
    EXPECT_EQ(buffer.str().substr(1), "01:02:03.004005");
}

TEST(BerUtilDates, RefusesWhatIsNoDateOrTime) {
    EXPECT_EQ(binary(qent::Date(1700, 2, 29)), "failed") << "it would arrive as the 1st of March";
    EXPECT_EQ(binary(qent::Date(0)), "failed");
    EXPECT_EQ(text(qent::Datetime(qent::Date(0))), "failed");
    // Offsets end at 1439 minutes, one short of a day.
    EXPECT_EQ(text(qent::DateTz(epoch, 1440)), "failed");
    EXPECT_EQ(binary(qent::DatetimeTz(qent::Datetime(epoch, qent::Time()), 60)), "failed");

    EXPECT_EQ(readDate<qent::Date>("\x80\1\1"), std::nullopt) << "before the first year";
    // 7F FF FF is 8,388,607, far beyond 2,914,634, the number of 9999-12-31.
    EXPECT_EQ(readDate<qent::Date>("\x7F\xFF\xFF"), std::nullopt) << "after the last";
    EXPECT_EQ(readDate<qent::Date>("\xFE\x82\xA3"), std::nullopt) << "1752-09-13 doesn't exist";
    EXPECT_EQ(readDate<qent::Time>("\xFF"), std::nullopt);
    // 05 26 5C 01 is 86,400,001, one more than 24:00.
    EXPECT_EQ(readDate<qent::Time>("\5\x26\x5C\1"), std::nullopt);
    EXPECT_EQ(readDate<qent::TimeTz>({"\0\x3C\5\x26\x5C\0", 6}), std::nullopt) << "24:00 with an offset";
    EXPECT_EQ(readDate<qent::DateTz>({"\5\xA0\0\1", 4}), std::nullopt) << "an offset of a day";
    EXPECT_EQ(readDate<qent::Date>("2020-13-01"), std::nullopt);
}

TEST(BerUtilDates, TellsFromTheLengthWhetherThereIsAnOffset) {
    using Dates = std::variant<qent::Date, qent::DateTz>;
    using Datetimes = std::variant<qent::Datetime, qent::DatetimeTz>;
    // Strings with null octets are given with their length, as the literal would otherwise end at
    // the first null.
    EXPECT_EQ(readDate<Dates>({"\0", 1}), Dates(epoch));
    // With four octets, two are the offset and two the day, so even zeros make a DateTz.
    EXPECT_EQ(readDate<Dates>({"\0\0\0\0", 4}), Dates(qent::DateTz(epoch, 0)));
    EXPECT_EQ(readDate<Dates>("2020-01-01"), Dates(epoch));
    EXPECT_EQ(readDate<Dates>("2020-01-01+00:00"), Dates(qent::DateTz(epoch, 0)));
    EXPECT_EQ(readDate<Datetimes>("2020-01-01T00:00:00.000000"), Datetimes(qent::Datetime(epoch)));
    // The Z is the 27th character, one more than a datetime without an offset can have.
    EXPECT_EQ(readDate<Datetimes>("2020-01-01T00:00:00.000000Z"),
              Datetimes(qent::DatetimeTz(qent::Datetime(epoch), 0)));
}

}  // namespace
