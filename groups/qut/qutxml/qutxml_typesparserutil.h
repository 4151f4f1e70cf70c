// Values from the text that an XML attribute or element holds.
#pragma once

#include <string_view>

#include "qenat_type.h"
#include "qendfp_decimal.h"

namespace Tarnwell::qutxml {

struct TypesParserUtil {
    // Takes what the text form of the mode allows for the type; an array needs e_LIST, a null value becomes present.
    // -1 where the text isn't such a value, and for sequences and choices; the value is not to be used then.
    [[nodiscard]] static int parse(const qenat::Type& type, void* value, std::string_view text, int formattingMode);

    template <class T>
    [[nodiscard]] static int parse(T* value, std::string_view text, int formattingMode) {
        return parse(qenat::typeOf<T>, value, text, formattingMode);
    }

    // Values that no described type has as members.
    [[nodiscard]] static int parse(unsigned char* value, std::string_view text, int formattingMode);
    [[nodiscard]] static int parse(qendfp::Decimal_Type64* value, std::string_view text, int formattingMode);
};

}  // namespace Tarnwell::qutxml
