/*
 * Answers questions about the current node from the fields that a derived parser fills in and
 * startDocument() empties. The node's name is kept whole: its prefix and namespace are looked up
 * in the prefix stack on each call, so the answers hold only while the declarations are on it.
 * Attributes are searched in their order.
 */
#include "qutxml_reader.h"

#include <algorithm>
#include <fstream>
#include <sstream>

namespace Tarnwell::qutxml {
namespace {

template <class Fits>
int copyFirst(ElementAttribute* result, std::span<const ElementAttribute> attributes, Fits fits) {
    const auto found = std::ranges::find_if(attributes, fits);
    // Where nothing fits, the result stays as it was.
    if (found == attributes.end()) return 1;
    *result = *found;
    return 0;
}

}  // namespace

std::string_view Reader::nodeTypeName(NodeType type) {
    // In the order of NodeType, whose values are the indices: 14 is NODE_TYPE_END_ELEMENT.
    static constexpr std::string_view NAMES[] = {"NODE_TYPE_NONE",
                                                 "NODE_TYPE_ELEMENT",
                                                 "NODE_TYPE_TEXT",
                                                 "NODE_TYPE_CDATA",
                                                 "NODE_TYPE_ENTITY_REFERENCE",
                                                 "NODE_TYPE_ENTITY",
                                                 "NODE_TYPE_PROCESSING_INSTRUCTION",
                                                 "NODE_TYPE_COMMENT",
                                                 "NODE_TYPE_DOCUMENT",
                                                 "NODE_TYPE_DOCUMENT_TYPE",
                                                 "NODE_TYPE_DOCUMENT_FRAGMENT",
                                                 "NODE_TYPE_NOTATION",
                                                 "NODE_TYPE_WHITESPACE",
                                                 "NODE_TYPE_SIGNIFICANT_WHITESPACE",
                                                 "NODE_TYPE_END_ELEMENT",
                                                 "NODE_TYPE_END_ENTITY",
                                                 "NODE_TYPE_XML_DECLARATION"};
    // An int cast to NodeType may lie outside the names, such as -1 or 17.
    return type >= 0 && type < std::ssize(NAMES) ? NAMES[type] : "(* UNKNOWN NODE TYPE *)";
}

int Reader::openFile(const std::string& fileName, std::string_view encoding) {
    std::ostringstream document;  // takes an error of reading, such as a directory's, without throwing
    // Inserting a buffer fails where it yields no character, so an empty file ends in -1 just as a
    // missing one does.
    if (!(document << std::ifstream(fileName, std::ios::binary).rdbuf())) return -1;
    // The view ends with this function's stream, so open() has to copy what later nodes refer to.
    return open(document.view(), fileName, encoding);
}

void Reader::startDocument(std::string_view url, std::string_view encoding) {
    resetNode();
    d_openElements.clear();
    d_errorInfo.clear();
    // Only the reader's own stack and registry start afresh, with numbers from 0 again; a caller's
    // stack keeps its prefixes.
    d_ownPrefixes.reset();
    d_ownRegistry.reset();
    d_url = url;
    d_encoding = encoding;
}

std::string_view Reader::nodePrefix() const {
    const std::string_view prefix = prefixOf(d_nodeName);
    // Without the test for an empty prefix, a declared default namespace would give an empty text
    // that isn't null.
    return isTag() && !prefix.empty() ? d_prefixes->lookupNamespacePrefix(prefix) : std::string_view();
}

int Reader::nodeNamespaceId() const {
    // Here an empty prefix is looked up too, and gives the default namespace if one is declared.
    return isTag() ? d_prefixes->lookupNamespaceId(prefixOf(d_nodeName)) : NamespaceRegistry::e_NO_NAMESPACE;
}

int Reader::lookupAttribute(ElementAttribute* result, int index) const {
    if (index < 0 || index >= numAttributes()) return 1;
    *result = d_attributes[index];
    return 0;
}

int Reader::lookupAttribute(ElementAttribute* result, std::string_view qualifiedName) const {
    return copyFirst(result, d_attributes, [&](auto& attribute) { return attribute.qualifiedName() == qualifiedName; });
}

int Reader::lookupAttribute(ElementAttribute* result, std::string_view localName, std::string_view namespaceUri) const {
    return copyFirst(result, d_attributes, [&](auto& attribute) {
        return attribute.localName() == localName && attribute.namespaceUri() == namespaceUri;
    });
}

int Reader::lookupAttribute(ElementAttribute* result, std::string_view localName, int namespaceId) const {
    // Registered numbers differ between registries, so the id must come from the one that numbered
    // the attributes.
    return copyFirst(result, d_attributes, [&](auto& attribute) {
        return attribute.localName() == localName && attribute.namespaceId() == namespaceId;
    });
}

void Reader::printNode(std::ostream& stream) const {
    // Tells a text that the node doesn't have from an empty one.
    const auto shown = [](std::string_view text) { return text.data() ? text : "(null)"; };
    const std::string indentation(2 * nodeDepth(), ' ');
    const std::string_view type = nodeTypeName(d_nodeType);
    // to_string() keeps the stream's locale and number base out of the positions.
    stream << indentation << "Node pos=" << std::to_string(lineNumber()) << ':' << std::to_string(columnNumber())
           << " type=" << type << '(' << type << ") empty=" << isEmptyElement() << " hasValue=" << nodeHasValue()
           << " name=" << shown(d_nodeName) << " value=" << shown(d_nodeValue)
           << " uri=" << (isTag() ? nodeNamespaceUri() : shown({})) << '\n';
    for (const ElementAttribute& attribute : d_attributes) {
        stream << indentation << "  ATTRIBUTE  " << attribute.qualifiedName() << '=' << attribute.value()
               << " uri=" << attribute.namespaceUri() << '\n';
    }
}

}  // namespace Tarnwell::qutxml
