// How the bytes of a tick become elements: by the parser, and by the navigator.
#include "zrkapi_subscriptioneventparser.h"

#include <gmock/gmock.h>

#include <latch>
#include <thread>

#include "qutl_testobserver.h"
#include "zrkapi_testschema.h"
#include "zrkapi_testticks.h"
#include "zrkapi_testutil.h"
#include "zrkapi_throttlestrategypertick.h"
#include "zrkapi_unorderedindexedselfdescnavigatorelementimpl.h"
#include "zrkapi_valueconversion.h"

using namespace Tarnwell;
using namespace Tarnwell::apimsg;
using testing::ElementsAre;
using Navigator = UnorderedIndexedSelfDescNavigatorElementImpl;
using Wire = SelfDescDataType;

namespace {

int64_t s_nowMs = INT64_MAX / 2;  // later than any time of the real clock, which other tests have run on

class Filling : public qutl::LoggerManagerTest {
protected:
    Filling() {
        manager.categories().setAllThresholdLevels({.pass = qutl::Severity::DEBUG});
        ThrottleStrategyPerTick::setClock([] { return s_nowMs; });
        s_nowMs += 60'001;
        observer->takeLines();
    }
    ~Filling() override { ThrottleStrategyPerTick::setClock(nullptr); }

    std::string parsed(const std::string& bytes, int64_t eventId = 1) {
        message = make<MessageImpl>();
        SubscriptionEventParser::parse(message.get(), *service->findEventDefinition(eventId)->element,
                                       SubscriptionDataEvent(bytes.data()));
        return TestTicks::print(*message);
    }

    // Without the count of the throttle.
    std::vector<std::string> lines() {
        std::vector<std::string> taken = observer->takeLines();
        for (std::string& line : taken) line = line.substr(0, line.find("Events skipped"));
        return taken;
    }

    const Ref<ServiceImpl> service = TestTicks::createService();
    SchemaFieldDefImpl& tick = *service->findEventDefinition(int64_t{1})->element;
    Ref<MessageImpl> message;
    Navigator navigator;
};

std::string field(int id, int wireType, const std::string& words, bool isNull = false) {
    SelfDescEventFormatter builder;
    builder.appendField(id, wireType, fromWords(words), isNull);
    return std::string(builder.body());
}

std::string selfDescribing(const std::string& fields) { return bytesOf(GeneralEventFormatter({}, fields)); }

}  // namespace

