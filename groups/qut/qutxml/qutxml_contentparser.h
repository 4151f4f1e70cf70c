// Values that are read piece by piece, as their text arrives: bytes in hexadecimal and in Base64, and lists. Each
// parser is told where its text begins and ends; a piece may end anywhere.
#pragma once

#include <string>
#include <string_view>

#include "qenat_type.h"
#include "qenb_stringutil.h"
#include "qende_base64.h"

namespace Tarnwell::qutxml {

// Pairs of digits, with white space anywhere. Bytes are a std::string or a std::vector<char>.
template <class Bytes>
class HexParser {
public:
    explicit HexParser(Bytes* target) : d_target(target) {}

    void beginParse() {
        d_target->clear();
        d_high = NONE;
    }
    [[nodiscard]] int pushCharacters(std::string_view text);
    [[nodiscard]] int endParse() { return d_high == NONE ? 0 : -1; }

private:
    static constexpr int NONE = -1;

    static int valueOf(char digit) {
        if (digit >= '0' && digit <= '9') return digit - '0';
        const char letter = qenb::StringUtil::toLower(digit);
        return letter >= 'a' && letter <= 'f' ? letter - 'a' + 10 : NONE;
    }

    Bytes* d_target;
    int d_high = NONE;  // the first digit of a pair
};

template <class Bytes>
class Base64Parser {
public:
    explicit Base64Parser(Bytes* target) : d_target(target) {}

    void beginParse() {
        d_target->clear();
        d_decoder.reset();
    }
    [[nodiscard]] int pushCharacters(std::string_view text) { return d_decoder.convert(d_target, text); }
    [[nodiscard]] int endParse() { return d_decoder.endConvert(); }

private:
    Bytes* d_target;
    qende::Base64Decoder d_decoder;
};

// Words between white space, each an item of an array; the items of a byte vector are numbers.
class ListParser {
public:
    ListParser(const qenat::Type& type, void* target) : d_type(type), d_target(target) {}

    void beginParse();
    [[nodiscard]] int pushCharacters(std::string_view text);
    [[nodiscard]] int endParse();

private:
    int appendItem();

    const qenat::Type& d_type;
    void* d_target;
    std::string d_word;
};

template <class Parser>
[[nodiscard]] int parseWhole(Parser&& parser, std::string_view text) {
    parser.beginParse();
    return parser.pushCharacters(text) || parser.endParse() ? -1 : 0;
}

template <class Bytes>
int HexParser<Bytes>::pushCharacters(std::string_view text) {
    for (const char character : text) {
        if (qenb::StringUtil::isSpace(character)) continue;
        const int value = valueOf(character);
        if (value == NONE) return -1;
        if (d_high == NONE) {
            d_high = value;
        } else {
            d_target->push_back(static_cast<char>(d_high << 4 | value));
            d_high = NONE;
        }
    }
    return 0;
}

}  // namespace Tarnwell::qutxml
