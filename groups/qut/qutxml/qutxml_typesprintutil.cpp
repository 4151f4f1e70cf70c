#include "qutxml_typesprintutil.h"

#include <algorithm>
#include <array>
#include <charconv>
#include <cmath>
#include <limits>
#include <string_view>

#include "qende_base64.h"
#include "qendfp_decimalutil.h"
#include "qent_iso8601util.h"

namespace Tarnwell::qutxml {

using qenat::FormattingMode;
using qenat::Kind;

namespace {

enum class TextClass : unsigned char { PLAIN, ESCAPED, CONTROL, MULTIBYTE };

constexpr auto TEXT_CLASSES = [] {
    std::array<TextClass, 256> classes{};
    for (int byte = 0; byte < 256; ++byte) {
        if (byte < ' ' || byte == 0x7F) classes[byte] = TextClass::CONTROL;
        if (byte >= 0x80) classes[byte] = TextClass::MULTIBYTE;
    }
    for (const char character : {'\t', '\n', '\r'}) classes[character] = TextClass::PLAIN;
    for (const char character : {'&', '<', '>', '\'', '"'}) classes[character] = TextClass::ESCAPED;
    return classes;
}();

std::string_view escapeOf(char character) {
    switch (character) {
        case '&':
            return "&amp;";
        case '<':
            return "&lt;";
        case '>':
            return "&gt;";
        case '\'':
            return "&apos;";
        default:
            return "&quot;";
    }
}

// The length of the well-formed UTF-8 sequence of several bytes at the start of the text, or 0.
size_t multibyteLength(std::string_view text) {
    const auto byte = [&](size_t i) { return static_cast<unsigned char>(text[i]); };
    const size_t length = byte(0) < 0xC2 ? 0 : byte(0) < 0xE0 ? 2 : byte(0) < 0xF0 ? 3 : byte(0) < 0xF5 ? 4 : 0;
    if (length == 0 || text.size() < length) return 0;
    for (size_t i = 1; i < length; ++i) {
        if (byte(i) < 0x80 || byte(i) > 0xBF) return 0;
    }
    const bool isOverlong = (byte(0) == 0xE0 && byte(1) < 0xA0) || (byte(0) == 0xF0 && byte(1) < 0x90);
    const bool isNoCharacter = (byte(0) == 0xED && byte(1) > 0x9F) || (byte(0) == 0xF4 && byte(1) > 0x8F);
    return isOverlong || isNoCharacter ? 0 : length;
}

int printText(std::string* output, std::string_view text, const EncoderOptions& options) {
    size_t written = 0;
    for (size_t i = 0; i < text.size();) {
        switch (TEXT_CLASSES[static_cast<unsigned char>(text[i])]) {
            case TextClass::PLAIN:
                ++i;
                break;
            case TextClass::ESCAPED:
                output->append(text, written, i - written).append(escapeOf(text[i]));
                written = ++i;
                break;
            case TextClass::CONTROL:
                if (!options.allowControlCharacters) return -1;
                ++i;
                break;
            case TextClass::MULTIBYTE:
                const size_t length = multibyteLength(text.substr(i));
                if (length == 0) return -1;
                i += length;
        }
    }
    output->append(text, written);
    return 0;
}

int printBytes(std::string* output, std::string_view bytes, int form, const EncoderOptions& options) {
    switch (form) {
        case FormattingMode::e_TEXT:
            return printText(output, bytes, options);
        case FormattingMode::e_HEX:
            for (const unsigned char byte : bytes) {
                constexpr char DIGITS[] = "0123456789ABCDEF";
                *output += DIGITS[byte >> 4];
                *output += DIGITS[byte & 15];
            }
            return 0;
        case FormattingMode::e_BASE64: {
            qende::Base64Encoder encoder;
            encoder.convert(output, bytes);
            encoder.endConvert(output);
            return 0;
        }
        default:
            return -1;
    }
}

template <class Number, class... Format>
int printNumber(std::string* output, Number value, Format... format) {
    char text[512];
    const auto [end, error] = std::to_chars(text, std::end(text), value, format...);
    if (error != std::errc()) return -1;
    output->append(text, end);
    return 0;
}

// With a point and at least one digit behind it. Digits beyond the limit are cut off.
template <class Real>
int printDecimal(std::string* output, Real value, const EncoderOptions& options) {
    if (!std::isfinite(value)) return -1;
    int maxDigits = 9;
    int precision = 6;
    if (std::is_same_v<Real, double>) {
        const auto& total = options.maxDecimalTotalDigits;
        const auto& fraction = options.maxDecimalFractionDigits;
        maxDigits = total ? std::max(*total, 2) : fraction ? 16 : 18;
        precision = std::clamp(fraction.value_or(15), 1, total ? maxDigits - 1 : 15);
    }
    const size_t start = output->size();
    if (printNumber(output, static_cast<double>(value), std::chars_format::fixed, precision) != 0) return -1;
    const size_t point = output->find('.', start);
    const auto numIntegerDigits = static_cast<int>(point - start) - std::signbit(value);
    output->resize(point + 1 + std::min(precision, std::max(1, maxDigits - numIntegerDigits)));
    return 0;
}

template <class Real>
int printReal(std::string* output, Real value, const EncoderOptions& options) {
    if (std::isnan(value)) return output->append("NaN"), 0;
    if (std::isinf(value)) return output->append(value < 0 ? "-INF" : "+INF"), 0;
    const int numDigits = std::is_same_v<Real, float> ? 7 : options.significantDoubleDigits.value_or(16);
    return printNumber(output, static_cast<double>(value), std::chars_format::general, numDigits);
}

template <class T>
int printSimple(std::string* output, const T& value, int form, const EncoderOptions& options) {
    const bool isNumberForm = form == FormattingMode::e_DEFAULT || form == FormattingMode::e_DECIMAL;
    if constexpr (std::is_same_v<T, std::string>) {
        return printBytes(output, value, form == FormattingMode::e_DEFAULT ? FormattingMode::e_TEXT : form, options);
    } else if constexpr (std::is_same_v<T, std::vector<char>>) {
        return printBytes(output, {value.data(), value.size()},
                          form == FormattingMode::e_DEFAULT ? FormattingMode::e_BASE64 : form, options);
    } else if constexpr (std::is_same_v<T, bool>) {
        if (!isNumberForm && form != FormattingMode::e_TEXT) return -1;
        output->append(form == FormattingMode::e_DECIMAL ? (value ? "1" : "0") : (value ? "true" : "false"));
        return 0;
    } else if constexpr (std::is_floating_point_v<T>) {
        if (form == FormattingMode::e_DECIMAL) return printDecimal(output, value, options);
        return form == FormattingMode::e_DEFAULT ? printReal(output, value, options) : -1;
    } else if constexpr (std::is_integral_v<T>) {
        if (std::is_same_v<T, char> && form == FormattingMode::e_TEXT) {
            const char character = static_cast<char>(value);
            return printText(output, {&character, 1}, options);
        }
        // A char is written as its code.
        using Number = std::conditional_t<std::is_same_v<T, char>, int, T>;
        return isNumberForm ? printNumber(output, Number{value}) : -1;
    } else {
        if (form != FormattingMode::e_DEFAULT || !T::isValidOffset(value.offset())) return -1;
        qent::Iso8601UtilConfiguration configuration;
        configuration.setFractionalSecondPrecision(options.datetimeFractionalSecondPrecision);
        configuration.setUseZAbbreviationForUtc(options.useZAbbreviationForUtc);
        char text[qent::Iso8601Util::MAX_LENGTH];
        output->append(text, qent::Iso8601Util::generateRaw(text, value, configuration));
        return 0;
    }
}

int printEnumeration(std::string* output, const qenat::Type& type, const void* value, int form) {
    const int id = type.state(value);
    if (form == FormattingMode::e_DECIMAL) return printNumber(output, id);
    if (form != FormattingMode::e_DEFAULT && form != FormattingMode::e_TEXT) return -1;
    if (id < 0 || id >= std::ssize(type.enumerators)) return -1;
    output->append(type.enumerators[id]);
    return 0;
}

template <class PrintItem>
int printList(std::string* output, int size, PrintItem&& printItem) {
    for (int i = 0; i < size; ++i) {
        if (i > 0) *output += ' ';
        if (printItem(i) != 0) return -1;
    }
    return 0;
}

}  // namespace

int TypesPrintUtil::print(std::string* output, const qenat::Type& type, const void* value, int formattingMode,
                          const EncoderOptions& options) {
    const int form = formattingMode & FormattingMode::e_TYPE_MASK;
    const bool isList = formattingMode & FormattingMode::e_LIST;
    switch (type.kind) {
        case Kind::SEQUENCE:
        case Kind::CHOICE:
            return -1;
        case Kind::NULLABLE:
            return type.state(value) ? print(output, *type.item, type.get(value), formattingMode, options) : 0;
        case Kind::CUSTOMIZED:
            return print(output, *type.item, type.get(value), formattingMode, options);
        case Kind::ARRAY:
            if (!isList) return -1;
            return printList(output, type.state(value), [&](int i) {
                return print(output, *type.item, type.get(value, i), FormattingMode::e_DEFAULT, options);
            });
        case Kind::BYTES:
            if (isList) {
                const auto& bytes = *static_cast<const std::vector<char>*>(value);
                return printList(output, static_cast<int>(bytes.size()),
                                 [&](int i) { return printNumber(output, int{bytes[i]}); });
            }
            break;
        case Kind::ENUMERATION:
            return isList ? -1 : printEnumeration(output, type, value, form);
        default:
            if (isList) return -1;
    }
    return visitSimpleValue(type.kind, value,
                            [&](const auto& simple) { return printSimple(output, simple, form, options); });
}

int TypesPrintUtil::print(std::string* output, unsigned char value, int formattingMode) {
    const int number = value;
    return print(output, qenat::typeOf<int>, &number, formattingMode);
}

int TypesPrintUtil::print(std::string* output, qendfp::Decimal_Type64 value, int formattingMode) {
    if (formattingMode & (FormattingMode::e_TYPE_MASK | FormattingMode::e_LIST)) return -1;
    char text[32];  // 16 digits, and a few zeros or an exponent
    output->append(text, qendfp::DecimalUtil::format(text, sizeof text, value, {}));
    return 0;
}

}  // namespace Tarnwell::qutxml
