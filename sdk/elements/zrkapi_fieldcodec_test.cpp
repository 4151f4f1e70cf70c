#include "zrkapi_fieldcodec.h"

#include "qensb_fixedmemstreambuf.h"
#include "qensb_memoutstreambuf.h"
#include "qutber_testutil.h"
#include "zrkapi_datetimetextutil.h"
#include "zrkapi_testschema.h"
#include "zrkapi_testutil.h"

using namespace Tarnwell;
using qutber::fromHex;
using qutber::toHex;

namespace {

std::string encode(const FieldImpl& element, const qutber::BerEncoderOptions& options = {}) {
    qensb::MemOutStreamBuf buffer;
    return qutber::BerEncoder(options).encode(&buffer, element) == 0 ? std::string(buffer.view()) : "failed";
}

int decode(std::string_view octets, FieldImpl* element, qutber::BerDecoder* decoder) {
    qensb::FixedMemInStreamBuf buffer(octets.data(), std::ssize(octets));
    return decoder->decode(&buffer, element);
}

std::string inOneLine(const FieldImpl& element) {
    return printed(zrkapi_Element_print, const_cast<FieldImpl*>(&element), 0, -1);
}

// A sequence with one element of the given kind, and its octets between those of the sequence.
struct Member {
    explicit Member(SchemaFieldProperties properties)
        : definition({.name = Name("root"), .type = schema.sequence({std::move(properties)})}) {}

    FieldImpl* get() {
        FieldImpl* member = nullptr;
        EXPECT_EQ(root.getOrMakeElementByText(&member, "member"), 0);
        return member;
    }
    std::string octets(const qutber::BerEncoderOptions& options = {}) const {
        const std::string all = encode(root, options);
        return all == "failed" ? all : toHex(std::string_view(all).substr(2, all.size() - 4));
    }

    TestSchema schema;
    SchemaFieldDefImpl definition;
    FieldImpl root{definition};
};

}  // namespace

TEST(FieldCodec, writesAndReadsEveryKindOfMember) {
    TestSchema schema;
    const auto type = [&](int datatype) { return schema.type(datatype); };
    SchemaTypeDefImpl* const number = type(ZRKAPI_DATATYPE_INT32);
    SchemaTypeDefImpl* const row = schema.sequence({{.name = Name("x"), .id = 1, .type = number}});
    SchemaTypeDefImpl* const choice = schema.choice({{.name = Name("x"), .id = 4, .type = number}});
    const auto required = [](int id, SchemaTypeDefImpl* type) {
        return SchemaFieldProperties{.name = Name("member"), .id = id, .type = type, .minValues = 1};
    };
    const auto optional = [](int id, SchemaTypeDefImpl* type, bool isNillable = false, size_t maxValues = 1) {
        return SchemaFieldProperties{
            .name = Name("member"), .id = id, .type = type, .maxValues = maxValues, .isNillable = isNillable};
    };
    const struct {
        SchemaFieldProperties member;
        std::vector<Value> values;
        const char* octets;
        const char* text;
    } cases[] = {
        {required(3, number), {5}, "83 01 05", "member = 5"},
        {required(2, number), {300}, "82 02 01 2C", "member = 300"},
        {required(1, type(ZRKAPI_DATATYPE_BOOL)), {true}, "81 01 01", "member = true"},
        {required(1, type(ZRKAPI_DATATYPE_CHAR)), {'a'}, "81 01 61", "member = 'a'"},
        {required(1, type(ZRKAPI_DATATYPE_INT64)), {int64_t{-1}}, "81 01 FF", "member = -1"},
        {required(1, type(ZRKAPI_DATATYPE_FLOAT32)), {1.0F}, "81 03 80 00 01", "member = 1.000000"},
        {required(1, type(ZRKAPI_DATATYPE_STRING)), {std::string("ab")}, "81 02 61 62", "member = \"ab\""},
        {required(1, schema.enumeration()), {Name("SHORT")}, "81 01 02", "member = SHORT"},
        {required(1, schema.enumeration(ZRKAPI_DATATYPE_INT32)), {Name("SHORT")}, "81 01 0C", "member = SHORT"},
        {optional(1, number, false, unbounded),
         {1, 2, 3},
         "A1 80 02 01 01 02 01 02 02 01 03 00 00",
         "member[] = { 1 2 3 }"},
        {optional(1, number, false, unbounded), {}, "A1 80 00 00", "member[] = { }"},
        {optional(1, schema.enumeration(), false, unbounded),
         {Name("SELL")},
         "A1 80 0A 01 01 00 00",
         "member[] = { SELL }"},
        {optional(1, schema.enumeration(ZRKAPI_DATATYPE_INT32), false, unbounded),
         {Name("SELL")},
         "A1 80 02 01 0B 00 00",
         "member[] = { SELL }"},
        {optional(2, number, true), {}, "A2 80 00 00", "member = "},
        {optional(2, number, true), {7}, "A2 80 80 01 07 00 00", "member = 7"},
        {required(1, choice), {}, "A1 80 A0 80 00 00 00 00", "member = { }"},
        {optional(1, row, false, unbounded), {}, "A1 80 00 00", "member[] = { }"},
    };
    for (const auto& row : cases) {
        Member written(row.member), read(row.member);
        for (const Value& value : row.values) {
            const size_t index = row.member.maxValues > 1 ? ZRKAPI_ELEMENT_INDEX_END : 0;
            ASSERT_EQ(written.get()->setValue(value, index), 0);
        }
        written.get();
        EXPECT_EQ(written.octets(), row.octets);

        qutber::BerDecoder decoder;
        EXPECT_EQ(decode(encode(written.root), &read.root, &decoder), 0) << decoder.loggedMessages();
        EXPECT_EQ(inOneLine(read.root), std::string("root = { ") + row.text + " }");
    }
    Member absent(optional(2, number));
    EXPECT_EQ(absent.octets(), "");
    absent.get();
    EXPECT_EQ(absent.octets(), "");
    Member array(optional(2, number, false, unbounded));
    array.get();
    EXPECT_EQ(array.octets({.encodeEmptyArrays = false}), "");
}

