#include "qutl_attribute.h"

#include "qenb_print.h"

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

}  // namespace Tarnwell::qutl
