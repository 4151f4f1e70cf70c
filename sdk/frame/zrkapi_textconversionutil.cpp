#include "zrkapi_textconversionutil.h"

#include <cerrno>
#include <cstdlib>
#include <cstring>
#include <limits>

namespace Tarnwell {
namespace {

enum Result { CONVERTED, REFUSED, OUT_OF_RANGE };

// Never freed: other threads may still convert when the process ends.
locale_t cLocale() {
    static const locale_t locale = newlocale(LC_ALL_MASK, "C", nullptr);
    return locale;
}

// Calls read(text, &end), which is one of the C library's functions.
template <class Number, class Read>
Result toNumber(Number* value, const char* text, Read read) {
    if (!*text) return REFUSED;
    char* end = nullptr;
    errno = 0;
    const auto number = read(text, &end);
    const bool isInRange = errno != ERANGE;
    while (isspace_l(static_cast<unsigned char>(*end), cLocale())) ++end;
    if (*end) return REFUSED;

    using Limits = std::numeric_limits<Number>;
    const bool isNarrowed = sizeof number > sizeof *value;
    if (!isInRange || (isNarrowed && (number > Limits::max() || number < Limits::lowest()))) return OUT_OF_RANGE;
    *value = static_cast<Number>(number);
    return CONVERTED;
}

long long readInteger(const char* text, char** end) { return strtoll_l(text, end, 0, cLocale()); }
double readReal(const char* text, char** end) { return strtod_l(text, end, cLocale()); }

}  // namespace

int TextConversionUtil::toInt32(int32_t* value, const char* text) { return toNumber(value, text, readInteger); }
int TextConversionUtil::toInt64(int64_t* value, const char* text) { return toNumber(value, text, readInteger); }
int TextConversionUtil::toFloat32(float* value, const char* text) { return toNumber(value, text, readReal); }
int TextConversionUtil::toFloat64(double* value, const char* text) { return toNumber(value, text, readReal); }

int TextConversionUtil::toBool(bool* value, const char* text) {
    static constexpr struct {
        const char* word;
        bool value;
    } words[] = {{"true", true}, {"yes", true}, {"y", true}, {"false", false}, {"no", false}, {"n", false}};
    for (const auto& row : words) {
        if (strcasecmp_l(text, row.word, cLocale()) == 0) {
            *value = row.value;
            return 0;
        }
    }
    return REFUSED;
}

void WireStringUtil::padToWordBoundary(std::string* text) {
    if (text->empty() || text->back() != '\0') text->push_back('\0');
    text->append(4 - text->size() % 4, '\0');
}

}  // namespace Tarnwell
