#include "qendfp_decimal.h"

#include <cerrno>

#include "qendfp_comparison.h"

namespace Tarnwell::qendfp {

bool operator==(Decimal_Type64 x, Decimal_Type64 y) {
    uint32_t flags = 0;
    const bool isEqual = decimal64CompareQuietEqual(x.d_word, y.d_word, &flags);
    if (flags & StatusFlags::e_INVALID) errno = EDOM;
    return isEqual;
}

}  // namespace Tarnwell::qendfp
