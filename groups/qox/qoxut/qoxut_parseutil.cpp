/*
 * Reads numbers, words, comments and C escape sequences from the front of a std::string_view,
 * moving its start past what was taken. Larger readers are built from smaller ones on the same
 * view: parseQuotedChar goes through parseChar to parseEscape, and that to parseUnsignedDigits. A
 * failure deep down therefore shows in the caller's view, and who wants to go back or try another
 * form must keep a copy.
 */
#include "qoxut_parseutil.h"

#include <algorithm>
#include <charconv>
#include <functional>

#include "qenb_stringutil.h"

namespace Tarnwell::qoxut {
namespace {

size_t lengthOfIdentifier(std::string_view text) {
    if (text.empty() || ParseUtil::digitValue(text.front(), 10) != -1) return 0;
    const auto belongs = [](char character) { return character == '_' || ParseUtil::digitValue(character, 36) != -1; };
    return std::find_if_not(text.begin(), text.end(), belongs) - text.begin();
}

template <class AreEqual>
int matchBy(AreEqual areEqual, std::string_view* text, std::string_view keyword) {
    // Ends at the first difference or at the end of the shorter text; rest tells whether the whole
    // keyword was met. What matched is taken also on failure.
    const auto [mismatch, rest] = std::mismatch(text->begin(), text->end(), keyword.begin(), keyword.end(), areEqual);
    text->remove_prefix(mismatch - text->begin());
    return rest != keyword.end();
}

}  // namespace

int ParseUtil::skipWhiteSpace(std::string_view* text) {
    while (true) {
        *text = qenb::StringUtil::ltrim(*text);
        if (text->starts_with("//")) {
            // The newline is left for ltrim. A comment at the end of the text may have none, and
            // npos is then cut to the size.
            text->remove_prefix(std::min(text->find('\n'), text->size()));
        } else if (text->starts_with("/*")) {
            // Searching from 2 keeps the star of the opening from closing the comment as well.
            const size_t end = text->find("*/", 2);
            text->remove_prefix(end == text->npos ? text->size() : end + 2);
            if (end == text->npos) return 1;
        } else {
            return 0;
        }
    }
}

bool ParseUtil::isIdentifier(std::string_view text) { return !text.empty() && lengthOfIdentifier(text) == text.size(); }

int ParseUtil::parseIdentifier(std::string_view* text, std::string* identifier) {
    const size_t length = lengthOfIdentifier(*text);
    if (length == 0) return 1;
    *identifier = text->substr(0, length);
    text->remove_prefix(length);
    return 0;
}

int ParseUtil::match(std::string_view* text, std::string_view keyword) {
    return matchBy(std::equal_to(), text, keyword);
}

int ParseUtil::matchCaseless(std::string_view* text, std::string_view keyword) {
    return matchBy([](char a, char b) { return qenb::StringUtil::toUpper(a) == qenb::StringUtil::toUpper(b); }, text,
                   keyword);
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
        // The first test keeps maximum - digit from wrapping, the second keeps the new value
        // within the maximum: with 255 and radix 8, the digits 77 take no further 7, as 63 > 31. A
        // first digit above the maximum gives 0 and takes nothing.
        if (uint64_t(digit) > maximum || *value > (maximum - digit) / radix) break;
        *value = *value * radix + digit;
    }
    return 0;
}

int ParseUtil::parseSigned(std::string_view* text, int64_t* value, int radix, int64_t minimum, int64_t maximum) {
    const bool isNegative = text->starts_with('-');
    if (isNegative || text->starts_with('+')) text->remove_prefix(1);
    uint64_t magnitude = 0;
    // The negation is done unsigned, because the magnitude of INT64_MIN, 2^63, doesn't fit
    // int64_t. minimum must not be positive, nor maximum negative.
    if (parseUnsigned(text, &magnitude, radix, isNegative ? -uint64_t(minimum) : uint64_t(maximum))) return 1;
    *value = int64_t(isNegative ? -magnitude : magnitude);
    return 0;
}

