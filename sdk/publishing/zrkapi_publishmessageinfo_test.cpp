/*
 * Checks the bytes that messages put on the wire, mostly word by word in hex, along with the text
 * that reading them back gives. Messages of type Flat hold plain fields and know no stack; those
 * of type Book nest their elements, are filled through a stack and travel as BER. begin makes an
 * event with one message, and values then arrive through set or through the typed C functions,
 * which must give the same fields. Since an element takes one value, a test that wants to set it
 * again begins a new message. FlatSchemaEncoder, which starts from a finished tree, is held to the
 * same bytes.
 */
#include <gmock/gmock.h>

#include <thread>

#include "qenbb_pooledblobbufferfactory.h"
#include "qutl_testobserver.h"
#include "zrkapi_datetimetextutil.h"
#include "zrkapi_flatschemaencoder.h"
#include "zrkapi_publishmessageinfoflat.h"
#include "zrkapi_testpublisher.h"
#include "zrkapi_testschema.h"
#include "zrkapi_testutil.h"

using namespace Tarnwell;
using testing::ElementsAre;

namespace {

// In words of four bytes.
std::string hex(std::string_view bytes) {
    std::string text;
    for (size_t i = 0; i < bytes.size(); ++i) {
        if (i && i % 4 == 0) text += ' ';
        // The mask also removes the sign bits that the shift of a negative char brings in: f5
        // gives 15 and then 5.
        for (const int shift : {4, 0}) text += "0123456789abcdef"[bytes[i] >> shift & 15];
    }
    return text;
}

// Leaves the header out, so the expected text need not repeat it for each case.
std::string bodyOf(const std::string& event) { return hex(apimsg::SubscriptionDataEvent(event.data()).body()); }

zrkapi_HighPrecisionDatetime moment(const char* text) { return DatetimeTextUtil::parse(text); }

// The offset counts only where the text has one.
zrkapi_HighPrecisionDatetime moment(const char* text, int16_t offset) {
    // Leaves alone whether the value counts as having an offset, so a test can pair an offset with
    // a text that names none.
    zrkapi_HighPrecisionDatetime value = moment(text);
    value.datetime.offset = offset;
    return value;
}

// The base class supplies observer, from which tests take the lines that were logged.
struct Messages : qutl::LoggerManagerTest {
    const Ref<ServiceImpl> service = makeTestService("//test/ticks");
    const Ref<TopicImpl> topic = makeTestTopic(service);

    TestEvent begin(const char* type) const {
        TestEvent event(service);
        // EXPECT, as begin returns a value and ASSERT would not compile here.
        EXPECT_EQ(zrkapi_EventFormatter_appendMessage(event, type, nullptr, topic.get()), 0);
        return event;
    }
    // Goes to the newest message directly, past the typed C functions, so that a test can offer an
    // element a value of the wrong kind.
    static int set(const TestEvent& event, const char* name, Value value) {
        return static_cast<PublishEventImpl&>(*event.event).messages().back()->setValue(Name(name), std::move(value));
    }
};

using FlatMessage = Messages;
using NestedMessage = Messages;
using namespace std::string_literals;

}  // namespace