TEST(FieldCodec, writesDatesAsTextOrBinary) {
    const struct {
        int datatype;
        const char *text, *readFromText, *readFromBinary;
    } cases[] = {
        // A binary form without an offset is the shorter one.
        {ZRKAPI_DATATYPE_DATE, "2024-01-15", "2024-01-15+00:00", "2024-01-15"},
        {ZRKAPI_DATATYPE_TIME, "10:30:00.123456", "10:30:00.123+00:00", "10:30:00.123"},
        {ZRKAPI_DATATYPE_TIME, "10:30:00+01:00", "10:30:00.000+01:00", "10:30:00.000+01:00"},
        {ZRKAPI_DATATYPE_DATETIME, "2024-01-15T10:30-05:00", "2024-01-15T10:30:00.000-05:00",
         "2024-01-15T10:30:00.000-05:00"},
        {ZRKAPI_DATATYPE_DATETIME, "10:30+01:00", "10:30:00.000+01:00", "10:30:00.000+01:00"},
    };
    for (const auto& row : cases) {
        for (const bool isBinary : {false, true}) {
            TestSchema schema;
            SchemaFieldDefImpl definition({.name = Name("time"), .type = schema.type(row.datatype)});
            FieldImpl written(definition), read(definition);
            ASSERT_EQ(written.setValue(std::string(row.text)), 0);
            const std::string octets = encode(written, {.encodeDateAndTimeTypesAsBinary = isBinary});
            EXPECT_EQ(octets[0], isBinary ? 4 : 26);
            qutber::BerDecoder decoder;
            EXPECT_EQ(decode(octets, &read, &decoder), 0) << decoder.loggedMessages();
            EXPECT_EQ(inOneLine(read), std::string("time = ") + (isBinary ? row.readFromBinary : row.readFromText));
        }
    }
}

TEST(FieldCodec, writesNothingOfAFractionOrOffsetThatIsNotKnown) {
    TestSchema schema;
    SchemaFieldDefImpl definition({.name = Name("time"), .type = schema.type(ZRKAPI_DATATYPE_DATETIME)});
    FieldImpl time(definition);
    ASSERT_EQ(time.setValue(zrkapi_HighPrecisionDatetime{{ZRKAPI_DATETIME_TIME, 23, 59, 59, 999, 0, 0, 0, 1440}, ~0u}),
              0);
    EXPECT_EQ(encode(time).substr(2), "0001-01-01T23:59:59.999+00:00");
}

