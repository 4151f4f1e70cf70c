// Schemas, and what holds data and other schemas against them.
#include "qoxm_schema.h"

#include <gtest/gtest.h>

#include <functional>
#include <sstream>

#include "qoxm_recordcompareutil.h"
#include "qoxm_recordfitutil.h"
#include "qoxm_recordprintutil.h"
#include "qoxm_table.h"

namespace Tarnwell::qoxm {
namespace {

// With the default of -1 spaces per level, everything comes out on one line.
template <class T>
std::string printed(const T& value, int level = 0, int spacesPerLevel = -1) {
    std::ostringstream stream;
    value.print(stream, level, spacesPerLevel);
    return stream.str();
}

FieldAttributes intWithDefault(int value) {
    FieldAttributes attributes(QOXM_INT);
    attributes.defaultValue().replaceValue(refTo(value));
    return attributes;
}

// A holds B, and B holds A.
struct Mutual : Schema {
    // The members below are initialized before this body runs, so the definitions exist when the
    // fields refer to them. A gets index 0 and B, which has no name, index 1.
    Mutual() {
        side->addEnumerator("SELL", 1);
        side->addEnumerator("BUY", 5);
        a->appendField(intWithDefault(5), side, "side", 3);
        // Neither list has a name or an id: names inside them are found only by the extended
        // lookup, and the comparison by name passes them over.
        a->appendField({QOXM_LIST, b});
        b->appendField({{QOXM_LIST, false, 0x10}, a});
    }

