#include "zrkapi_datetimetextutil.h"

#include <gtest/gtest.h>

using namespace Tarnwell;

TEST(DatetimeTextUtil, readsWhatItWrites) {
    const struct {
        const char* text;
        int parts;
        const char* again = nullptr;  // where it differs
    } cases[] = {
        {"2024-01-15T10:30:45.123+01:30", 0xFF},
        {"2024-01-15", 0x07},
        {"2024-\?\?-15", 0x05},
        {"\?\?\?\?-01-15", 0x06},
        {"2024-01-15 10:30", 0x37, "2024-01-15T10:30"},
        {"2024-01-15-05:30", 0x0F},
        {"2024-01-1510:30", 0x37, "2024-01-15T10:30"},
        {"-01-15", 0x06, "\?\?\?\?-01-15"},
        {":30:45", 0x60, "??:30:45"},
        {"1030", 0x01},
        {"10:30", 0x30},
        {"10:3", 0x10, "10"},
        {"12:00:00,5", 0xF0, "12:00:00.500"},
        {"12:00:00.000000000001", 0xF0},
        {"12:00:00.1234567890123", 0xF0, "12:00:00.123456789012"},
        {"12:00:00.?+01:00", 0x78, "12:00:00+01:00"},
        {"12:00:00.5?Z", 0xF8, "12:00:00.500+00:00"},
        {"12:00:00Z", 0x78, "12:00:00+00:00"},
        {"12:00:00-05:30", 0x78},
        {"12:00:00+0530", 0x78, "12:00:00+05:30"},
        {"12:00:00+?\?:30", 0x70, "12:00:00"},
        {"??+00:00", 0x08},
        {"", 0},
        {"hello", 0, ""},
        {"1", 0, ""},
    };
    for (const auto& row : cases) {
        const zrkapi_HighPrecisionDatetime value = DatetimeTextUtil::parse(row.text);
        char buffer[DatetimeTextUtil::maxLength];
        EXPECT_EQ(value.datetime.parts, row.parts) << row.text;
        EXPECT_EQ(DatetimeTextUtil::format(value, buffer), row.again ? row.again : row.text);
    }
    const zrkapi_HighPrecisionDatetime value = DatetimeTextUtil::parse("10:30:00.123456789012-05:30");
    EXPECT_EQ(value.datetime.year, 1);
    EXPECT_EQ(value.datetime.milliseconds, 123);
    EXPECT_EQ(value.picoseconds, 456789012u);
    EXPECT_EQ(value.datetime.offset, -330);
}

TEST(DatetimeTextUtil, readsTheTextOfEveryCombinationOfParts) {
    for (const int16_t offset : {90, -90}) {
        const zrkapi_HighPrecisionDatetime whole{{0xFF, 23, 59, 8, 250, 2, 29, 2024, offset}, 1'000};
        for (int parts = 0; parts <= 0xFF; ++parts) {
            // A western offset would stand where the month or day does.
            const int last = parts & ~ZRKAPI_DATETIME_OFFSET;
            if (offset < 0 && parts != last && last && last < ZRKAPI_DATETIME_DAY) continue;
            char buffer[DatetimeTextUtil::maxLength], again[DatetimeTextUtil::maxLength];
            const std::string_view text =
                DatetimeTextUtil::format(HighPrecisionDatetimeUtil::keepParts(whole, parts), buffer);
            std::string_view rest;
            const zrkapi_HighPrecisionDatetime read = DatetimeTextUtil::parse(text, &rest);
            EXPECT_EQ(read.datetime.parts, parts) << text;
            EXPECT_EQ(DatetimeTextUtil::format(read, again), text);
            EXPECT_EQ(rest, "");
        }
    }
}

TEST(HighPrecisionDatetimeUtil, knowsWhichDaysAndTimesThereAre) {
    const struct {
        const char* text;
        bool isValid;
    } cases[] = {{"2000-02-29", true},
                 {"2100-02-29", false},
                 {"1500-02-29", true},
                 {"1752-09-13", false},
                 {"2023-04-31", false},
                 {"0000-01-01", false},
                 {"2023", true},
                 {"24:00:00", false},
                 {"23:60", false},
                 {"23:59:59.999999999999", true},
                 {"", true}};
    for (const auto& row : cases) {
        EXPECT_EQ(HighPrecisionDatetimeUtil::isValid(DatetimeTextUtil::parse(row.text)), row.isValid) << row.text;
    }
    zrkapi_HighPrecisionDatetime value = DatetimeTextUtil::parse("23:59:59.999999999999");
    ++value.picoseconds;
    EXPECT_FALSE(HighPrecisionDatetimeUtil::isValid(value));
}
