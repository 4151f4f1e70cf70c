// Whether two records, of one schema or of two, describe the same data, or the first all that the second does. The
// records that constrain their fields are compared in the same way.
#pragma once

#include "qoxm_schema.h"

namespace Tarnwell::qoxm {

struct RecordCompareUtil {
    // Without options only the fields' types, their nullability and their records count.
    enum Option { COMPARE_DEFAULTS = 1, COMPARE_FORMATTING = 2, COMPARE_ENUMERATIONS = 4 };

    // Field by field, whatever their names and ids. To cover is to have more fields behind, more constraints and more
    // enumerators.
    static bool sameShape(const RecordDef& a, const RecordDef& b, int options = 0);
    static bool coversShape(const RecordDef& a, const RecordDef& b, int options = 0);

    // Field by field, with names, ids and all options.
    static bool sameDefinition(const RecordDef& a, const RecordDef& b);
    static bool coversByPosition(const RecordDef& a, const RecordDef& b);

    // In any order: by name and id, anonymous fields by id, and those without both not at all.
    static bool coversByName(const RecordDef& a, const RecordDef& b, int options = 0);
    static bool sameByName(const RecordDef& a, const RecordDef& b, int options = 0) {
        return coversByName(a, b, options) && coversByName(b, a, options);
    }

    // Definition by definition, with their names; constraints are the same if their indices are.
    static bool sameSchema(const Schema& a, const Schema& b);
    static bool schemaCovers(const Schema& a, const Schema& b);
};

}  // namespace Tarnwell::qoxm
