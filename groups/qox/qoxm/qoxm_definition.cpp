/*
 * Prints the frame around a definition, its quoted name if it has one and the braces, where
 * negative spacing drops the final newline, and supplies names for messages.
 */
#include "qoxm_definition.h"

#include "qenb_print.h"

namespace Tarnwell::qoxm {

const char* Definition::displayName(const Definition* definition) {
    return !definition ? "(unconstrained)" : definition->name() ? definition->name() : "(anonymous)";
}

void Definition::printHead(std::ostream& stream) const {
    if (name()) stream << '"' << name() << "\" ";
    stream << '{';
}

std::ostream& Definition::printEnd(std::ostream& stream, int level, int spacesPerLevel) {
    return qenb::PrintUtil::newlineAndIndent(stream, level, spacesPerLevel) << (spacesPerLevel < 0 ? "}" : "}\n");
}

}  // namespace Tarnwell::qoxm