TEST_F(FlatMessage, writesAFieldForEachValueAndReadsItBack) {
    // The numbers show the conversions. A double loses its fraction, so -2.9 becomes -2. A date is
    // its decimal digits: 0134b054 is 20230228. A time counts seconds: c17a is 49530, or 13:45:30,
    // and the fraction is lost. A moment counts seconds of UTC since 1970: midnight of January 2
    // at +01:00 is 86400 - 3600 = 82800, or 14370, followed by 1f4 for 500 milliseconds and 3c for
    // 60 minutes. ffffffff is the last second that fits. Hour 24 counts as 0 of the same day, and
    // an offset that the text does not name is ignored.
    const struct {
        const char* name;
        Value value;
        const char* field;
        const char* read;
    } cases[] = {
        {"bool", true, "68080011 01000000", "true"},
        {"char", 'x', "00080001 78000000", "'x'"},
        {"int32", -2, "20080005 fffffffe", "-2"},
        {"int32", -2.9, "20080005 fffffffe", "-2"},
        {"int32", 1e20, "20080005 80000000", "-2147483648"},
        {"int64", "4294967297"s, "700c1005 00000001 00000001", "4294967297"},
        {"int64", {}, "2a081005 00800000", ""},
        {"float32", 1.5f, "30080002 3fc00000", "1.500000"},
        {"float64", 1.5, "380c0003 3ff80000 00000000", "1.500000"},
        {"text", "abc"s, "58080004 61626300", "\"abc\""},
        {"text", "abcd"s, "580c0004 61626364 00000000", "\"abcd\""},
        {"date", "2023-02-28"s, "40080006 0134b054", "2023-02-28"},
        {"time", moment("2023-02-28T13:45:30.250"), "48080007 0000c17a", "13:45:30"},
        {"moment", moment("1970-01-02T00:00:00.500+01:00"), "800c0008 00014370 01f4003c",
         "1970-01-02T00:00:00.500+01:00"},
        {"moment", moment("2106-02-07T05:28:15-01:00"), "800c0008 ffffffff 0000ffc4", "2106-02-07T05:28:15.000-01:00"},
        {"moment", moment("1970-01-02T24:00:00"), "800c0008 00015180 00000000", "1970-01-02T00:00:00.000+00:00"},
        {"moment", moment("1970-01-02T00:00:00", 1440), "800c0008 00015180 00000000", "1970-01-02T00:00:00.000+00:00"},
        {"moment", moment("1066-10-14"), "40080008 00a2ac96", "1066-10-14"},
        {"side", 1, "20080009 00000001", "SELL"},
        {"side", Name("BUY"), "20080009 00000000", "BUY"},
        {"lot", "ROUND"s, "2008000a 00000064", "ROUND"},
        {"lot", "HUGE"s, "700c000a 00000001 00000001", "HUGE"},
    };
    for (const auto& [name, value, field, read] : cases) {
        // A new event for each case, because several cases set the same element.
        const TestEvent event = begin("Flat");
        EXPECT_EQ(set(event, name, value), 0) << field;
        EXPECT_EQ(bodyOf(event.encode()), field);
        EXPECT_THAT(event.read(), ElementsAre("Flat = { "s + name + " = " + read + " }"));
        // The empty value has the index 0; it is checked as a message only, not as a tree.
        if (value.index() == 0) continue;

        // A tree gives the same fields.
        apimsg::SelfDescEventFormatter fromTree;
        // 1 is the event id of Flat, so the tree has the same definition as the message above.
        FieldImpl tree(*service->findEventDefinition(1)->element);
        ASSERT_EQ(tree.setElement(Name(name), value), 0);
        FlatSchemaEncoder::encodeFields(&fromTree, tree);
        EXPECT_EQ(hex(fromTree.body()), field);
    }
}

