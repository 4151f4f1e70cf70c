/*
 * Fills columns, looks for nulls and prints. A row can be null as a whole, so the element search
 * reads such a row through the blank one and print writes NULL for it, while setColumnValue makes
 * every row non-null.
 */
#include "qoxm_table.h"

#include "qenb_print.h"
#include "qors_log.h"
#include "qoxm_block.h"

namespace Tarnwell::qoxm {

void Table::setColumnValue(int column, ConstElemRef value) {
    List kept;  // the value may lie inside an element of the column
    kept.insertElement(0, value);
    for (int i = 0; i < numRows(); ++i) {
        const ElemRef row = (*this)[i];
        row.as<RowData>()[column].replaceValue(kept[0]);
        // A row that was null becomes non-null here with only this column set, since its other
        // elements are null already.
        row.clearNullnessBit();
    }
}

bool Table::isAnyRow(bool isNull, int index, int count) const {
    // A count of 0 gives false, whichever kind is asked for.
    for (int i = index; i < index + count; ++i) {
        if ((*this)[i].isNull() == isNull) return true;
    }
    return false;
}

bool Table::isAnyElement(bool isNull, int column, int numColumns) const {
    for (int i = 0; i < numRows(); ++i) {
        const RowData& row = (*this)[i].isNull() ? blank() : item(i);
        if (isNull ? row.isAnyNull(column, numColumns) : row.isAnyNonNull(column, numColumns)) return true;
    }
    return false;
}

std::ostream& Table::print(std::ostream& stream, int level, int spacesPerLevel) const {
    const Block block(stream, level, spacesPerLevel);
    block.write("{");
    block.writeTypes("Column Types", columnTypes());
    for (int i = 0; i < numRows(); ++i) {
        block.startLine() << "Row " << i << ": ";
        if ((*this)[i].isNull()) {
            block.write("NULL");
        } else {
            // The row begins on the line that already holds its label, hence the negated level.
            item(i).print(stream, -block.innerLevel(), block.spacesPerLevel(), false);
        }
    }
    // On one line too: there the blank before the brace depends on the level.
    qenb::Print::indent(stream, std::abs(level), spacesPerLevel);
    return block.write("}").flush();
}

void enableGeometricMemoryGrowth() {
    // Each call logs at ERROR severity and changes nothing else.
    qors::Log::logFormattedMessage(
        qors::LogSeverity::ERROR, __FILE__, __LINE__,
        "qoxm_TableImp_enableGeometricMemoryGrowth is *DEPRECATED*.  Geometric growth is the "
        "default (and only) growth pattern.  Please do not call this function any more.");
}

}  // namespace Tarnwell::qoxm
