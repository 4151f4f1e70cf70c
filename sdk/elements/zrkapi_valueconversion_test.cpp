#include "zrkapi_valueconversion.h"

#include <gtest/gtest.h>

#include <functional>

#include "zrkapi_datetimetextutil.h"
#include "zrkapi_fieldimpl.h"
#include "zrkapi_testschema.h"
#include "zrkapi_testutil.h"

using namespace Tarnwell;

namespace {

// An element of every data type. The constants of the enumeration are texts or numbers.
struct Fixture {
    explicit Fixture(int datatype, int constantDatatype = ZRKAPI_DATATYPE_STRING)
        : type(datatype, Name("Type"), "", constantDatatype), element({.name = Name("price"), .type = &type}) {
        if (!type.isEnumeration()) return;
        int number = 2;
        for (const char* name : {"BUY", "SELL", "SHORT"}) {
            const Value value = constantDatatype == ZRKAPI_DATATYPE_STRING ? Value(name) : Value(number--);
            EXPECT_EQ(type.enumeration()->add({Name(name), "", value}), 0);
        }
    }

    SchemaTypeDefImpl type;
    SchemaFieldDefImpl element;
};

// Calls check(rc, element or null) for both ways in which a program sets a value.
void setBothWays(int datatype, const Value& value, const std::function<void(int, const FieldImpl*)>& check) {
    Fixture fixture(datatype);
    FieldImpl alone(fixture.element);
    const int rc = alone.setValue(value);
    check(rc, alone.isNull() ? nullptr : &alone);

    TestSchema schema;
    SchemaFieldDefImpl definition({.name = Name("quote"), .type = schema.sequence({fixture.element})});
    FieldImpl parent(definition);
    const int rcInParent = parent.setElement(Name("price"), value);
    check(rcInParent, parent.findElement(Name("price")));
}

std::string textOf(const Value& value) {
    ValueConversion::Buffer buffer;
    return std::string(ValueConversion::toText(value, buffer));
}

zrkapi_HighPrecisionDatetime at(const char* text) { return DatetimeTextUtil::parse(text); }

constexpr const char* refused = "refused";
constexpr int64_t large = 3'000'000'000;

}  // namespace

TEST(ValueConversion, convertsWhatProgramsSet) {
    const struct {
        Value value;
        int datatype;
        const char* text;
    } cases[] = {
        {true, ZRKAPI_DATATYPE_STRING, "true"},
        {'y', ZRKAPI_DATATYPE_BOOL, "true"},
        {'N', ZRKAPI_DATATYPE_BOOL, "false"},
        {'a', ZRKAPI_DATATYPE_INT64, "97"},
        {'\xC8', ZRKAPI_DATATYPE_FLOAT64, "-56.000000"},
        {5, ZRKAPI_DATATYPE_FLOAT32, "5.000000"},
        {int64_t{-7}, ZRKAPI_DATATYPE_INT32, "-7"},
        {1.5F, ZRKAPI_DATATYPE_FLOAT64, "1.500000"},
        {-2.9, ZRKAPI_DATATYPE_INT32, "-2"},
        {1e20, ZRKAPI_DATATYPE_INT32, "-2147483648"},
        {std::numeric_limits<float>::quiet_NaN(), ZRKAPI_DATATYPE_INT32, "-2147483648"},
        {1e20, ZRKAPI_DATATYPE_STRING, "100000000000000000000.000000"},
        {std::string("0x1F"), ZRKAPI_DATATYPE_INT32, "31"},
        {std::string(), ZRKAPI_DATATYPE_CHAR, ""},
        {std::string("No"), ZRKAPI_DATATYPE_BOOL, "false"},
        {std::string("1700-02-29"), ZRKAPI_DATATYPE_DATE, "1700-02-29"},
        {std::string("2024-01-15T10:30:00Z"), ZRKAPI_DATATYPE_DATE, "2024-01-15+00:00"},
        {std::string("2024-01-15"), ZRKAPI_DATATYPE_TIME, ""},
        {at("2024-01-15T10:30"), ZRKAPI_DATATYPE_TIME, "10:30"},
        {at("2024-02-30"), ZRKAPI_DATATYPE_DATETIME, "2024-02-30"},
        {at("2024-02-30"), ZRKAPI_DATATYPE_STRING, "2024-02-30"},
        {std::string("SELL"), ZRKAPI_DATATYPE_ENUMERATION, "SELL"},
        {Name("SHORT"), ZRKAPI_DATATYPE_ENUMERATION, "SHORT"},
        {2, ZRKAPI_DATATYPE_ENUMERATION, "SHORT"},
    };
    for (const auto& row : cases) {
        setBothWays(row.datatype, row.value, [&](int rc, const FieldImpl* element) {
            ASSERT_EQ(rc, 0) << row.text;
            EXPECT_STREQ(textOf(element->valueAt(0)).c_str(), row.text);
        });
    }
    const Fixture numbers(ZRKAPI_DATATYPE_ENUMERATION, ZRKAPI_DATATYPE_INT32);
    Value value = 2;
    EXPECT_EQ(ValueConversion::set(&value, numbers.element), 0);
    EXPECT_EQ(textOf(value), "BUY");
}

