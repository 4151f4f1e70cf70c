// Reads an XML document node by node, without validation:
//
//     MiniReader reader;
//     int result = reader.open("<a b='1'>text</a>", "example.xml");
//     while (result == 0 && (result = reader.advanceToNextNode()) == 0) ... reader.nodeType() ...
//
// It takes more than a strict parser would: any bytes as letters, doubled attributes, undefined references (they stay
// as text), undeclared prefixes (a warning). Document types are skipped up to their first ">".
#pragma once

#include <streambuf>
#include <string>
#include <string_view>
#include <vector>

#include "qutxml_errorinfo.h"
#include "qutxml_prefixstack.h"

namespace Tarnwell::qutxml {

class MiniReader {
public:
    enum NodeType {
        e_NONE,
        e_ELEMENT,  // a start tag, or an empty element's only tag
        e_TEXT,
        e_CDATA,
        e_PROCESSING_INSTRUCTION,
        e_COMMENT,
        e_WHITESPACE,  // between tags
        e_END_ELEMENT,
        e_XML_DECLARATION
    };

    struct Attribute {
        std::string_view name;
        std::string_view value;

        std::string_view localName() const { return MiniReader::localName(name); }
        bool isNamespaceDeclaration() const { return name == "xmlns" || name.starts_with("xmlns:"); }
    };

    static constexpr int DEFAULT_BLOCK_SIZE = 8192;

    explicit MiniReader(int blockSize = DEFAULT_BLOCK_SIZE) : d_blockSize(blockSize) {}
    MiniReader(const MiniReader&) = delete;
    MiniReader& operator=(const MiniReader&) = delete;

    // Takes all that the stream buffer holds. -1 if that is nothing.
    [[nodiscard]] int open(std::streambuf* input, std::string_view sourceName);
    [[nodiscard]] int open(std::string_view document, std::string_view sourceName);

    // 0: there is a node; 1: the document has ended; -1: errorInfo() says what is wrong, and nothing more can be read.
    // Also after a 0 errorInfo() may hold a warning.
    [[nodiscard]] int advanceToNextNode();
    const ErrorInfo& errorInfo() const { return d_errorInfo; }

    // The place behind what has been read.
    int lineNumber();
    int columnNumber();

    // Of the current node. The texts are valid until the reader is opened again.
    NodeType nodeType() const { return d_nodeType; }
    std::string_view nodeName() const { return d_nodeName; }  // of elements and processing instructions
    std::string_view nodeLocalName() const { return localName(d_nodeName); }
    std::string_view nodeNamespaceUri() const;
    std::string_view nodeValue() const { return d_nodeValue; }
    const std::vector<Attribute>& attributes() const { return d_attributes; }
    bool isEmptyElement() const { return d_nodeType == e_ELEMENT && d_isElementOver; }

private:
    struct OpenElement {
        std::string_view name;
        int numDeclarations;
    };

    static std::string_view localName(std::string_view name) { return name.substr(name.find(':') + 1); }

    int start(std::string_view sourceName);
    void leaveNode();
    int parseText();
    int parseMarkup();
    int parseStartTag();
    int parseAttribute();
    int parseEndTag();
    int parseDeclaration();
    int parseProcessingInstruction();
    int parseUntil(std::string_view end, NodeType type, std::string_view error);
    int finishDocument();

    void skipBlanks();
    std::string_view scan(unsigned char stops);
    std::string_view rest() const { return {d_position, static_cast<size_t>(d_end - d_position)}; }
    std::string_view decodeReferences(std::string_view text);
    void checkPrefix(std::string_view name, std::string_view message);
    void countLines();

    void report(ErrorInfo::Severity severity, std::string message);
    [[gnu::cold]] int fail(std::string_view message);
    [[gnu::cold]] int fail(std::string_view message, std::string_view quoted);

    int d_blockSize;
    std::string d_document;  // its references are decoded in place
    const char* d_position{};
    const char* d_end{};
    bool d_isTagOpen{};     // a "<" has been read, and not what follows it
    bool d_isRootClosed{};  // only comments and the like may follow
    bool d_hasFailed = true;

    const char* d_countedTo{};  // lines are counted when somebody asks
    const char* d_lineStart{};
    int d_numLines{};

    std::string d_sourceName;
    ErrorInfo d_errorInfo;
    std::vector<OpenElement> d_openElements;  // the current one included, also at its end
    PrefixStack d_prefixes;

    NodeType d_nodeType = e_NONE;
    bool d_isElementOver{};  // the node is its element's end
    std::string_view d_nodeName;
    std::string_view d_nodeValue;
    std::vector<Attribute> d_attributes;
};

}  // namespace Tarnwell::qutxml
