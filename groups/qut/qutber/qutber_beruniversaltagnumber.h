// The universal tags: they name the type of a value that stands alone or in an array.
#pragma once

#include <string>
#include <string_view>

#include "qenat_type.h"

namespace Tarnwell::qutber {

struct BerUniversalTagNumber {
    enum Value : int {
        e_BOOL = 1,
        e_INT = 2,
        e_OCTET_STRING = 4,
        e_REAL = 9,
        e_ENUMERATION = 10,
        e_UTF8_STRING = 12,
        e_SEQUENCE = 16,
        e_VISIBLE_STRING = 26
    };

    // "BOOL" and so on; "(* UNKNOWN *)" for numbers that aren't listed above.
    static std::string_view toString(int tagNumber);
    // In any letter case. 1, and no change, for other names.
    [[nodiscard]] static int fromString(Value* result, std::string_view name);

    // That of a described type's values; dates and times have a text form and a binary one.
    static int select(const qenat::Type& type, int formattingMode, bool hasBinaryDates);
};

// A tag for the codecs' logs: "CTX-3", or "UNV-C-SEQUENCE" with the tag type "C-".
std::string tagText(int tagClass, std::string_view tagType, int tagNumber);

}  // namespace Tarnwell::qutber
