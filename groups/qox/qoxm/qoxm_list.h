// A sequence of elements, each with its own type, value and nullness. A row of a table is a list whose types stay.
//
// In this and the other containers, indices and types are the caller's to get right, and a source may lie inside what
// it is put into.
#pragma once

#include <string_view>
#include <vector>

#include "qoxm_elemref.h"

namespace Tarnwell::qoxm {

class List {
public:
    List();
    explicit List(const RowLayout& types);  // all null
    List(const List& other);
    List(List&& other) noexcept;
    ~List();
    List& operator=(List other) noexcept;
    void swap(List& other) noexcept;

    int length() const;
    ElemRef operator[](int index);
    ConstElemRef operator[](int index) const { return const_cast<List&>(*this)[index]; }

    RowLayout elemTypes() const;
    bool hasTypesOf(const List& other) const;

    bool isAnyNull(int index, int count) const { return isAny(true, index, count); }
    bool isAnyNonNull(int index, int count) const { return isAny(false, index, count); }
    bool isAnyNull() const { return isAnyNull(0, length()); }
    bool isAnyNonNull() const { return isAnyNonNull(0, length()); }

    // These leave the types as they are.
    void setValue(int index, ConstElemRef value) { (*this)[index].replaceValue({value.data(), value.type()}); }
    void replaceValues(List source);
    void makeNull(int index) { (*this)[index].makeNull(); }
    void makeAllNull();
    void swapNullness(int index1, int index2);

    // Elements come with their nullness.
    void insertElement(int index, ConstElemRef source);
    void insertElements(int index, const List& source, int sourceIndex, int count);
    void insertNullElement(int index, Type type);
    void insertNullElements(int index, const RowLayout& types) {
        insertElements(index, List(types), 0, int(types.size()));
    }
    void insertString(int index, std::string_view text) { insertElement(index, refTo(std::string(text))); }
    void insertList(int index, const List& row) { insertElement(index, refTo(row)); }
    void replaceElement(int index, ConstElemRef source);  // of any type
    void removeElement(int index) { removeElements(index, 1); }
    void removeElements(int index, int count);
    void removeAll() { *this = List(); }
    void resetElements(const RowLayout& types) { *this = List(types); }

    bool operator==(const List& other) const;

    std::ostream& print(std::ostream& stream, int level = 0, int spacesPerLevel = 4, bool printTypes = true) const;

private:
    struct Cell;

    bool isAny(bool isNull, int index, int count) const;
    std::vector<Cell>::iterator startOf(int index, int count) const;

    std::vector<Cell> d_cells;
};

using RowData = List;

}  // namespace Tarnwell::qoxm
