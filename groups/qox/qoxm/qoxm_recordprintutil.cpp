/*
 * Prints data and record side by side, so that values appear under their fields' names. An element
 * is sorted by its type, put in brackets and printed field by field or item by item, and each
 * value goes back to the start with its own field's record. The recursion follows the data, so
 * records that contain each other need no guard.
 */
#include "qoxm_recordprintutil.h"

#include <algorithm>

#include "qoxm_block.h"
#include "qoxm_choice.h"
#include "qoxm_table.h"

namespace Tarnwell::qoxm {
namespace {

void printField(const Block& block, ConstElemRef value, const FieldDef& field) {
    std::ostream& stream = block.startLine() << (field.fieldName() ? field.fieldName() : "(anonymous)") << " = ";
    if (value.isNull()) {
        block.write("NULL");
    } else {
        // The line has already begun with the name, so the level is passed on negated; its size is
        // still the depth.
        RecordPrintUtil::printElement(stream, value, field.recordConstraint(), -block.innerLevel(),
                                      block.spacesPerLevel());
    }
}

void printBody(const Block& block, const List& row, const RecordDef& record) {
    for (int i = 0; i < std::min(row.length(), record.numFields()); ++i) printField(block, row[i], record.field(i));
}

void printBody(const Block& block, const Choice& choice, const RecordDef& record) {
    if (choice.selector() == Choice::NO_SELECTION) {
        block.startLine();
        block.write("NO SELECTION");
    } else if (choice.selector() < record.numFields()) {
        printField(block, choice.selection(), record.field(choice.selector()));
    }
}

// Null items print as the others do.
template <class Item, Type ITEM_TYPE>
void printBody(const Block& block, const ItemArray<Item, ITEM_TYPE>& array, const RecordDef& record) {
    // The items get the array's own record, since one record describes a table and its rows alike,
    // or a choice array and its choices.
    for (int i = 0; i < array.length(); ++i) {
        RecordPrintUtil::printElement(block.startLine(), refTo(array.item(i)), &record, -block.innerLevel(),
                                      block.spacesPerLevel());
    }
}

template <class Container>
std::ostream& print(const Block& block, const Container& container, size_t numTypes, const RecordDef& record) {
    // A container that was never given types prints as NULL though it isn't null. The number is
    // that of types, not of items: a table with columns and no rows still gets its brackets, and
    // so does an empty list if the record has no fields.
    if (numTypes == 0 && record.numFields() > 0) return block.write("NULL");
    block.write("[");
    printBody(block, container, record);
    return block.close("]");
}

}  // namespace

std::ostream& RecordPrintUtil::printElement(std::ostream& stream, ConstElemRef element, const RecordDef* record,
                                            int level, int spacesPerLevel) {
    if (element.isNull() || !record || !ElemType::isAggregateType(element.type()))
        return element.print(stream, level, spacesPerLevel);
    const Block block(stream, level, spacesPerLevel);
    switch (element.storedType()) {
        case QOXM_LIST:
            return print(block, element.as<List>(), element.as<List>().length(), *record);
        case QOXM_TABLE:
            return print(block, element.as<Table>(), element.as<Table>().numColumns(), *record);
        case QOXM_CHOICE:
            return print(block, element.as<Choice>(), element.as<Choice>().numSelections(), *record);
        default:
            return print(block, element.as<ChoiceArray>(), element.as<ChoiceArray>().selectionTypes().size(), *record);
    }
}

}  // namespace Tarnwell::qoxm