TEST_F(FlatMessage, writesTheSameFieldsForValuesThatNeedNoConversion) {
    const TestEvent event = begin("Flat");
    // The codes are joined with |, so the result is 0 only if no call failed. Where a call gives
    // both a text and a Name, the text wins: -2 goes to int32, not int64. The bool 2 is written as
    // 1.
    ASSERT_EQ(zrkapi_EventFormatter_setValueBool(event, nullptr, Name("bool"), 2) |
                  zrkapi_EventFormatter_setValueChar(event, nullptr, Name("char"), 'x') |
                  zrkapi_EventFormatter_setValueInt32(event, "int32", Name("int64"), -2) |
                  zrkapi_EventFormatter_setValueInt64(event, nullptr, Name("int64"), 4294967297) |
                  zrkapi_EventFormatter_setValueFloat32(event, nullptr, Name("float32"), 1.5f) |
                  zrkapi_EventFormatter_setValueFloat64(event, nullptr, Name("float64"), 1.5) |
                  zrkapi_EventFormatter_setValueString(event, nullptr, Name("text"), "abcd"),
              0);
    EXPECT_EQ(bodyOf(event.encode()),
              "68080011 01000000 00080001 78000000 20080005 fffffffe 700c1005 00000001 00000001 30080002 3fc00000 "
              "380c0003 3ff80000 00000000 580c0004 61626364 00000000");

    // Starts a second message, as the elements of the first already have their values.
    ASSERT_EQ(zrkapi_EventFormatter_appendMessage(event, "Flat", nullptr, topic.get()), 0);
    EXPECT_TRUE(
        failsWith(zrkapi_EventFormatter_setValueString(event, "text", nullptr, nullptr), 0x20002, "Null value"));
    EXPECT_TRUE(failsWith(zrkapi_EventFormatter_setValueInt32(event, nullptr, nullptr, 1), 0x20002,
                          "Both typeString and typeName are null"));
    // The element decides the width, not the function: the 1 goes out in two words, the upper one
    // 0. The two refused calls above added nothing to the body.
    ASSERT_EQ(zrkapi_EventFormatter_setValueInt32(event, "int64", nullptr, 1), 0);
    EXPECT_EQ(bodyOf(event.encode()), "700c1005 00000000 00000001");
}

TEST_F(FlatMessage, takesDatesAndNamesFromTheFormatter) {
    const TestEvent event = begin("Flat");
    const zrkapi_HighPrecisionDatetime value = moment("2023-02-28T13:45:30.250+01:00");
    // The element date keeps just the day of a value that also has a time and an offset.
    ASSERT_EQ(zrkapi_EventFormatter_setValueDatetime(event, "date", nullptr, &value.datetime), 0);
    ASSERT_EQ(zrkapi_EventFormatter_setValueHighPrecisionDatetime(event, "moment", nullptr, &value), 0);
    ASSERT_EQ(zrkapi_EventFormatter_setValueFromName(event, "side", nullptr, Name("SELL")), 0);
    EXPECT_THAT(event.read(),
                ElementsAre("Flat = { date = 2023-02-28 moment = 2023-02-28T13:45:30.250+01:00 side = SELL }"));
}

TEST_F(FlatMessage, hasAWholeHeaderThatGrowsWithIt) {
    const TestEvent event = begin("Flat");
    // Without fields the message is its header alone. The number given to encode stands in the
    // sixth word.
    EXPECT_EQ(hex(event.encode(7)), "ffffffff fffffffe 00000000 04090001 000000f5 00000007 00000000 00000000 00000000");
    ASSERT_EQ(zrkapi_EventFormatter_setValueString(event, "text", nullptr, std::string(600, 'a').c_str()), 0);
    // Three words of eight digits and the two spaces between them make 26 characters.
    EXPECT_EQ(bodyOf(event.encode()).substr(0, 26), "5a640004 00000001 61616161");

    const TestEvent large = begin("Flat");
    const std::string text(1000, 'a');
    ASSERT_EQ(zrkapi_EventFormatter_setValueString(large, "text", nullptr, text.c_str()), 0);
    ASSERT_EQ(set(large, "int32", 1), 0);
    // Bytes 12 to 27 are the fourth to the seventh word. Compared with the empty message above, a
    // word 00010000 has come in before 000000f5, and the sequence number moves from the sixth word
    // to the seventh.
    EXPECT_EQ(hex(large.encode(8).substr(12, 16)), "05090001 00010000 000000f5 00000008");
    // int32 was set after the long text, so fields must still be added and found behind it.
    EXPECT_THAT(large.read(), ElementsAre("Flat = { text = \"" + text + "\" int32 = 1 }"));
}

