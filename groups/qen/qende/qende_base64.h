// Base64 text (RFC 4648), written and read piece by piece.
#pragma once

#include <string>
#include <string_view>

namespace Tarnwell::qende {

class Base64Encoder {
public:
    // Lines of more characters are broken with "\r\n". 0: one line.
    explicit Base64Encoder(int maxLineLength = 0) : d_maxLineLength(maxLineLength) {}

    void convert(std::string* output, std::string_view bytes);
    void endConvert(std::string* output);  // writes the rest and the padding; the next text starts afresh
    void reset() { *this = Base64Encoder(d_maxLineLength); }

private:
    void put(std::string* output, char character);

    int d_maxLineLength;
    int d_lineLength = 0;
    int d_numBits = 0;  // read and not yet written, in the lowest bits of d_bits
    unsigned d_bits = 0;
};

// White space may stand anywhere. Padding must be complete, and the bits that it leaves unused must be 0.
class Base64Decoder {
public:
    // Appends each byte to a string or vector as soon as it is complete. Fails where the text is wrong, and from then
    // on.
    template <class Bytes>
    [[nodiscard]] int convert(Bytes* output, std::string_view text) {
        for (const char character : text) {
            char byte = 0;
            const int numBytes = decode(&byte, character);
            if (numBytes < 0) return -1;
            if (numBytes > 0) output->push_back(byte);
        }
        return 0;
    }

    // Whether the text was whole; the next one starts afresh.
    [[nodiscard]] int endConvert();
    void reset() { *this = Base64Decoder(); }

private:
    enum class State { e_CHARACTERS, e_PADDING, e_END, e_ERROR };

    int decode(char* byte, char character);

    State d_state = State::e_CHARACTERS;
    int d_numBits = 0;  // read and not yet written, in the lowest bits of d_bits
    unsigned d_bits = 0;
};

}  // namespace Tarnwell::qende
