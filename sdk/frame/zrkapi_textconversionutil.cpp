#include "zrkapi_textconversionutil.h"

#include <cerrno>
#include <cstdlib>
#include <limits>

#include "qenb_numberutil.h"
#include "qenb_stringutil.h"

namespace Tarnwell {
namespace {

enum Result { CONVERTED, REFUSED, OUT_OF_RANGE };

// Calls read(text, &end), which is one of the C library's functions.
template <class Number, class Read>
Result toNumber(Number* value, const char* text, Read read) {
    if (!*text) return REFUSED;
    char* end = nullptr;
    errno = 0;
    const auto number = read(text, &end);
    const bool isInRange = errno != ERANGE;
    while (qenb::StringUtil::isSpace(*end)) ++end;
    if (*end) return REFUSED;

    using Limits = std::numeric_limits<Number>;
    const bool isNarrowed = sizeof number > sizeof *value;
    if (!isInRange || (isNarrowed && (number > Limits::max() || number < Limits::lowest()))) return OUT_OF_RANGE;
    *value = static_cast<Number>(number);
    return CONVERTED;
}

long long readInteger(const char* text, char** end) { return qenb::NumberUtil::strtoll(text, end, 0); }
double readReal(const char* text, char** end) { return qenb::NumberUtil::strtod(text, end); }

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
        if (qenb::StringUtil::areEqualCaseless(text, row.word)) {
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