TEST_F(FlatMessage, refusesWhatHasNoFieldAndStaysAsItWas) {
    // Several cases lie just past what the table of writesAFieldForEachValueAndReadsItBack
    // accepts: float32 takes 1.5f but not the double 1.5, and 2106-02-07T06:28:16 is 2 to the
    // power of 32 seconds after 1970, one more than 32 bits hold. Hour 24 passes there, 25 fails
    // here. An offset of 1440 minutes fails here because the text names an offset, so it counts.
    const struct {
        const char* name;
        Value value;
        int code;
        const char* text;
    } cases[] = {
        {"levels", 1, 0x6000D, "Name 'levels' not a sub-element of element 'Flat'."},
        {"int32", "12x"s, 0x20002, "Fail converting to INT32: 12x"},
        {"float32", 1.5, 0x4000C, "Cannot convert to Float32 type."},
        {"bytes", "a"s, 0x4000C, "Attempt to set value of element 'bytes'(type: 'Bytearray')."},
        {"side", 99, 0x4000C, "Fail converting 99 to Enumeration."},
        {"date", "2023-02-30"s, 0x4000C, "Invalid datetime value."},
        {"moment", moment("1969-12-31T23:59:59"), 0x4000C, "Invalid datetime value."},
        {"moment", moment("2106-02-07T06:28:16"), 0x4000C, "Invalid datetime value."},
        {"moment", moment("2023-13-01"), 0x4000C, "Invalid datetime value."},
        {"moment", moment("2023-12-01T25:00:00"), 0x4000C, "Invalid datetime value."},
        {"moment", moment("2023-12-01T10:00:00Z", 1440), 0x4000C, "Invalid datetime value."},
        {"moment", moment("2023-12-01T10:00:00Z", -1440), 0x4000C, "Invalid datetime value."},
    };
    // One event takes all the refusals in turn, so anything that one of them left behind would
    // show in the body below.
    const TestEvent event = begin("Flat");
    for (const auto& [name, value, code, text] : cases) EXPECT_TRUE(failsWith(set(event, name, value), code, text));
    // A flat message has no stack, so the functions that need one fail whatever they are given;
    // text is an element that exists.
    EXPECT_TRUE(
        failsWith(zrkapi_EventFormatter_pushElement(event, "text", nullptr), 0x10009, "Invalid operation pushElement"));
    EXPECT_TRUE(failsWith(zrkapi_EventFormatter_popElement(event), 0x10009, "Invalid operation popElement"));
    EXPECT_TRUE(failsWith(zrkapi_EventFormatter_appendValueInt32(event, 1), 0x10009, "Invalid operation appendValue"));
    EXPECT_TRUE(failsWith(zrkapi_EventFormatter_appendElement(event), 0x10009, "Invalid operation appendElement"));
    // An unknown moment is accepted but writes nothing and does not count as set, so the same
    // element can still take a value afterwards.
    EXPECT_EQ(set(event, "moment", HighPrecisionDatetimeUtil::unknown), 0);
    EXPECT_EQ(bodyOf(event.encode()), "");

    EXPECT_EQ(set(event, "moment", moment("2023-02-28")), 0);
    EXPECT_EQ(set(event, "int32", 1), 0);
    // The refusals are told through code and text alone and log nothing.
    EXPECT_THAT(observer->takeLines(), testing::IsEmpty());
}

TEST_F(FlatMessage, keepsTheFirstOfTwoValues) {
    const TestEvent event = begin("Flat");
    ASSERT_EQ(set(event, "int32", 1), 0);
    // An empty value occupies its element as well, which is why the 2 for int64 is refused below.
    ASSERT_EQ(set(event, "int64", {}), 0);  // its id has the same low bits
    ASSERT_EQ(zrkapi_EventFormatter_setValueString(event, "text", nullptr, "a"), 0);
    EXPECT_TRUE(failsWith(set(event, "int32", 2), 0x6000D, "Subfield named int32 already set in current element Flat"));
    // A second value that is empty gets another code and text than one with content, and is logged
    // too.
    EXPECT_TRUE(failsWith(set(event, "int32", {}), 0x20002, "Name int32 already set in current element."));
    EXPECT_TRUE(failsWith(set(event, "int64", 2), 0x6000D, "Subfield named int64 already set in current element Flat"));
    EXPECT_TRUE(failsWith(zrkapi_EventFormatter_setValueString(event, "text", nullptr, "b"), 0x6000D,
                          "Subfield named text already set in current element Flat"));
    EXPECT_THAT(event.read(), ElementsAre("Flat = { int32 = 1 int64 =  text = \"a\" }"));
    EXPECT_THAT(observer->takeLines(),
                testing::Contains("ERROR zrkapi.PublishMessageInfoFlat Name int32 already set in current element."));
}

