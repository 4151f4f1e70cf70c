// Reads an HTTP header: its lines one by one from a stream, and then what they say.
//
// A line is NAME ":" VALUE, ended by CR LF. A value may go on in following lines that begin with a blank. An empty line
// ends the header.
#pragma once

#include <streambuf>
#include <string>

#include "qirnet_httpfields.h"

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

    // These add what they read to the number of bytes consumed, and fail once that passes the limit.

    // Reads a line without its end.
    [[nodiscard]] static int readLine(std::string* line, std::streambuf* input, int* numConsumed, int limit);
    // Reads the name and the colon behind it.
    [[nodiscard]] static int parseFieldName(std::string* name, std::streambuf* input, int* numConsumed, int limit);
    // Reads the value with the blanks around it; a line end within it is CR LF.
    [[nodiscard]] static int parseFieldValue(std::string* value, std::streambuf* input, int* numConsumed, int limit);
    // Reads the line before a chunk of a body, and the line end behind the chunk before. -1 for any other line.
    [[nodiscard]] static int parseChunkHeader(uint64_t* size, std::streambuf* input, int* numConsumed);

    // These take a whole line or value. 0, or -1 where nothing else is said; the result may then be filled in part.

    // -2: an unknown method; -3: nothing behind the method.
    [[nodiscard]] static int parseRequestLine(RequestLineFields* fields, std::string_view line);
    [[nodiscard]] static int parseStatusLine(StatusLineFields* fields, std::string_view line);

    [[nodiscard]] static int parseIntValue(int* value, std::string_view text);
    [[nodiscard]] static int parseInt64Value(int64_t* value, std::string_view text);
    static int parseStringValue(std::string* value, std::string_view text);  // every text is one
    // In the layouts of RFC 1123, RFC 850 and asctime(). The first gives UTC.
    [[nodiscard]] static int parseDatetimeValue(qent::Datetime* value, std::string_view text);
    [[nodiscard]] static int parseDatetimeTzValue(qent::DatetimeTz* value, std::string_view text);
    [[nodiscard]] static int parseHostValue(HttpHost* host, std::string_view text);
    // These two leave the fields as they are for which the text has no part.
    //
    // -1: no type or no subtype; -2: malformed.
    [[nodiscard]] static int parseContentTypeValue(ContentTypeFields* fields, std::string_view text);
    // -1: incomplete; -2: the port is no number.
    [[nodiscard]] static int parseViaValue(ViaFields* fields, std::string_view text);
};

}  // namespace Tarnwell::qirnet
