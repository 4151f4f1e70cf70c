// Rows that all have the same types, those of the columns. A row that is made null has only null elements.
#pragma once

#include "qoxm_itemarray.h"
#include "qoxm_list.h"

namespace Tarnwell::qoxm {

class Table : public ItemArray<RowData, QOXM_ROW> {
public:
    explicit Table(const RowLayout& columnTypes = {}) : ItemArray(RowData(columnTypes)) {}

    int numRows() const { return length(); }
    int numColumns() const { return blank().length(); }
    RowLayout columnTypes() const { return blank().elemTypes(); }
    bool isEmpty() const { return numRows() == 0 && numColumns() == 0; }

    RowData& insertRow(int index, const RowData& source) { return insertItem(index, source); }
    void insertRows(int index, const Table& source, int sourceIndex, int count) {
        insertItems(index, source, sourceIndex, count);
    }
    void insertNullRows(int index, int count) { insertNullItems(index, count); }
    void makeRowsNull(int index, int count) { makeNullItems(index, count); }
    void removeRow(int index) { removeItems(index, 1); }
    void removeRows(int index, int count) { removeItems(index, count); }

    // These also remove the columns.
    void removeAll() { *this = Table(); }
    void reset(const RowLayout& columnTypes) { *this = Table(columnTypes); }

    // No row is null afterwards, also where the value is.
    void setColumnValue(int column, ConstElemRef value);

    bool isAnyRowNull(int index, int count) const { return isAnyRow(true, index, count); }
    bool isAnyRowNonNull(int index, int count) const { return isAnyRow(false, index, count); }

    // Of elements: those of a null row count as null.
    bool isAnyInColumnNull(int column) const { return isAnyElement(true, column, 1); }
    bool isAnyInColumnNonNull(int column) const { return isAnyElement(false, column, 1); }
    bool isAnyNull() const { return isAnyElement(true, 0, numColumns()); }
    bool isAnyNonNull() const { return isAnyElement(false, 0, numColumns()); }

    bool operator==(const Table& other) const { return isEqualTo(other); }

    std::ostream& print(std::ostream& stream, int level = 0, int spacesPerLevel = 4) const;

private:
    bool isAnyRow(bool isNull, int index, int count) const;
    bool isAnyElement(bool isNull, int column, int numColumns) const;
};

// Does nothing but complain.
void enableGeometricMemoryGrowth();

}  // namespace Tarnwell::qoxm