TEST_F(Filling, givesTheSameValuesByBothRoads) {
    using enum TestTicks::FieldId;
    const struct {
        std::string field;
        const char* text;
    } cases[] = {
        {field(CHAR, Wire::e_CHAR, "41"), "char = 'A'"},
        {field(CHAR, Wire::e_UCHAR, ""), "char = "},
        {field(BOOL, Wire::e_BOOLEAN, "02"), "bool = true"},
        {field(INT32, Wire::e_SHORT, "FFFE"), "int32 = -2"},
        {field(INT32, Wire::e_USHORT, "FFFE"), "int32 = 65534"},
        {field(INT32, Wire::e_LONG, "FFFFFFFF"), "int32 = -1"},
        {field(INT32, Wire::e_LONG, "00000001 00000002"), "int32 = 1"},
        {field(INT32, Wire::e_LONG, ""), "int32 = "},
        {field(INT32, Wire::e_LONG, "00000001", true), "int32 = "},
        {field(INT32, Wire::e_ULONG, "FFFFFFFF"), "int32 = "},
        {field(INT64, Wire::e_ULONG, "FFFFFFFF"), "int64 = 4294967295"},
        {field(INT64, Wire::e_LONG64, "FFFFFFFF FFFFFFFE"), "int64 = -2"},
        {field(INT64, Wire::e_ULONG64, "80000000 00000000"), "int64 = "},
        {field(FLOAT32, Wire::e_IEEE_FLOAT, "3FC00000"), "float32 = 1.500000"},
        {field(FLOAT64, Wire::e_IEEE_DOUBLE, "3FF80000 00000000"), "float64 = 1.500000"},
        {field(FLOAT64, Wire::e_IEEE_DOUBLE, "3FF80000"), "float64 = "},
        {field(STRING, Wire::e_STRING, "61626364"), "string = \"abcd\""},
        {field(STRING, Wire::e_STRING, "61006364"), "string = \"a\""},
        {field(STRING, Wire::e_RAW, "61626364"), "string = "},
        {field(DATETIME, Wire::e_DATE, "0134D765"), "datetime = 2024-02-29"},
        {field(DATETIME, Wire::e_TIME, "0001517F"), "datetime = 23:59:59"},
        {field(DATETIME, Wire::e_DATETIME_TZ, "00000000 0005003C"), "datetime = 1970-01-01T01:00:00.005+01:00"},
        {field(DATETIME, Wire::e_HP_TIME, "00000002"), "datetime = 00:00:00.002"},
        {field(DATETIME, Wire::e_STRING, "31303A33 30207064"), "datetime = 10:30"},  // "10:30 pm"
        {field(TIME, Wire::e_DATE, "0134D765"), "time = "},
        {field(SIDE, Wire::e_IEEE_FLOAT, "3FC00000"), "side = SELL"},
        {field(SIDE, Wire::e_IEEE_FLOAT, "7FC00000"), "side = "},
        {field(SIDE, Wire::e_STRING, "62"), "side = "},
    };
    for (const auto& row : cases) {
        const std::string expected = std::string("Tick = { ") + row.text + " }";
        EXPECT_EQ(parsed(selfDescribing(row.field)), expected);
        navigator.fill(tick, row.field);
        EXPECT_EQ(TestTicks::print(navigator), expected);

        IElement *decoded = nullptr, *navigated = nullptr;
        ASSERT_TRUE(message->elements->getElementAt(&decoded, 0) == 0 && navigator.getElementAt(&navigated, 0) == 0);
        EXPECT_EQ(navigated->isNull(), decoded->isNull()) << row.text;
        if (decoded->datatype() < ZRKAPI_DATATYPE_INT32 || decoded->datatype() > ZRKAPI_DATATYPE_FLOAT64) continue;
        const auto readsAlike = [&](auto fromBytes) {
            auto fromTree = fromBytes;
            EXPECT_EQ(navigated->getNumber(&fromBytes, 0), decoded->getNumber(&fromTree, 0)) << row.text;
            EXPECT_EQ(fromBytes, fromTree) << row.text;
            EXPECT_NE(navigated->getNumber(&fromBytes, 1), 0) << row.text;
        };
        readsAlike(0), readsAlike(0LL), readsAlike(0.0f), readsAlike(0.0);
    }
}

