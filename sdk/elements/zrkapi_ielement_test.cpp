#include "zrkapi_fieldimpl.h"
#include "zrkapi_mockelement.h"
#include "zrkapi_testschema.h"
#include "zrkapi_testutil.h"

using namespace Tarnwell;
using testing::_;
using testing::DoAll;
using testing::Return;
using testing::SetArgPointee;

namespace {

constexpr zrkapi_HighPrecisionDatetime noon{{ZRKAPI_DATETIME_TIME, 12, 0, 0, 0, 0, 0, 0, 0}, 7};

// An element that programs may write: a value for every setter.
struct Quote {
    TestSchema schema;
    SchemaFieldDefImpl definition{
        {.name = Name("quote"),
         .type = schema.sequence({
             {.name = Name("isOpen"), .type = schema.type(ZRKAPI_DATATYPE_BOOL)},
             {.name = Name("grade"), .type = schema.type(ZRKAPI_DATATYPE_CHAR)},
             {.name = Name("size"), .type = schema.type(ZRKAPI_DATATYPE_INT32)},
             {.name = Name("volume"), .type = schema.type(ZRKAPI_DATATYPE_INT64)},
             {.name = Name("yield"), .type = schema.type(ZRKAPI_DATATYPE_FLOAT32)},
             {.name = Name("price"), .type = schema.type(ZRKAPI_DATATYPE_FLOAT64)},
             {.name = Name("text"), .type = schema.type(ZRKAPI_DATATYPE_STRING)},
             {.name = Name("time"), .type = schema.type(ZRKAPI_DATATYPE_DATETIME)},
             {.name = Name("side"), .type = schema.enumeration()},
             {.name = Name("sizes"), .type = schema.type(ZRKAPI_DATATYPE_INT32), .maxValues = unbounded},
         })}};
    FieldImpl element{definition};
};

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
    float real = 0;
    expect(ZRKAPI_DATATYPE_FLOAT32, 0.5F);
    EXPECT_EQ(zrkapi_Element_getValueAsFloat32(&element, &real, 3), 0);
    EXPECT_EQ(real, 0.5F);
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
    Quote quote;
    FieldImpl* const element = &quote.element;
    EXPECT_EQ(zrkapi_Element_setElementBool(element, "isOpen", nullptr, 2), 0);
    EXPECT_EQ(zrkapi_Element_setElementChar(element, "grade", nullptr, 'b'), 0);
    EXPECT_EQ(zrkapi_Element_setElementInt32(element, "size", nullptr, -1), 0);
    EXPECT_EQ(zrkapi_Element_setElementInt64(element, "volume", nullptr, 1ll << 40), 0);
    EXPECT_EQ(zrkapi_Element_setElementFloat32(element, "yield", nullptr, 0.5F), 0);
    EXPECT_EQ(zrkapi_Element_setElementFloat64(element, "text", Name("price"), 1.5), 0);
    EXPECT_EQ(zrkapi_Element_setElementString(element, "text", nullptr, "old"), 0);
    EXPECT_EQ(zrkapi_Element_setElementString(element, "text", nullptr, "new"), 0);
    EXPECT_EQ(zrkapi_Element_setElementHighPrecisionDatetime(element, "time", nullptr, &noon), 0);
    EXPECT_EQ(zrkapi_Element_setElementFromName(element, "side", nullptr, Name("SELL")), 0);
    EXPECT_EQ(printed(zrkapi_Element_print, element, 0, -1),
              "quote = { isOpen = true grade = 'b' size = -1 volume = 1099511627776 yield = 0.500000 price = 1.500000 "
              "text = \"new\" time = 12:00:00 side = SELL }");

