#include "zrkapi_constantimpl.h"

#include <gtest/gtest.h>

#include <cstring>

using namespace Tarnwell;

namespace {

constexpr zrkapi_HighPrecisionDatetime newYear{{ZRKAPI_DATETIME_DATE, 0, 0, 0, 0, 1, 1, 2024, 0}, 7};

ConstantListImpl makeList(int datatype, std::initializer_list<std::pair<const char*, Value>> constants) {
    ConstantListImpl list(Name("Side"), "which side", datatype);
    for (const auto& [name, value] : constants) EXPECT_EQ(list.add({Name(name), "", value}), 0);
    return list;
}

// Reads with the exported function; the error text when it refuses.
template <class Out>
std::string read(int (*getter)(zrkapi_Constant*, Out*), const Value& value, Out* out) {
    ConstantImpl constant(Name("BUY"), "", value);
    const Out before = *out;
    const int rc = getter(&constant, out);
    if (rc == 0) return "";
    EXPECT_EQ(rc, ZRKAPI_ERROR_INVALID_CONVERSION);
    EXPECT_EQ(std::memcmp(&before, out, sizeof before), 0);
    return zrkapi_getLastErrorDescription(rc);
}

}  // namespace

TEST(Constant, givesItsValueWithoutConversion) {
    char character = 0;
    EXPECT_EQ(read(zrkapi_Constant_getValueAsChar, 'b', &character), "");
    EXPECT_EQ(character, 'b');
    int number = 0;
    EXPECT_EQ(read(zrkapi_Constant_getValueAsInt32, -5, &number), "");
    EXPECT_EQ(number, -5);
    EXPECT_EQ(read(zrkapi_Constant_getValueAsInt32, 'b', &number),
              "Attempt to access value of constant 'BUY' as 'Int32' type.");
    long long longNumber = 0;
    EXPECT_EQ(read(zrkapi_Constant_getValueAsInt64, int64_t{1} << 40, &longNumber), "");
    EXPECT_EQ(longNumber, 1ll << 40);
    EXPECT_EQ(read(zrkapi_Constant_getValueAsInt64, 5, &longNumber),
              "Attempt to access value of constant 'BUY' as 'Int64' type.");
    float real = 0;
    EXPECT_EQ(read(zrkapi_Constant_getValueAsFloat32, 1.5f, &real), "");
    EXPECT_EQ(real, 1.5f);
    double longReal = 0;
    EXPECT_EQ(read(zrkapi_Constant_getValueAsFloat64, 2.5, &longReal), "");
    EXPECT_EQ(longReal, 2.5);
    zrkapi_Datetime time{};
    EXPECT_EQ(read(zrkapi_Constant_getValueAsDatetime, newYear, &time), "");
    EXPECT_EQ(time.year, 2024);
    const char* text = nullptr;
    EXPECT_EQ(read(zrkapi_Constant_getValueAsString, true, &text),
              "Attempt to access value of constant 'BUY' as 'String' type.");
}

TEST(ConstantList, findsConstantsByNameAndPosition) {
    ConstantListImpl list = makeList(ZRKAPI_DATATYPE_STRING, {{"BUY", "b"}, {"SELL", "s"}});
    EXPECT_EQ(list.add({Name("BUY"), "again", "x"}), -1);

    EXPECT_EQ(zrkapi_ConstantList_numConstants(&list), 2);
    EXPECT_STREQ(zrkapi_Name_string(zrkapi_ConstantList_name(&list)), "Side");
    EXPECT_STREQ(zrkapi_ConstantList_description(&list), "which side");
    EXPECT_EQ(zrkapi_ConstantList_datatype(&list), ZRKAPI_DATATYPE_STRING);

    zrkapi_Constant* const buy = zrkapi_ConstantList_getConstantAt(&list, 0);
    zrkapi_Constant* const sell = zrkapi_ConstantList_getConstantAt(&list, 1);
    EXPECT_EQ(zrkapi_ConstantList_getConstantAt(&list, 2), nullptr);
    EXPECT_EQ(zrkapi_Constant_name(sell), Name("SELL"));
    EXPECT_EQ(zrkapi_Constant_datatype(sell), ZRKAPI_DATATYPE_STRING);
    const char* text = nullptr;
    EXPECT_EQ(zrkapi_Constant_getValueAsString(sell, &text), 0);
    EXPECT_STREQ(text, "s");

    EXPECT_EQ(zrkapi_ConstantList_getConstant(&list, "BUY", nullptr), buy);
    EXPECT_EQ(zrkapi_ConstantList_getConstant(&list, "BUY", Name("SELL")), sell);
    EXPECT_EQ(zrkapi_ConstantList_getConstant(&list, "a side nobody ever took", nullptr), nullptr);
    EXPECT_EQ(zrkapi_ConstantList_getConstant(&list, nullptr, nullptr), nullptr);
}

TEST(ConstantList, findsConstantsByValue) {
    const ConstantListImpl numbers = makeList(ZRKAPI_DATATYPE_INT32, {{"A", 1}, {"B", 2}, {"C", 1}});
    EXPECT_EQ(numbers.findByValue(1), numbers.at(2));
    EXPECT_EQ(numbers.findByValue(2), numbers.at(1));
    EXPECT_EQ(numbers.findByValue(3), nullptr);
    EXPECT_EQ(numbers.findByValue(int64_t{1}), nullptr);
    EXPECT_EQ(numbers.at(2)->position, 2);

    const ConstantListImpl reals = makeList(ZRKAPI_DATATYPE_FLOAT64, {{"ZERO", 0.0}});
    EXPECT_EQ(reals.findByValue(-0.0), reals.at(0));
    const ConstantListImpl times = makeList(ZRKAPI_DATATYPE_DATETIME, {{"NEW_YEAR", newYear}});
    EXPECT_EQ(times.findByValue(newYear), times.at(0));
    EXPECT_EQ(makeList(ZRKAPI_DATATYPE_STRING, {{"A", "a"}}).findByValue("a"), nullptr);
}

TEST(Constant, keepsTheApplicationsData) {
    int data = 0;
    ConstantListImpl list = makeList(ZRKAPI_DATATYPE_INT32, {{"A", 1}});
    zrkapi_Constant* const constant = zrkapi_ConstantList_getConstant(&list, "A", nullptr);
    EXPECT_EQ(zrkapi_Constant_userData(constant), nullptr);
    zrkapi_Constant_setUserData(constant, &data);
    EXPECT_EQ(zrkapi_Constant_userData(constant), &data);
    EXPECT_EQ(zrkapi_ConstantList_userData(&list), nullptr);
    zrkapi_ConstantList_setUserData(&list, &data);
    EXPECT_EQ(zrkapi_ConstantList_userData(&list), &data);
}

TEST(Constant, ofNullHasNothing) {
    int number = 0;
    EXPECT_EQ(zrkapi_Constant_description(nullptr), nullptr);
    EXPECT_EQ(zrkapi_Constant_datatype(nullptr), 0);
    EXPECT_EQ(zrkapi_Constant_getValueAsInt32(nullptr, &number), ZRKAPI_ERROR_ILLEGAL_ARG);
    EXPECT_EQ(zrkapi_ConstantList_getConstant(nullptr, "A", nullptr), nullptr);
    EXPECT_EQ(zrkapi_ConstantList_numConstants(nullptr), 0);
    zrkapi_ConstantList_setUserData(nullptr, &number);
}