TEST_F(FlatMessage, takesItsElementsInAnyOrder) {
    const TestEvent event = begin("Flat");
    const auto setNumber = [&] { return zrkapi_EventFormatter_setValueInt32(event, nullptr, Name("int32"), 1); };
    ASSERT_EQ(setNumber(), 0);
    // char comes earlier in the definition than int32, so the check for a second value must not
    // assume rising order, nor look at the last element alone. The body keeps the order of the
    // calls.
    ASSERT_EQ(zrkapi_EventFormatter_setValueChar(event, nullptr, Name("char"), 'x'), 0);  // the one before
    EXPECT_TRUE(failsWith(setNumber(), 0x6000D, "Subfield named int32 already set in current element Flat"));
    EXPECT_EQ(bodyOf(event.encode()), "20080005 00000001 00080001 78000000");
}

TEST_F(FlatMessage, tellsThousandsOfElementsApart) {
    TestSchema schema;
    // The type starts without elements because the loop generates them, each with its number as id
    // and in its name.
    SchemaTypeDefImpl *const number = schema.type(ZRKAPI_DATATYPE_INT32), *const type = schema.sequence({});
    for (int id = 0; id < 2000; ++id) {
        const SchemaFieldProperties element{.name = Name("field" + std::to_string(id)), .id = id, .type = number};
        std::string error;
        ASSERT_EQ(type->addElement(std::make_shared<SchemaFieldDefImpl>(element), &error), 0);
    }
    SchemaFieldDefImpl definition({.name = Name("Wide"), .type = type});
    // Made directly from the definition, without a service or an event; 1 is the event id.
    PublishMessageInfoFlat message(definition, {topic.get(), 1});
    // A wrong match between any two of the 2000 would refuse one of these as already set.
    for (const auto& element : type->elements()) ASSERT_EQ(message.setValue(element->name, element->id), 0);
    // The last element must be known as set too, and the refused value must not add to the count.
    EXPECT_EQ(message.setValue(Name("field1999"), 0), 0x6000D);
    EXPECT_EQ(message.rootElement()->numElements(), 2000u);
}

TEST_F(FlatMessage, isMadeOfATreeWithoutWhatHasNoWireType) {
    FieldImpl tree(*service->findEventDefinition(1)->element), *element = nullptr;
    // The elements are made without values. int64 and side go out as empty fields, with the same
    // second word as the empty int64 of the table above.
    for (const char* name : {"int64", "bytes", "side"}) ASSERT_EQ(tree.getOrMakeElementByText(&element, name), 0);
    // The check reads the whole packet from the first buffer, so one buffer must hold it; eight
    // words fit easily into 1000 bytes.
    qenbb::PooledBlobBufferFactory buffers(1000);
    apimsg::SubscriptionDataMsgFormatter packet(&buffers);
    FlatSchemaEncoder::appendEvent(&packet, tree, {.streamId = 3, .eventId = 1});
    EXPECT_EQ(hex({packet.blob().buffer(0).data(), size_t(packet.blob().length())}),
              "00000000 00000001 00000000 00000003 00000000 00080001 72081005 00800000 5a080009 00800000");
    // An element without a wire type is left out and logged, while the fields after it still
    // follow.
    EXPECT_THAT(observer->takeLines(), ElementsAre("ERROR zrkapi.FlatSchemaEncoder Unsupported data type: "
                                                   "zrkapi::DataType::BYTEARRAY ; field name: bytes ; isEnumField: 0"));
}

