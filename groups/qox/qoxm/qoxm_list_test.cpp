// The containers: lists, tables, choices and choice arrays.
#include "qoxm_list.h"

#include <gtest/gtest.h>

#include <climits>
#include <cmath>
#include <sstream>

#include "qoxm_choice.h"
#include "qoxm_table.h"

namespace Tarnwell::qoxm {
namespace {

// By default on one line, which a negative spacesPerLevel asks for.
template <class T>
std::string textOf(const T& value, int level = 0, int spacesPerLevel = -1) {
    std::ostringstream stream;
    refTo(value).print(stream, level, spacesPerLevel);
    return stream.str();
}

// An INT followed by a STRING. Setting the first element's value also ends its nullness.
List rowOf(int number, const std::string& text) {
    List row({QOXM_INT});
    row.setValue(0, refTo(number));
    row.insertString(1, text);
    return row;
}

const std::string LONG_TEXT(40, 'x');  // on the heap

TEST(ElemType, knowsTheFamilyOfEveryType) {
    for (int type = QOXM_CHAR; type <= QOXM_DECIMAL64_ARRAY; ++type) {
        const bool isArray = ElemType::isArrayType(type);
        // There and back for each type: INT goes to INT_ARRAY and returns, TABLE goes to LIST and
        // returns.
        EXPECT_EQ(isArray ? ElemType::toArrayType(ElemType::fromArrayType(type))
                          : ElemType::fromArrayType(ElemType::toArrayType(type)),
                  type);
        EXPECT_EQ(List({Type(type)})[0].descriptor().elemType, type);
    }
    // BOOL_ARRAY, counted from CHAR as 0. Below, 34 is one past the last type and -4 one before
    // the first.
    EXPECT_EQ(typeOf<std::vector<BoolItem>>, 26);
    EXPECT_STREQ(ElemType::toAscii(-3), "CHOICE_ARRAY_ITEM");
    EXPECT_STREQ(ElemType::toAscii(34), "(* UNKNOWN *)");
    EXPECT_FALSE(ElemType::isAggregateType(-4) || ElemType::isChoiceType(QOXM_LIST) ||
                 ElemType::isScalarType(QOXM_CHAR_ARRAY));
}

TEST(ElemRef, comparesTypeNullnessAndValue) {
    List list({QOXM_INT, QOXM_INT, QOXM_SHORT});
    // Writes the value but leaves the element null. It must still equal the other null INT, while
    // a null SHORT differs by its type and a non-null INT by its nullness.
    list[1].as<int>() = 5;
    EXPECT_TRUE(list[0] == list[1] && list[0] != list[2] && list[0] != refTo(INT_MIN) &&
                ConstElemRef() == ConstElemRef());
    // Single doubles compare as numbers, so the zeros are equal and NaN differs from itself. In
    // arrays it is the other way round, as if their bits were compared.
    EXPECT_TRUE(refTo(0.0) == refTo(-0.0) && refTo(NAN) != refTo(NAN));
    EXPECT_TRUE(refTo(std::vector{0.0}) != refTo(std::vector{-0.0}) &&
                refTo(std::vector{NAN}) == refTo(std::vector{NAN}));
    EXPECT_FLOAT_EQ(unset<float>(), -6.5641936e-15f);
}

TEST(Containers, printOnOneLineAndOnSeveral) {
    List list = rowOf(5, "a");
    list.insertNullElement(2, QOXM_DATE);
    list.insertElement(3, refTo(std::vector{1, 2}));
    Table table({QOXM_INT, QOXM_STRING});
    table.insertRow(0, rowOf(5, "a"));
    table.insertNullRows(1, 1);
    Choice choice({QOXM_INT, QOXM_STRING});
    choice.makeSelection(0, refTo(5));
    ChoiceArray choices(choice.selectionTypes());
    choices.insertItem(0, choice);
    choices.insertNullItems(1, 1);

    // A negative level leaves the first line without indentation and otherwise counts as its
    // absolute value: at level -1 with 1 space, the brace opens at column 0, the elements have 2
    // spaces and the closing brace has 1. Text on several lines ends with a newline, text on one
    // line doesn't.
    const std::pair<std::string, const char*> cases[] = {
        {textOf(std::vector<char>{'a', 1, '"'}), "\"a\\x01\"\""},
        {textOf(std::vector{1, 2}, 1, 2), "  [\n    1\n    2\n  ]\n"},
        {textOf(List(), 1, 2), "  {\n  }\n"},
        {textOf(list), "{ INT 5 STRING a DATE NULL INT_ARRAY [ 1 2 ] }"},
        {textOf(list, -1, 1), "{\n  INT 5\n  STRING a\n  DATE NULL\n  INT_ARRAY [\n   1\n   2\n  ]\n }\n"},
        {textOf(table), "{ Column Types: [ INT STRING ] Row 0: { 5 a } Row 1: NULL}"},
        {textOf(table, 0, 1), "{\n Column Types: [\n  INT\n  STRING\n ]\n Row 0: {\n  5\n  a\n }\n Row 1: NULL\n}\n"},
        {textOf(choice), "{ Selection Types: [ INT STRING ] { INT 5 } }"},
        {textOf(Choice(), 0, 1), "{\n Selection Types: [\n ]\n {\n  VOID NULL\n }\n}\n"},
        {textOf(choices), "{ Selection Types: [ INT STRING ] Item 0: { INT 5 } Item 1: { NULL } }"},
        {textOf(choices, 0, 1),
         "{\n Selection Types: [\n  INT\n  STRING\n ]\n Item 0: {\n  INT 5\n }\n Item 1: { NULL }\n}\n"},
    };
    for (const auto& [text, expected] : cases) EXPECT_EQ(text, expected);
}

TEST(List, takesPartsOfItself) {
    const List row = rowOf(1, LONG_TEXT);
    List list = row;
    // The list becomes LIST, INT, STRING. The next step copies its last two elements to index 1,
    // and the one after puts a copy of the STRING, then at index 2, in front, which makes six
    // elements.
    list.insertList(0, list);
    list.insertElements(1, list, 1, 2);
    list.insertElement(0, list[2]);
    EXPECT_EQ(list.elemTypes(), (RowLayout{QOXM_STRING, QOXM_LIST, QOXM_INT, QOXM_STRING, QOXM_INT, QOXM_STRING}));
    EXPECT_EQ(list[0].as<std::string>(), LONG_TEXT);

    List inner = list;
    // The source lies in the very list that is assigned to, so it must be copied before the old
    // elements go.
    inner = inner[1].as<List>();
    EXPECT_TRUE(inner == row);
    // Replaces the nested list by a string from inside it. Without the first four elements, the
    // INT and STRING of the row are left.
    list.replaceElement(1, list[1].as<List>()[1]);
    list.removeElements(0, 4);
    EXPECT_TRUE(list == row);
    list.makeNull(0);
    EXPECT_TRUE(list != row && list.isAnyNull() && !list.isAnyNull(1, 1));
}

TEST(Table, keepsTheNullnessOfRowsThatItCopiesFromItself) {
    Table table({QOXM_INT, QOXM_STRING});
    table.insertRow(0, rowOf(1, LONG_TEXT));
    table.insertNullRows(0, 1);
    // With v for a row and n for a null one, the table goes from nv to nnvv. Row 3 is a v, and a
    // copy of it in front gives vnnvv.
    table.insertRows(1, table, 0, 2);
    table.insertRow(0, table.item(3));
    std::string nullness;
    for (int i = 0; i < table.numRows(); ++i)
        nullness += table[i].isNull() ? 'n' : table.item(i) == rowOf(1, LONG_TEXT) ? 'v' : '?';
    EXPECT_EQ(nullness, "vnnvv");
    EXPECT_TRUE(table.isAnyInColumnNull(0) && !table.isAnyRowNonNull(1, 2));

    const Table before = table;
    // The value comes from the table itself. Setting a column reaches the null rows too and makes
    // them non-null.
    table.setColumnValue(0, table.item(0)[0]);
    EXPECT_FALSE(table == before || table.isAnyRowNull(0, 5) || table.isAnyInColumnNull(0));
    table.makeRowsNull(0, 5);
    EXPECT_FALSE(table.isAnyNonNull());
    table.removeRows(0, 5);
    // A table with columns doesn't count as empty, even when it has no rows.
    EXPECT_FALSE(table.isEmpty());
}

TEST(Choice, selectsWhatLiesInsideItsSelection) {
    Choice choice({QOXM_LIST, QOXM_STRING});
    choice.makeSelection(0, refTo(rowOf(1, LONG_TEXT)));
    // The string lies in the list that the new selection replaces, so it has to be copied before
    // that list goes.
    choice.makeSelection(1, choice.selection().as<List>()[1]);
    EXPECT_EQ(choice.selection().as<std::string>(), LONG_TEXT);

    ChoiceArray array(choice.selectionTypes());
    array.insertNullItems(0, 2);
    array.insertItem(2, choice);
    // With c for the choice and n for null, nnc becomes cnnc. The next line copies the null at
    // index 1 to the front, which gives ncnnc.
    array.insertItem(0, array.item(2));
    array.insertItem(0, array, 1);
    EXPECT_TRUE(array[0].isNull() && array.item(1) == choice && array.item(4) == choice);

    const ChoiceArray before = array;
    EXPECT_TRUE(array == before);
    // Selecting anew drops the item's value and leaves a null selection, so the array no longer
    // equals its copy.
    EXPECT_TRUE(array.makeItemSelection(1, 1).isNull());
    EXPECT_FALSE(array == before);
}

}  // namespace
}  // namespace Tarnwell::qoxm