    const auto get = [&](const char* name) {
        zrkapi_Element* found = nullptr;
        EXPECT_EQ(zrkapi_Element_getElement(element, &found, name, nullptr), 0);
        return found;
    };
    EXPECT_EQ(zrkapi_Element_setValueBool(get("isOpen"), 0, 0), 0);
    EXPECT_EQ(zrkapi_Element_setValueChar(get("grade"), 'c', 0), 0);
    EXPECT_EQ(zrkapi_Element_setValueInt32(get("size"), -2, 0), 0);
    EXPECT_EQ(zrkapi_Element_setValueInt64(get("volume"), 3, 0), 0);
    EXPECT_EQ(zrkapi_Element_setValueFloat32(get("yield"), 4, 0), 0);
    EXPECT_EQ(zrkapi_Element_setValueFloat64(get("price"), 5, 0), 0);
    EXPECT_EQ(zrkapi_Element_setValueString(get("text"), "newest", 0), 0);
    const auto picoseconds = [&] {
        zrkapi_HighPrecisionDatetime time{};
        EXPECT_EQ(zrkapi_Element_getValueAsHighPrecisionDatetime(get("time"), &time, 0), 0);
        return time.picoseconds;
    };
    EXPECT_EQ(picoseconds(), noon.picoseconds);
    EXPECT_EQ(zrkapi_Element_setValueDatetime(get("time"), &noon.datetime, 0), 0);
    EXPECT_EQ(picoseconds(), 0u);
    EXPECT_EQ(zrkapi_Element_setValueHighPrecisionDatetime(get("time"), &noon, 0), 0);
    EXPECT_EQ(picoseconds(), noon.picoseconds);
    EXPECT_EQ(zrkapi_Element_setElementDatetime(element, "time", nullptr, &noon.datetime), 0);
    EXPECT_EQ(picoseconds(), 0u);
    EXPECT_EQ(zrkapi_Element_setValueFromName(get("side"), Name("BUY"), 0), 0);
    EXPECT_EQ(zrkapi_Element_setValueInt32(get("sizes"), 6, ZRKAPI_ELEMENT_INDEX_END), 0);
    EXPECT_EQ(zrkapi_Element_setValueInt32(get("sizes"), 7, SIZE_MAX), 0);
    EXPECT_EQ(printed(zrkapi_Element_print, element, 0, -1),
              "quote = { isOpen = false grade = 'c' size = -2 volume = 3 yield = 4.000000 price = 5.000000 "
              "text = \"newest\" time = 12:00:00 side = BUY sizes[] = { 6 7 } }");

    EXPECT_TRUE(failsWith(zrkapi_Element_setValueString(element, nullptr, 0), 0x20002, "Null value"));
    EXPECT_TRUE(failsWith(zrkapi_Element_setValueFromElement(element, element, 0), 0x4000C,
                          "Cannot convert an Element to any existing type."));
    EXPECT_TRUE(failsWith(zrkapi_Element_setElementFromField(element, "a", nullptr, element), 0x4000C,
                          "Cannot convert an Element to any existing type."));
}

TEST(Element, refusesToBeWrittenInAFixedOrder) {
    MockElement readOnly("quote"), other("quote");
    Quote quote;
    FieldImpl& writable = quote.element;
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
    Quote quote;
    zrkapi_Element *price = nullptr, *result = nullptr;
    EXPECT_EQ(zrkapi_Element_hasElement(&quote.element, "price", nullptr), 0);
    EXPECT_EQ(zrkapi_Element_getElement(&quote.element, &price, "other", Name("price")), 0);
    EXPECT_EQ(zrkapi_Element_getElement(&quote.element, &result, "price", nullptr), 0);
    EXPECT_EQ(result, price);
    EXPECT_EQ(zrkapi_Element_hasElement(&quote.element, "price", nullptr), 1);
    EXPECT_EQ(zrkapi_Element_hasElementEx(&quote.element, "price", nullptr, 1, 0), 0);

    FieldImpl readOnly(quote.definition, true);
    EXPECT_EQ(zrkapi_Element_isReadOnly(&quote.element), 0);
    EXPECT_EQ(zrkapi_Element_isReadOnly(&readOnly), 1);
    EXPECT_TRUE(failsWith(zrkapi_Element_getElement(&readOnly, &result, "price", nullptr), 0x6000D,
                          "Attempt to access unavailable sub-element 'price' of element 'quote'."));
    EXPECT_EQ(zrkapi_Element_numElements(&readOnly), 0u);
}

TEST(Element, handsOutWhatAChoiceHasSelected) {
    TestSchema schema;
    SchemaFieldDefImpl definition{
        {.name = Name("content"),
         .type = schema.choice({{.name = Name("number"), .type = schema.type(ZRKAPI_DATATYPE_INT32)},
                                {.name = Name("text"), .type = schema.type(ZRKAPI_DATATYPE_STRING)}})}};
    FieldImpl choice(definition);
    zrkapi_Element *selected = nullptr, *found = nullptr;
    EXPECT_TRUE(failsWith(zrkapi_Element_getChoice(&choice, &found), 0x5000B, "Index '0' out of bounds."));
    EXPECT_EQ(found, nullptr);
    EXPECT_EQ(zrkapi_Element_setChoice(&choice, &selected, "text", nullptr, 0), 0);
    EXPECT_EQ(zrkapi_Element_getChoice(&choice, &found), 0);
    EXPECT_EQ(found, selected);
    EXPECT_STREQ(zrkapi_Element_nameString(found), "text");
}

TEST(Element, tellsWhetherItHasAnElement) {
    MockElement price("price");
    MockElement element("quote");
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