TEST_F(NestedMessage, travelsAsBerAndAnewAfterAChange) {
    const TestEvent event = begin("Book");
    // Opens the array; until popElement, appended values go into it.
    ASSERT_EQ(zrkapi_EventFormatter_pushElement(event, "sizes", nullptr), 0);
    ASSERT_EQ(zrkapi_EventFormatter_appendValueInt32(event, 5), 0);
    // The event id of Book is 70000, or 11170 in hex: its low half 1170 ends the fourth word and
    // the 1 above it ends the fifth.
    const std::string header = "ffffffff fffffffe 00000000 350d1170 00000001 000000f5 ";
    const std::string rest = " 00000000 00000000 00000000 023080a1 80020105 00000000";
    // Two threads may ask for the first encoding at the same time. It must be made so that both
    // get whole bytes, and the other thread is joined before the message is changed again.
    std::thread other([&] { EXPECT_TRUE(static_cast<PublishEventImpl&>(*event.event).messages()[0]->prepare()); });
    EXPECT_EQ(hex(event.encode(1)), header + "00000001" + rest);
    other.join();
    // Publishing again without a change differs in the sequence number, which is not part of what
    // the threads prepared.
    EXPECT_EQ(apimsg::SubscriptionDataEvent(event.encode(2).data()).seqno(), 2u);

    // Back to the message itself, as moment is not an element of the array.
    ASSERT_EQ(zrkapi_EventFormatter_popElement(event), 0);
    ASSERT_EQ(zrkapi_EventFormatter_setValueString(event, "moment", nullptr, "2023-02-28T01:02:03.456789123"), 0);
    // The bytes made before must give way to new ones with the moment in them. Of its nine
    // decimals six are sent.
    EXPECT_THAT(event.encode(), testing::HasSubstr("01:02:03.456789"));
    EXPECT_THAT(event.encode(), testing::Not(testing::HasSubstr("456789123")));

    const auto root =
        static_cast<MessageBuilder*>(static_cast<PublishEventImpl&>(*event.event).messages()[0])->rootElement();
    // Changes the tree without the message's own setValue. Once the root has been handed out, an
    // encoding that was kept could be out of date, so this change must reach the wire as well.
    ASSERT_EQ(root->setElement(Name("TOPIC"), "through its element"s), 0);
    EXPECT_THAT(event.encode(), testing::HasSubstr("through its element"));
}

TEST_F(NestedMessage, isFilledThroughItsStack) {
    const TestEvent event = begin("Book");
    const auto push = [&](const char* name) { return zrkapi_EventFormatter_pushElement(event, name, nullptr); };
    const auto pop = [&] { return zrkapi_EventFormatter_popElement(event); };
    ASSERT_EQ(push("levels"), 0);
    for (const int size : {1, 2}) {
        // Adds an entry to the array and makes it the current element, so size can be set once in
        // each entry. The pop below leads back to the array, not to the message.
        ASSERT_EQ(zrkapi_EventFormatter_appendElement(event), 0);
        ASSERT_EQ(set(event, "size", size), 0);
        EXPECT_TRUE(
            failsWith(set(event, "size", 3), 0x6000D, "Subfield named size already set in current element levels"));
        ASSERT_EQ(pop(), 0);
    }
    // Leaves the array, enters origin and sets other in it; the codes add up to 0 if the calls
    // succeed.
    ASSERT_EQ(pop() + push("origin") + set(event, "other", 4), 0);
    // search itself was never set, but other was: origin holds one of its elements at a time, and
    // the first one stays.
    EXPECT_TRUE(failsWith(push("search"), 0x20002, "Name 'search' already set in current element."));
    ASSERT_EQ(pop() + set(event, "TOPIC", {}), 0);
    // The message itself cannot be popped. The text differs from that of a flat message, which
    // does not know the operation at all.
    EXPECT_TRUE(failsWith(pop(), 0x10009, "Empty element stack"));
    // An element that was filled and left cannot be entered again, and an empty TOPIC counts as
    // set like one with a value.
    EXPECT_TRUE(failsWith(push("levels"), 0x20002, "Name 'levels' already set in current element."));
    EXPECT_TRUE(failsWith(set(event, "TOPIC", {}), 0x20002, "Name 'TOPIC' already set in current element."));
    EXPECT_THAT(event.read(), ElementsAre("Book = { levels[] = { levels = { size = 1 } levels = { size = 2 } } "
                                          "origin = { other = 4 } TOPIC =  }"));
}