int ParseUtil::parseUnsignedDigits(std::string_view* text, uint64_t* value, int radix, uint64_t maximum,
                                   size_t maxNumDigits) {
    std::string_view digits = text->substr(0, maxNumDigits);
    const int status = parseUnsigned(&digits, value, radix, maximum);
    // parseUnsigned has moved only the start of the shortened view, so the distance between the
    // two starts is the number of digits read.
    text->remove_prefix(digits.data() - text->data());
    return status;
}

int ParseUtil::parsePositiveDecimal(std::string_view* text, int* value, size_t maxNumDigits, int bound, int maximum) {
    std::string_view rest = *text;
    uint64_t number = 0;
    if (parseUnsignedDigits(&rest, &number, 10, bound, maxNumDigits) || rest.size() == text->size()) return 1;
    const bool isValid = number >= 1 && number <= uint64_t(maximum);
    // A number out of range gives its last digit back: 13 with the maximum 12 leaves 3.
    text->remove_prefix(text->size() - rest.size() - !isValid);
    if (isValid) *value = int(number);
    return !isValid;
}

int ParseUtil::parseEscape(std::string_view* text, char* character) {
    if (text->empty()) return 1;
    if (const size_t place = ESCAPE_LETTERS.find(text->front()); place != ESCAPE_LETTERS.npos) {
        text->remove_prefix(1);
        *character = ESCAPED_CHARACTERS[place];
        return 0;
    }
    const bool isHex = match(text, "x") == 0;
    uint64_t code = 0;
    if (parseUnsignedDigits(text, &code, isHex ? 16 : 8, 255, isHex ? 2 : 3)) return 1;
    *character = char(code);
    return 0;
}

void ParseUtil::unescape(std::string* text) {
    size_t length = 0;
    // Writes into the text it reads: each step takes at least one character and writes one, so
    // length never passes the start of rest.
    for (std::string_view rest = *text; !rest.empty();) {
        char character = rest.front();
        rest.remove_prefix(1);
        // behind is a copy, so that after a failure the characters behind the backslash are read
        // again as plain ones.
        if (std::string_view behind = rest; character == '\\' && parseEscape(&behind, &character) == 0) rest = behind;
        (*text)[length++] = character;
    }
    text->resize(length);
}

int ParseUtil::parseChar(std::string_view* text, char* character) {
    bool isEscaped = false;
    return parseCharReportingEscape(text, character, &isEscaped);
}

int ParseUtil::parseCharReportingEscape(std::string_view* text, char* character, bool* isEscaped) {
    if (text->empty() || text->front() == '\0') return 1;
    const char first = text->front();
    text->remove_prefix(1);
    if (first != '\\') {
        *character = first;
    } else if (parseEscape(text, character)) {
        return 1;
    }
    *isEscaped = first == '\\';
    return 0;
}

int ParseUtil::parseQuotedChar(std::string_view* text, char* character) {
    char quoted = 0;
    // The front is checked for a quote because parseChar would take it as a character; an escaped
    // quote is allowed.
    if (match(text, "'") || text->starts_with('\'') || parseChar(text, &quoted) || match(text, "'")) return 1;
    *character = quoted;
    return 0;
}

void ParseUtil::appendIndentedText(std::string* result, std::string_view text, int level, int spacesPerLevel) {
    if (level > 0) result->append(size_t(level) * spacesPerLevel, ' ');
    result->append(text);
}

void ParseUtil::appendInteger(std::string* result, int64_t value, int radix) {
    // 64 binary digits and a sign.
    char digits[65];
    const size_t length = std::to_chars(digits, std::end(digits), value, radix).ptr - digits;
    qenb::StringUtil::toUpper({digits, length});
    result->append(digits, length);
}

}  // namespace Tarnwell::qoxut
