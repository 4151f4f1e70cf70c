// One value of an element or of a schema's constant, and the data types that schemas give them.
#pragma once

#include <zrkapi.h>

#include <array>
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

// The place of a type among the alternatives of a value.
template <class Held, size_t place = 0>
consteval size_t placeOf() {
    if constexpr (std::is_same_v<Held, std::variant_alternative_t<place, Value::Base>>) {
        return place;
    } else {
        return placeOf<Held, place + 1>();
    }
}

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
        static constexpr auto datatypes = [] {
            std::array<unsigned char, std::variant_size_v<Value::Base>> result{};
            result[placeOf<bool>()] = ZRKAPI_DATATYPE_BOOL;
            result[placeOf<char>()] = ZRKAPI_DATATYPE_CHAR;
            result[placeOf<int32_t>()] = ZRKAPI_DATATYPE_INT32;
            result[placeOf<int64_t>()] = ZRKAPI_DATATYPE_INT64;
            result[placeOf<float>()] = ZRKAPI_DATATYPE_FLOAT32;
            result[placeOf<double>()] = ZRKAPI_DATATYPE_FLOAT64;
            result[placeOf<std::string>()] = ZRKAPI_DATATYPE_STRING;
            result[placeOf<zrkapi_HighPrecisionDatetime>()] = ZRKAPI_DATATYPE_DATETIME;
            result[placeOf<const ConstantImpl*>()] = ZRKAPI_DATATYPE_ENUMERATION;
            return result;
        }();
        return datatypes[value.index()];
    }

    static bool isComplex(int datatype) {
        return datatype == ZRKAPI_DATATYPE_SEQUENCE || datatype == ZRKAPI_DATATYPE_CHOICE;
    }
};

}  // namespace Tarnwell