TEST_F(NestedMessage, hasNoBytesWhereAValueHasNone) {
    const TestEvent event = begin("Book");
    // Even an empty Book has bytes, so their absence below comes from the moment.
    ASSERT_NE(event.encode(), "");
    // A nested message takes month 13 where a flat one refuses it at once; here the failure
    // appears when the message is encoded, and no part of it is sent.
    ASSERT_EQ(set(event, "moment", moment("2023-13-01T00:00:00")), 0);
    EXPECT_EQ(event.encode(), "");
}

TEST_F(NestedMessage, takesEveryKindOfValueIntoAnArray) {
    const zrkapi_HighPrecisionDatetime when = moment("2023-02-28T13:45:30.250+01:00");
    // Holds functions rather than values, since each kind has its own C function to append it.
    const struct {
        const char* type;
        std::function<int(zrkapi_EventFormatter*)> append;
        const char* read;
    } cases[] = {
        {"Boolean", [](auto* to) { return zrkapi_EventFormatter_appendValueBool(to, 2); }, "true"},
        {"Char", [](auto* to) { return zrkapi_EventFormatter_appendValueChar(to, 'x'); }, "'x'"},
        {"Int64", [](auto* to) { return zrkapi_EventFormatter_appendValueInt64(to, 4294967297); }, "4294967297"},
        {"Float32", [](auto* to) { return zrkapi_EventFormatter_appendValueFloat32(to, 1.5f); }, "1.500000"},
        {"Side", [](auto* to) { return zrkapi_EventFormatter_appendValueFromName(to, Name("SELL")); }, "SELL"},
        {"Datetime", [&](auto* to) { return zrkapi_EventFormatter_appendValueDatetime(to, &when.datetime); },
         "2023-02-28T13:45:30.250+01:00"},
        {"Datetime", [&](auto* to) { return zrkapi_EventFormatter_appendValueHighPrecisionDatetime(to, &when); },
         "2023-02-28T13:45:30.250+01:00"}};
    for (const auto& [type, append, read] : cases) {
        constexpr std::string_view sizes = R"("sizes" type="Int32")";
        std::string definition(testPublisherDefinition);
        // Turns the array sizes of Int32 into values of the type in question. If the text were
        // missing, find would return npos and replace would throw, so a changed definition cannot
        // go unnoticed.
        definition.replace(definition.find(sizes), sizes.size(), R"("values" type=")"s + type + '"');
        const Ref<ServiceImpl> withArray = makeTestService("//test/ticks", definition);
        const TestEvent event(withArray);
        ASSERT_EQ(zrkapi_EventFormatter_appendMessage(event, "Book", nullptr, makeTestTopic(withArray).get()), 0);
        ASSERT_EQ(zrkapi_EventFormatter_pushElement(event, "values", nullptr), 0);
        EXPECT_EQ(append(event), 0) << type;
        // The bool 2 reads as true, and the two kinds of datetime read the same, as 250
        // milliseconds fit into either.
        EXPECT_THAT(event.read(), ElementsAre("Book = { values[] = { "s + read + " } }"));
    }
}
