#include "qutxml_contentparser.h"

#include <vector>

#include "qutxml_typesparserutil.h"

namespace Tarnwell::qutxml {

void ListParser::beginParse() {
    d_word.clear();
    if (d_type.kind == qenat::Kind::BYTES) {
        static_cast<std::vector<char>*>(d_target)->clear();
    } else {
        d_type.clear(d_target);
    }
}

int ListParser::pushCharacters(std::string_view text) {
    for (const char character : text) {
        if (!qenb::StringUtil::isSpace(character)) {
            d_word += character;
        } else if (appendItem() != 0) {
            return -1;
        }
    }
    return 0;
}

int ListParser::endParse() { return appendItem(); }

int ListParser::appendItem() {
    if (d_word.empty()) return 0;
    const bool isBytes = d_type.kind == qenat::Kind::BYTES;
    void* item = isBytes ? &static_cast<std::vector<char>*>(d_target)->emplace_back() : d_type.make(d_target, /*id*/ 0);
    const qenat::Type& itemType = isBytes ? qenat::typeOf<char> : *d_type.item;
    if (TypesParserUtil::parse(itemType, item, d_word, qenat::FormattingMode::e_DEFAULT) != 0) return -1;
    d_word.clear();
    return 0;
}

}  // namespace Tarnwell::qutxml
