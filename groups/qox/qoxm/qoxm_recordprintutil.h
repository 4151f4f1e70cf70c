// Data printed with the names that its record gives it: [ name = gold price = 1.5 ].
#pragma once

#include "qoxm_recorddef.h"

namespace Tarnwell::qoxm {

struct RecordPrintUtil {
    // Without a record, and unless it is a container, the element prints as it does by itself. Of a row and a record of
    // different lengths, the shorter counts.
    static std::ostream& printElement(std::ostream& stream, ConstElemRef element, const RecordDef* record,
                                      int level = 0, int spacesPerLevel = 4);
};

}  // namespace Tarnwell::qoxm
