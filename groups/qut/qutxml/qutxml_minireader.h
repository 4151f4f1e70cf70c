// Reads an XML document node by node, without validation:
//
//     MiniReader reader;
//     int result = reader.open("<a b='1'>text</a>", "example.xml");
//     while (result == 0 && (result = reader.advanceToNextNode()) == 0) ... reader.nodeType() ...
//
// It takes more than a strict parser would: any bytes as letters, doubled attributes, undefined references (they stay
// as text), undeclared prefixes (a warning). Document types are skipped up to their first ">". It has no options, and
// never calls the resolver.
#pragma once

#include <algorithm>
#include <streambuf>
#include <string>
#include <string_view>

#include "qutxml_reader.h"

namespace Tarnwell::qutxml {

class MiniReader final : public Reader {
public:
    static constexpr int DEFAULT_BLOCK_SIZE = 8192;

    explicit MiniReader(int blockSize = DEFAULT_BLOCK_SIZE) : d_blockSize(std::max(blockSize, 1)) {}

    // Both take a copy of the whole document.
    [[nodiscard]] int open(std::streambuf* input, std::string_view url, std::string_view encoding = {}) override;
    [[nodiscard]] int open(std::string_view document, std::string_view url, std::string_view encoding = {}) override;
    void close() override { d_state = State::CLOSED; }
    bool isOpen() const override { return d_state != State::CLOSED; }

    [[nodiscard]] int advanceToNextNode() override;
    int lineNumber() const override;
    int columnNumber() const override;

    // From a start tag to its end tag; an empty element is its own end. -1 at other nodes. The raw form looks only at
    // comments, CDATA and the tags of the same name, the bare form only at those of them without attributes; both give
    // -2 where the document ends first.
    [[nodiscard]] int skipToEndOfElement();
    [[nodiscard]] int skipToEndOfElementRaw() { return skipUnparsed(false); }
    [[nodiscard]] int skipToEndOfElementBare() { return skipUnparsed(true); }

private:
    enum class State { CLOSED, READING, FAILED };

    int start(std::string_view url, std::string_view encoding);
    void leaveNode();
    int parseText();
    int parseMarkup();
    int parseStartTag();
    int parseAttributes();
    int parseAttribute(bool isApart);
    int parseEndTag();
    int parseDeclaration();
    int parseProcessingInstruction();
    int parseUntil(std::string_view end, NodeType type, std::string_view error);
    int finishDocument();
    int skipUnparsed(bool isBare);

    // Each of these moves on.
    char take() { return d_position < d_end ? *d_position++ : '\0'; }
    bool skip(std::string_view text);     // where it follows
    bool skipPast(std::string_view end);  // or to the end of the document
    void skipBlanks();
    std::string_view scan(unsigned char stops);
    std::string_view scanTo(char stop);

    std::string_view rest() const { return {d_position, static_cast<size_t>(d_end - d_position)}; }
    std::string_view decodeReferences(std::string_view text);
    int checkPrefix(std::string_view name, std::string_view message);
    void countLines() const;

    void report(ErrorInfo::Severity severity, std::string message);
    [[gnu::cold]] int fail(std::string_view message);
    [[gnu::cold]] int fail(std::string_view message, std::string_view quoted);

    int d_blockSize;
    State d_state = State::CLOSED;
    std::string d_document;  // its references are decoded in place
    const char* d_position = d_document.data();
    const char* d_end = d_position;
    bool d_isTagOpen{};     // a "<" has been read, and not what follows it
    bool d_isRootClosed{};  // only comments and the like may follow

    mutable const char* d_countedTo = d_position;  // lines are counted when somebody asks
    mutable const char* d_lineStart = d_position;
    mutable int d_numLines{};
};

}  // namespace Tarnwell::qutxml
