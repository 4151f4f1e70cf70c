/*
 * Stores each element of a list as a cell: a variant over the element types and a flag for null.
 * The number of the variant's alternative is the element's type, so the type isn't kept
 * separately. Access goes through startOf(), which asserts the range, and then through an ElemRef
 * to the cell's value and flags. Insertions build their cells before they touch the vector, so
 * that a source may lie in the list itself.
 */
#include "qoxm_list.h"

#include <algorithm>
#include <variant>

#include "qoxm_block.h"
#include "qoxm_choice.h"
#include "qoxm_table.h"

namespace Tarnwell::qoxm {
namespace {

// Costly to compile, so no other file sees it: whatever holds a value of any type holds a list.
using Value = WithAllTypes<std::variant>;

// A table of functions, one for each type, in the order of the types, so that a type known only at
// run time can pick its alternative.
template <class... Types>
struct UnsetValues {
    static constexpr Value (*MAKE[])() = {[] { return Value(std::in_place_type<Types>, unset<Types>()); }...};
};

}  // namespace

struct List::Cell {
    explicit Cell(Type type) : value(makeUnset(type)) {}
    // Takes on the source's type first, as a null cell, and then its value.
    explicit Cell(ConstElemRef source) : Cell(source.storedType()) { ref().replaceValue(source); }

    static Value makeUnset(Type type) {
        // VOID and the types below it have negative numbers and no value to hold, so no cell can
        // have them.
        QORS_ASSERT(type >= QOXM_CHAR && type <= QOXM_DECIMAL64_ARRAY);
        return WithAllTypes<UnsetValues>::MAKE[type]();
    }

    // Right only while the variant lists its alternatives in the order of Type, from CHAR at 0: an
    // int is alternative 2, INT.
    Type type() const { return Type(value.index()); }
    const void* data() const {
        return std::visit([](const auto& held) -> const void* { return &held; }, value);
    }
    ElemRef ref() { return {const_cast<void*>(data()), type(), &flags}; }

    bool operator==(const Cell& other) const {
        // The types come first, since both values are then handed to the comparison for one type.
        return type() == other.type() && flags == other.flags &&
               Descriptor::lookup(type()).areEqual(data(), other.data());
    }

    Value value;
    int flags = 1;  // bit 0: null
};

// Defined here and not in the class, because Cell is incomplete there.
List::List() = default;
List::List(const RowLayout& types) : d_cells(types.begin(), types.end()) {}
List::List(const List& other) = default;
List::List(List&& other) noexcept = default;
List::~List() = default;

List& List::operator=(List other) noexcept {
    swap(other);
    return *this;
}

void List::swap(List& other) noexcept { d_cells.swap(other.d_cells); }

int List::length() const { return int(d_cells.size()); }

std::vector<List::Cell>::iterator List::startOf(int index, int count) const {
    QORS_ASSERT(index >= 0 && count >= 0 && count <= length() - index);
    return const_cast<List*>(this)->d_cells.begin() + index;
}

ElemRef List::operator[](int index) { return startOf(index, 1)->ref(); }

RowLayout List::elemTypes() const {
    RowLayout types;
    types.reserve(d_cells.size());
    for (const Cell& cell : d_cells) types.push_back(cell.type());
    return types;
}

bool List::hasTypesOf(const List& other) const {
    return std::ranges::equal(d_cells, other.d_cells, {}, &Cell::type, &Cell::type);
}

// False for a count of 0, whichever nullness is asked for.
bool List::isAny(bool isNull, int index, int count) const {
    const auto first = startOf(index, count);
    return std::any_of(first, first + count, [&](const Cell& cell) { return bool(cell.flags & 1) == isNull; });
}

// Moves whole cells, so nullness comes along. As a cell brings its type too, the types must agree
// beforehand.
void List::replaceValues(List source) {
    QORS_ASSERT(hasTypesOf(source));
    std::ranges::move(source.d_cells, d_cells.begin());
}

void List::makeAllNull() {
    for (Cell& cell : d_cells) cell.ref().makeNull();
}

// The values stay where they are; only the flags change places.
void List::swapNullness(int index1, int index2) { std::swap(startOf(index1, 1)->flags, startOf(index2, 1)->flags); }

void List::insertElement(int index, ConstElemRef source) { d_cells.insert(startOf(index, 0), Cell(source)); }

void List::insertElements(int index, const List& source, int sourceIndex, int count) {
    const auto first = source.startOf(sourceIndex, count);
    std::vector<Cell> copies(first, first + count);
    d_cells.insert(startOf(index, 0), std::move_iterator(copies.begin()), std::move_iterator(copies.end()));
}

void List::insertNullElement(int index, Type type) { d_cells.insert(startOf(index, 0), Cell(type)); }

// The new cell is complete before the old one is overwritten, so the source may lie inside the
// element that it replaces.
void List::replaceElement(int index, ConstElemRef source) { *startOf(index, 1) = Cell(source); }

void List::removeElements(int index, int count) {
    const auto first = startOf(index, count);
    d_cells.erase(first, first + count);
}

bool List::operator==(const List& other) const { return d_cells == other.d_cells; }

std::ostream& List::print(std::ostream& stream, int level, int spacesPerLevel, bool printTypes) const {
    const Block block(stream, level, spacesPerLevel);
    block.write("{");
    for (int i = 0; i < length(); ++i) {
        block.startLine();
        if (printTypes) ElemType::print(stream, d_cells[i].type()) << ' ';
        block.writeValue((*this)[i]);
    }
    return block.close("}");
}

}  // namespace Tarnwell::qoxm
