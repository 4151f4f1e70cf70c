// One value of an element or of a schema's constant, and the data types that schemas give them.
#pragma once

#include <zrkapi.h>

#include <cstdint>
#include <string>
#include <variant>

#include "zrkapi_name.h"

namespace Tarnwell {

class ConstantImpl;

using Value = std::variant<std::monostate, bool, char, int32_t, int64_t, float, double, std::string,
                           zrkapi_HighPrecisionDatetime, Name, const ConstantImpl*>;

struct DataTypeUtil {
    // "INT32" for ZRKAPI_DATATYPE_INT32; null for numbers that are no data type.
    static const char* name(int datatype);

    static bool isComplex(int datatype) {
        return datatype == ZRKAPI_DATATYPE_SEQUENCE || datatype == ZRKAPI_DATATYPE_CHOICE;
    }
};

}  // namespace Tarnwell
