#include "qenb_numberutil.h"

#include <locale.h>

#include <cstdlib>

namespace Tarnwell::qenb {
namespace {

// Never freed: other threads may still convert when the process ends.
locale_t cLocale() {
    static const locale_t locale = newlocale(LC_ALL_MASK, "C", nullptr);
    return locale;
}

}  // namespace

double NumberUtil::strtod(const char* text, char** end) { return strtod_l(text, end, cLocale()); }

long long NumberUtil::strtoll(const char* text, char** end, int radix) {
    return strtoll_l(text, end, radix, cLocale());
}

}  // namespace Tarnwell::qenb
