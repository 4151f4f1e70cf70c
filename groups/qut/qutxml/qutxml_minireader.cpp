#include "qutxml_minireader.h"

#include <algorithm>
#include <array>
#include <charconv>
#include <cstring>

namespace Tarnwell::qutxml {

namespace {

enum CharacterClass : unsigned char { BLANK = 1, EQUALS = 2, SLASH = 4, GREATER = 8, QUESTION_MARK = 16 };

constexpr auto CLASSES = [] {
    std::array<unsigned char, 256> classes{};
    for (const unsigned char blank : {' ', '\t', '\r', '\n'}) classes[blank] = BLANK;
    classes['='] = EQUALS;
    classes['/'] = SLASH;
    classes['>'] = GREATER;
    classes['?'] = QUESTION_MARK;
    return classes;
}();

bool isOf(unsigned char classes, char character) { return CLASSES[static_cast<unsigned char>(character)] & classes; }

char* putUtf8(char* output, unsigned codePoint) {
    if (codePoint > 0x10FFFF) return output;
    if (codePoint < 0x80) {
        *output++ = static_cast<char>(codePoint);
        return output;
    }
    const int numContinuations = codePoint < 0x800 ? 1 : codePoint < 0x10000 ? 2 : 3;
    constexpr unsigned LEADS[] = {0, 0xC0, 0xE0, 0xF0};
    *output++ = static_cast<char>(LEADS[numContinuations] | codePoint >> (6 * numContinuations));
    for (int i = numContinuations; i-- > 0;) *output++ = static_cast<char>(0x80 | (codePoint >> (6 * i) & 0x3F));
    return output;
}

// Writes what the reference at the start of the text stands for, and returns the reference's length: 0 for none.
size_t decodeReference(std::string_view text, char** output) {
    static constexpr std::pair<std::string_view, char> NAMED[] = {
        {"&quot;", '"'}, {"&apos;", '\''}, {"&amp;", '&'}, {"&gt;", '>'}, {"&lt;", '<'}};
    for (const auto& [name, character] : NAMED) {
        if (!text.starts_with(name)) continue;
        *(*output)++ = character;
        return name.size();
    }
    if (!text.starts_with("&#")) return 0;
    const bool isHexadecimal = text.starts_with("&#x");
    unsigned codePoint = 0;
    const char* end = text.data() + text.size();
    const auto [behind, error] =
        std::from_chars(text.data() + (isHexadecimal ? 3 : 2), end, codePoint, isHexadecimal ? 16 : 10);
    if (error == std::errc::result_out_of_range) codePoint = ~0u;
    if (codePoint == 0 || behind == end || *behind != ';') return 0;
    *output = putUtf8(*output, codePoint);
    return behind + 1 - text.data();
}

}  // namespace

int MiniReader::open(std::streambuf* input, std::string_view sourceName) {
    d_document.clear();
    for (std::streamsize size = d_blockSize; size > 0;) {
        const size_t length = d_document.size();
        d_document.resize(length + d_blockSize);
        size = input->sgetn(d_document.data() + length, d_blockSize);
        d_document.resize(length + std::max<std::streamsize>(size, 0));
    }
    return start(sourceName);
}

int MiniReader::open(std::string_view document, std::string_view sourceName) {
    d_document = document;
    return start(sourceName);
}

int MiniReader::start(std::string_view sourceName) {
    d_position = d_countedTo = d_lineStart = d_document.data();
    d_end = d_position + d_document.size();
    d_isTagOpen = d_isRootClosed = d_isElementOver = false;
    d_hasFailed = d_document.empty();
    d_numLines = 0;
    d_sourceName = sourceName;
    d_errorInfo = {};
    d_openElements.clear();
    d_prefixes = {};
    d_nodeType = e_NONE;
    return d_hasFailed ? -1 : 0;
}

int MiniReader::advanceToNextNode() {
    if (d_hasFailed) return -1;
    if (d_errorInfo.severity != ErrorInfo::e_NO_ERROR) d_errorInfo = {};
    leaveNode();
    while (true) {
        if (!d_isTagOpen) {
            if (d_position == d_end) return finishDocument();
            if (*d_position != '<') return parseText();
            ++d_position;
        }
        d_isTagOpen = false;
        if (const int error = parseMarkup()) return error;
        if (d_nodeType != e_NONE) return 0;
    }
}

void MiniReader::leaveNode() {
    if (d_isElementOver) {
        d_prefixes.popPrefixes(d_openElements.back().numDeclarations);
        d_openElements.pop_back();
        d_isRootClosed = d_openElements.empty();
    }
    d_nodeType = e_NONE;
    d_isElementOver = false;
    d_nodeName = d_nodeValue = {};
    d_attributes.clear();
}

int MiniReader::finishDocument() {
    if (!d_openElements.empty()) return fail("No End Element tags for the Element", d_openElements.back().name);
    return d_isRootClosed ? 1 : fail("Root Element not found");
}

int MiniReader::parseText() {
    const char* start = d_position;
    skipBlanks();
    d_nodeType = e_WHITESPACE;
    if (d_position == d_end || *d_position != '<') {
        if (start == d_document.data()) return fail("No root element");
        if (d_position < d_end) {
            d_nodeType = e_TEXT;
            const void* tag = std::memchr(d_position, '<', d_end - d_position);
            if (!tag) {
                d_position = d_end;
                return fail("Text out of root element", "");
            }
            d_position = static_cast<const char*>(tag);
        }
    }
    d_nodeValue = {start, static_cast<size_t>(d_position - start)};
    d_isTagOpen = d_position < d_end;
    d_position += d_isTagOpen;
    if (d_nodeType == e_TEXT) d_nodeValue = decodeReferences(d_nodeValue);
    return 0;
}

int MiniReader::parseMarkup() {
    if (d_position == d_end) return fail("Syntax error - Unexpected End of Data");
    switch (*d_position) {
        case '/':
            ++d_position;
            return parseEndTag();
        case '!':
            ++d_position;
            return parseDeclaration();
        case '?':
            ++d_position;
            return parseProcessingInstruction();
        case ' ':
        case '\t':
        case '\r':
        case '\n':
        case '\v':
        case '\f':
            return fail("Invalid tag character", {d_position, 1});
        default:
            return parseStartTag();
    }
}

int MiniReader::parseStartTag() {
    if (d_isRootClosed) return fail("Only one root element is allowed", {d_position, 1});
    d_nodeType = e_ELEMENT;
    d_nodeName = scan(SLASH | GREATER | BLANK);
    while (true) {
        skipBlanks();
        if (d_position == d_end) return fail("Unexpected end of document, expected >", d_nodeName);
        if (isOf(SLASH | GREATER, *d_position)) break;
        if (parseAttribute() != 0) return -1;
    }
    d_isElementOver = *d_position == '/';
    d_position += d_isElementOver;
    if (d_position == d_end || *d_position != '>') return fail("No '>' for Element", d_nodeName);
    ++d_position;

    int numDeclarations = 0;
    for (const Attribute& attribute : d_attributes) {
        if (attribute.isNamespaceDeclaration()) {
            ++numDeclarations;
        } else {
            checkPrefix(attribute.name, "Prefix is not defined: '");
        }
    }
    checkPrefix(d_nodeName, "Undefined namespace for prefix: '");
    d_openElements.push_back({d_nodeName, numDeclarations});
    return 0;
}

int MiniReader::parseAttribute() {
    const bool isApart = isOf(BLANK, d_position[-1]);
    const std::string_view untilEnd = rest();
    const std::string_view name = scan(EQUALS | GREATER | BLANK);
    if (d_position == d_end) return fail("Invalid Attribute Name", untilEnd);
    if (!isApart) return fail("No space before attribute ", name);
    skipBlanks();
    if (d_position == d_end || *d_position != '=') return fail("No '=' after Attribute Name", name);
    ++d_position;
    skipBlanks();
    if (d_position == d_end || (*d_position != '"' && *d_position != '\'')) {
        return fail("Attribute value must start with ' or \"");
    }
    const char* start = d_position + 1;
    const void* end = std::memchr(start, *d_position, d_end - start);
    if (!end) {
        d_position = d_end;
        return fail("Attribute value must end with ' or \"");
    }
    d_position = static_cast<const char*>(end) + 1;
    const Attribute attribute{name, decodeReferences({start, static_cast<size_t>(d_position - 1 - start)})};
    if (attribute.isNamespaceDeclaration()) {
        d_prefixes.pushPrefix(name == "xmlns" ? std::string_view() : attribute.localName(), attribute.value);
    }
    d_attributes.push_back(attribute);
    return 0;
}

int MiniReader::parseEndTag() {
    d_nodeType = e_END_ELEMENT;
    d_nodeName = scan(GREATER | BLANK);
    if (d_position == d_end) return fail("Unexpected end of document, expected >", d_nodeName);
    skipBlanks();
    if (d_position == d_end || *d_position != '>') return fail("No '>' for Element", d_nodeName);
    ++d_position;
    if (d_openElements.empty()) return fail("no opening tag for closing tag", d_nodeName);
    if (d_nodeName != d_openElements.back().name) return fail("Opening and closing tag mismatch", d_nodeName);
    checkPrefix(d_nodeName, "Undefined namespace for prefix: '");
    d_isElementOver = true;
    return 0;
}

int MiniReader::parseDeclaration() {
    if (rest().starts_with("--")) {
        d_position += 2;
        return parseUntil("-->", e_COMMENT, "No closing tag for comment");
    }
    constexpr std::string_view CDATA = "[CDATA[";
    if (rest().starts_with(CDATA)) {
        d_position += CDATA.size();
        return parseUntil("]]>", e_CDATA, "No closing tag for CDATA");
    }
    for (const std::string_view keyword : {"NOTATION", "ENTITY", "ATTLIST", "ELEMENT", "DOCTYPE"}) {
        if (!rest().starts_with(keyword)) continue;
        const int error = parseUntil(">", e_NONE, "No closing tag for ");
        d_nodeValue = {};
        return error;
    }
    return fail("Unrecognized construst", "");
}

int MiniReader::parseUntil(std::string_view end, NodeType type, std::string_view error) {
    d_nodeType = type;
    d_nodeValue = rest().substr(0, rest().find(end));
    if (d_nodeValue.size() == rest().size()) {
        d_position = d_end;
        return fail(error, d_nodeValue);
    }
    d_position += d_nodeValue.size() + end.size();
    return 0;
}

int MiniReader::parseProcessingInstruction() {
    const bool isAtStart = d_position == d_document.data() + 2;
    const std::string_view untilEnd = rest();
    d_nodeType = e_PROCESSING_INSTRUCTION;
    d_nodeName = scan(QUESTION_MARK | BLANK);
    if (d_position == d_end) return fail("Invalid PI name", untilEnd);
    skipBlanks();
    const std::string_view value = rest();
    d_nodeValue = scan(QUESTION_MARK);
    if (d_position == d_end) return fail("Invalid PI value", value);
    ++d_position;
    if (d_position == d_end || *d_position != '>') return fail("No closing tag for PI", d_nodeName);
    ++d_position;
    if (d_nodeName == "xml") {
        if (!isAtStart) return fail("The XML declaration is unexpected");
        d_nodeType = e_XML_DECLARATION;
    }
    return 0;
}

void MiniReader::skipBlanks() {
    while (d_position < d_end && isOf(BLANK, *d_position)) ++d_position;
}

// Up to the first character of these classes, or to the end.
std::string_view MiniReader::scan(unsigned char stops) {
    const char* start = d_position;
    while (d_position < d_end && !isOf(stops, *d_position)) ++d_position;
    return {start, static_cast<size_t>(d_position - start)};
}

std::string_view MiniReader::decodeReferences(std::string_view text) {
    size_t read = text.find('&');
    if (read == text.npos) return text;
    countLines();  // before line ends move
    char* const begin = d_document.data() + (text.data() - d_document.data());
    char* output = begin + read;
    while (read < text.size()) {
        const size_t length = text[read] == '&' ? decodeReference(text.substr(read), &output) : 0;
        if (length == 0) *output++ = text[read];
        read += std::max<size_t>(length, 1);
    }
    return {begin, static_cast<size_t>(output - begin)};
}

void MiniReader::checkPrefix(std::string_view name, std::string_view message) {
    const size_t colon = name.find(':');
    if (colon == name.npos || !d_prefixes.lookupNamespaceUri(name.substr(0, colon)).empty()) return;
    report(ErrorInfo::e_WARNING, std::string(message).append(name) + "'");
}

std::string_view MiniReader::nodeNamespaceUri() const {
    const size_t colon = d_nodeName.find(':');
    return d_prefixes.lookupNamespaceUri(d_nodeName.substr(0, colon == d_nodeName.npos ? 0 : colon));
}

int MiniReader::lineNumber() {
    countLines();
    return d_numLines + 1;
}

int MiniReader::columnNumber() {
    countLines();
    return static_cast<int>(d_position - d_lineStart) + 1;
}

void MiniReader::countLines() {
    while (const void* end = std::memchr(d_countedTo, '\n', d_position - d_countedTo)) {
        d_countedTo = d_lineStart = static_cast<const char*>(end) + 1;
        ++d_numLines;
    }
    d_countedTo = d_position;
}

void MiniReader::report(ErrorInfo::Severity severity, std::string message) {
    d_errorInfo.setIfMoreSevere({severity, lineNumber(), columnNumber(), d_sourceName, std::move(message)});
}

int MiniReader::fail(std::string_view message) {
    d_hasFailed = true;
    report(ErrorInfo::e_ERROR, std::string(message));
    return -1;
}

int MiniReader::fail(std::string_view message, std::string_view quoted) {
    return fail(std::string(message).append(": '").append(quoted) + "'");
}

}  // namespace Tarnwell::qutxml
