#include "qutxml_minireader.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <sstream>

using namespace Tarnwell::qutxml;

namespace {

std::string describeNode(MiniReader& reader) {
    std::ostringstream text;
    switch (reader.nodeType()) {
        case MiniReader::e_ELEMENT:
            text << '<' << reader.nodeName();
            for (const MiniReader::Attribute& attribute : reader.attributes()) {
                text << ' ' << attribute.name << '=' << attribute.value;
            }
            text << (reader.isEmptyElement() ? "/>" : ">");
            break;
        case MiniReader::e_END_ELEMENT:
            text << "</" << reader.nodeName() << '>';
            break;
        case MiniReader::e_TEXT:
            text << '\'' << reader.nodeValue() << '\'';
            break;
        case MiniReader::e_WHITESPACE:
            text << '_';
            break;
        case MiniReader::e_CDATA:
            text << "C'" << reader.nodeValue() << '\'';
            break;
        case MiniReader::e_COMMENT:
            text << "#'" << reader.nodeValue() << '\'';
            break;
        default:
            text << '?' << reader.nodeName() << ':' << reader.nodeValue() << '?';
    }
    return text.str();
}

// The nodes, then the error if there is one.
std::string readAll(MiniReader& reader, int openResult) {
    if (openResult != 0) return "not opened";
    std::string nodes;
    int result = 0;
    while ((result = reader.advanceToNextNode()) == 0) {
        nodes += describeNode(reader);
        if (reader.errorInfo().severity != ErrorInfo::e_NO_ERROR) nodes += "!" + reader.errorInfo().message;
    }
    EXPECT_EQ(reader.advanceToNextNode(), result);
    return result == 1 ? nodes : nodes + " " + reader.errorInfo().message;
}

std::string read(std::string_view document) {
    MiniReader inPieces(1), reader;
    std::stringbuf buffer{std::string(document)};
    const std::string nodes = readAll(reader, reader.open(document, "test"));
    EXPECT_EQ(readAll(inPieces, inPieces.open(&buffer, "test")), nodes);
    return nodes;
}

TEST(MiniReader, CutsDocumentsIntoNodes) {
    const struct {
        std::string_view document;
        std::string_view nodes;
    } CASES[] = {
        {"<a/>", "<a/>"},
        {"<?xml version='1.0' ?>\n<a></a>\n", "?xml:version='1.0' ?_<a></a>_"},
        {"<!DOCTYPE a><?go?><!-- -- --><a b = \"'1'\" c='\"'\n/>", "?go:?#' -- '<a b='1' c=\"/>"},
        {"<a> t <b>x</b > <!--c-->y<![CDATA[<&lt;]]]></a>", "<a>' t '<b>'x'</b>_#'c''y'C'<&lt;]'</a>"},
        {"<a b='&lt;&#65;&#x42;&#233;&nbsp;&#0;&#x110000;&#x20AC;&#x1F600;&quot;&apos;&amp;amp;&gt;&'/>",
         "<a b=<AB\u00E9&nbsp;&#0;\u20AC\U0001F600\"'&amp;>&/>"},
        {"<a b='1' b='2'>&#99999999999;&;&#X41;&#65</a>", "<a b=1 b=2>'&;&#X41;&#65'</a>"},
        {std::string_view("<a>x\0y</a>", 10), std::string_view("<a>'x\0y'</a>", 12)},
        {"<p:a xmlns:p='u' p:b='1' q:c='2' xsi:nil='true'/>",
         "<p:a xmlns:p=u p:b=1 q:c=2 xsi:nil=true/>!Prefix is not defined: 'q:c'"},
        {"<q:a></q:a>", "<q:a>!Undefined namespace for prefix: 'q:a'</q:a>!Undefined namespace for prefix: 'q:a'"},

        {"", "not opened"},
        {"  \n", " No root element"},
        {"\xEF\xBB\xBF<a/>", " No root element"},
        {" <?xml version='1.0'?><a/>", "_ The XML declaration is unexpected"},
        {"<!--c-->", "#'c' Root Element not found"},
        {"<a>", "<a> No End Element tags for the Element: 'a'"},
        {"<a>t", "<a> Text out of root element: ''"},
        {"<a/>t", "<a/> Text out of root element: ''"},
        {"<a/><b/>", "<a/> Only one root element is allowed: 'b'"},
        {"<a></b>", "<a> Opening and closing tag mismatch: 'b'"},
        {"</a>", " no opening tag for closing tag: 'a'"},
        {"<a/ >", " No '>' for Element: 'a'"},
        {"<a></a b>", "<a> No '>' for Element: 'a'"},
        {"<", " Syntax error - Unexpected End of Data"},
        {"< a/>", " Invalid tag character: ' '"},
        {"<a ", " Unexpected end of document, expected >: 'a'"},
        {"<a b", " Invalid Attribute Name: 'b'"},
        {"<a b>", " No '=' after Attribute Name: 'b'"},
        {"<a b=1>", " Attribute value must start with ' or \""},
        {"<a b='1>", " Attribute value must end with ' or \""},
        {"<a b='1'c='2'>", " No space before attribute : 'c'"},
        {"<a><!--b</a>", "<a> No closing tag for comment: 'b</a>'"},
        {"<a><![CDATA[b</a>", "<a> No closing tag for CDATA: 'b</a>'"},
        {"<!DOCTYPE a", " No closing tag for : 'DOCTYPE a'"},
        {"<!doctype a>", " Unrecognized construst: ''"},
        {"<?a", " Invalid PI name: 'a'"},
        {"<?a b>", " Invalid PI value: 'b>'"},
        {"<?a b?c?>", " No closing tag for PI: 'a'"},
    };
    for (const auto& [document, nodes] : CASES) EXPECT_EQ(read(document), nodes) << document;
}

TEST(MiniReader, ResolvesNamespacesWhereTheyAreDeclared) {
    MiniReader reader;
    ASSERT_EQ(reader.open("<a xmlns='u'><p:b xmlns:p='v'><c xmlns=''/><p:d xmlns:p='w'/><p:e/></p:b><f/></a>", "test"),
              0);
    std::vector<std::string> names;
    while (reader.advanceToNextNode() == 0) {
        names.push_back(std::string(reader.nodeNamespaceUri()).append(":").append(reader.nodeLocalName()));
    }
    EXPECT_THAT(names, testing::ElementsAre("u:a", "v:b", ":c", "w:d", "v:e", "v:b", "u:f", "u:a"));
}

TEST(MiniReader, KnowsLineAndColumn) {
    MiniReader reader;
    ASSERT_EQ(reader.open("<a b='&#10;\n'>\n<b/>&#10;\n</c>", "test"), 0);
    const auto readNode = [&] {
        EXPECT_EQ(reader.advanceToNextNode(), 0);
        return std::pair(reader.lineNumber(), reader.columnNumber());
    };
    EXPECT_EQ(readNode(), std::pair(2, 3));
    EXPECT_EQ(readNode(), std::pair(3, 2));
    EXPECT_EQ(readNode(), std::pair(3, 5));
    EXPECT_EQ(readNode(), std::pair(4, 2));
    ASSERT_EQ(reader.advanceToNextNode(), -1);
    std::ostringstream text;
    text << reader.errorInfo();
    EXPECT_EQ(text.str(), "test:4.5: Error: Opening and closing tag mismatch: 'c'");
}

}  // namespace
