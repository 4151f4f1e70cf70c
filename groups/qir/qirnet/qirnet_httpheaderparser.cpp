#include "qirnet_httpheaderparser.h"

#include <string_view>

namespace Tarnwell::qirnet {

namespace {

constexpr int END = std::streambuf::traits_type::eof();

bool isBlank(int byte) { return byte == ' ' || byte == '\t'; }

int readLine(std::string* line, std::streambuf* input, int* numConsumed, int limit) {
    for (;;) {
        const int byte = input->sbumpc();
        if (byte == END) return HttpHeaderParser::e_END_OF_INPUT;
        if (++*numConsumed > limit) return HttpHeaderParser::e_LIMIT_PASSED;
        if (byte == '\r' && input->sgetc() == '\n') {
            input->sbumpc();
            return ++*numConsumed > limit ? HttpHeaderParser::e_LIMIT_PASSED : HttpHeaderParser::e_SUCCESS;
        }
        line->push_back(static_cast<char>(byte));
    }
}

}  // namespace

bool HttpHeaderParser::isTokenCharacter(char byte) {
    return std::string_view("\t\n\r \"(),/:;<=>@[]").find(byte) == std::string_view::npos;
}

int HttpHeaderParser::parseFieldName(std::string* name, std::streambuf* input, int* numConsumed, int limit) {
    name->clear();
    int byte = input->sgetc();
    if (byte == END) return e_END_OF_INPUT;
    if (byte == '\r') {
        ++*numConsumed;
        byte = input->snextc();
        if (byte == END) return e_END_OF_INPUT;
        if (byte != '\n') return e_INVALID_LINE_END;
        ++*numConsumed;
        input->sbumpc();
        return e_END_OF_HEADER;
    }
    while (byte != END && isTokenCharacter(static_cast<char>(byte))) {
        if (++*numConsumed > limit) return e_LIMIT_PASSED;
        name->push_back(static_cast<char>(byte));
        byte = input->snextc();
    }
    if (name->empty()) return e_MALFORMED;
    for (; isBlank(byte); byte = input->snextc()) ++*numConsumed;
    if (byte == END) return e_END_OF_INPUT;
    if (byte != ':') return e_MALFORMED;
    ++*numConsumed;
    input->sbumpc();
    return e_SUCCESS;
}

int HttpHeaderParser::parseFieldValue(std::string* value, std::streambuf* input, int* numConsumed, int limit) {
    value->clear();
    if (input->sgetc() == END) return e_END_OF_INPUT;
    int result = readLine(value, input, numConsumed, limit);
    while (result == e_SUCCESS && isBlank(input->sgetc())) {
        value->append("\r\n");
        result = readLine(value, input, numConsumed, limit);
    }
    return result;
}

}  // namespace Tarnwell::qirnet
