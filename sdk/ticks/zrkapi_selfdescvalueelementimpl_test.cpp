#include "zrkapi_selfdescvalueelementimpl.h"

#include <latch>
#include <thread>

#include "qutl_testobserver.h"
#include "zrkapi_testschema.h"
#include "zrkapi_testutil.h"

using namespace Tarnwell;
using namespace std::string_literals;
using Wire = apimsg::SelfDescDataType;

namespace {

template <class Integer>
std::string bigEndian(std::type_identity_t<Integer> number) {
    std::string octets(sizeof number, '\0');
    qors::storeBigEndian<Integer>(octets.data(), number);
    return octets;
}

// A field, and an element named price over it.
struct Field {
    Field(int wireType, const std::string& data, int datatype, bool isNull = false)
        : octets(header(wireType, data.size(), isNull) + data),
          definition({.name = Name("price"),
                      .type = datatype == ZRKAPI_DATATYPE_ENUMERATION ? schema.enumeration() : schema.type(datatype)}) {
    }

    static std::string header(int wireType, size_t size, bool isNull) {
        const auto word = [](size_t value) { return bigEndian<uint16_t>(static_cast<uint16_t>(value)); };
        return isNull ? word(wireType << 11 | 0x200 | (size + 8)) + "\0\7\0\x80\0\0"s
                      : word(wireType << 11 | (size + 4)) + "\0\7"s;
    }

    TestSchema schema;
    std::string octets;
    SchemaFieldDefImpl definition;
    SelfDescValueElementImpl element{apimsg::SelfDescField(octets.data()), definition};
};

constexpr int datatypes[] = {ZRKAPI_DATATYPE_BOOL,     ZRKAPI_DATATYPE_CHAR,        ZRKAPI_DATATYPE_INT32,
                             ZRKAPI_DATATYPE_INT64,    ZRKAPI_DATATYPE_FLOAT32,     ZRKAPI_DATATYPE_FLOAT64,
                             ZRKAPI_DATATYPE_DATETIME, ZRKAPI_DATATYPE_ENUMERATION, ZRKAPI_DATATYPE_STRING};

std::string textOf(const IElement& element) {
    const char* text = nullptr;
    return element.getValueAsString(&text, 0) == 0 ? text : "-";
}

}  // namespace