TEST(FieldCodec, wrapsAlternativesThatCanBeNull) {
    TestSchema schema;
    SchemaTypeDefImpl* const number = schema.type(ZRKAPI_DATATYPE_INT32);
    SchemaTypeDefImpl* const row = schema.sequence({{.name = Name("x"), .type = number}});
    SchemaFieldDefImpl definition(
        {.name = Name("choice"),
         .type = schema.choice({{.name = Name("number"), .id = 1, .type = number, .isNillable = true},
                                {.name = Name("row"), .id = 2, .type = row, .isNillable = true}})});
    const struct {
        const char* octets;
        const char* text;
        const char* again = octets;  // where it differs
    } cases[] = {
        {"81 01 07", "number = 7"},
        {"A1 80 80 01 07 00 00", "number = 7", "81 01 07"},
        {"A2 80 A0 80 80 01 07 00 00 00 00", "row = { x = 7 }"},
        {"A2 80 00 00", "row = { }"},
    };
    const auto inChoice = [](const char* octets) { return std::string("30 80 A0 80 ") + octets + " 00 00 00 00"; };
    for (const auto& [octets, text, again] : cases) {
        FieldImpl choice(definition);
        qutber::BerDecoder decoder;
        EXPECT_EQ(decode(fromHex(inChoice(octets)), &choice, &decoder), 0) << decoder.loggedMessages();
        EXPECT_EQ(inOneLine(choice), std::string("choice = { ") + text + " }");
        EXPECT_EQ(toHex(encode(choice)), inChoice(again));
    }
}

TEST(FieldCodec, refusesWhatHasNoForm) {
    TestSchema schema;
    SchemaTypeDefImpl* const number = schema.type(ZRKAPI_DATATYPE_INT32);
    SchemaFieldProperties member{.name = Name("member"), .id = 1, .type = number, .minValues = 1};
    Member required(member);
    EXPECT_EQ(encode(required.root), "failed");  // there is none
    required.get();
    EXPECT_EQ(encode(required.root), "failed");  // it has no value

    member.type = schema.enumeration();
    Member enumeration(member);
    enumeration.get();
    EXPECT_EQ(encode(enumeration.root), "failed");

    member.type = schema.type(ZRKAPI_DATATYPE_ENUMERATION, ZRKAPI_DATATYPE_FLOAT64);
    ASSERT_EQ(member.type->enumeration()->add({Name("HALF"), "", 0.5}), 0);
    Member real(member);
    ASSERT_EQ(real.get()->setValue(Name("HALF")), 0);
    EXPECT_EQ(encode(real.root), "failed");  // only integers and texts have a number

    member.type = schema.type(ZRKAPI_DATATYPE_DATETIME);
    constexpr int dateAndOffset = ZRKAPI_DATETIME_DATE | ZRKAPI_DATETIME_OFFSET;
    constexpr zrkapi_HighPrecisionDatetime aDayAhead{{dateAndOffset, 0, 0, 0, 0, 1, 15, 2024, 1440}, 0};
    for (const Value& value : {Value("2024-13-01"), Value("24:00:00"), Value(aDayAhead)}) {
        Member time(member);
        ASSERT_EQ(time.get()->setValue(value), 0);
        EXPECT_EQ(encode(time.root), "failed") << value.index();
    }

    member.type = schema.choice({{.name = Name("x"), .type = number}});
    Member choice(member);
    choice.get();
    EXPECT_EQ(encode(choice.root, {.disableUnselectedChoiceEncoding = true}), "failed");

    SchemaFieldDefImpl array({.name = Name("array"), .type = number, .maxValues = unbounded});
    EXPECT_EQ(encode(FieldImpl(array)), "failed");
}

namespace {

// A tree with all that BER can carry.
struct Message {
    TestSchema schema;
    SchemaTypeDefImpl* number = schema.type(ZRKAPI_DATATYPE_INT32);
    SchemaTypeDefImpl* row = schema.sequence(
        {{.name = Name("time"), .type = schema.type(ZRKAPI_DATATYPE_DATETIME)}, {.name = Name("x"), .type = number}});
    SchemaTypeDefImpl* content =
        schema.choice({{.name = Name("number"), .type = number}, {.name = Name("row"), .type = row}});
    SchemaFieldDefImpl definition{
        {.name = Name("message"),
         .type = schema.sequence({{.name = Name("text"), .type = schema.type(ZRKAPI_DATATYPE_STRING)},
                                  {.name = Name("rows"), .type = row, .maxValues = unbounded},
                                  {.name = Name("content"), .type = content, .isNillable = true},
                                  {.name = Name("side"), .type = schema.enumeration(), .maxValues = 5}})}};
};

std::string sample(const Message& message) {
    FieldImpl root(const_cast<SchemaFieldDefImpl&>(message.definition));
    FieldImpl *rows = nullptr, *row = nullptr, *side = nullptr, *content = nullptr;
    EXPECT_EQ(root.setElement(Name("text"), std::string("hello")), 0);
    EXPECT_EQ(root.getOrMakeElementByText(&rows, "rows"), 0);
    for (int i = 0; i < 2; ++i) {
        EXPECT_EQ(rows->appendElement(&row), 0);
        EXPECT_EQ(row->setElement(Name("time"), std::string("2024-01-15T10:30:00Z")), 0);
        EXPECT_EQ(row->setElement(Name("x"), i), 0);
    }
    EXPECT_EQ(root.getOrMakeElementByText(&content, "content"), 0);
    EXPECT_EQ(content->setChoice(&row, Name("row")), 0);
    EXPECT_EQ(row->setElement(Name("x"), 7), 0);
    EXPECT_EQ(root.getOrMakeElementByText(&side, "side"), 0);
    EXPECT_EQ(side->setValue(Name("SELL"), ZRKAPI_ELEMENT_INDEX_END), 0);
    return encode(root);
}

}  // namespace

