// Containers know their types but not the record that describes them. Here they are held against one, or shaped after
// it. A container is any value of an aggregate type; whether it is null itself plays no part.
#pragma once

#include "qoxm_recorddef.h"

namespace Tarnwell::qoxm {

struct RecordFitUtil {
    // The container's types begin with the record's, and each value that isn't null fits its field's constraint.
    static bool fitsPrefix(ConstElemRef container, const RecordDef& record);
    // It has no other types.
    static bool fitsExactly(ConstElemRef container, const RecordDef& record);
    // And nothing is null that has a record and isn't nullable.
    static bool fitsStrictly(ConstElemRef container, const RecordDef& record);

    // Gives the container the record's types, which a row must have already, and no rows, items or selection. A list or
    // row gets its defaults, and those of its fields that have a record and aren't nullable are initialized in turn;
    // but a list inside a list of the same record stays null.
    static void initializeFromRecord(ElemRef container, const RecordDef& record);

    // Scalars with a default take it; all else becomes null.
    static void setDefaults(RowData* row, const RecordDef& record);
};

}  // namespace Tarnwell::qoxm