TEST(ValueConversion, saysWhatProgramsCantSet) {
    const struct {
        Value value;
        int datatype, code;
        const char* text;
    } cases[] = {
        {std::string("12abc"), ZRKAPI_DATATYPE_INT32, 0x20002, "Fail converting to INT32: 12abc"},
        {std::string("2147483648"), ZRKAPI_DATATYPE_INT32, 0x20002, "Fail converting to INT32: 2147483648"},
        {std::string("1"), ZRKAPI_DATATYPE_BOOL, 0x20002, "Fail converting to BOOL: 1"},
        {large, ZRKAPI_DATATYPE_INT32, 0x20002, "Fail converting to INT32: 3000000000"},
        {'1', ZRKAPI_DATATYPE_BOOL, 0x20002, "Cannot convert to Bool type. Invalid character: 1"},
        {2.5, ZRKAPI_DATATYPE_FLOAT32, 0x4000C, "Cannot convert to Float32 type."},
        {true, ZRKAPI_DATATYPE_INT32, 0x4000C, "Cannot convert to Int32 type."},
        {1, ZRKAPI_DATATYPE_DATE, 0x4000C, "Cannot convert to DATE type."},
        {large, ZRKAPI_DATATYPE_ENUMERATION, 0x4000C, "Cannot convert to ENUM type."},
        {std::string("2024-02-30"), ZRKAPI_DATATYPE_DATE, 0x4000C, "Invalid datetime value."},
        {at("24:00:00"), ZRKAPI_DATATYPE_TIME, 0x4000C, "Invalid datetime value."},
        {std::string("hello"), ZRKAPI_DATATYPE_DATETIME, 0x4000C, "Invalid datetime value."},
        {3, ZRKAPI_DATATYPE_ENUMERATION, 0x4000C, "Fail converting 3 to Enumeration."},
        {std::string("never interned"), ZRKAPI_DATATYPE_ENUMERATION, 0x6000D,
         "Constant with value 'never interned' does not exist."},
        {std::string("price"), ZRKAPI_DATATYPE_ENUMERATION, 0x4000C, "Enumeration type could not be found for price"},
        {'a', ZRKAPI_DATATYPE_BYTE, 0x4000C, "Attempt to set value of element 'price'(type: 'Type')."},
        {1, ZRKAPI_DATATYPE_SEQUENCE, 0x4000C, "Attempt to set value of element 'price'(type: 'Type')."},
    };
    for (const auto& row : cases) {
        setBothWays(row.datatype, row.value, [&](int rc, const FieldImpl* element) {
            EXPECT_TRUE(failsWith(rc, row.code, row.text));
            EXPECT_EQ(element, nullptr);
        });
    }
    Fixture fixture(ZRKAPI_DATATYPE_DATE);
    FieldImpl date(fixture.element);
    EXPECT_EQ(date.setValue("1700-02-29"), 0);
    EXPECT_TRUE(failsWith(date.setValue("1900-02-29"), 0x4000C, "Invalid datetime value."));
    EXPECT_EQ(textOf(date.valueAt(0)), "1700-02-29");
}

