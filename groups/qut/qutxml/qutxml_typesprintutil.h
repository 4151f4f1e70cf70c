// Values as the text that an XML attribute or element holds.
#pragma once

#include <string>

#include "qenat_type.h"
#include "qendfp_decimal.h"
#include "qutxml_encoderoptions.h"

namespace Tarnwell::qutxml {

struct TypesPrintUtil {
    // Appends the value in the text form of the mode; an array needs e_LIST, a null value is no text. -1 where the
    // value has no such form, and for sequences and choices; a part may have been written then.
    [[nodiscard]] static int print(std::string* output, const qenat::Type& type, const void* value, int formattingMode,
                                   const EncoderOptions& options = {});

    // Values that no described type has as members.
    [[nodiscard]] static int print(std::string* output, unsigned char value, int formattingMode);
    [[nodiscard]] static int print(std::string* output, qendfp::Decimal_Type64 value, int formattingMode);
};

}  // namespace Tarnwell::qutxml
