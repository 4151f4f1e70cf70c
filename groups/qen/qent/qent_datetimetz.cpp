/*
 * Prints a local value and its offset as one item, such as 05MAR2021-0130.
 */
#include "qent_datetimetz.h"

#include "qent_text.h"
#include "qorim_printer.h"

namespace Tarnwell::qent {

template <class Local>
std::ostream& WithOffset<Local>::print(std::ostream& stream, int level, int spacesPerLevel) const {
    char text[16];
    const std::string_view offset(text, writeOffset(text, d_offset));
    const qorim::Printer printer(&stream, level, spacesPerLevel);
    printer.start(true);
    stream << d_local << offset;
    printer.end(true);
    return stream;
}

// The template's body is visible only in this source, so a further Local type needs its own line
// here, or its print won't link.
template std::ostream& WithOffset<Datetime>::print(std::ostream&, int, int) const;
template std::ostream& WithOffset<Date>::print(std::ostream&, int, int) const;
template std::ostream& WithOffset<Time>::print(std::ostream&, int, int) const;

}  // namespace Tarnwell::qent
