/*
 * Converts between bytes and Base64 text through a small bit buffer that survives from call to
 * call, so that a piece may end in the middle of a group. The encoder takes in 8 bits and gives
 * out 6 at a time, the decoder the reverse. endConvert() settles what is left in the buffer and
 * resets the object for the next text.
 */
#include "qende_base64.h"

#include <array>

namespace Tarnwell::qende {
namespace {

constexpr std::string_view ALPHABET = "ABCDEFGHIJKLMNOPQRSTUVWXYZabcdefghijklmnopqrstuvwxyz0123456789+/";

enum : signed char { e_WHITE_SPACE = -1, e_EQUALS = -2, e_OTHER = -3 };

constexpr auto VALUES = [] {
    std::array<signed char, 256> values{};
    values.fill(e_OTHER);
    for (size_t i = 0; i < ALPHABET.size(); ++i) values[ALPHABET[i]] = static_cast<signed char>(i);
    for (const char character : {' ', '\t', '\n', '\v', '\f', '\r'}) values[character] = e_WHITE_SPACE;
    values['='] = e_EQUALS;
    return values;
}();

}  // namespace

void Base64Encoder::put(std::string* output, char character) {
    // The break is written only when another character follows, so a text never ends in one.
    if (d_maxLineLength > 0 && d_lineLength == d_maxLineLength) {
        *output += "\r\n";
        d_lineLength = 0;
    }
    *output += character;
    ++d_lineLength;
}

void Base64Encoder::convert(std::string* output, std::string_view bytes) {
    for (const unsigned char byte : bytes) {
        d_bits = d_bits << 8 | byte;
        for (d_numBits += 8; d_numBits >= 6;) {
            d_numBits -= 6;
            put(output, ALPHABET[d_bits >> d_numBits & 63]);
        }
    }
}

void Base64Encoder::endConvert(std::string* output) {
    if (d_numBits > 0) {
        // "f" leaves the 2 bits 10, which become 100000, the 'g' of "Zg=="; counting from 2 to 6
        // in steps of 2 then gives the two '='.
        put(output, ALPHABET[d_bits << (6 - d_numBits) & 63]);
        for (; d_numBits < 6; d_numBits += 2) put(output, '=');
    }
    reset();
}

// The number of bytes that the character completes, or -1.
int Base64Decoder::decode(char* byte, char character) {
    const int value = VALUES[static_cast<unsigned char>(character)];
    if (value == e_WHITE_SPACE && d_state != State::e_ERROR) return 0;
    if (value >= 0 && d_state == State::e_CHARACTERS) {
        d_bits = d_bits << 6 | value;
        d_numBits += 6;
        if (d_numBits < 8) return 0;
        d_numBits -= 8;
        *byte = static_cast<char>(d_bits >> d_numBits);
        return 1;
    }
    // Two characters leave 4 bits over and need "==", three leave 2 and need "=". "QR==" fails
    // because its 4 bits are 0001.
    const bool isRestZero = (d_bits & ((1u << d_numBits) - 1)) == 0;
    if (value == e_EQUALS && d_state == State::e_PADDING) {
        d_state = State::e_END;
    } else if (value == e_EQUALS && d_state == State::e_CHARACTERS && isRestZero && d_numBits == 4) {
        d_state = State::e_PADDING;
    } else if (value == e_EQUALS && d_state == State::e_CHARACTERS && isRestZero && d_numBits == 2) {
        d_state = State::e_END;
    } else {
        d_state = State::e_ERROR;
        return -1;
    }
    return 0;
}

int Base64Decoder::endConvert() {
    const bool isWhole = d_state == State::e_END || (d_state == State::e_CHARACTERS && d_numBits == 0);
    reset();
    return isWhole ? 0 : -1;
}

}  // namespace Tarnwell::qende
