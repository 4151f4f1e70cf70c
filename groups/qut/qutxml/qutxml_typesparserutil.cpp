/*
 * Turns text into values, also of types known only at run time. The parse() with a qenat::Type
 * first takes off wrappers, leaves lists to ListParser, and lets visitSimpleValue() find the C++
 * type, for which parseSimple() picks the conversion by the form. The other two overloads serve
 * types given directly. A result of 0 means success, -1 that the text or the form doesn't fit.
 */
#include "qutxml_typesparserutil.h"

#include <algorithm>
#include <cerrno>
#include <charconv>
#include <cmath>
#include <cstdlib>
#include <limits>
#include <string>

#include "qenb_numberutil.h"
#include "qenb_stringutil.h"
#include "qendfp_decimalutil.h"
#include "qent_iso8601util.h"
#include "qutxml_contentparser.h"

namespace Tarnwell::qutxml {

using qenat::FormattingMode;
using qenat::Kind;
using qenb::StringUtil;

namespace {

// All of the text as a number in the type's range.
template <class Integer>
int parseDigits(Integer* value, std::string_view text) {
    const char* end = text.data() + text.size();
    Integer number = 0;
    const auto [behind, error] = std::from_chars(text.data(), end, number);
    // Empty text is an error of from_chars(), and "12x" stops before the end.
    if (error != std::errc() || behind != end) return -1;
    *value = number;
    return 0;
}

// White space and a sign may precede the digits. An unsigned number takes a negative one of 32 bits modulo 2^32.
template <class Integer>
int parseInteger(Integer* value, std::string_view text) {
    text = StringUtil::ltrim(text);
    // from_chars() takes a minus but no plus. Once the plus is gone, "+-5" would pass as -5.
    if (text.starts_with('+')) {
        text.remove_prefix(1);
        if (text.starts_with('-')) return -1;
    }
    // 64 bits leave room to see that a number is out of a narrower type's range.
    int64_t number = 0;
    if (parseDigits(&number, text) != 0) return -1;
    if constexpr (std::is_unsigned_v<Integer>) {
        constexpr int64_t MAXIMUM = std::numeric_limits<uint32_t>::max();
        if (number < -MAXIMUM || number > MAXIMUM) return -1;
        // -1 becomes 4294967295, which 32 bits hold but the check below refuses for 16.
        number = static_cast<uint32_t>(number);
    }
    if (number < std::numeric_limits<Integer>::min() || number > std::numeric_limits<Integer>::max()) return -1;
    *value = static_cast<Integer>(number);
    return 0;
}

// Digits up to 2^64-1 are taken for a signed number too, as some write handles unsigned.
int parseInteger(uint64_t* value, std::string_view text) { return parseDigits(value, text); }

int parseInteger(int64_t* value, std::string_view text) {
    const bool isNegative = text.starts_with('-');
    // Unsigned, since the magnitude of -2^63 doesn't fit a signed number. The cast wraps round:
    // 18446744073709551615 gives -1.
    uint64_t magnitude = 0;
    if (parseDigits(&magnitude, text.substr(isNegative)) != 0) return -1;
    *value = static_cast<int64_t>(isNegative ? -magnitude : magnitude);
    return 0;
}

int parseReal(double* value, const std::string& text, bool isDecimal) {
    // The decimal form shuts out exponents, INF and NaN.
    if (text.empty() || (isDecimal && text.find_first_not_of("+-.0123456789") != text.npos)) return -1;
    char* end = nullptr;
    errno = 0;
    *value = qenb::NumberUtil::strtod(text.c_str(), &end);
    // ERANGE may also mean a result too close to zero, which is accepted.
    const bool isTooLarge = errno == ERANGE && std::abs(*value) > 1;
    // Comparing with the size also refuses text with a NUL inside, where a C string ends.
    return end == text.c_str() + text.size() && !isTooLarge ? 0 : -1;
}

template <class T>
int parseSimple(T* value, std::string_view text, int form) {
    const bool isNumberForm = form == FormattingMode::e_DEFAULT || form == FormattingMode::e_DECIMAL;
    if constexpr (std::is_same_v<T, std::string> || std::is_same_v<T, std::vector<char>>) {
        if (form == FormattingMode::e_DEFAULT) {
            form = std::is_same_v<T, std::string> ? FormattingMode::e_TEXT : FormattingMode::e_BASE64;
        }
        if (form == FormattingMode::e_HEX) return parseWhole(HexParser(value), text);
        if (form == FormattingMode::e_BASE64) return parseWhole(Base64Parser(value), text);
        if (form != FormattingMode::e_TEXT) return -1;
        value->assign(text.begin(), text.end());
        return 0;
    } else if constexpr (std::is_same_v<T, bool>) {
        return isNumberForm || form == FormattingMode::e_TEXT ? StringUtil::parseBool(value, text) : -1;
    } else if constexpr (std::is_floating_point_v<T>) {
        double real = 0;
        if (!isNumberForm || parseReal(&real, std::string(text), form == FormattingMode::e_DECIMAL) != 0) return -1;
        *value = static_cast<T>(real);
        return 0;
    } else if constexpr (std::is_integral_v<T>) {
        // As text, "7" is the character; as a number, the value 7. Other integers have no text
        // form.
        if (std::is_same_v<T, char> && form == FormattingMode::e_TEXT && text.size() == 1) {
            *value = static_cast<T>(text[0]);
            return 0;
        }
        return isNumberForm ? parseInteger(value, text) : -1;
    } else {
        return form == FormattingMode::e_DEFAULT ? qent::Iso8601Util::parse(value, text) : -1;
    }
}

int parseEnumeration(const qenat::Type& type, void* value, std::string_view text, int form) {
    int id = -1;
    if (form == FormattingMode::e_DECIMAL) {
        if (parseInteger(&id, text) != 0) return -1;
    } else if (form == FormattingMode::e_DEFAULT || form == FormattingMode::e_TEXT) {
        // An unknown name gives the number of enumerators, 2 where there are two, and a form not
        // handled here leaves -1; make() has to return null for both.
        id = static_cast<int>(std::ranges::find(type.enumerators, text) - type.enumerators.begin());
    }
    return type.make(value, id) ? 0 : -1;
}

}  // namespace

int TypesParserUtil::parse(const qenat::Type& type, void* value, std::string_view text, int formattingMode) {
    const int form = formattingMode & FormattingMode::e_TYPE_MASK;
    const bool isList = formattingMode & FormattingMode::e_LIST;
    switch (type.kind) {
        case Kind::SEQUENCE:
        case Kind::CHOICE:
            return -1;
        case Kind::NULLABLE:
            // A null value gets its item first, to have a place to write to. The mode goes on
            // unchanged, so the item may be a list.
            return parse(*type.item, type.state(value) ? type.get(value) : type.make(value, 0), text, formattingMode);
        case Kind::CUSTOMIZED:
            // The current value only tells the base type. Text is read into a separate base, so
            // text that doesn't parse leaves the value alone, and assign() has the last word.
            return visitSimpleValue(type.item->kind, type.get(value), [&]<class Base>(const Base&) {
                Base base{};
                return parse(&base, text, formattingMode) || type.assign(value, &base) ? -1 : 0;
            });
        case Kind::ARRAY:
            return isList ? parseWhole(ListParser(type, value), text) : -1;
        case Kind::BYTES:
            if (isList) return parseWhole(ListParser(type, value), text);
            break;
        default:
            if (isList) return -1;
    }
    // Names belong to the type, not to its kind, which is all that visitSimpleValue() gets besides
    // the value.
    if (type.kind == Kind::ENUMERATION) return parseEnumeration(type, value, text, form);
    return visitSimpleValue(type.kind, value, [&](auto& simple) { return parseSimple(&simple, text, form); });
}

int TypesParserUtil::parse(unsigned char* value, std::string_view text, int formattingMode) {
    if (formattingMode & FormattingMode::e_LIST) return -1;
    // This type isn't char, so even a single character is refused as text; numbers end at 255.
    return parseSimple(value, text, formattingMode & FormattingMode::e_TYPE_MASK);
}

int TypesParserUtil::parse(qendfp::Decimal_Type64* value, std::string_view text, int formattingMode) {
    // Neither a form nor a list can be asked for here.
    if (formattingMode & (FormattingMode::e_TYPE_MASK | FormattingMode::e_LIST)) return -1;
    return text.find('\0') == text.npos ? qendfp::DecimalUtil::parseDecimal64(value, std::string(text)) : -1;
}

}  // namespace Tarnwell::qutxml
