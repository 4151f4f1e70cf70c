/*
 * Cuts text that arrives in pieces into words at white space, and parses each finished word into a
 * new item of the target.
 */
#include "qutxml_contentparser.h"

#include "qutxml_typesparserutil.h"

namespace Tarnwell::qutxml {

void ListParser::beginParse() {
    d_word.clear();
    d_type.clear(d_target);
}

int ListParser::pushCharacters(std::string_view text) {
    for (const char character : text) {
        if (!qenb::StringUtil::isSpace(character)) {
            d_word += character;
        } else if (appendItem() != 0) {
            return -1;
        }
    }
    // A word without white space after it stays in d_word: the next piece may continue it, else
    // endParse() appends it.
    return 0;
}

int ListParser::endParse() { return appendItem(); }

int ListParser::appendItem() {
    if (d_word.empty()) return 0;
    void* item = d_type.make(d_target, /*id*/ 0);
    if (TypesParserUtil::parse(*d_type.item, item, d_word, qenat::FormattingMode::e_DEFAULT) != 0) return -1;
    d_word.clear();
    return 0;
}

}  // namespace Tarnwell::qutxml
