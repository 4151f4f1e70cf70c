#include "zrkapi_mockelement.h"
#include "zrkapi_testutil.h"

using namespace Tarnwell;
using testing::_;
using testing::DoAll;
using testing::FieldsAre;
using testing::Return;
using testing::SetArgPointee;
using testing::StrEq;
using testing::VariantWith;

namespace {

constexpr zrkapi_HighPrecisionDatetime noon{{ZRKAPI_DATETIME_TIME, 12, 0, 0, 0, 0, 0, 0, 0}, 7};

}  // namespace

TEST(Element, answersWithWhatItIs) {
    MockElement element("quote");
    EXPECT_EQ(zrkapi_Element_name(&element), Name("quote"));
    EXPECT_STREQ(zrkapi_Element_nameString(&element), "quote");
    EXPECT_EQ(zrkapi_Element_definition(&element), &element.field);
    EXPECT_EQ(zrkapi_Element_datatype(&element), ZRKAPI_DATATYPE_SEQUENCE);
    EXPECT_EQ(zrkapi_Element_isComplexType(&element), 1);
    ON_CALL(element, isArray).WillByDefault(Return(true));
    EXPECT_EQ(zrkapi_Element_isComplexType(&element), 0);
    EXPECT_EQ(zrkapi_Element_datatype(nullptr), 0);
    EXPECT_EQ(zrkapi_Element_nameString(nullptr), nullptr);
}

TEST(Element, handsOutConvertedValues) {
    MockElement element("quote");
    const ConstantImpl constant(Name("BUY"), "", 1);
    const auto expect = [&](int datatype, Value value) {
        EXPECT_CALL(element, getValue(_, datatype, 3)).WillOnce(DoAll(SetArgPointee<0>(value), Return(0)));
    };
    int number = 0;
    expect(ZRKAPI_DATATYPE_BOOL, true);
    EXPECT_EQ(zrkapi_Element_getValueAsBool(&element, &number, 3), 0);
    EXPECT_EQ(number, 1);
    long long longNumber = 0;
    expect(ZRKAPI_DATATYPE_INT64, int64_t{1} << 40);
    EXPECT_EQ(zrkapi_Element_getValueAsInt64(&element, &longNumber, 3), 0);
    EXPECT_EQ(longNumber, 1ll << 40);
    zrkapi_Datetime time{};
    expect(ZRKAPI_DATATYPE_DATETIME, noon);
    EXPECT_EQ(zrkapi_Element_getValueAsDatetime(&element, &time, 3), 0);
    EXPECT_EQ(time.hours, 12);
    zrkapi_Name* name = nullptr;
    expect(ZRKAPI_DATATYPE_ENUMERATION, &constant);
    EXPECT_EQ(zrkapi_Element_getValueAsName(&element, &name, 3), 0);
    EXPECT_EQ(name, Name("BUY"));

    EXPECT_CALL(element, getValue(_, ZRKAPI_DATATYPE_INT32, 0))
        .WillOnce(DoAll(SetArgPointee<0>(5), Return(ZRKAPI_ERROR_INVALID_CONVERSION)));
    EXPECT_EQ(zrkapi_Element_getValueAsInt32(&element, &number, 0), ZRKAPI_ERROR_INVALID_CONVERSION);
    EXPECT_EQ(number, 1);
    EXPECT_TRUE(failsWith(zrkapi_Element_getValueAsInt32(&element, nullptr, 0), 0x20002, "Null value"));
}

TEST(Element, takesValuesOfEveryKind) {
    MockWritableElement element("quote");
    testing::InSequence sequence;
    EXPECT_CALL(element, setValue(VariantWith<bool>(true), 0));
    EXPECT_EQ(zrkapi_Element_setValueBool(&element, 2, 0), 0);
    EXPECT_CALL(element, setValue(VariantWith<int64_t>(-1), 7));
    EXPECT_EQ(zrkapi_Element_setValueInt64(&element, -1, 7), 0);
    EXPECT_CALL(element, setValue(VariantWith<std::string>("text"), ZRKAPI_ELEMENT_INDEX_END));
    EXPECT_EQ(zrkapi_Element_setValueString(&element, "text", SIZE_MAX), 0);
    EXPECT_CALL(element, setValue(VariantWith<Name>(Name("BUY")), 0)).WillOnce(Return(5));
    EXPECT_EQ(zrkapi_Element_setValueFromName(&element, Name("BUY"), 0), 5);
    EXPECT_CALL(element, setValue(VariantWith<zrkapi_HighPrecisionDatetime>(FieldsAre(_, 0)), 0));
    EXPECT_EQ(zrkapi_Element_setValueDatetime(&element, &noon.datetime, 0), 0);
    EXPECT_CALL(element, setElement(Name("a"), VariantWith<zrkapi_HighPrecisionDatetime>(FieldsAre(_, 7))));
    EXPECT_EQ(zrkapi_Element_setElementHighPrecisionDatetime(&element, "b", Name("a"), &noon), 0);
    EXPECT_CALL(element, setElement(Name("a"), VariantWith<double>(1.5)));
    EXPECT_EQ(zrkapi_Element_setElementFloat64(&element, "a", nullptr, 1.5), 0);

    EXPECT_TRUE(failsWith(zrkapi_Element_setValueString(&element, nullptr, 0), 0x20002, "Null value"));
    EXPECT_TRUE(failsWith(zrkapi_Element_setValueFromElement(&element, &element, 0), 0x4000C,
                          "Cannot convert an Element to any existing type."));
    EXPECT_TRUE(failsWith(zrkapi_Element_setElementFromField(&element, "a", nullptr, &element), 0x4000C,
                          "Cannot convert an Element to any existing type."));
}

