#include "zrkapi_textconversionutil.h"

#include <gtest/gtest.h>

#include <cmath>

using namespace Tarnwell;

TEST(TextConversionUtil, readsIntegersAsCDoes) {
    const struct {
        const char* text;
        int rcOfInt32, rcOfInt64;
        int64_t value;
    } cases[] = {
        {" 42 ", 0, 0, 42},
        {"0x1F", 0, 0, 31},
        {"010", 0, 0, 8},
        {"  ", 0, 0, 0},
        {"-2147483648", 0, 0, -2147483648LL},
        {"2147483648", 2, 0, 2147483648LL},
        {"9223372036854775808", 2, 2, 0},
        {"42x", 1, 1, 0},
        {"", 1, 1, 0},
        {"99999999999999999999x", 1, 1, 0},
    };
    for (const auto& row : cases) {
        int32_t number = -7;
        int64_t longNumber = -7;
        EXPECT_EQ(TextConversionUtil::toInt32(&number, row.text), row.rcOfInt32) << row.text;
        EXPECT_EQ(TextConversionUtil::toInt64(&longNumber, row.text), row.rcOfInt64) << row.text;
        EXPECT_EQ(number, row.rcOfInt32 ? -7 : row.value) << row.text;
        EXPECT_EQ(longNumber, row.rcOfInt64 ? -7 : row.value) << row.text;
    }
}

TEST(TextConversionUtil, readsRealNumbersWithinTheirRange) {
    const struct {
        const char* text;
        int rcOfFloat32, rcOfFloat64;
        double value;
    } cases[] = {{"1.5", 0, 0, 1.5},        {"1e39", 2, 0, 1e39}, {"1e-400", 2, 2, 0}, {"1e309", 2, 2, 0},
                 {"-inf", 2, 0, -INFINITY}, {"1,5", 1, 1, 0},     {"", 1, 1, 0}};
    for (const auto& row : cases) {
        float number = 0;
        double longNumber = 0;
        EXPECT_EQ(TextConversionUtil::toFloat32(&number, row.text), row.rcOfFloat32) << row.text;
        EXPECT_EQ(TextConversionUtil::toFloat64(&longNumber, row.text), row.rcOfFloat64) << row.text;
        EXPECT_EQ(longNumber, row.rcOfFloat64 ? 0 : row.value) << row.text;
    }
    float number = 0;
    EXPECT_EQ(TextConversionUtil::toFloat32(&number, "nan"), 0);
    EXPECT_TRUE(std::isnan(number));
}

TEST(TextConversionUtil, knowsTheWordsOfBools) {
    bool value = false;
    EXPECT_EQ(TextConversionUtil::toBool(&value, "YES"), 0);
    EXPECT_TRUE(value);
    EXPECT_EQ(TextConversionUtil::toBool(&value, "1"), 1);
    EXPECT_TRUE(value);
    EXPECT_EQ(TextConversionUtil::toBool(&value, "n"), 0);
    EXPECT_FALSE(value);
}

TEST(WireStringUtil, padsWithAtLeastOneNul) {
    const struct {
        std::string text;
        size_t size;
    } cases[] = {{"", 4}, {"abc", 8}, {{"ab\0", 3}, 4}, {{"abc\0", 4}, 8}};
    for (const auto& row : cases) {
        std::string text = row.text;
        WireStringUtil::padToWordBoundary(&text);
        EXPECT_EQ(text, row.text + std::string(row.size - row.text.size(), '\0'));
    }
}
