#include "qutl_attribute.h"

#include "qenb_print.h"
#include "qorim_printer.h"

namespace Tarnwell::qutl {

std::ostream& Attribute::print(std::ostream& stream, int level, int spacesPerLevel) const {
    qenb::Print::indent(stream, level, spacesPerLevel) << "[ \"" << name << "\" = ";
    std::visit(
        [&]<class T>(const T& held) {
            if constexpr (!std::same_as<T, std::monostate>) stream << held;
        },
        value);
    return stream << " ]" << (spacesPerLevel >= 0 ? "\n" : "");
}

std::ostream& DefaultAttributeContainer::print(std::ostream& stream, int level, int spacesPerLevel) const {
    const qorim::Printer printer(&stream, level, spacesPerLevel);
    printer.start();
    for (const Attribute& attribute : attributes) printer.printAttribute("", attribute);
    printer.end();
    return stream;
}

}  // namespace Tarnwell::qutl
