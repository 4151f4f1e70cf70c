// One value of an element or of a schema's constant, and the data types that schemas give them.
#pragma once

#include <zrkapi.h>

#include <cstdint>
#include <string>
#include <variant>

#include "qenb_variant.h"
#include "zrkapi_export.h"
#include "zrkapi_name.h"

namespace Tarnwell {

class ConstantImpl;

using Value = qenb::Variant<std::monostate, bool, char, int32_t, int64_t, float, double, std::string,
                            zrkapi_HighPrecisionDatetime, Name, const ConstantImpl*>;

// Refuses null, where an exported function takes its value by a pointer.
template <class T>
int checkValue(const T& value) {
    if constexpr (std::is_pointer_v<T>) return nonNull({{value, "Null value"}});
    return 0;
}

// Makes a value of what the exported functions take.
template <class T>
Value makeValue(T value) {
    if constexpr (std::is_same_v<T, const zrkapi_Datetime*>) {
        return zrkapi_HighPrecisionDatetime{*value, 0};
    } else if constexpr (std::is_same_v<T, const zrkapi_HighPrecisionDatetime*>) {
        return *value;
    } else if constexpr (std::is_same_v<T, zrkapi_Name*>) {
        return Name(value);
    } else if constexpr (std::is_same_v<T, long long>) {
        return int64_t{value};
    } else {
        return value;
    }
}

struct DataTypeUtil {
    // "INT32" for ZRKAPI_DATATYPE_INT32; null for numbers that are no data type.
    static const char* name(int datatype);

    // The data type whose elements keep the value as it is; 0 where there is none.
    static int of(const Value& value) {
        static constexpr unsigned char datatypes[std::variant_size_v<Value::Base>] = {0,
                                                                                      ZRKAPI_DATATYPE_BOOL,
                                                                                      ZRKAPI_DATATYPE_CHAR,
                                                                                      ZRKAPI_DATATYPE_INT32,
                                                                                      ZRKAPI_DATATYPE_INT64,
                                                                                      ZRKAPI_DATATYPE_FLOAT32,
                                                                                      ZRKAPI_DATATYPE_FLOAT64,
                                                                                      ZRKAPI_DATATYPE_STRING,
                                                                                      ZRKAPI_DATATYPE_DATETIME,
                                                                                      0,
                                                                                      ZRKAPI_DATATYPE_ENUMERATION};
        return datatypes[value.index()];
    }

    static bool isComplex(int datatype) {
        return datatype == ZRKAPI_DATATYPE_SEQUENCE || datatype == ZRKAPI_DATATYPE_CHOICE;
    }
};

}  // namespace Tarnwell
