// A choice holds at most one value, its selection, which has one of the choice's selection types and may be null. The
// items of a choice array are choices that share the array's types.
#pragma once

#include <memory>

#include "qoxm_itemarray.h"
#include "qoxm_list.h"

namespace Tarnwell::qoxm {

class Choice {
public:
    static constexpr int NO_SELECTION = -1;

    Choice() = default;
    explicit Choice(const RowLayout& selectionTypes);
    Choice(const Choice&) = default;
    Choice(Choice&&) noexcept = default;
    Choice& operator=(Choice other) noexcept;

    const RowLayout& selectionTypes() const;
    int numSelections() const { return int(selectionTypes().size()); }

    int selector() const { return d_selector; }
    ElemRef selection() { return d_selector == NO_SELECTION ? ElemRef() : d_selection[0]; }
    ConstElemRef selection() const { return const_cast<Choice*>(this)->selection(); }
    bool isSelectionNull() const { return !d_selection.isAnyNonNull(); }  // also where there is none

    // A new selection that is null, or has the value.
    ElemRef makeSelection(int selector);
    ElemRef makeSelection(int selector, ConstElemRef value);
    // Nothing happens without a selection.
    ElemRef setSelectionValue(ConstElemRef value) { return makeSelection(d_selector, value); }

    // Takes the other's selector, value and nullness, and keeps its own types.
    bool canHoldSelectionOf(const Choice& other) const;
    void assignSelection(const Choice& other);

    void reset() { makeSelection(NO_SELECTION); }
    void reset(const RowLayout& selectionTypes) { *this = Choice(selectionTypes); }

    bool operator==(const Choice& other) const;

    std::ostream& print(std::ostream& stream, int level = 0, int spacesPerLevel = 4) const;
    std::ostream& printSelection(std::ostream& stream, int level, int spacesPerLevel) const;  // without the types

private:
    std::shared_ptr<const RowLayout> d_types;  // null for none
    int d_selector = NO_SELECTION;
    List d_selection;  // of one element, or none
};

class ChoiceArray : public ItemArray<Choice, QOXM_CHOICE_ARRAY_ITEM> {
public:
    explicit ChoiceArray(const RowLayout& selectionTypes = {}) : ItemArray(Choice(selectionTypes)) {}

    const RowLayout& selectionTypes() const { return blank().selectionTypes(); }

    using ItemArray::insertItem;
    void insertItem(int index, const ChoiceArray& source, int sourceIndex) {
        insertItems(index, source, sourceIndex, 1);
    }

    // The item is not null afterwards; its new selection is.
    ElemRef makeItemSelection(int index, int selector);

    void reset(const RowLayout& selectionTypes) { *this = ChoiceArray(selectionTypes); }

    bool operator==(const ChoiceArray& other) const { return isEqualTo(other); }

    std::ostream& print(std::ostream& stream, int level = 0, int spacesPerLevel = 4) const;
};

}  // namespace Tarnwell::qoxm
