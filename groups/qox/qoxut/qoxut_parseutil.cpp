#include "qoxut_parseutil.h"

#include <algorithm>

#include "qenb_stringutil.h"

namespace Tarnwell::qoxut {

int ParseUtil::skipWhiteSpace(std::string_view* text) {
    while (true) {
        *text = qenb::StringUtil::ltrim(*text);
        if (text->starts_with("//")) {
            text->remove_prefix(std::min(text->find('\n'), text->size()));
        } else if (text->starts_with("/*")) {
            const size_t end = text->find("*/", 2);
            text->remove_prefix(end == text->npos ? text->size() : end + 2);
            if (end == text->npos) return 1;
        } else {
            return 0;
        }
    }
}

int ParseUtil::digitValue(char character, int radix) {
    const char lower = qenb::StringUtil::toLower(character);
    const int value = '0' <= lower && lower <= '9' ? lower - '0' : 'a' <= lower && lower <= 'z' ? lower - 'a' + 10 : -1;
    return value < radix ? value : -1;
}

int ParseUtil::parseUnsigned(std::string_view* text, uint64_t* value, int radix, uint64_t maximum) {
    const auto nextDigit = [&] { return text->empty() ? -1 : digitValue(text->front(), radix); };
    if (nextDigit() == -1) return 1;
    *value = 0;
    for (int digit; (digit = nextDigit()) != -1; text->remove_prefix(1)) {
        if (uint64_t(digit) > maximum || *value > (maximum - digit) / radix) break;
        *value = *value * radix + digit;
    }
    return 0;
}

int ParseUtil::parseSigned(std::string_view* text, int64_t* value, int radix, int64_t minimum, int64_t maximum) {
    const bool isNegative = text->starts_with('-');
    if (isNegative || text->starts_with('+')) text->remove_prefix(1);
    uint64_t magnitude = 0;
    if (parseUnsigned(text, &magnitude, radix, isNegative ? -uint64_t(minimum) : uint64_t(maximum))) return 1;
    *value = int64_t(isNegative ? -magnitude : magnitude);
    return 0;
}

}  // namespace Tarnwell::qoxut
