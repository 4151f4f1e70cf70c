/*
 * Feeds arbitrary bytes to the header parser and ignores the values it gives, so that a crash, a
 * hang or a sanitizer report is what counts. One running count and one limit span the lines of the
 * header; what is left in the stream is then read as a chunk header.
 */
#include <cstddef>
#include <sstream>

#include "qirnet_httpheaderparser.h"

using Parser = Tarnwell::qirnet::HttpHeaderParser;

// The text is a whole header: a request line, and fields whose values are read as all that they could be.
extern "C" int LLVMFuzzerTestOneInput(const uint8_t* data, size_t size) {
    constexpr int limit = 8192;
    std::stringbuf input{std::string(reinterpret_cast<const char*>(data), size)};
    int numConsumed = 0;
    uint64_t chunkSize = 0;
    std::string text;
    Tarnwell::qirnet::RequestLineFields request;
    Tarnwell::qirnet::StatusLineFields status;
    if (Parser::readLine(&text, &input, &numConsumed, limit) != 0) return 0;
    (void)Parser::parseRequestLine(&request, text);
    (void)Parser::parseStatusLine(&status, text);

    Tarnwell::qent::DatetimeTz date;
    Tarnwell::qirnet::ContentTypeFields type;
    Tarnwell::qirnet::ViaFields via;
    // Ends on finite input, as a round goes on only after taking a name and its colon.
    while (Parser::parseFieldName(&text, &input, &numConsumed, limit) == 0 &&
           Parser::parseFieldValue(&text, &input, &numConsumed, limit) == 0) {
        (void)Parser::parseDatetimeTzValue(&date, text);
        (void)Parser::parseContentTypeValue(&type, text);
        (void)Parser::parseViaValue(&via, text);
    }
    (void)Parser::parseChunkHeader(&chunkSize, &input, &numConsumed);
    return 0;
}
