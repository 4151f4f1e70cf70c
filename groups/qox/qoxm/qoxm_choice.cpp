/*
 * A choice holds at most one value, whose type the selector picks from a list. The value lies in
 * d_selection, a row of one element that is empty without a selection, so d_selector and
 * d_selection must change together. The list is immutable and can be shared between choices.
 */
#include "qoxm_choice.h"

#include "qoxm_block.h"

namespace Tarnwell::qoxm {

// No types are kept as a null pointer, for which selectionTypes returns an empty list.
Choice::Choice(const RowLayout& selectionTypes)
    : d_types(selectionTypes.empty() ? nullptr : std::make_shared<const RowLayout>(selectionTypes)) {}

// The argument is already a copy, so assigning a choice to itself works, and a copy that throws
// leaves this one unchanged.
Choice& Choice::operator=(Choice other) noexcept {
    d_types.swap(other.d_types);
    d_selector = other.d_selector;
    d_selection.swap(other.d_selection);
    return *this;
}

const RowLayout& Choice::selectionTypes() const {
    static const RowLayout none;
    return d_types ? *d_types : none;
}

ElemRef Choice::makeSelection(int selector) {
    QORS_ASSERT(selector >= NO_SELECTION && selector < numSelections());
    // The new row is built before anything changes; if that throws, the old selector still matches
    // the old value.
    d_selection = selector == NO_SELECTION ? List() : List({selectionTypes()[selector]});
    d_selector = selector;
    return selection();
}

ElemRef Choice::makeSelection(int selector, ConstElemRef value) {
    Choice made;  // beside the old selection, in which the value may lie
    made.d_types = d_types;
    // Without a selection there is no element to set, and the value is ignored.
    if (made.makeSelection(selector).isBound()) made.d_selection.setValue(0, value);
    *this = std::move(made);
    return selection();
}

// Only the selected type has to agree, at the same position; the rest of the lists may differ. A
// choice without a selection fits anywhere.
bool Choice::canHoldSelectionOf(const Choice& other) const {
    return other.d_selector == NO_SELECTION ||
           (other.d_selector < numSelections() && selectionTypes()[other.d_selector] == other.selection().type());
}

void Choice::assignSelection(const Choice& other) {
    QORS_ASSERT(canHoldSelectionOf(other));
    // Read first, as other may lie inside d_selection, which the next step replaces.
    const int selector = other.d_selector;
    d_selection = other.d_selection;
    d_selector = selector;
}

// Lists of equal content count as equal, whether shared or not.
bool Choice::operator==(const Choice& other) const {
    return d_selector == other.d_selector && selectionTypes() == other.selectionTypes() &&
           d_selection == other.d_selection;
}

std::ostream& Choice::print(std::ostream& stream, int level, int spacesPerLevel) const {
    const Block block(stream, level, spacesPerLevel);
    block.write("{");
    block.writeTypes("Selection Types", selectionTypes());
    printSelection(stream, block.innerLevel(), block.spacesPerLevel());
    return block.close("}");
}

std::ostream& Choice::printSelection(std::ostream& stream, int level, int spacesPerLevel) const {
    const Block block(stream, level, spacesPerLevel);
    block.write("{");
    ElemType::print(block.startLine(), selection().type()) << ' ';
    block.writeValue(selection());
    return block.close("}");
}

ElemRef ChoiceArray::makeItemSelection(int index, int selector) {
    const ElemRef item = (*this)[index];
    // Otherwise the item would still count as null in spite of its new selection.
    item.clearNullnessBit();
    return item.as<Choice>().makeSelection(selector);
}

std::ostream& ChoiceArray::print(std::ostream& stream, int level, int spacesPerLevel) const {
    const Block block(stream, level, spacesPerLevel);
    block.write("{");
    block.writeTypes("Selection Types", selectionTypes());
    for (int i = 0; i < length(); ++i) {
        block.startLine() << "Item " << i << ": ";
        // Handled here because writeValue would print NULL without the braces.
        if ((*this)[i].isNull()) {
            block.write("{ NULL }");
        } else {
            block.writeValue((*this)[i]);
        }
    }
    return block.close("}");
}

}  // namespace Tarnwell::qoxm