TEST(FieldCodec, survivesEveryTruncationAndChangedBit) {
    const Message message;
    const std::string octets = sample(message);
    const auto read = [&](std::string_view input) {
        qutber::BerDecoder decoder, skipping({.skipBadMembers = true});
        FieldImpl root(const_cast<SchemaFieldDefImpl&>(message.definition), true), rest(root.definition(), true);
        const int result = decode(input, &root, &decoder);
        EXPECT_TRUE(decode(input, &rest, &skipping) == 0 || result != 0);
        EXPECT_EQ(skipping.severity(), decoder.severity());
        const std::string text = inOneLine(root);
        if (result == 0) {
            EXPECT_EQ(inOneLine(rest), text);
        }
        return std::pair(result, text);
    };
    EXPECT_EQ(
        read(octets).second,
        "message = { text = \"hello\" rows[] = { rows = { time = 2024-01-15T10:30:00.000+00:00 x = 0 } "
        "rows = { time = 2024-01-15T10:30:00.000+00:00 x = 1 } } content = { row = { x = 7 } } side[] = { SELL } }");
    for (size_t size = 0; size < octets.size(); ++size)
        EXPECT_NE(read(std::string_view(octets).substr(0, size)).first, 0);
    for (size_t bit = 0; bit < 8 * octets.size(); ++bit) {
        std::string changed = octets;
        changed[bit / 8] = static_cast<char>(changed[bit / 8] ^ 1 << bit % 8);
        (void)read(changed);
    }
}

TEST(FieldCodec, keepsOnlyWhatItCouldRead) {
    TestSchema schema;
    SchemaTypeDefImpl* const number = schema.type(ZRKAPI_DATATYPE_INT32);
    SchemaTypeDefImpl* const choice =
        schema.choice({{.name = Name("x"), .id = 4, .type = number}, {.name = Name("y"), .id = 5, .type = number}});
    const struct {
        SchemaTypeDefImpl* type;
        size_t maxValues;
        const char* octets;
        const char* error;
        const char* text;
    } cases[] = {
        {number, 1, "85 01 07 81 01 05", "", "member = 5"},
        {number, 1, "81 01 06 81 01 05", "", "member = 5"},
        {number, 1, "81 05 01 01 01 01 01", "Error reading value for simple type", "member = "},
        {number, 1, "81 01 06 81 05 01 01 01 01 01", "Error reading value for simple type", "member = 6"},
        {number, 1, "A1 80 00 00", "Expected PRIMITIVE tag type for simple type", "member = "},
        {number, 1, "02 01 05", "Expected CONTEXT tag class inside sequence", ""},
        {number, unbounded, "A1 80 02 01 01 02 00 04 01 05 00 00", "Unexpected tag number", "member[] = { 1 0 }"},
        {number, 2, "A1 80 02 01 01 02 01 02 02 01 03 02 01 04 00 00", "Array size exceeds the limit",
         "member[] = { 1 2 3 }"},
        {schema.enumeration(), 1, "81 01 03", "Error converting enumeration value", "member = "},
        {schema.enumeration(), unbounded, "A1 80 0A 01 03 00 00", "Error converting enumeration value",
         "member[] = { }"},
        {choice, 1, "A1 80 A0 80 84 01 07 00 00 00 00 A1 80 A0 80 85 01 08 00 00 00 00", "", "member = { y = 8 }"},
        {choice, 1, "A1 80 A0 80 86 01 07 00 00 00 00", "", "member = { }"},
        {choice, 1, "A1 80 A1 80", "Expected 0 as a tag number for tagged choice", "member = { }"},
    };
    for (const auto& row : cases) {
        Member read({.name = Name("member"), .id = 1, .type = row.type, .maxValues = row.maxValues});
        qutber::BerDecoder decoder({.maxSequenceSize = 3});
        const int result = decode(fromHex(std::string("30 80 ") + row.octets + " 00 00"), &read.root, &decoder);
        EXPECT_EQ(result != 0, *row.error != 0) << row.octets;
        EXPECT_NE(decoder.loggedMessages().find(row.error), std::string::npos) << decoder.loggedMessages();
        EXPECT_EQ(inOneLine(read.root), *row.text ? std::string("root = { ") + row.text + " }" : "root = { }");
    }
}

