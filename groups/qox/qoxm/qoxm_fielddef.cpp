/*
 * Sets up, compares and prints the attributes of a field. The default is kept as a list of one
 * element, whose type the constructor fixes, or as an empty list where the type can have no
 * default.
 */
#include "qoxm_fielddef.h"

#include "qoxm_block.h"

namespace Tarnwell::qoxm {

FieldAttributes::FieldAttributes(Type type, bool isNullable, int formattingMode)
    : d_type(type), d_isNullable(isNullable), d_formattingMode(formattingMode) {
    // An INT_ARRAY field gets a null INT as its default. A TABLE leads to LIST, which is no
    // scalar, so it gets none.
    const Type itemType = ElemType::isArrayType(type) ? ElemType::fromArrayType(type) : type;
    if (ElemType::isScalarType(itemType)) d_default.insertNullElement(0, itemType);
}

bool FieldAttributes::operator==(const FieldAttributes& other) const {
    return d_type == other.d_type && d_isNullable == other.d_isNullable && d_formattingMode == other.d_formattingMode &&
           defaultValue() == other.defaultValue();
}

std::ostream& FieldAttributes::print(std::ostream& stream, int level, int spacesPerLevel) const {
    const Block block(stream, spacesPerLevel < 0 ? 0 : level, spacesPerLevel);
    block.write("{");
    block.startLine();
    block.write(ElemType::toAscii(d_type));
    block.startLine();
    block.write(d_isNullable ? "nullable" : "!nullable");
    if (hasDefault()) {
        block.startLine();
        block.writeValue(defaultValue());
    }
    // Back to decimal, or numbers written to the stream later would come out in hex.
    block.startLine() << "0x" << std::hex << d_formattingMode << std::dec;
    block.write("");
    return block.close("}");
}

}  // namespace Tarnwell::qoxm
