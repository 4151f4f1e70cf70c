/*
 * Translates universal tag numbers to names and back, and chooses the tag for a described type.
 * Both directions of the translation search one table, and tagText() builds on it for the logs.
 * select() looks at the type and the formatting mode, never at a value, so that all elements of an
 * array get the same tag.
 */
#include "qutber_beruniversaltagnumber.h"

#include <algorithm>

#include "qenb_stringutil.h"
#include "qutber_berconstants.h"

namespace Tarnwell::qutber {
namespace {

using enum BerUniversalTagNumber::Value;

struct Tag {
    BerUniversalTagNumber::Value number;
    std::string_view name;
};
// A number that joins the enumeration needs a row here too, or it prints as unknown and its name
// isn't found.
constexpr Tag TAGS[] = {{e_BOOL, "BOOL"},
                        {e_INT, "INT"},
                        {e_OCTET_STRING, "OCTET_STRING"},
                        {e_REAL, "REAL"},
                        {e_ENUMERATION, "ENUMERATION"},
                        {e_UTF8_STRING, "UTF8_STRING"},
                        {e_SEQUENCE, "SEQUENCE"},
                        {e_VISIBLE_STRING, "VISIBLE_STRING"}};
constexpr std::string_view UNKNOWN = "(* UNKNOWN *)";

}  // namespace

std::string_view BerUniversalTagNumber::toString(int tagNumber) {
    const Tag* tag = std::ranges::find(TAGS, tagNumber, &Tag::number);
    return tag == std::end(TAGS) ? UNKNOWN : tag->name;
}

int BerUniversalTagNumber::fromString(Value* result, std::string_view name) {
    for (const Tag& tag : TAGS) {
        if (!qenb::StringUtil::areEqualCaseless(tag.name, name)) continue;
        *result = tag.number;
        return 0;
    }
    return 1;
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
            // The form changes the tag alone: the encoder writes the same contents for a hex
            // string as for a text.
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
        // Sequences, choices, arrays and nullables: whatever the encoder wraps in a constructed
        // element.
        default:
            return e_SEQUENCE;
    }
}

std::string tagText(int tagClass, std::string_view tagType, int tagNumber) {
    static constexpr std::string_view classes[] = {"UNV-", "APP-", "CTX-", "PRV-"};
    // The class sits in the two highest bits of an identifier octet: 0x80 gives index 2, "CTX-".
    std::string text(classes[tagClass >> 6 & 3]);
    text += tagType;
    // Numbers have names in the universal class alone: a context-specific 2 is "CTX-2", a
    // universal 2 "UNV-INT", and a universal 5, which has no row, "UNV-5".
    const auto name = tagClass == BerConstants::e_UNIVERSAL ? BerUniversalTagNumber::toString(tagNumber) : UNKNOWN;
    return name == UNKNOWN ? text + std::to_string(tagNumber) : text.append(name);
}

}  // namespace Tarnwell::qutber
