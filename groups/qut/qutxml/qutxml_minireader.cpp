/*
 * Cuts a document that is held whole in memory into nodes, one for each successful call of
 * advanceToNextNode(). Such a call first drops what belongs to the previous node, then lets the
 * next character choose a parser for text or markup. The parsers share one position that only
 * moves forward, and give names and values as views into the document. Open elements and their
 * prefixes are stacked until the reader moves on from the end of the element. After an error
 * nothing more is read until the reader is closed and opened again.
 */
#include "qutxml_minireader.h"

#include <algorithm>
#include <array>
#include <cstdlib>
#include <cstring>

#include "qenb_stringutil.h"

namespace Tarnwell::qutxml {

namespace {

// Each class is a bit of its own, so one table lookup tests a character against several classes,
// as in SLASH | GREATER | BLANK.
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

// The cast keeps the index within 0 to 255 where char is signed and the byte is above 0x7F.
bool isOf(unsigned char classes, char character) { return CLASSES[static_cast<unsigned char>(character)] & classes; }

// 0xE9 needs one continuation byte: the lead is 0xC0 | 3 = 0xC3, the other 0x80 | 0x29 = 0xA9. A
// number beyond the last Unicode code point writes nothing, so its reference vanishes from the
// text.
char* putUtf8(char* output, unsigned long long codePoint) {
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

// Writes what the reference at the start of the text stands for, and returns the reference's length: 0 for none. A
// quote or "<" must follow the text, so that no number runs beyond it.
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
    char* behind = nullptr;
    const auto codePoint = std::strtoull(text.data() + (isHexadecimal ? 3 : 2), &behind, isHexadecimal ? 16 : 10);
    // The number is 0 for "&#0;" and also where no digits are found, as in "&#X41;" with its
    // capital X. One too large for the type comes back as the type's maximum, which putUtf8()
    // drops.
    if (codePoint == 0 || *behind != ';') return 0;
    *output = putUtf8(*output, codePoint);
    return behind + 1 - text.data();
}

}  // namespace

int MiniReader::open(std::streambuf* input, std::string_view url, std::string_view encoding) {
    if (isOpen() || !input) return -1;
    d_document.clear();
    // The size starts above 0 just to enter the loop. A short read is kept and followed by
    // another, until nothing more comes.
    for (std::streamsize size = d_blockSize; size > 0;) {
        const size_t length = d_document.size();
        d_document.resize(length + d_blockSize);
        size = input->sgetn(d_document.data() + length, d_blockSize);
        d_document.resize(length + std::max<std::streamsize>(size, 0));
    }
    return start(url, encoding);
}

int MiniReader::open(std::string_view document, std::string_view url, std::string_view encoding) {
    if (isOpen()) return -1;
    d_document = document;
    return start(url, encoding);
}

int MiniReader::start(std::string_view url, std::string_view encoding) {
    startDocument(url, encoding);
    // Set only now that the document has its final length, since growing it could move its bytes.
    // From here on it must stay in place, as names and values point into it.
    d_position = d_countedTo = d_lineStart = d_document.data();
    d_end = d_position + d_document.size();
    d_isTagOpen = d_isRootClosed = false;
    d_numLines = 0;
    if (d_document.empty()) return -1;
    d_state = State::READING;
    return 0;
}

int MiniReader::advanceToNextNode() {
    if (d_state != State::READING) return -1;
    // A warning belongs to one node, so it goes before the next is read.
    if (d_errorInfo.severity != ErrorInfo::e_NO_ERROR) d_errorInfo.clear();
    leaveNode();
    while (true) {
        if (!d_isTagOpen) {
            if (d_position == d_end) return finishDocument();
            if (*d_position != '<') return parseText();
            ++d_position;
        }
        d_isTagOpen = false;
        if (const int error = parseMarkup()) return error;
        // Declarations such as DOCTYPE have no node type, so the loop goes on behind them.
        if (d_nodeType != NODE_TYPE_NONE) return 0;
    }
}

// While the end of an element is the current node, its name and prefixes must still resolve. So
// they are popped here, when the reader moves on, and not when the end tag is parsed.
void MiniReader::leaveNode() {
    if (d_isElementOver) {
        if (const int count = d_openElements.back().numDeclarations) d_prefixes->popPrefixes(count);
        d_openElements.pop_back();
        d_isRootClosed = d_openElements.empty();
    }
    resetNode();
}

int MiniReader::finishDocument() {
    if (!d_openElements.empty()) return fail("No End Element tags for the Element", d_openElements.back().name);
    return d_isRootClosed ? 1 : fail("Root Element not found");
}

// Blanks up to the next "<" or the end make a whitespace node. Anything else makes a text, which
// includes its leading blanks.
int MiniReader::parseText() {
    const char* start = d_position;
    skipBlanks();
    d_nodeType = NODE_TYPE_WHITESPACE;
    if (d_position == d_end || *d_position != '<') {
        if (start == d_document.data()) return fail("No root element");
        if (d_position < d_end) {
            d_nodeType = NODE_TYPE_TEXT;
            scanTo('<');
            if (d_position == d_end) return fail("Text out of root element", "");
        }
    }
    d_nodeValue = {start, static_cast<size_t>(d_position - start)};
    // The "<" is taken along with the text, and this flag tells the next call so. The position has
    // to be behind the text before references are decoded, because decodeReferences() counts the
    // lines up to it first.
    d_isTagOpen = d_position < d_end;
    d_position += d_isTagOpen;
    if (d_nodeType == NODE_TYPE_TEXT) d_nodeValue = decodeReferences(d_nodeValue);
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
    d_nodeType = NODE_TYPE_ELEMENT;
    d_nodeName = scan(SLASH | GREATER | BLANK);
    // Pushed before the attributes are parsed, because parseAttribute() counts the element's
    // declarations in this entry.
    d_openElements.push_back({d_nodeName, 0});
    if (d_position == d_end) return fail("Unexpected end of document, expected >", d_nodeName);
    if (isOf(BLANK, *d_position) && parseAttributes() != 0) return -1;
    d_isElementOver = *d_position == '/';
    d_position += d_isElementOver;
    if (take() != '>') return fail("No '>' for Element", d_nodeName);
    // Checked last, since the tag may declare the prefix of its own name, as "<p:a xmlns:p='u'>"
    // does.
    return checkPrefix(d_nodeName, "Undefined namespace for prefix: '");
}

// Up to the "/" or ">".
int MiniReader::parseAttributes() {
    while (true) {
        // This character is a blank only if the next attribute is set apart from what stands
        // before it. In "<a b='1'c='2'>" it is the "c", which is an error.
        const char* const behindPrevious = d_position;
        skipBlanks();
        if (d_position == d_end) return fail("Unexpected end of document, expected >", d_nodeName);
        if (isOf(SLASH | GREATER, *d_position)) break;
        if (parseAttribute(qenb::StringUtil::isSpace(*behindPrevious)) != 0) return -1;
    }
    // A declaration holds for the attributes before it too.
    for (const ElementAttribute& attribute : d_attributes) {
        if (attribute.flags() != ElementAttribute::e_NONE) continue;
        if (checkPrefix(attribute.qualifiedName(), "Prefix is not defined: '") != 0) return -1;
    }
    return 0;
}

int MiniReader::parseAttribute(bool isApart) {
    const std::string_view name = scan(EQUALS | GREATER | BLANK);
    if (d_position == d_end) return fail("Invalid Attribute Name", name);
    if (!isApart) return fail("No space before attribute ", name);
    skipBlanks();
    if (take() != '=') return fail("No '=' after Attribute Name", name);
    skipBlanks();
    const char quote = take();
    if (quote != '"' && quote != '\'') return fail("Attribute value must start with ' or \"");
    const std::string_view value = scanTo(quote);
    // At the end of the document take() gives a null character, which differs from the quote, so
    // an unclosed value fails here.
    if (take() != quote) return fail("Attribute value must end with ' or \"");

    const ElementAttribute& attribute = d_attributes.emplace_back(d_prefixes, name, decodeReferences(value));
    if (attribute.flags() == ElementAttribute::e_IS_NAMESPACE_DECLARATION) {
        d_prefixes->pushPrefix(attribute.localName(), attribute.value());
        ++d_openElements.back().numDeclarations;
    }
    return 0;
}

int MiniReader::parseEndTag() {
    d_nodeType = NODE_TYPE_END_ELEMENT;
    d_nodeName = scan(GREATER | BLANK);
    if (d_position == d_end) return fail("Unexpected end of document, expected >", d_nodeName);
    skipBlanks();
    if (take() != '>') return fail("No '>' for Element", d_nodeName);
    if (d_openElements.empty()) return fail("no opening tag for closing tag", d_nodeName);
    if (d_nodeName != d_openElements.back().name) return fail("Opening and closing tag mismatch", d_nodeName);
    d_isElementOver = true;
    return checkPrefix(d_nodeName, "Undefined namespace for prefix: '");
}

int MiniReader::parseDeclaration() {
    if (skip("--")) return parseUntil("-->", NODE_TYPE_COMMENT, "No closing tag for comment");
    if (skip("[CDATA[")) return parseUntil("]]>", NODE_TYPE_CDATA, "No closing tag for CDATA");
    for (const std::string_view keyword : {"NOTATION", "ENTITY", "ATTLIST", "ELEMENT", "DOCTYPE"}) {
        if (!rest().starts_with(keyword)) continue;
        const int error = parseUntil(">", NODE_TYPE_NONE, "No closing tag for ");
        d_nodeValue = {};
        return error;
    }
    return fail("Unrecognized construst", "");
}

int MiniReader::parseUntil(std::string_view end, NodeType type, std::string_view error) {
    d_nodeType = type;
    d_nodeValue = rest();
    if (!skipPast(end)) return fail(error, d_nodeValue);
    // What was left before, less the end mark and what is left now: "c--> <a/>" has 9 bytes, 3 + 5
    // of them go, and "c" remains.
    d_nodeValue.remove_suffix(end.size() + rest().size());
    return 0;
}

int MiniReader::parseProcessingInstruction() {
    // Just the "<?" has been read by now, so even a single blank before it makes this false.
    const bool isAtStart = d_position == d_document.data() + 2;
    d_nodeType = NODE_TYPE_PROCESSING_INSTRUCTION;
    d_nodeName = scan(QUESTION_MARK | BLANK);
    if (d_position == d_end) return fail("Invalid PI name", d_nodeName);
    skipBlanks();
    std::string_view value = rest();
    if (!skipPast("?>")) {
        return value.find('?') == value.npos ? fail("Invalid PI value", value)
                                             : fail("No closing tag for PI", d_nodeName);
    }
    value.remove_suffix(2 + rest().size());
    if (!value.empty()) d_nodeValue = value;
    if (d_nodeName == "xml") {
        if (!isAtStart) return fail("The XML declaration is unexpected");
        d_nodeType = NODE_TYPE_XML_DECLARATION;
    }
    return 0;
}

int MiniReader::skipToEndOfElement() {
    if (d_state != State::READING || d_nodeType != NODE_TYPE_ELEMENT) return -1;
    for (const int depth = nodeDepth(); !d_isElementOver || nodeDepth() > depth;) {
        if (const int result = advanceToNextNode()) return result;
    }
    return 0;
}

// Counts the depth by tags of the element's own name: "<a><b><a></a></b></a>" gives 1, 2, 1, 0,
// and "b" is passed over. Inner elements and prefixes are never pushed, so the stacks still fit
// when the last end tag is reported.
int MiniReader::skipUnparsed(bool isBare) {
    if (d_state != State::READING || d_nodeType != NODE_TYPE_ELEMENT) return -1;
    if (d_isElementOver) return 0;
    resetNode();
    const std::string_view name = d_openElements.back().name;
    for (int depth = 1; depth > 0;) {
        if (!skipPast("<")) return -2;
        if (!isBare && skip("!--")) {
            if (!skipPast("-->")) return fail("Unclosed comment.");
        } else if (!isBare && skip("![CDATA[")) {
            if (!skipPast("]]>")) return fail("Unclosed CDATA.");
        } else if (const bool isEndTag = skip("/"); scan(SLASH | GREATER | BLANK) == name) {
            skipBlanks();
            // In the raw form the byte before the ">" shows an empty element, such as "<a
            // b='1'/>", which leaves the depth as it is. In the bare form the "/" already keeps
            // skip() from matching.
            const bool counts = isBare ? skip(">") : skipPast(">") && d_position[-2] != '/';
            if (counts) depth += isEndTag ? -1 : 1;
        }
    }
    d_nodeType = NODE_TYPE_END_ELEMENT;
    d_nodeName = name;
    // As behind a parsed end tag, the next call pops the element and its prefixes.
    d_isElementOver = true;
    return 0;
}

bool MiniReader::skip(std::string_view text) {
    if (!rest().starts_with(text)) return false;
    d_position += text.size();
    return true;
}

bool MiniReader::skipPast(std::string_view end) {
    // Without an end mark find() gives npos, and the minimum turns that into the end of the
    // document, where skip() fails.
    d_position += std::min(rest().find(end), rest().size());
    return skip(end);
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

std::string_view MiniReader::scanTo(char stop) {
    const std::string_view text = rest().substr(0, rest().find(stop));
    d_position += text.size();
    return text;
}

// Works in place, because a reference is longer than what it stands for: "&lt;b" shrinks from 5
// bytes to 2, so writing never overtakes reading. Decoded text isn't looked at again, so
// "&amp;amp;" becomes "&amp;" and no more.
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

int MiniReader::checkPrefix(std::string_view name, std::string_view message) {
    const std::string_view prefix = prefixOf(name);
    if (prefix.empty() || d_prefixes->lookupNamespaceId(prefix) != NamespaceRegistry::e_NO_NAMESPACE) return 0;
    const std::string text = std::string(message).append(name) + "'";
    // With a caller's stack an undeclared prefix ends the reading. Without one it is a warning,
    // and the node is still given.
    if (prefixStack()) return fail(text);
    report(ErrorInfo::e_WARNING, text);
    return 0;
}

int MiniReader::lineNumber() const {
    countLines();
    return d_numLines + 1;
}

int MiniReader::columnNumber() const {
    countLines();
    return static_cast<int>(d_position - d_lineStart) + 1;
}

// Goes on from where the last count stopped, so asking at every node doesn't count the document
// again. The position must never move back, or the length for memchr() would be negative.
void MiniReader::countLines() const {
    while (const void* end = std::memchr(d_countedTo, '\n', d_position - d_countedTo)) {
        d_countedTo = d_lineStart = static_cast<const char*>(end) + 1;
        ++d_numLines;
    }
    d_countedTo = d_position;
}

void MiniReader::report(ErrorInfo::Severity severity, std::string message) {
    d_errorInfo.setIfMoreSevere({severity, lineNumber(), columnNumber(), nodeBaseUri(), std::move(message)});
}

int MiniReader::fail(std::string_view message) {
    // The reader still counts as open in this state, so open() refuses until close() has been
    // called.
    d_state = State::FAILED;
    report(ErrorInfo::e_ERROR, std::string(message));
    return -1;
}

int MiniReader::fail(std::string_view message, std::string_view quoted) {
    return fail(std::string(message).append(": '").append(quoted) + "'");
}

}  // namespace Tarnwell::qutxml