TEST(FieldCodec, readsOnBehindWhatItCantReadWhereThatIsAsked) {
    TestSchema schema;
    SchemaTypeDefImpl* const number = schema.type(ZRKAPI_DATATYPE_INT32);
    SchemaTypeDefImpl* const side = schema.enumeration();
    SchemaTypeDefImpl* const choice = schema.choice({{.name = Name("x"), .id = 4, .type = number}});
    SchemaTypeDefImpl* const row = schema.sequence(
        {{.name = Name("sides"), .type = side, .maxValues = unbounded}, {.name = Name("x"), .type = number}});
    const struct {
        SchemaTypeDefImpl* type;
        size_t maxValues;
        const char* octets;
        const char* text;
        bool isNillable = false;
    } cases[] = {
        {side, 1, "81 01 03", "member = "},
        {number, 1, "81 05 01 01 01 01 01", "member = "},
        {number, 1, "A1 80 02 01 01 00 00", "member = "},
        {number, 1, "A1 03 02 01 01", "member = "},
        {number, 1, "81 01 01", "member = ", true},
        {number, 1, "A1 80 80 05 01 01 01 01 01 00 00", "member = ", true},
        {number, 1, "02 01 01", ""},
        {number, unbounded, "81 01 01", "member[] = { }"},
        {number, unbounded, "A1 80 02 01 01 02 05 01 01 01 01 01 02 01 03 00 00", "member[] = { 1 }"},
        {number, unbounded, "A1 06 02 01 01 0C 01 61", "member[] = { 1 }"},
        {choice, 1, "81 01 01", "member = { }"},
        {choice, 1, "A1 00", "member = { }"},
        {choice, 1, "A1 80 A0 80 84 05 01 01 01 01 01 00 00 00 00", "member = { x =  }"},
        {row, 1, "81 01 01", "member = { }"},
        {row, 1, "A1 80 A0 80 0A 01 01 0A 01 03 0A 01 02 00 00 81 01 07 00 00",
         "member = { sides[] = { SELL } x = 7 }"},
        {row, unbounded, "A1 80 30 80 81 00 00 00 02 01 01 30 80 A1 00 81 01 07 00 00 00 00",
         "member[] = { member = { x = 0 } member = { } member = { x = 7 } }"},
    };
    for (const auto& bad : cases) {
        SchemaFieldDefImpl definition({.name = Name("root"),
                                       .type = schema.sequence({{.name = Name("member"),
                                                                 .id = 1,
                                                                 .type = bad.type,
                                                                 .maxValues = bad.maxValues,
                                                                 .isNillable = bad.isNillable},
                                                                {.name = Name("next"), .id = 2, .type = number}})});
        FieldImpl root(definition);
        qutber::BerDecoder decoder({.skipBadMembers = true});
        EXPECT_EQ(decode(fromHex(std::string("30 80 ") + bad.octets + " 82 01 05 00 00"), &root, &decoder), 0);
        EXPECT_NE(decoder.severity(), 0) << bad.octets;
        EXPECT_EQ(inOneLine(root), std::string("root = { ") + bad.text + (*bad.text ? " " : "") + "next = 5 }");
    }
}

// Else each level of arrays would read the same octets again, once for each of its rows.
TEST(FieldCodec, endsWhereAnElementRunsOnBehindTheOneAroundIt) {
    TestSchema schema;
    SchemaTypeDefImpl* const text = schema.type(ZRKAPI_DATATYPE_STRING);
    SchemaTypeDefImpl* const row =
        schema.sequence({{.name = Name("texts"), .id = 1, .type = text, .maxValues = unbounded}});
    SchemaFieldDefImpl definition(
        {.name = Name("root"),
         .type = schema.sequence({{.name = Name("rows"), .id = 1, .type = row, .maxValues = unbounded}})});
    for (const char* octets : {"30 02 A1 80 00 00", "30 04 A1 02 0C 02 00 00", "30 04 A1 80 81 80"}) {
        FieldImpl root(definition);
        qutber::BerDecoder decoder({.skipBadMembers = true});
        const std::string tick = std::string("30 80 A1 80 30 00 ") + octets + " 00 00 00 00";
        EXPECT_NE(decode(fromHex(tick), &root, &decoder), 0) << octets;
        EXPECT_EQ(inOneLine(root), "root = { rows[] = { rows = { } } }");
    }
}