TEST(ValueConversion, takesDatesAndTimesAsTheyAreMeantOrNotAtAll) {
    const struct {
        int datatype;
        Value value;
        const char* text;
    } cases[] = {
        {ZRKAPI_DATATYPE_DATE, "2024-02-29, a Thursday", "2024-02-29"},
        {ZRKAPI_DATATYPE_DATE, "2024", "2024"},
        {ZRKAPI_DATATYPE_DATE, "??+00:00", "??+00:00"},  // the text of one that holds no day
        {ZRKAPI_DATATYPE_DATE, "20240229", refused},
        {ZRKAPI_DATATYPE_DATE, "2024-0229", refused},
        {ZRKAPI_DATATYPE_DATE, "2024/02/29", refused},
        {ZRKAPI_DATATYPE_DATE, "2024 02 29", refused},
        {ZRKAPI_DATATYPE_DATE, "2024-2-29", refused},
        {ZRKAPI_DATATYPE_DATE, "29.02.2024", refused},
        {ZRKAPI_DATATYPE_DATE, "10:30Z", refused},
        {ZRKAPI_DATATYPE_DATE, "", refused},
        {ZRKAPI_DATATYPE_DATE, at(""), refused},
        {ZRKAPI_DATATYPE_DATE, at("10:30"), refused},
        {ZRKAPI_DATATYPE_TIME, " 10:30:45,5Z\n", "10:30:45.500+00:00"},
        {ZRKAPI_DATATYPE_TIME, "2024-01-15", ""},
        {ZRKAPI_DATATYPE_TIME, "10:30:45 PM", refused},
        {ZRKAPI_DATATYPE_TIME, "103015", refused},
        {ZRKAPI_DATATYPE_TIME, "0930", refused},
        {ZRKAPI_DATATYPE_TIME, "0930Z", refused},
        {ZRKAPI_DATATYPE_TIME, "0930:45", refused},
        {ZRKAPI_DATATYPE_TIME, "10.30", refused},
        {ZRKAPI_DATATYPE_TIME, "10:30.5", refused},
        {ZRKAPI_DATATYPE_TIME, "10-15", refused},
        {ZRKAPI_DATATYPE_TIME, "", refused},
        {ZRKAPI_DATATYPE_TIME, at(""), refused},
        {ZRKAPI_DATATYPE_DATETIME, "2024-02-29 10:30:45", "2024-02-29T10:30:45"},
        {ZRKAPI_DATATYPE_DATETIME, "2024-02-29T10:30:45-0530", "2024-02-29T10:30:45-05:30"},
        {ZRKAPI_DATATYPE_DATETIME, "2024-02-29 10:30:45 PM", refused},
        {ZRKAPI_DATATYPE_DATETIME, "2024-02-29:10:30", refused},
        {ZRKAPI_DATATYPE_DATETIME, "2024-02-29-10", refused},
        {ZRKAPI_DATATYPE_DATETIME, "2024-02-29T10:30-", refused},
        {ZRKAPI_DATATYPE_DATETIME, "2024-02-29T10:30+24:00", refused},
        {ZRKAPI_DATATYPE_DATETIME, "\?\?\?\?", refused},
        {ZRKAPI_DATATYPE_DATETIME, "", ""},
        {ZRKAPI_DATATYPE_DATETIME, at(""), ""},
    };
    for (const auto& row : cases) {
        setBothWays(row.datatype, row.value, [&](int rc, const FieldImpl* element) {
            EXPECT_EQ(element ? textOf(element->valueAt(0)) : refused, row.text) << textOf(row.value);
            EXPECT_TRUE(element || failsWith(rc, 0x4000C, "Invalid datetime value."));
        });
    }
}

TEST(ValueConversion, readsWhatIsKeptAsOtherTypes) {
    const struct {
        Value value;
        int datatype;
        const char* text;
    } cases[] = {
        {true, ZRKAPI_DATATYPE_CHAR, "T"},
        {'n', ZRKAPI_DATATYPE_BOOL, "false"},
        {'x', ZRKAPI_DATATYPE_BOOL, refused},
        {large, ZRKAPI_DATATYPE_INT32, refused},
        {int64_t{5}, ZRKAPI_DATATYPE_INT32, refused},
        {int64_t{5}, ZRKAPI_DATATYPE_FLOAT64, "5.000000"},
        {2147483646.9, ZRKAPI_DATATYPE_INT32, "2147483646"},
        {2147483647.0, ZRKAPI_DATATYPE_INT32, refused},
        {-2147483647.9, ZRKAPI_DATATYPE_INT32, "-2147483647"},
        {-2147483648.0, ZRKAPI_DATATYPE_INT32, refused},
        {9.3e18F, ZRKAPI_DATATYPE_INT64, refused},
        {std::numeric_limits<double>::quiet_NaN(), ZRKAPI_DATATYPE_INT64, refused},
        {std::string("5"), ZRKAPI_DATATYPE_INT32, refused},
    };
    for (const auto& row : cases) {
        Value value = row.value;
        EXPECT_EQ(ValueConversion::read(&value, row.datatype) ? textOf(value) : refused, row.text) << textOf(row.value);
    }
    EXPECT_TRUE(ValueConversion::isReadable(ZRKAPI_DATATYPE_DATE, ZRKAPI_DATATYPE_DATETIME));
    EXPECT_FALSE(ValueConversion::isReadable(ZRKAPI_DATATYPE_BYTE, ZRKAPI_DATATYPE_BOOL));
    EXPECT_FALSE(ValueConversion::isReadable(ZRKAPI_DATATYPE_SEQUENCE, ZRKAPI_DATATYPE_STRING));
}

TEST(ValueConversion, findsTheConstantOfAFieldsValue) {
    const Fixture texts(ZRKAPI_DATATYPE_ENUMERATION), numbers(ZRKAPI_DATATYPE_ENUMERATION, ZRKAPI_DATATYPE_INT32);
    const struct {
        const Fixture& fixture;
        Value value;
        const char* text;
    } cases[] = {{texts, true, "SELL"},         {texts, '\1', "SELL"}, {texts, 2.7, "SHORT"},
                 {texts, -1, refused},          {texts, 3, refused},   {texts, std::string("BUY"), refused},
                 {texts, at("10:30"), refused}, {numbers, 2, "BUY"},   {numbers, int64_t{2}, refused},
                 {numbers, 2.0F, refused}};
    for (const auto& row : cases) {
        Value value = row.value;
        EXPECT_EQ(ValueConversion::decode(&value, row.fixture.element) ? textOf(value) : refused, row.text)
            << textOf(row.value);
    }
}
