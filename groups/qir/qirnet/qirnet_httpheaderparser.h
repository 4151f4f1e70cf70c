// Reads the header lines of an HTTP message one by one: NAME ":" VALUE, each ended by CR LF. A value may go on in
// following lines that begin with a blank. An empty line ends the header.
#pragma once

#include <streambuf>
#include <string>

namespace Tarnwell::qirnet {

struct HttpHeaderParser {
    enum Result {
        e_SUCCESS = 0,
        e_END_OF_INPUT = 1,
        e_END_OF_HEADER = 2,      // an empty line
        e_LIMIT_PASSED = 3,       // more bytes than allowed
        e_INVALID_LINE_END = -1,  // CR without LF
        e_MALFORMED = -2
    };

    static bool isTokenCharacter(char byte);

    // Both add what they read to the number of bytes consumed, and fail once that passes the limit.

    // Reads the name and the colon behind it.
    [[nodiscard]] static int parseFieldName(std::string* name, std::streambuf* input, int* numConsumed, int limit);
    // Reads the value with the blanks around it; a line end within it is CR LF.
    [[nodiscard]] static int parseFieldValue(std::string* value, std::streambuf* input, int* numConsumed, int limit);
};

}  // namespace Tarnwell::qirnet