    EnumerationDef* side = createEnumeration("Side");
    RecordDef* a = createRecord("A");
    RecordDef* b = createRecord();
};

TEST(Schema, refusesWhatIsTakenOrDoesNotBelong) {
    Mutual schema, other;
    // Records and enumerations share one set of names, so each is refused the name of the other.
    EXPECT_FALSE(schema.createRecord("Side") || schema.createEnumeration("A"));
    RecordDef& a = *schema.a;
    // Refused in turn for a taken name, a taken id, a record of another schema, a sequence offered
    // to a choice, and an enumeration offered to a DOUBLE.
    EXPECT_FALSE(a.appendField({QOXM_DATE}, "side") || a.appendField({QOXM_DATE}, "x", 3) ||
                 a.appendField({QOXM_LIST, other.a}) || a.appendField({QOXM_CHOICE, &a}) ||
                 a.appendField(QOXM_DOUBLE, schema.side));
    EXPECT_EQ(schema.side->addEnumerator("BUY", 2), NO_ID);
    EXPECT_EQ(schema.side->addEnumerator("HOLD", 1), NO_ID);
    // Equality with an untouched schema shows that the refused calls left nothing behind.
    EXPECT_TRUE(schema == other);

    // The same pairing that was refused above passes inside a FieldSpec, which drops the
    // enumeration.
    EXPECT_FALSE(a.appendField({QOXM_DOUBLE, nullptr, schema.side})->enumerationConstraint());
    EXPECT_TRUE(a.appendField({QOXM_LIST, &a})->isNullable());
    // A has an id, so 1 is looked up as an id and not found, although there is a field at position
    // 1. B has none, so 0 is a position.
    EXPECT_EQ(std::tuple(a.fieldIndex(3), a.fieldIndex(1), schema.b->fieldIndex(0)), std::tuple(0, -1, 0));
    // From B, "side" is found in A through the anonymous list at 0. The search for "none" has to
    // end although A by now holds itself as well as B.
    EXPECT_EQ(std::pair(schema.b->fieldIndexExtended("side"), a.fieldIndexExtended("none")), std::pair(0, -1));

    FieldDef* const fields[] = {a.appendField({QOXM_TABLE}), a.appendField({QOXM_CHOICE})};
    // Record 1 suits the table. Record 0 is a sequence and can't describe a choice, so the call
    // fails after the first field was bound.
    EXPECT_EQ(schema.bindConstraints(fields, std::vector{1, 0}), -1);
    EXPECT_EQ(fields[0]->recordConstraint(), schema.b);
}

TEST(Schema, isCopiedAndPrinted) {
    Schema copy;
    // The source is gone after this line, so the copy can't lean on its names or records.
    copy = Mutual();
    EXPECT_TRUE(copy == Mutual());
    // Compares addresses: the constraint must be the copy's own record, not an equal one
    // elsewhere.
    EXPECT_EQ(copy.record(0).field(1).recordConstraint(), &copy.record(1));
    // The enumeration was created first but prints after the records. The unnamed B appears by its
    // index, as LIST[1], while A appears by its name.
    EXPECT_EQ(printed(copy, 0, 1),
              "{\n SEQUENCE RECORD \"A\" {\n  INT ENUM<\"Side\"> \"side\", 3 { !nullable 0x0 5 }\n  LIST[1] { "
              "!nullable 0x0 }\n }\n"
              " SEQUENCE RECORD {\n  LIST<\"A\"> { !nullable 0x10 }\n }\n ENUMERATION \"Side\" {\n  \"SELL\" = 1\n  "
              "\"BUY\" = 5\n }\n}\n");
    EXPECT_EQ(printed(copy.enumeration(0)), "ENUMERATION \"Side\" { \"SELL\" = 1 \"BUY\" = 5 }");
    EXPECT_EQ(printed(intWithDefault(5), 1), "{ INT !nullable 5 0x0 }");
    // One space per level at level 1 indents the braces by one space and the content by two; 26 is
    // 0x1a.
    EXPECT_EQ(printed(FieldAttributes(QOXM_LIST, true, 26), 1, 1), " {\n  LIST\n  nullable\n  0x1a\n }\n");
    copy.removeAll();
    copy.createRecord(nullptr, RecordDef::CHOICE);
    EXPECT_EQ(printed(copy), "{ CHOICE RECORD { } }");
}

TEST(Schema, walksAndRenumbersEnumerators) {
    Mutual schema;
    // Null starts the walk before the first name. In alphabetical order that is BUY, with id 5.
    EXPECT_EQ(schema.side->nextLargerName(nullptr).second, 5);
    EXPECT_STREQ(schema.side->nextLargerId(1).first, "BUY");
    // Numbers the names in alphabetical order from 10 on: BUY becomes 10 and SELL 11, which is
    // then also the largest id.
    schema.side->alphabetize(10);
    EXPECT_STREQ(schema.side->lookupName(10), "BUY");
    EXPECT_EQ(std::pair(schema.side->lookupId("SELL"), schema.side->maxId()), std::pair(11, 11));
}

TEST(Schema, hasTheFeatureLevelOfItsFields) {
    const std::pair<FieldAttributes, int> cases[] = {{{QOXM_DECIMAL64, true}, 0}, {{QOXM_LIST}, 0},
                                                     {{QOXM_LIST, true}, 1},      {{QOXM_INT}, 1},
                                                     {{QOXM_BOOL, true}, 1},      {intWithDefault(INT_MIN), 3}};
    // Each case gets a schema of its own, as the level is the highest of all fields. INT_MIN is
    // the unset int, so having it as a default gives 3.
    for (const auto& [attributes, level] : cases) {
        Schema schema;
        schema.createRecord()->appendField({attributes});
        EXPECT_EQ(schema.featureLevel(), level) << printed(attributes);
    }
    // The enumeration gives 2; the default of 5 is a set value and counts only 1.
    EXPECT_EQ(Mutual().featureLevel(), 2);
}

TEST(RecordFitUtil, initializesAndFitsRecordsThatHoldEachOther) {
    const Mutual schema;
    List list;
    // Counts the checks passed. Each is stricter than the one before, so 1 means the prefix alone,
    // 2 an exact fit too, and 3 all of them.
    const auto fits = [&](const RecordDef& record) {
        return RecordFitUtil::fitsPrefix(refTo(list), record) + RecordFitUtil::fitsExactly(refTo(list), record) +
               RecordFitUtil::fitsStrictly(refTo(list), record);
    };
    const auto printed = [&] {
        std::ostringstream stream;
        RecordPrintUtil::printElement(stream, refTo(list), schema.a, 0, -1);
        return stream.str();
    };
    // The list has no types yet, while the record has fields.
    EXPECT_EQ(printed(), "NULL");
    RecordFitUtil::initializeFromRecord(refTo(list), *schema.a);
    EXPECT_EQ(fits(*schema.a), 2);  // the innermost list is null
    // B expects a LIST first but meets an INT, so not even the prefix fits.
    EXPECT_EQ(fits(*schema.b), 0);
    // A third element goes beyond the record: it isn't printed, and only the prefix still fits.
    list.insertString(2, "more");
    EXPECT_EQ(printed(), "[ side = 5 (anonymous) = [ (anonymous) = NULL ] ]");
    EXPECT_EQ(fits(*schema.a), 1);
    // The enumeration has 1 and 5 but not 2. The unset value below is accepted again.
    list[0].as<int>() = 2;
    EXPECT_EQ(fits(*schema.a), 0);
    list[0].as<int>() = INT_MIN;
    EXPECT_EQ(fits(*schema.a), 1);

    Table table;
    RecordFitUtil::initializeFromRecord(refTo(table), *schema.a);
    // Without rows there is nothing that could be null. The null row added next lacks its list of
    // B, which isn't nullable.
    EXPECT_TRUE(RecordFitUtil::fitsStrictly(refTo(table), *schema.a));
    table.insertNullRows(0, 1);
    EXPECT_FALSE(RecordFitUtil::fitsStrictly(refTo(table), *schema.a));
}

TEST(RecordCompareUtil, tellsEachKindOfDifference) {
    using Util = RecordCompareUtil;
    using Change = std::function<void(Mutual&)>;
    const Change none = [](Mutual&) {};
    // The changes go to B, while most comparisons start from A. They see a difference only if they
    // follow the list from A to B.
    const auto append = [](FieldAttributes attributes, const char* name, int id = NO_ID) -> Change {
        return [=](Mutual& schema) { schema.b->appendField({attributes}, name, id); };
    };
    const auto both = [](Change first, Change second) -> Change {
        return [=](Mutual& schema) { first(schema), second(schema); };
    };
    const Change x = append(QOXM_INT, "x"), y = append(QOXM_DATE, "y");

    // Shape, Options, Definition, covers shape, by Position, by Name, same by nAme, sChema covers, Equal schemas.
    const std::tuple<Change, Change, const char*> cases[] = {
        {none, none, "SODcPNACE"},
        {x, none, "---cPN-C-"},
        {none, x, "---------"},
        {x, append(QOXM_INT, "z"), "SO-c-----"},
        {x, append(QOXM_INT, "x", 4), "SO-c-----"},
        {x, append(intWithDefault(1), "x"), "S--c-NA--"},
        {x, append({QOXM_INT, true}, "x"), "---------"},
        {both(x, y), both(y, x), "-----NA--"},
        {[](Mutual& schema) { schema.b->appendField(QOXM_INT, schema.side, "x"); }, x, "S--cPNAC-"},
        {[](Mutual& schema) { schema.side->addEnumerator("HOLD", 2); }, none, "S--cPNAC-"},
    };
    // If only the first schema has the extra field, it covers the second but isn't the same.
    // Another name or id for the field keeps the shape and breaks the definition, and another
    // default matters only with the options set. Fields in swapped order agree by name alone.
    for (const auto& [changeFirst, changeSecond, expected] : cases) {
        Mutual first, second;
        changeFirst(first);
        changeSecond(second);
        const RecordDef &a = *first.a, &b = *second.a;
        // The comparison by name doesn't follow anonymous fields without an id.
        const bool results[] = {Util::sameShape(a, b),
                                Util::sameShape(a, b, 7),
                                Util::sameDefinition(a, b),
                                Util::coversShape(a, b),
                                Util::coversByPosition(a, b),
                                Util::coversByName(*first.b, *second.b),
                                Util::sameByName(*first.b, *second.b),
                                Util::schemaCovers(first, second),
                                first == second};
        // A comparison that fails turns its letter into a dash, so a mismatch shows at once which
        // functions disagree.
        std::string letters = "SODcPNACE";
        for (size_t i = 0; i < letters.size(); ++i) letters[i] = results[i] ? letters[i] : '-';
        EXPECT_EQ(letters, expected);
    }
}

}  // namespace
}  // namespace Tarnwell::qoxm
