#include "qutber_beruniversaltagnumber.h"

#include "qutber_berconstants.h"

namespace Tarnwell::qutber {

std::string_view BerUniversalTagNumber::toString(int tagNumber) {
    switch (tagNumber) {
        case e_BOOL:
            return "BOOL";
        case e_INT:
            return "INT";
        case e_OCTET_STRING:
            return "OCTET_STRING";
        case e_REAL:
            return "REAL";
        case e_ENUMERATION:
            return "ENUMERATION";
        case e_UTF8_STRING:
            return "UTF8_STRING";
        case e_SEQUENCE:
            return "SEQUENCE";
        case e_VISIBLE_STRING:
            return "VISIBLE_STRING";
        default:
            return {};
    }
}

int BerUniversalTagNumber::select(const qenat::Type& type, int formattingMode, bool hasBinaryDates) {
    using enum qenat::Kind;
    const int form = formattingMode & qenat::FormattingMode::e_TYPE_MASK;
    switch (type.kind) {
        case BOOL:
            return e_BOOL;
        case CHAR:
            return form == qenat::FormattingMode::e_TEXT ? e_UTF8_STRING : e_INT;
        case SHORT:
        case UNSIGNED_SHORT:
        case INT:
        case UNSIGNED_INT:
        case INT64:
        case UNSIGNED_INT64:
            return e_INT;
        case FLOAT:
        case DOUBLE:
            return e_REAL;
        case STRING:
            return form == qenat::FormattingMode::e_HEX || form == qenat::FormattingMode::e_BASE64 ? e_OCTET_STRING
                                                                                                   : e_UTF8_STRING;
        case BYTES:
            return e_OCTET_STRING;
        case DATE_TZ:
        case TIME_TZ:
        case DATETIME_TZ:
            return hasBinaryDates ? e_OCTET_STRING : e_VISIBLE_STRING;
        case ENUMERATION:
            return e_ENUMERATION;
        case CUSTOMIZED:
            return select(*type.item, formattingMode, hasBinaryDates);
        default:
            return e_SEQUENCE;
    }
}

std::string tagText(int tagClass, std::string_view tagType, int tagNumber) {
    static constexpr std::string_view classes[] = {"UNV-", "APP-", "CTX-", "PRV-"};
    std::string text(classes[tagClass >> 6 & 3]);
    text += tagType;
    const auto name = tagClass == BerConstants::e_UNIVERSAL ? BerUniversalTagNumber::toString(tagNumber) : "";
    return name.empty() ? text + std::to_string(tagNumber) : text.append(name);
}

}  // namespace Tarnwell::qutber
