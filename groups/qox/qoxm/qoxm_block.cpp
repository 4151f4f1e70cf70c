/*
 * Lays out a container's text on the stream given to the constructor. The constructor indents, the
 * caller writes the opening bracket and then the parts at the inner level, and close puts the last
 * bracket at the block's own level. Nothing checks this order.
 */
#include "qoxm_block.h"

#include <algorithm>

#include "qenb_print.h"

namespace Tarnwell::qoxm {

// A negative level only drops the first indentation; its absolute value still places the parts and
// the closing bracket.
Block::Block(std::ostream& stream, int level, int spacesPerLevel)
    : d_stream(stream), d_level(std::abs(level)), d_spacesPerLevel(std::max(spacesPerLevel, -1)) {
    qenb::Print::indent(stream, level, spacesPerLevel);
}

std::ostream& Block::startLine() const { return qenb::Print::indent(d_stream, innerLevel(), d_spacesPerLevel); }

std::ostream& Block::write(std::string_view text) const {
    return d_stream << text << (d_spacesPerLevel < 0 ? "" : "\n");
}

void Block::writeValue(ConstElemRef value) const {
    if (value.isNull() || !value.isBound()) {
        write("NULL");
    } else {
        // The level is negated because the value continues a line already begun.
        value.print(d_stream, -innerLevel(), d_spacesPerLevel);
    }
}

void Block::writeTypes(std::string_view title, const RowLayout& types) const {
    startLine() << title << ": [";
    for (const Type type : types) {
        qenb::PrintUtil::newlineAndIndent(d_stream, innerLevel() + 1, d_spacesPerLevel) << ElemType::toAscii(type);
    }
    qenb::PrintUtil::newlineAndIndent(d_stream, innerLevel(), d_spacesPerLevel);
    write("]");
}

std::ostream& Block::close(std::string_view bracket) const {
    qenb::Print::indent(d_stream, d_spacesPerLevel < 0 ? 1 : d_level, d_spacesPerLevel);
    return write(bracket).flush();
}

}  // namespace Tarnwell::qoxm
