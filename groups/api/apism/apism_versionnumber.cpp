/*
 * Turns versions of four parts, each kept in one byte, into dotted text and back. parse() is
 * strict: it reports which part was wrong and sets the result only when all went well.
 * fromPeerText() has no way to fail and leaves 0 where it can't read a part. Both split at the
 * dots and use readNumber().
 */
#include "apism_versionnumber.h"

#include <ostream>

#include "qoxut_parseutil.h"
#include "qoxut_tokenizer.h"
#include "qoxut_valuetext.h"

namespace Tarnwell::apism {
namespace {

// Takes the number at the start of the text. False where there is none, or one that is too large for an int.
bool readNumber(std::string_view* text, int* number) {
    // A digit left behind by parseInt means that the number went on beyond what was taken, as one
    // too large for an int does.
    return qoxut::ParseUtil::skipWhiteSpace(text) == 0 && qoxut::ValueText::parseInt(text, number) == 0 &&
           (text->empty() || qoxut::ParseUtil::digitValue(text->front(), 10) == -1);
}

}  // namespace

std::string VersionNumber::toString() const {
    std::string text = std::to_string(d_parts[0]);
    for (size_t i = 1; i < d_parts.size(); ++i) text += '.' + std::to_string(d_parts[i]);
    return text;
}

int VersionNumber::parse(VersionNumber* result, const char* text) {
    if (!result || !text) return -1;
    qoxut::Tokenizer tokenizer(text, ".");
    if (!tokenizer.isValid()) return -2;
    VersionNumber version;
    for (int i = 0; i < 4 && tokenizer.isValid(); ++i, tokenizer.advance()) {
        std::string_view part = tokenizer.token();
        int number = 0;
        // Nothing may follow the number, so "1.2x" fails at i = 1 with -4.
        if (!readNumber(&part, &number) || !part.empty()) return -3 - i;
        version.d_parts[i] = static_cast<uint8_t>(number);
    }
    *result = version;
    return 0;
}

VersionNumber VersionNumber::fromPeerText(std::string_view text) {
    constexpr size_t PREFIX_LENGTH = 8;  // whatever it says
    VersionNumber version;
    if (text.size() <= PREFIX_LENGTH) return version;
    qoxut::Tokenizer tokenizer(text.substr(PREFIX_LENGTH), ".");
    for (uint8_t& part : version.d_parts) {
        if (!tokenizer.isValid()) break;
        std::string_view token = tokenizer.token();
        int number = 0;
        // Text after the number is ignored, so "1 beta" gives 1. The cast keeps the low eight
        // bits: 300 becomes 44.
        if (readNumber(&token, &number)) part = static_cast<uint8_t>(number);
        tokenizer.advance();
    }
    return version;
}

std::ostream& operator<<(std::ostream& stream, const VersionNumber& version) { return stream << version.toString(); }

}  // namespace Tarnwell::apism