TEST(Element, refusesToBeWrittenInAFixedOrder) {
    MockElement readOnly("quote"), other("quote");
    MockWritableElement writable("quote");
    ON_CALL(readOnly, isReadOnly).WillByDefault(Return(true));
    const char* const noName = "Either 'name' or 'nameString' must contain non empty string.";
    const char* const unknown = "a word that no schema has";
    zrkapi_Element* result = nullptr;
    EXPECT_TRUE(failsWith(zrkapi_Element_setValueInt32(nullptr, 1, 0), 0x20002, "Null element"));
    EXPECT_TRUE(failsWith(zrkapi_Element_setValueInt32(&readOnly, 1, 0), 3,
                          "Attempt to set value on readonly element 'quote'"));
    EXPECT_TRUE(failsWith(zrkapi_Element_setValueInt32(&other, 1, 0), 0x20002,
                          "setValue called with constant element not set as readonly."));

    EXPECT_TRUE(failsWith(zrkapi_Element_setElementInt32(&readOnly, nullptr, nullptr, 1), 0x20002, noName));
    EXPECT_TRUE(failsWith(zrkapi_Element_setElementInt32(&readOnly, unknown, nullptr, 1), 3,
                          "Attempt to set value on readonly element 'quote'"));
    EXPECT_TRUE(failsWith(zrkapi_Element_setElementInt32(&other, unknown, nullptr, 1), 0x20002,
                          "setElement called with constant element not set as readonly."));
    EXPECT_TRUE(failsWith(zrkapi_Element_setElementInt32(&writable, unknown, nullptr, 1), 0x6000D,
                          "Sub-element 'a word that no schema has' does not exist."));

    EXPECT_TRUE(failsWith(zrkapi_Element_setChoice(&readOnly, &result, nullptr, nullptr, 0), 3,
                          "Attempt to set choice on readonly element 'quote'"));
    EXPECT_TRUE(failsWith(zrkapi_Element_setChoice(&other, &result, nullptr, nullptr, 0), 0x20002, noName));
    EXPECT_TRUE(failsWith(zrkapi_Element_setChoice(&other, &result, unknown, nullptr, 0), 0x20002,
                          "setChoice called with constant element not set as readonly."));
    EXPECT_TRUE(failsWith(zrkapi_Element_setChoice(&writable, &result, unknown, nullptr, 0), 0x6000D,
                          "Sub-element 'a word that no schema has' does not exist."));

    EXPECT_TRUE(failsWith(zrkapi_Element_appendElement(&readOnly, &result), 3,
                          "Attempt to set append element on readonly element 'quote'"));
    EXPECT_TRUE(failsWith(zrkapi_Element_appendElement(&other, &result), 0x20002,
                          "appendElement called with constant element not set as readonly."));

    EXPECT_TRUE(failsWith(zrkapi_Element_getElement(&readOnly, &result, nullptr, nullptr), 0x20002, noName));
    EXPECT_TRUE(failsWith(zrkapi_Element_getElement(&other, &result, "a", nullptr), 0x20002,
                          "getElement called with constant element not set as readonly."));
    EXPECT_EQ(result, nullptr);
}

TEST(Element, makesElementsOnlyWhereItMayBeWritten) {
    MockElement price("price");
    MockWritableElement element("quote");
    zrkapi_Element* result = nullptr;
    EXPECT_CALL(element, getOrMakeElement(_, Name("price"))).WillOnce(DoAll(SetArgPointee<0>(&price), Return(0)));
    EXPECT_EQ(zrkapi_Element_getElement(&element, &result, "other", Name("price")), 0);
    EXPECT_EQ(result, &price);

    ON_CALL(element, isReadOnly).WillByDefault(Return(true));
    EXPECT_CALL(element, getElement(_, testing::Matcher<const char*>(StrEq("price"))))
        .WillOnce(Return(ZRKAPI_ERROR_ITEM_NOT_FOUND));
    EXPECT_EQ(zrkapi_Element_getElement(&element, &result, "price", nullptr), ZRKAPI_ERROR_ITEM_NOT_FOUND);
}

TEST(Element, tellsWhetherItHasAnElement) {
    MockElement price("price");
    MockWritableElement element("quote");
    ON_CALL(element, findElement(Name("price"))).WillByDefault(Return(&price));
    ON_CALL(price, isNull).WillByDefault(Return(true));
    EXPECT_EQ(zrkapi_Element_hasElement(&element, "price", nullptr), 1);
    EXPECT_EQ(zrkapi_Element_hasElementEx(&element, "price", nullptr, 1, 0), 0);
    EXPECT_EQ(zrkapi_Element_hasElement(&element, "price", Name("side")), 0);
    EXPECT_EQ(zrkapi_Element_hasElement(&element, nullptr, nullptr), 0);

    EXPECT_CALL(element, getElementAt(_, 0)).WillOnce(DoAll(SetArgPointee<0>(&price), Return(0)));
    EXPECT_EQ(zrkapi_Element_isNullValue(&element, 0), 1);
    EXPECT_CALL(element, getElementAt(_, 1)).WillOnce(Return(ZRKAPI_ERROR_INDEX_OUT_OF_RANGE));
    EXPECT_TRUE(
        failsWith(zrkapi_Element_isNullValue(&element, 1), 0x6000D, "Sub-element at position 1 could not be found."));
}

TEST(Element, printsThroughTheWriter) {
    MockElement element("quote");
    EXPECT_CALL(element, print(_, 2, 4)).WillOnce([](std::ostream& stream, int, int) { stream << "quote = {}"; });
    EXPECT_EQ(printed(zrkapi_Element_print, &element, 2, 4), "quote = {}");
}
