#include "zrkapi_value.h"

#include <iterator>

namespace Tarnwell {

const char* DataTypeUtil::name(int datatype) {
    static constexpr const char* names[] = {
        nullptr,     "BOOL", "CHAR", "BYTE",    "INT32",    "INT64",       "FLOAT32",  "FLOAT64", "STRING",
        "BYTEARRAY", "DATE", "TIME", "DECIMAL", "DATETIME", "ENUMERATION", "SEQUENCE", "CHOICE",  "CORRELATION_ID"};
    return datatype >= 0 && datatype < int(std::size(names)) ? names[datatype] : nullptr;
}

}  // namespace Tarnwell