TEST(SelfDescValueElementImpl, convertsEveryWireTypeToEveryDataType) {
    const struct {
        int wireType;
        std::string data;
        const char* texts[std::size(datatypes)];
    } cases[] = {
        {Wire::e_CHAR, "y", {"true", "y", "121", "121", "121.000000", "121.000000", "-", "-", "y"}},
        {Wire::e_UCHAR, "\xC8", {"-", "\xC8", "-56", "-56", "-56.000000", "-56.000000", "-", "-", "\xC8"}},
        {Wire::e_SHORT, "\0\1"s, {"-", "-", "1", "1", "1.000000", "1.000000", "-", "SELL", "1"}},
        {Wire::e_USHORT, "\xFF\xFF", {"-", "-", "65535", "65535", "65535.000000", "65535.000000", "-", "-", "65535"}},
        {Wire::e_LONG, "\0\0\0\2"s, {"-", "-", "2", "2", "2.000000", "2.000000", "-", "SHORT", "2"}},
        {Wire::e_ULONG, "\x80\0\0\0"s, {"-", "-", "-", "2147483648", "-", "2147483648.000000", "-", "-", "2147483648"}},
        {Wire::e_IEEE_FLOAT, "\x3F\xC0\0\0"s, {"-", "-", "1", "1", "1.500000", "1.500000", "-", "SELL", "1.500000"}},
        {Wire::e_IEEE_DOUBLE, "\x40\4\0\0\0\0\0\0"s, {"-", "-", "2", "2", "-", "2.500000", "-", "SHORT", "2.500000"}},
        {Wire::e_DATE, bigEndian<int>(20240229), {"-", "-", "-", "-", "-", "-", "2024-02-29", "-", "2024-02-29"}},
        {Wire::e_TIME, bigEndian<int>(86399), {"-", "-", "-", "-", "-", "-", "23:59:59", "-", "23:59:59"}},
        {Wire::e_DATETIME, bigEndian<int>(3600), {"-", "-", "-", "-", "-", "-", "01:00:00", "-", "01:00:00"}},
        {Wire::e_STRING, "12", {"-", "1", "12", "12", "12.000000", "12.000000", "12", "-", "12"}},
        {Wire::e_COMPLEXTTYPE, "\0\0\0\2"s, {"-", "-", "-", "-", "-", "-", "-", "-", "-"}},
        {Wire::e_BOOLEAN, "\2", {"true", "-", "-", "-", "-", "-", "-", "SELL", "true"}},
        {Wire::e_LONG64, bigEndian<int64_t>(-1), {"-", "-", "-1", "-1", "-", "-1.000000", "-", "-", "-1"}},
        {Wire::e_ULONG64, bigEndian<int64_t>(1), {"-", "-", "1", "1", "-", "1.000000", "-", "SELL", "1"}},
        {Wire::e_DATETIME_TZ,
         "\0\0\0\0\x01\xF4\0\x3C"s,
         {"-", "-", "-", "-", "-", "-", "1970-01-01T01:00:00.500+01:00", "-", "1970-01-01T01:00:00.500+01:00"}},
        {Wire::e_RAW, "\0\0\0\2"s, {"-", "-", "-", "-", "-", "-", "-", "-", "-"}},
        {Wire::e_HP_TIME,
         bigEndian<int64_t>(3'723'004'000'000'005),
         {"-", "-", "-", "-", "-", "-", "01:02:03.004000000005", "-", "01:02:03.004000000005"}},
        {Wire::e_COMPRESSED, "\0\0\0\2"s, {"-", "-", "-", "-", "-", "-", "-", "-", "-"}},
        {Wire::e_ENCODED, "\0\0\0\2"s, {"-", "-", "-", "-", "-", "-", "-", "-", "-"}},
    };
    for (const auto& row : cases) {
        for (size_t i = 0; i < std::size(datatypes); ++i) {
            const Field field(row.wireType, row.data, datatypes[i]);
            EXPECT_EQ(textOf(field.element), row.texts[i]) << "wire type " << row.wireType << ", " << datatypes[i];
            EXPECT_EQ(field.element.isNull(), row.texts[i] == "-"s);
        }
        if (row.wireType == Wire::e_STRING || row.wireType == Wire::e_HP_TIME) continue;  // their length says more
        const auto textWith = [&](const std::string& data) {
            return textOf(Field(row.wireType, data, ZRKAPI_DATATYPE_STRING).element);
        };
        EXPECT_EQ(textWith(row.data.substr(1)), "-") << "wire type " << row.wireType;
        EXPECT_EQ(textWith(row.data + "\xFF"), textWith(row.data)) << "wire type " << row.wireType;
    }
}

TEST(SelfDescValueElementImpl, keepsThePartsOfItsDataType) {
    const std::string data = "\0\0\0\0\x01\xF4\0\x3C"s;
    EXPECT_EQ(textOf(Field(Wire::e_DATETIME_TZ, data, ZRKAPI_DATATYPE_DATE).element), "1970-01-01+01:00");
    EXPECT_EQ(textOf(Field(Wire::e_DATETIME_TZ, data, ZRKAPI_DATATYPE_TIME).element), "01:00:00.500+01:00");
    EXPECT_EQ(textOf(Field(Wire::e_STRING, "2024-01-15+01:00", ZRKAPI_DATATYPE_TIME).element), "");
    EXPECT_EQ(textOf(Field(Wire::e_STRING, "2024-01", ZRKAPI_DATATYPE_DATE).element), "");
    const Field date(Wire::e_DATE, bigEndian<int>(20240115), ZRKAPI_DATATYPE_TIME);
    Value value;
    ASSERT_EQ(date.element.getValue(&value, ZRKAPI_DATATYPE_DATETIME, 0), 0);
    const zrkapi_Datetime datetime = std::get<zrkapi_HighPrecisionDatetime>(value).datetime;
    EXPECT_EQ(datetime.parts, 0);
    EXPECT_EQ(datetime.year, 1);
}

TEST(SelfDescValueElementImpl, refusesWhatASingleValueCantGive) {
    const Field field(Wire::e_LONG, "\0\0\0\5"s, ZRKAPI_DATATYPE_INT32);
    const Field null(Wire::e_LONG, "\0\0\0\5"s, ZRKAPI_DATATYPE_INT32, true);
    const SelfDescValueElementImpl& element = field.element;
    IElement* found = nullptr;
    Value value;
    const char* text = nullptr;
    const auto refusal = [](const std::string& word) {
        return "Attempt to access value of element 'price'(type: 'Type') as '" + word + "' type.";
    };
    EXPECT_TRUE(
        failsWith(element.getElement(&found, "x"), 3, "Attempt access name 'x' on non-complex element 'price'"));
    EXPECT_TRUE(
        failsWith(element.getElementAt(&found, 0), 3, "Attempt to access sub-element on non-complex element 'price'."));
    EXPECT_TRUE(failsWith(element.getChoice(&found), 3, "Attempt to getChoice on non-choice element 'price'"));
    EXPECT_TRUE(failsWith(element.getValueAsElement(&found, 0), 0x4000C, refusal("Element")));
    EXPECT_TRUE(failsWith(element.getValue(&value, ZRKAPI_DATATYPE_BOOL, 1), 0x4000C, refusal("Bool")));
    EXPECT_TRUE(failsWith(element.getValue(&value, ZRKAPI_DATATYPE_INT32, 1), 0x20002,
                          "Attempt to access non-zero index '1' on scalar element 'price'"));
    EXPECT_TRUE(failsWith(null.element.getValue(&value, ZRKAPI_DATATYPE_INT32, 0), 0x5000B,
                          "Attempt to access an empty scalar element 'price'"));
    EXPECT_EQ(printed(zrkapi_Element_print, const_cast<SelfDescValueElementImpl*>(&null.element), 2, 4),
              "        price = \n");

    const Field bytes(Wire::e_RAW, "\0\0\0\5"s, ZRKAPI_DATATYPE_BYTEARRAY);
    EXPECT_EQ(bytes.element.getValueAsString(&text, 0), 0);
    EXPECT_STREQ(text, "");
}

TEST(SelfDescValueElementImpl, leavesTheLastErrorAloneWhenItIsNull) {
    const Field field(Wire::e_DATE, bigEndian<int>(20240115), ZRKAPI_DATATYPE_INT32);
    zrkapi_Element_getValueAsInt32(nullptr, nullptr, 0);
    EXPECT_TRUE(field.element.isNull());
    EXPECT_STREQ(zrkapi_getLastErrorDescription(ZRKAPI_ERROR_ILLEGAL_ARG), "Null element");
}

using SelfDescValueElementLog = qutl::LoggerManagerTest;

TEST_F(SelfDescValueElementLog, hasOneLineForEachReadOfABadField) {
    manager.categories().setAllThresholdLevels({.pass = qutl::Severity::WARN});
    EXPECT_EQ(textOf(Field(Wire::e_LONG, "\0\1"s, ZRKAPI_DATATYPE_INT32).element), "-");
    EXPECT_EQ(observer->takeLines(),
              std::vector{"WARN SelfDescValueElementImpl Not enough data for field (type 4); received 2 bytes "
                          "{ FieldId=7 } "s});
}

TEST(SelfDescValueElementImpl, givesManyThreadsTheSameText) {
    for (const std::string& data : {"abcd"s, "abc\0"s}) {
        const Field field(Wire::e_STRING, data, ZRKAPI_DATATYPE_STRING);
        const char* texts[4]{};
        std::latch start(4);
        std::vector<std::jthread> threads;
        for (const char*& text : texts) {
            threads.emplace_back([&] {
                start.arrive_and_wait();
                EXPECT_EQ(field.element.getValueAsString(&text, 0), 0);
            });
        }
        threads.clear();
        EXPECT_STREQ(texts[0], data.c_str());
        for (const char* text : texts) EXPECT_EQ(text, texts[0]);
    }
}
