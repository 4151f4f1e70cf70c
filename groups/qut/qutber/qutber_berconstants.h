// The parts of a BER identifier. Class and type keep their place in the first octet, so that they can be joined by |.
#pragma once

namespace Tarnwell::qutber {

struct BerConstants {
    enum TagClass : int { e_UNIVERSAL = 0x00, e_APPLICATION = 0x40, e_CONTEXT_SPECIFIC = 0x80, e_PRIVATE = 0xC0 };
    enum TagType : int { e_PRIMITIVE = 0x00, e_CONSTRUCTED = 0x20 };
    enum Severity : int { e_NO_ERROR = 0, e_ERROR = 2 };  // of what a codec has logged

    static constexpr int INDEFINITE_LENGTH = -1;
};

}  // namespace Tarnwell::qutber
