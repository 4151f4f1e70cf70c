/*
 * Checks the aggregate views against small schemas built in code, mostly one whose Order record
 * holds enumerators, arrays, tables, choices and a reference to itself. The tests chain steps on a
 * view and then read the shared data back through another view, as printed text, or through a
 * clone. A failed step gives no exception but an error aggregate, so its code and message are
 * compared like values. Expected texts hold defaults as well as what a test has set, so a changed
 * default in the schema changes them too.
 */
#include "qimm_aggregate.h"

#include <gtest/gtest.h>

#include <sstream>

#include "qimm_codecadapter.h"

namespace Tarnwell::qimm {
namespace {

using namespace qoxm;

// Given to the "spare" table alone, so that its rows may stay null where those of "lines", built
// from the same record, may not.
constexpr int NILLABLE = 0x80000;

// With the default of -1 spaces per level the text comes out on a single line; the expected
// strings rely on that.
std::string textOf(const AggregateRaw& aggregate, int level = 0, int spacesPerLevel = -1) {
    std::ostringstream stream;
    aggregate.print(stream, level, spacesPerLevel);
    return stream.str();
}

// For an array type the default is that of one item, not of the array: "lots" is null at first,
// and each item that insertItems adds to it is 7.
FieldAttributes withDefault(Type type, int value) {
    FieldAttributes attributes(type);
    EXPECT_EQ(Convert::toElemRef(attributes.defaultValue(), value), 0);
    return attributes;
}

// Order gives ids 1 to 11 to the indices 0 to 10, and Payment gives 10 and 20 to 0 and 1, so a
// mix-up of id and index shows up in a test.
std::shared_ptr<const Schema> makeSchema() {
    const auto schema = std::make_shared<Schema>();
    EnumerationDef* side = schema->createEnumeration("Side");
    side->addEnumerator("BUY", 1);
    side->addEnumerator("SELL", 2);

    RecordDef* line = schema->createRecord("Line");
    line->appendField({withDefault(QOXM_INT, 7)}, "count");
    line->appendField({QOXM_DOUBLE}, "price");

    RecordDef* payment = schema->createRecord("Payment", RecordDef::CHOICE);
    payment->appendField({QOXM_STRING}, "account", 10);
    payment->appendField({QOXM_LIST, line}, "credit", 20);

    // A record of one nameless scalar makes a table of it act like an array of scalars: an item of
    // "numbers" is the int itself, not its row.
    RecordDef* number = schema->createRecord();
    number->appendField({QOXM_INT});

    // Two nameless fields, so that anonymousField without an index has no single answer and must
    // fail.
    RecordDef* twins = schema->createRecord("Twins");
    twins->appendField({QOXM_INT});
    twins->appendField({QOXM_INT});

    RecordDef* order = schema->createRecord("Order");
    order->appendField(QOXM_INT, side, "side", 1);
    order->appendField(QOXM_STRING, side, "sideName", 2);
    order->appendField({withDefault(QOXM_INT_ARRAY, 7)}, "lots", 3);
    order->appendField({QOXM_TABLE, line}, "lines", 4);
    order->appendField({{QOXM_TABLE, true, NILLABLE}, line}, "spare", 5);
    order->appendField({QOXM_TABLE, number}, "numbers", 6);
    // The one nameless field of Order. Names such as "credit" are found through it, and choice
    // calls on the order itself land here.
    order->appendField({QOXM_CHOICE, payment}, nullptr, 7);
    order->appendField({QOXM_CHOICE_ARRAY, payment}, "refunds", 8);
    // No record constrains this list, so its elements have neither names nor field definitions.
    order->appendField({QOXM_LIST}, "free", 9);
    order->appendField({QOXM_LIST, twins}, "twins", 10);
    // Order contains itself. A new order leaves this list null, while "twins" is filled; makeValue
    // adds one more level on demand.
    order->appendField({QOXM_LIST, order}, "next", 11);
    return schema;
}

// The schema has to be declared before the order, which is initialised from it. Neither is const,
// since a test resets both.
struct AnOrder : testing::Test {
    std::shared_ptr<const Schema> schema = makeSchema();
    Aggregate order{schema, "Order"};
};

TEST(Aggregate, holdsEveryElementType) {
    const auto schema = std::make_shared<Schema>();
    RecordDef* record = schema->createRecord("All");
    // No ids are passed, so fieldById(type) below relies on the ids that appendField assigns being
    // equal to the type codes.
    for (int type = QOXM_CHAR; type <= QOXM_DECIMAL64_ARRAY; ++type)
        record->appendField({Type(type)}, ElemType::toAscii(type));
    // The blank clone is taken before anything is set, as a picture of the untouched record for
    // the comparison at the end.
    const Aggregate all(schema, "All"), blank = all.clone();

    const std::pair<Type, const char*> texts[] = {{QOXM_CHAR, "c"},
                                                  {QOXM_SHORT, "-2"},
                                                  {QOXM_INT, "3"},
                                                  {QOXM_INT64, "9223372036854775807"},
                                                  {QOXM_FLOAT, "1.5"},
                                                  {QOXM_DOUBLE, "1.23457e+06"},
                                                  {QOXM_STRING, "a b"},
                                                  {QOXM_DATETIME, "2020-01-31T12:30:00.000"},
                                                  {QOXM_DATE, "2020-01-31"},
                                                  {QOXM_TIME, "12:30:00.250"},
                                                  {QOXM_BOOL, "1"},
                                                  {QOXM_DATETIMETZ, "2020-01-31T12:30:00.000+01:00"},
                                                  {QOXM_DATETZ, "2020-01-31-01:30"},
                                                  {QOXM_TIMETZ, "12:30:00.000+00:00"},
                                                  {QOXM_DECIMAL64, "1.50"}};
    // A text has to come back unchanged from the scalar and from an item of the matching array, so
    // each is written in the form that asString gives, such as 1.50 with its last zero.
    for (const auto& [type, text] : texts) {
        const Aggregate scalar = all.fieldById(type), array = all.fieldById(ElemType::toArrayType(type));
        EXPECT_TRUE(scalar.isNull() && scalar.isUnset() && array.isNull() && array.isUnset()) << text;
        EXPECT_EQ(scalar.setValue(text).asString(), text);
        // The array is null until resize(1) makes it a value with one item.
        EXPECT_EQ(array.resize(1).field(0).setValue(text).asString(), text);
    }
    // The four aggregate types take no text. Without a record makeValue turns them from null into
    // empty ones, which is what the long text below expects.
    for (const char* name : {"LIST", "TABLE", "CHOICE", "CHOICE_ARRAY"}) all.field(name).makeValue();
    EXPECT_EQ(
        textOf(all),
        "[ CHAR = c SHORT = -2 INT = 3 INT64 = 9223372036854775807 FLOAT = 1.5 DOUBLE = 1.23457e+06 STRING = a b "
        "DATETIME = 31JAN2020_12:30:00.000000 DATE = 31JAN2020 TIME = 12:30:00.250000 CHAR_ARRAY = \"c\" "
        "SHORT_ARRAY = [ -2 ] INT_ARRAY = [ 3 ] INT64_ARRAY = [ 9223372036854775807 ] FLOAT_ARRAY = [ 1.5 ] "
        "DOUBLE_ARRAY = [ 1.23457e+06 ] STRING_ARRAY = [ a b ] DATETIME_ARRAY = [ 31JAN2020_12:30:00.000000 ] "
        "DATE_ARRAY = [ 31JAN2020 ] TIME_ARRAY = [ 12:30:00.250000 ] LIST = { } TABLE = { Column Types: [ ] } BOOL = 1 "
        "DATETIMETZ = 31JAN2020_12:30:00.000000+0100 DATETZ = 31JAN2020-0130 TIMETZ = 12:30:00.000000+0000 "
        "BOOL_ARRAY = [ 1 ] DATETIMETZ_ARRAY = [ 31JAN2020_12:30:00.000000+0100 ] DATETZ_ARRAY = [ 31JAN2020-0130 ] "
        "TIMETZ_ARRAY = [ 12:30:00.000000+0000 ] CHOICE = { Selection Types: [ ] { VOID NULL } } "
        "CHOICE_ARRAY = { Selection Types: [ ] } DECIMAL64 = 1.50 DECIMAL64_ARRAY = [ 1.50 ] ]");

    // cloneAll has a schema of its own, so equivalence can't rest on shared pointers here.
    const Aggregate copy = all.cloneAll();
    EXPECT_NE(copy.schema(), all.schema());
    for (int i = 0; i < all.length(); ++i) {
        const Aggregate field = all.fieldByIndex(i);
        EXPECT_TRUE(Aggregate::areEquivalent(field, copy.fieldByIndex(i)) &&
                    Aggregate::areEquivalent(field, field.clone()))
            << i;
        // Nulling the original must leave the copy alone. It also brings the fields back to null
        // one by one, which makes the comparison with the blank clone hold after the loop.
        field.makeNull();
        EXPECT_FALSE(Aggregate::areEquivalent(field, copy.fieldByIndex(i))) << i;
    }
    EXPECT_TRUE(Aggregate::areEquivalent(all, blank));
    // Equal content in separate storage: equivalent, but not identical.
    EXPECT_FALSE(Aggregate::areIdentical(all, blank));
}

TEST_F(AnOrder, printsWithTheNamesOfItsRecord) {
    // Just the price is set; the count of 7 in the text is the default that resize filled into the
    // new row.
    order.field("lines").resize(1).field(0, "price").setValue(1.5);
    order.field("refunds").resize(2).field(1).makeSelection("account").setValue("a1");
    EXPECT_EQ(
        textOf(order),
        "[ side = NULL sideName = NULL lots = NULL lines = [ [ count = 7 price = 1.5 ] ] spare = NULL numbers = [ ] "
        "(anonymous) = [ NO SELECTION ] refunds = [ [ NO SELECTION ] [ account = a1 ] ] free = NULL "
        "twins = [ (anonymous) = NULL (anonymous) = NULL ] next = NULL ]");
    // Starting at level 1 with 2 spaces, the outer bracket is indented by 2, the row by 4 and its
    // fields by 6.
    EXPECT_EQ(textOf(order.field("lines"), 1, 2), "  [\n    [\n      count = 7\n      price = 1.5\n    ]\n  ]\n");
    // A bound null is printed as a bare element, with no indentation or line end, whereas the
    // empty aggregate below is written as a block and has both.
    EXPECT_EQ(textOf(order.field("next"), 1, 2), "NULL");
    EXPECT_EQ(textOf(Aggregate(), 1, 2), "  <null aggregate>\n");
    // An int in a path means an array item, never a field index, so it fails on a list.
    EXPECT_EQ(textOf(order.field(0)), "<ERR> Attempt to index a non-array object of type LIST");
}

TEST_F(AnOrder, handsOnTheFirstErrorOfAChain) {
    // These views are taken once and used by many cases. A failing step works on a copy of the
    // view, so they stay usable.
    const Aggregate lots = order.field("lots"), side = order.field("side"), twins = order.field("twins");
    const Aggregate payment = order.anonymousField();
    const struct {
        Aggregate result;
        unsigned code;
        const char* text;
    } cases[] = {
        {{schema, "None"}, 0x80000002, "Unable to find record \"None\" in schema"},
        {{schema, "Line", QOXM_INT},
         0x80000002,
         "Attempt to specify a record definition when constructing an object of non-aggregate type INT"},
        {side.fieldByIndex(0), 0x80000002, "Attempt to access field index 0 on non-record type INT"},
        {side.field("x"), 0x80000002, "Attempt to call field or setField with field name \"x\" on array type: INT"},
        {order.field("free").fieldById(1), 0x80000002,
         "Attempt to call fieldById or setFieldById with field id 1 on unconstrained LIST"},
        {side.anonymousField(), 0x80000002, "Called anonymousField on unconstrained INT object"},
        {{schema, "Payment", QOXM_TABLE},
         0x80000003,
         "Attempt to create a TABLE aggregate from non-SEQUENCE record def \"Payment\""},
        {{schema, "Line", QOXM_CHOICE},
         0x80000004,
         "Attempt to create a CHOICE aggregate from non-CHOICE record def \"Line\""},
        {side.selection(), 0x80000004, "selection called on aggregate of type INT"},
        {side.makeSelectionByIndex(0), 0x80000004, "makeSelection called on aggregate of type INT"},
        {order.makeSelection("side"), 0x80000004, "Called makeSelection on non-choice object of type LIST"},
        {side.resize(1), 0x80000005, "Attempt to resize non-array aggregate of type INT"},
        {side.insertItems(0, 1), 0x80000005, "Attempt to insert items into non-array aggregate of type INT"},
        {side.removeItems(0, 1), 0x80000005, "Attempt to remove items from non-array aggregate of type INT"},
        {order.field("x"), 0x80000006, "Invalid field name \"x\" in LIST \"Order\" passed to field or setField"},
        {payment.makeSelectionById(0), 0x80000007,
         "Invalid field ID 0 in CHOICE \"Payment\" passed to makeSelectionById"},
        {order.field("free").fieldByIndex(2), 0x80000008,
         "Invalid field index 2 specified for LIST \"(unconstrained)\""},
        {payment.makeSelectionByIndex(2), 0x80000008,
         "Invalid selection index 2 in CHOICE \"Payment\" passed to makeSelectionByIndex"},
        {payment.anonymousField(), 0x80000008,
         "Called anonymousField for CHOICE \"Payment\" that contains no anonymous fields"},
        {twins.anonymousField(2), 0x80000008, "Invalid index 2 passed to anonymousField for LIST \"Twins\""},
        {lots.field(-1), 0x80000009, "Invalid array index -1 used for INT_ARRAY"},
        {lots.insertItems(1, 1), 0x80000009, "Attempt to insert items at index 1 into INT_ARRAY of length 0"},
        {order.field("lines").insertItems(-1, 1), 0x80000009,
         "Attempt to insert items at index -1 into TABLE of length 0"},
        {lots.removeItems(1, INT_MAX), 0x80000009, "Attempt to remove at index 1 in INT_ARRAY of length 0"},
        {lots.resize(INT_MIN), 0x80000009, "Attempt to remove at index -2147483648 in INT_ARRAY of length 0"},
        {order.field("credit"), 0x8000000a,
         "Attempt to access field 1 in CHOICE \"Payment\" but field -1 is currently selected"},
        {twins.anonymousField(0).setValue(std::string("abc")), 0x8000000b,
         "Invalid conversion when setting INT value from STRING value"},
        {twins.anonymousField(0).setValue("abc"), 0x8000000b,
         "Invalid conversion when setting INT value from LIST value"},
        {lots.setValue(1u), 0x8000000b, "Invalid conversion when setting INT_ARRAY value from INT value"},
        {side.setValue(qent::DateTz()), 0x8000000b, "Invalid conversion from \"DATETZ\" to enumeration \"Side\""},
        {side.setValue(3), 0x8000000c, "Attempt to set enumerator ID 3 in enumeration \"Side\""},
        {side.setValue("HOLD"), 0x8000000c, "Attempt to set enumerator name \"HOLD\" in enumeration \"Side\""},
        {order.field("numbers").setValue(1), 0x8000000d, "Value does not conform to record \"(anonymous)\" in schema"},
        {twins.anonymousField(), 0x8000000e,
         "anonymousField() called for object with multiple anonymous fields.  Cannot pick one."},
        {twins.selection(), 0x8000000e,
         "selection called for object with multiple anonymous fields.  Cannot pick one."},
    };
    // The failed result, three further steps on it and its clone all have to report the first code
    // and message; fieldById, resize and setValue must not put their own in place.
    for (const auto& [result, code, text] : cases) {
        for (const Aggregate& step : {result, result.fieldById(1).resize(2).setValue(1), result.clone()}) {
            EXPECT_EQ(unsigned(step.errorCode()), code) << text;
            EXPECT_EQ(step.errorMessage(), text);
        }
    }
    // None of the failed steps may have left a trace in the shared data, so the order still equals
    // a new one.
    EXPECT_TRUE(Aggregate::areEquivalent(order, Aggregate(schema, "Order")));
    // The format pads the number to 600 characters, and the message keeps the first 511 of them.
    EXPECT_EQ(order.makeError(1, "%600d", 1).errorMessage().size(), 511u);

    ErrorAttributes error;
    // The raw setValue finds the error that the aggregate holds and copies it to the caller's
    // variable, so the cause is still the bad field name.
    EXPECT_EQ(order.field("x").AggregateRaw::setValue(&error, 1), -1);
    EXPECT_EQ(error.code, ErrorCode::e_BAD_FIELD_NAME);
}

TEST_F(AnOrder, livesOnInItsFields) {
    // Once the order and the schema are reset, this view alone keeps the data and the definitions
    // alive.
    const Aggregate price = order.makeSelection("credit").field("price");
    order.reset();
    schema.reset();
    // The field is a double, so the text is stored as 2.9, and it is asInt that cuts it to 2.
    EXPECT_EQ(price.setValue("2.9").asInt(), 2);
    EXPECT_STREQ(price.fieldDef()->fieldName(), "price");
    // The field definition has to be moved over to the copied schema, where it is found at the
    // same position.
    EXPECT_STREQ(price.cloneAll().fieldDef()->fieldName(), "price");
}

TEST_F(AnOrder, standsForItsAnonymousChoice) {
    // The order is a list, but its only nameless field is a choice, so the selection calls go
    // there without naming it.
    EXPECT_EQ(order.numSelections(), 2);
    EXPECT_EQ(order.selectorId(), NO_ID);
    EXPECT_EQ(order.selection().dataType(), QOXM_VOID);
    order.makeSelection("credit");
    EXPECT_STREQ(order.selector(), "credit");
    EXPECT_EQ(std::pair(order.selectorIndex(), order.selectorId()), std::pair(1, 20));
    EXPECT_EQ(order.field("credit", "count").asInt(), 7);
    // An empty name on a choice means whatever is selected now.
    EXPECT_TRUE(Aggregate::areIdentical(order.selection(), order.anonymousField().field("")));
    // "account" is found because the choice around it is nameless. "count" is not, because it lies
    // within the named field "credit". 11 is an id, but the indices end at 10.
    EXPECT_TRUE(order.hasField("account") && !order.hasField("count") && order.hasFieldById(11) &&
                !order.hasFieldByIndex(11));
    // An empty name given to makeSelection takes the selection away again.
    order.anonymousField().makeSelection("");
    EXPECT_TRUE(order.anonymousField().isUnset());
}

TEST_F(AnOrder, takesAndGivesEnumeratorsByIdAndByName) {
    // One field stores the enumerator's number and the other its name; both must behave alike from
    // outside.
    for (const char* name : {"side", "sideName"}) {
        const Aggregate side = order.field(name);
        // 2.5 is first converted to the int 2, which is the id of SELL.
        EXPECT_EQ(side.setValue(2.5).asString(), "SELL");
        EXPECT_EQ(side.setValue("BUY").asInt64(), 1);
        // An empty name is accepted and stores "no enumerator", which reads as INT_MIN. The field
        // still counts as set and not as null.
        EXPECT_EQ(side.setValue("").asInt(), INT_MIN);
        EXPECT_FALSE(side.isNull());
    }
    // Writing through the reference goes past the enumerator check, so values that the enumeration
    // doesn't have can get in. Reading then falls back to plain conversion: 12 gives "12" and "13"
    // gives 13.
    order.fieldRef("side").as<int>() = 12;
    order.fieldRef("sideName").as<std::string>() = "13";
    EXPECT_EQ(order.field("side").asString(), "12");
    EXPECT_EQ(order.field("sideName").asInt(), 13);
    EXPECT_FALSE(Aggregate::isConformant(order.asElemRef(), order.recordDef()));
}

TEST_F(AnOrder, fillsWhatIsMadeWithDefaults) {
    const Aggregate lots = order.field("lots");
    // Inserting nothing still turns a null array into an empty one.
    EXPECT_FALSE(lots.insertItems(0, 0).isNull());
    // Traced with N for null: resize gives 7 7, the null item makes it 7 N 7, index -1 appends for
    // 7 N 7 7, and removing the first leaves N 7 7. N prints as the smallest int.
    EXPECT_EQ(lots.resize(2).insertNullItems(1, 1).insertItems(-1, 1).removeItems(0, 1).asString(),
              "[ -2147483648 7 7 ]");
    EXPECT_FALSE(lots.field(0).isNull() || lots.field(0).isNullable());

    const Aggregate count = order.field("lines").resize(1).field(0, "count").setValue(1);
    // Nulling drops the 1 that was set: makeValue then starts from the default, 7, rather than
    // from the old value.
    count.makeNull();
    EXPECT_TRUE(count.clone().isNull());
    count.makeValue();
    EXPECT_EQ(count.asInt(), 7);

    order.field("next").makeValue();
    EXPECT_EQ(order.fieldType("next", "lines"), QOXM_TABLE);
    // A nullable field has null as its default, so the inner order is gone and the step to its
    // "lines" fails, which gives VOID.
    order.field("next").resetToDefault();
    EXPECT_EQ(order.fieldType("next", "lines"), QOXM_VOID);

    // Without a field there are zeros.
    order.fieldRef("free").as<List>().insertNullElement(0, QOXM_INT_ARRAY);
    // The array sits in an unconstrained list and so has no field definition to take a default
    // from.
    EXPECT_EQ(order.field("free").fieldByIndex(0).resize(1).asString(), "[ 0 ]");
}

TEST_F(AnOrder, leavesNullRowsNullOnlyWhereTheyAreNillable) {
    // Rows of "lines" are not nillable, so merely stepping to the inserted null row makes it a
    // value.
    EXPECT_FALSE(order.field("lines").insertNullItems(0, 1).field(0).isNull());

    const Aggregate spare = order.field("spare").resize(1);
    EXPECT_TRUE(spare.field(0).isNull());
    // fieldRef has to hand out something writable, so it makes the rows on its path non-null, even
    // nillable ones. The result isn't needed here.
    spare.fieldRef(0, "price");
    EXPECT_FALSE(spare.field(0).isNull());
    EXPECT_EQ(spare.field(0).clone().dataType(), QOXM_ROW);

    // The step to an item goes on through its row into the nameless int, so it is the int that is
    // null and whose parent is a row.
    const Aggregate numbers = order.field("numbers").resize(2);
    numbers.field(1).setValue(5);
    EXPECT_TRUE(numbers.field(0).isNull());
    EXPECT_EQ(numbers.field(1).asInt(), 5);
    EXPECT_EQ(numbers.field(1).parentType(), QOXM_ROW);
}

TEST(Aggregate, findsANameThroughChoicesThatContainEachOther) {
    const auto schema = std::make_shared<Schema>();
    RecordDef *a = schema->createRecord("A", RecordDef::CHOICE), *b = schema->createRecord("B", RecordDef::CHOICE);
    RecordDef* c = schema->createRecord("C", RecordDef::CHOICE);
    c->appendField({QOXM_INT}, "x");
    // A and B each hold the other first and C second, so a search that always took the first
    // nameless field would circle between them.
    for (const auto& [record, other] : {std::pair(a, b), std::pair(b, a)}) {
        record->appendField({QOXM_CHOICE, other});
        record->appendField({QOXM_CHOICE, c});
    }
    const Aggregate choice(schema, "A");
    choice.makeSelection("x").setValue(1);
    EXPECT_EQ(choice.field("x").asInt(), 1);
    // A takes its first field, B. In B the first field leads back to A, which is already on the
    // path, so C is taken, and there x.
    EXPECT_EQ(textOf(choice), "[ (anonymous) = [ (anonymous) = [ x = 1 ] ] ]");
    // A name that is nowhere has to end in an error, though the records refer to each other.
    EXPECT_EQ(choice.makeSelection("y").errorCode(), ErrorCode::e_BAD_FIELD_NAME);
}

TEST_F(AnOrder, answersACodec) {
    const CodecAdapter record(order), side(order.field("sideName")), payment(order.anonymousField());
    // Puts three categories into one number: 6 for the record, 4 for the enumeration and 2 for the
    // choice.
    EXPECT_EQ(record.category() * 100 + side.category() * 10 + payment.category(), 642);
    EXPECT_STREQ(side.className(), "Side");
    // A nameless field gets a name made from its index.
    EXPECT_EQ(record.fieldName(6), "FIELD_6");
    EXPECT_EQ(record.fieldInfo(4).id, 5);
    // "credit" gives 6, the index of the nameless choice that holds it. A made-up name counts only
    // with a valid index and nothing after it, so 11, a missing number and "1x" are refused.
    for (const auto& [name, index] :
         {std::pair("FIELD_6", 6), {"credit", 6}, {"FIELD_11", -1}, {"FIELD_", -1}, {"FIELD_1x", -1}}) {
        EXPECT_EQ(record.lookupFieldIndex(name), index) << name;
    }
    EXPECT_EQ(side.setEnumeratorFromText("SELL") + payment.chooseSelection(10), 0);
    // Each refused call returns -1, so the sum is -3. The empty text is refused here, though
    // setValue("") accepts it.
    EXPECT_EQ(side.setEnumeratorFromInt(3) + side.setEnumeratorFromText("") + payment.chooseSelection("x"), -3);
    // The refused calls have left SELL and the account selection as they were.
    EXPECT_EQ(order.field("sideName").asInt(), 2);
    EXPECT_EQ(order.selectorId(), 10);
    // Index -1 is no error but clears the selection.
    EXPECT_EQ(payment.chooseSelection(-1), 0);
    EXPECT_EQ(order.selectorIndex(), -1);
}

}  // namespace
}  // namespace Tarnwell::qimm
