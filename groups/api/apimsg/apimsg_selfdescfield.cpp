/*
 * Gives the type number of a field a readable name.
 */
#include "apimsg_selfdescfield.h"

namespace Tarnwell::apimsg {

const char* SelfDescDataType::toString(int dataType) {
    static constexpr const char* names[] = {"CHAR",         "UCHAR",       "SHORT",  "USHORT",  "LONG",        "ULONG",
                                            "IEEE_FLOAT",   "IEEE_DOUBLE", "DATE",   "TIME",    "DATETIME",    "STRING",
                                            "COMPLEXTTYPE", "BOOLEAN",     "LONG64", "ULONG64", "DATETIME_TZ", "RAW",
                                            "HP_TIME",      "COMPRESSED",  "ENCODED"};
    // The table must keep the order of the enum, where e_ENCODED is 20. A field's type has 5 bits,
    // so 21 to 31 can arrive and get the fallback.
    return dataType >= e_CHAR && dataType <= e_ENCODED ? names[dataType] : "(* UNKNOWN *)";
}

}  // namespace Tarnwell::apimsg
