// What a reader of XML documents tells of the node at which it stands. Going from node to node is a parser's business:
// see MiniReader.
#pragma once

#include <functional>
#include <iosfwd>
#include <memory>
#include <span>
#include <string>
#include <string_view>
#include <vector>

#include "qutxml_elementattribute.h"
#include "qutxml_errorinfo.h"
#include "qutxml_prefixstack.h"

namespace Tarnwell::qutxml {

class Reader {
public:
    enum NodeType : int {
        NODE_TYPE_NONE,
        NODE_TYPE_ELEMENT,  // a start tag, or an empty element's only tag
        NODE_TYPE_TEXT,
        NODE_TYPE_CDATA,
        NODE_TYPE_ENTITY_REFERENCE,
        NODE_TYPE_ENTITY,
        NODE_TYPE_PROCESSING_INSTRUCTION,
        NODE_TYPE_COMMENT,
        NODE_TYPE_DOCUMENT,
        NODE_TYPE_DOCUMENT_TYPE,
        NODE_TYPE_DOCUMENT_FRAGMENT,
        NODE_TYPE_NOTATION,
        NODE_TYPE_WHITESPACE,  // between tags
        NODE_TYPE_SIGNIFICANT_WHITESPACE,
        NODE_TYPE_END_ELEMENT,
        NODE_TYPE_END_ENTITY,
        NODE_TYPE_XML_DECLARATION
    };
    static std::string_view nodeTypeName(NodeType type);

    // For a parser that fetches external entities: their text, or null.
    using Resolver = std::function<std::unique_ptr<std::streambuf>(std::string_view location)>;

    Reader() = default;
    Reader(const Reader&) = delete;
    Reader& operator=(const Reader&) = delete;
    virtual ~Reader() = default;

    // With a caller's stack, which holds the prefixes that are declared outside the document, an undeclared prefix is
    // an error; with the reader's own (null) a warning. To be set while the reader is closed.
    void setPrefixStack(PrefixStack* prefixes) { d_prefixes = prefixes ? prefixes : &d_ownPrefixes; }
    PrefixStack* prefixStack() const { return d_prefixes == &d_ownPrefixes ? nullptr : d_prefixes; }

    // What these two mean is the parser's business.
    void setResolver(Resolver resolver) { d_resolver = std::move(resolver); }
    const Resolver& resolver() const { return d_resolver; }
    void setOptions(unsigned options) { d_options = options; }
    unsigned options() const { return d_options; }

    // -1 where the reader is open already, and where there is nothing to read. The URL names the document in errors.
    [[nodiscard]] virtual int open(std::streambuf* input, std::string_view url, std::string_view encoding = {}) = 0;
    [[nodiscard]] virtual int open(std::string_view document, std::string_view url, std::string_view encoding = {}) = 0;
    [[nodiscard]] int openFile(const std::string& fileName, std::string_view encoding = {});
    virtual void close() = 0;
    virtual bool isOpen() const = 0;
    const std::string& documentEncoding() const { return d_encoding; }
    const std::string& nodeBaseUri() const { return d_url; }

    // 0: there is a node; 1: the document has ended; -1: errorInfo() says what is wrong, and nothing more can be read.
    // Also after a 0 errorInfo() may hold a warning.
    [[nodiscard]] virtual int advanceToNextNode() = 0;
    const ErrorInfo& errorInfo() const { return d_errorInfo; }

    // The place behind what has been read.
    virtual int lineNumber() const = 0;
    virtual int columnNumber() const = 0;

    // Of the current node; texts that it doesn't have are null. Names and values are valid until the next open().
    NodeType nodeType() const { return d_nodeType; }
    std::string_view nodeName() const { return d_nodeName; }  // of elements and processing instructions
    std::string_view nodeLocalName() const { return isTag() ? localNameOf(d_nodeName) : std::string_view(); }
    std::string_view nodePrefix() const;
    int nodeNamespaceId() const;
    std::string_view nodeNamespaceUri() const { return d_prefixes->lookupNamespaceUri(nodeNamespaceId()); }
    bool nodeHasValue() const { return d_nodeType != NODE_TYPE_NONE && !isTag(); }
    std::string_view nodeValue() const { return d_nodeValue; }
    int nodeDepth() const { return static_cast<int>(d_openElements.size()) + nodeHasValue(); }  // 1 for the root's tags
    bool isEmptyElement() const { return d_nodeType == NODE_TYPE_ELEMENT && d_isElementOver; }

    std::span<const ElementAttribute> attributes() const { return d_attributes; }
    int numAttributes() const { return static_cast<int>(d_attributes.size()); }

    // The first attribute that fits; 1 where there is none.
    [[nodiscard]] int lookupAttribute(ElementAttribute* result, int index) const;
    [[nodiscard]] int lookupAttribute(ElementAttribute* result, std::string_view qualifiedName) const;
    [[nodiscard]] int lookupAttribute(ElementAttribute* result, std::string_view localName,
                                      std::string_view namespaceUri) const;
    [[nodiscard]] int lookupAttribute(ElementAttribute* result, std::string_view localName, int namespaceId) const;

    // A line for the node, and one for each attribute.
    void printNode(std::ostream& stream) const;

protected:
    struct OpenElement {
        std::string_view name;
        int numDeclarations;
    };

    void startDocument(std::string_view url, std::string_view encoding);
    void resetNode() {
        d_nodeType = NODE_TYPE_NONE;
        d_isElementOver = false;
        d_nodeName = d_nodeValue = {};
        d_attributes.clear();
    }

    NodeType d_nodeType = NODE_TYPE_NONE;
    bool d_isElementOver{};  // the node is its element's end
    std::string_view d_nodeName;
    std::string_view d_nodeValue;
    std::vector<ElementAttribute> d_attributes;
    std::vector<OpenElement> d_openElements;  // the current one included, also at its end
    PrefixStack* d_prefixes = &d_ownPrefixes;
    ErrorInfo d_errorInfo;

private:
    bool isTag() const { return d_nodeType == NODE_TYPE_ELEMENT || d_nodeType == NODE_TYPE_END_ELEMENT; }

    NamespaceRegistry d_ownRegistry;
    PrefixStack d_ownPrefixes{&d_ownRegistry};
    std::string d_url;
    std::string d_encoding;
    Resolver d_resolver;
    unsigned d_options{};
};

}  // namespace Tarnwell::qutxml