TEST_F(Filling, readsEachFormat) {
    const struct {
        const char* words;
        const char* text;
        const char* privateData = "";
    } cases[] = {
        {"10060001 3FC00000 00000002", " float64 = 1.500000 int32 = 2 datetime = 00:00:09"},
        {"11070001 00000001 3FC00000 00000002", " float64 = 1.500000 int32 = 2 datetime = 00:00:09"},
        {"10050001 3FC00000", " float64 = 1.500000 datetime = 00:00:09"},
        {"10040001", " datetime = 00:00:09"},
        {"20080001 3FC00000 00000002 20080003 00000004", " float64 = 1.500000 int32 = 4 datetime = 00:00:09"},
        {"50070001 3FF80000 00000000 00000002", ""},
        {"60090001 3FF80000 00000000 00000002 20080003 00000004", ""},
        {"30060001 02300383 01070000", " int32 = 7"},
        {"30090001 8200000C 30038301 07000000 68080001 01000000", " int32 = 7 bool = true"},
        {"30090001 8200000C 3005AA03 02010700 0208000A 00800000", " levels[] = { 7 }"},  // null leaves an array
        {"30090001 82000010 30088901 05830107 00000000", " side =  int32 = 7"},  // a constant that the schema lacks
        {"30080001 85000008 61626364 20080003 00000004", " int32 = 4", "abcd"},
        {"30070001 82000004 20080003 00000004", " int32 = 4"},
        {"30070001 85000010 20080003 00000004", ""},
    };
    for (const auto& row : cases) {
        const std::string bytes = eventFromWords(row.words);
        EXPECT_EQ(parsed(bytes), std::string("Tick = {") + row.text + " }");
        EXPECT_EQ(std::string(message->privateData.begin(), message->privateData.end()), row.privateData);
        EXPECT_TRUE(message->elements->isReadOnly());
    }
    EXPECT_EQ(parsed(bytesOf(GeneralEventFormatter({1, 1, 90'000, SubscriptionDataEvent::CLASSIC}, ""))),
              "Tick = { datetime = 01:00:00 }");
}

TEST_F(Filling, logsEachKindOfFaultOnceAMinute) {
    const std::string fields = field(99, Wire::e_LONG, "") + field(TestTicks::INT32, Wire::e_SHORT, "0001") +
                               field(TestTicks::DATETIME, Wire::e_HP_TIME, "05265C01") +
                               field(TestTicks::DATETIME, Wire::e_DATE, "00000001 00000000") +
                               field(TestTicks::SIDE, Wire::e_LONG, "00000002");
    for (int i = 0; i < 3; ++i) {
        parsed(selfDescribing(fields));
        parsed(eventFromWords("10060002 3FC00000 00000002"), 2);
        for (const char* words : {"30040001", "30050001 03000000", "30050001 02FF0000"}) parsed(eventFromWords(words));
        navigator.fill(tick, fields);
    }
    const std::string parser = " SubscriptionEventParser ", context = " { FieldName=datetime ParentField=Tick } ";
    EXPECT_THAT(
        lines(),
        ElementsAre(
            "DEBUG" + parser + "Failed to create subfield with id99",
            "INFO" + parser + "Too much data for field (type 2); received 4 bytes { FieldId=3 } ",
            "WARN" + parser + "Invalid hp time wire value: 86400001000000000 (24:00:00.1000000000)" + context,
            "WARN" + parser + "Invalid date wire value: 1" + context,
            "ERROR SetFieldValue Enumeration type could not be found.", "ERROR" + parser + "Failed to map value field",
            "ERROR" + parser + "Failed to map clasic tick value.", "ERROR" + parser + "Failed to map time field",
            "ERROR" + parser +
                "The event received is not schema based. Go ahead and process self describing event field part.",
            "ERROR" + parser +
                "Received unsupported encoding type for SCHEMA_BASED subscription event. { EncodingType=3 } ",
            testing::StartsWith("ERROR" + parser +
                                "Decoding failed for schema based tick { Ret=2 Reason=ERROR: Expected UNIVERSAL tag "
                                "class\n within  depth=1 "),
            "DEBUG UnorderedIndexedSelfDescNavigatorElementImpl Schema definition for 'Tick' does not contain field "
            "with id '99'"));
}

TEST_F(Filling, throttleCountsWhatItDoesntCompose) {
    ZRK_LOG_CATEGORY("site");
    ThrottleStrategyPerTick throttle;
    std::atomic<int> numComposed = 0;
    const auto log = [&](int severity = qutl::Severity::WARN) {
        throttle.logIfWanted(zrkLogScope, severity, [&](LogMessage& text) { text << "Bad.", ++numComposed; });
    };
    log();
    for (int i = 0; i < 6; ++i) s_nowMs += 10'000, log();
    log(qutl::Severity::TRACE);
    ++s_nowMs;
    log();
    EXPECT_EQ(numComposed, 2);
    EXPECT_THAT(observer->takeLines(), ElementsAre("WARN site Bad.Events skipped since last log: 0",
                                                   "WARN site Bad.Events skipped since last log: 6"));

    s_nowMs += 60'001;
    std::vector<std::jthread> threads(4);
    for (std::jthread& thread : threads) thread = std::jthread([&] { log(); });
    threads.clear();
    EXPECT_EQ(observer->takeLines().size(), 1u);
}

TEST_F(Filling, navigatorKeepsTheLastFieldOfAnElementAtThePlaceOfTheFirst) {
    TestSchema schema;
    SchemaFieldDefImpl image({.name = Name("Image"), .type = schema.sequence({})});
    const auto nameOf = [](int id) { return Name("field" + std::to_string(id)); };
    for (int id = 0; id < 4000; ++id) {
        std::string error;
        const SchemaFieldProperties element{
            .name = nameOf(id), .id = id, .type = tick.type->elements()[2]->type, .alternateIds = {id + 4000}};
        ASSERT_EQ(image.type->addElement(std::make_shared<SchemaFieldDefImpl>(element), &error), 0);
    }
    for (const int count : {2, 4000, 31, 32, 33, 2}) {
        SelfDescEventFormatter builder;
        const auto idAt = [](int position) { return position * 63 % 4000; };
        for (int i = 0; i < count; ++i) builder.appendNumber(idAt(i), Wire::e_LONG, i == 0 ? -1 : i);
        builder.appendNumber(4000, Wire::e_LONG, 0);
        navigator.fill(image, builder.body());

        ASSERT_EQ(navigator.numElements(), size_t(count));
        for (int i = 0; i < count; ++i) {
            IElement* element = nullptr;
            const char* text = nullptr;
            ASSERT_TRUE(navigator.getElementAt(&element, i) == 0 && element->getValueAsString(&text, 0) == 0);
            ASSERT_EQ(text, std::to_string(i));
            ASSERT_EQ(navigator.findElement(nameOf(idAt(i))), element);
        }
        EXPECT_EQ(navigator.findElement(nameOf(idAt(3999))) != nullptr, count == 4000);
    }
}

TEST_F(Filling, navigatorReadsATickAlikeWhateverCameBefore) {
    const auto text = [](const char* words, bool isNull = false) {
        return field(TestTicks::STRING, Wire::e_STRING, words, isNull);
    };
    const auto number = [](const char* words) { return field(TestTicks::INT32, Wire::e_LONG, words); };
    const std::string ticks[] = {"",
                                 text("61626364"),
                                 text("65666768") + number("00000001"),
                                 text("61") + number("00000002") + text("62"),
                                 text("63") + number("00000003").substr(0, 4),
                                 number("00000004") + text("64"),
                                 text("65", true) + number("00000005")};
    const auto read = [&](Navigator& element, const std::string& fields) {
        element.fill(tick, fields);
        const char* value = "";
        if (const IElement* const found = element.findElement(Name("string"))) (void)found->getValueAsString(&value, 0);
        return TestTicks::print(element) + value;
    };
    for (const std::string& before : ticks) {
        for (const std::string& fields : ticks) {
            Navigator fresh;
            read(navigator, before);
            EXPECT_EQ(read(navigator, fields), read(fresh, fields));
        }
    }
}

TEST_F(Filling, navigatorGivesManyThreadsTheSameElements) {
    const std::string fields = field(99, Wire::e_LONG, "00000001") + field(TestTicks::INT32, Wire::e_LONG, "00000002") +
                               field(TestTicks::STRING, Wire::e_STRING, "61626364");
    const Name string("string");
    for (int round = 0; round < 20; ++round) {
        navigator.fill(tick, fields);
        std::latch start(4);
        std::vector<std::jthread> threads;
        for (int i = 0; i < 4; ++i) {
            threads.emplace_back([&, isNamedFirst = i % 2 == 0] {
                start.arrive_and_wait();
                const IElement* const early = isNamedFirst ? navigator.findElement(string) : nullptr;
                EXPECT_EQ(navigator.numElements(), 2u);
                IElement* element = nullptr;
                EXPECT_EQ(navigator.getElementAt(&element, 1), 0);
                EXPECT_EQ(element, isNamedFirst ? early : navigator.findElement(string));
                EXPECT_EQ(element->name(), string);
            });
        }
    }
}

TEST_F(Filling, navigatorSaysWhatItHasNot) {
    const std::string fields = field(TestTicks::INT32, Wire::e_LONG, "00000001");
    navigator.fill(tick, fields);
    zrkapi_Element* element = nullptr;
    char letter;
    EXPECT_TRUE(failsWith(zrkapi_Element_getElement(&navigator, &element, "int64", nullptr),
                          ZRKAPI_ERROR_ITEM_NOT_FOUND,
                          "Attempt to access unavailable sub-element 'int64'of element 'Tick'."));
    EXPECT_TRUE(failsWith(zrkapi_Element_getElement(&navigator, &element, "never heard of", nullptr),
                          ZRKAPI_ERROR_ITEM_NOT_FOUND, "Name 'never heard of' not a sub-element of element 'Tick'."));
    EXPECT_TRUE(failsWith(zrkapi_Element_getElementAt(&navigator, &element, 1), ZRKAPI_ERROR_INDEX_OUT_OF_RANGE,
                          "Index '1' out of bounds."));
    EXPECT_TRUE(failsWith(zrkapi_Element_getValueAsChar(&navigator, &letter, 0), ZRKAPI_ERROR_INVALID_CONVERSION,
                          "Attempt to access value of element 'Tick'(type: 'Tick') as 'bool' type."));
    EXPECT_EQ(printed(zrkapi_Element_print, &navigator, 1, 2), "  Tick = {\n    int32 = 1\n  }\n");
}
