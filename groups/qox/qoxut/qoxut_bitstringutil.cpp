/*
 * Prints bits between brackets, grouped into units and lines.
 */
#include "qoxut_bitstringutil.h"

#include <cstdlib>

#include "qenb_print.h"

namespace Tarnwell::qoxut {

std::ostream& BitstringUtil::print(std::ostream& stream, const uint32_t* words, int numBits, int level,
                                   int spacesPerLevel, int unitsPerLine, int bitsPerUnit) {
    qenb::Print::indent(stream, level, spacesPerLevel) << '[';
    for (int i = 0; i < numBits; ++i) {
        // A line start is also a unit start, so it is tested first, or it would get a blank
        // instead of a new line. The 64-bit product can't overflow for int factors.
        if (i % (int64_t{unitsPerLine} * bitsPerUnit) == 0) {
            qenb::PrintUtil::newlineAndIndent(stream, std::abs(level) + 1, spacesPerLevel);
        } else if (i % bitsPerUnit == 0) {
            stream << ' ';
        }
        stream << (bit(words, i) ? '1' : '0');
    }
    return qenb::PrintUtil::newlineAndIndent(stream, level, spacesPerLevel) << (spacesPerLevel < 0 ? "]" : "]\n");
}

}  // namespace Tarnwell::qoxut
