// How a member of a described type is written: one text form in the low bits, and flags above them.
#pragma once

namespace Tarnwell::qenat {

struct FormattingMode {
    enum Value : int {
        e_DEFAULT = 0,
        e_DECIMAL = 1,
        e_HEX = 2,
        e_BASE64 = 3,
        e_TEXT = 4,
        e_TYPE_MASK = 7,

        e_UNTAGGED = 0x10000,        // has no element of its own: its selection stands in the element around it
        e_ATTRIBUTE = 0x20000,       // an XML attribute
        e_SIMPLE_CONTENT = 0x40000,  // the character content of the XML element around it
        e_NILLABLE = 0x80000,        // a null value is written, as nil, instead of being left out
        e_LIST = 0x100000,           // an array as one list of words
        e_FLAG_MASK = 0x1f0000
    };
};

}  // namespace Tarnwell::qenat
