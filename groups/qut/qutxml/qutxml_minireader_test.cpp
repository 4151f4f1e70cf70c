/*
 * Runs short documents through the reader and compares nodes, errors and positions with what is
 * expected. For whole documents, readAll() describes node after node in a compact notation and
 * adds the error that stopped it, so a case is one text in and one text out. Other tests walk to a
 * single node and ask it about namespaces, attributes, printing or its position.
 */
#include "qutxml_minireader.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <sstream>

using namespace Tarnwell::qutxml;

namespace {

// A whitespace node is "_" whatever its blanks are, while texts, CDATA and comments show their
// values in quotes, the latter two behind "C" and "#". Processing instructions and the XML
// declaration take the default, so "<?go?>" gives "?go:?".
std::string describeNode(MiniReader& reader) {
    std::ostringstream text;
    switch (reader.nodeType()) {
        case Reader::NODE_TYPE_ELEMENT:
            text << '<' << reader.nodeName();
            for (const ElementAttribute& attribute : reader.attributes()) {
                text << ' ' << attribute.qualifiedName() << '=' << attribute.value();
            }
            text << (reader.isEmptyElement() ? "/>" : ">");
            break;
        case Reader::NODE_TYPE_END_ELEMENT:
            text << "</" << reader.nodeName() << '>';
            break;
        case Reader::NODE_TYPE_TEXT:
            text << '\'' << reader.nodeValue() << '\'';
            break;
        case Reader::NODE_TYPE_WHITESPACE:
            text << '_';
            break;
        case Reader::NODE_TYPE_CDATA:
            text << "C'" << reader.nodeValue() << '\'';
            break;
        case Reader::NODE_TYPE_COMMENT:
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
        // A warning doesn't stop the reader, so it is noted behind its node.
        if (reader.errorInfo().severity != ErrorInfo::e_NO_ERROR) nodes += "!" + reader.errorInfo().message;
    }
    // Both the regular end and an error have to last: one more call gives the same result.
    EXPECT_EQ(reader.advanceToNextNode(), result);
    return result == 1 ? nodes : nodes + " " + reader.errorInfo().message;
}

std::string read(std::string_view document) {
    // The block size of 1 makes the stream be read byte by byte. Both ways of opening must give
    // the same nodes and the same error.
    MiniReader inPieces(1), reader;
    std::stringbuf buffer{std::string(document)};
    const std::string nodes = readAll(reader, reader.open(document, "test"));
    EXPECT_EQ(readAll(inPieces, inPieces.open(&buffer, "test")), nodes);
    return nodes;
}

TEST(MiniReader, CutsDocumentsIntoNodes) {
    // References show three outcomes: "&lt;" is decoded, "&nbsp;" and "&#0;" stay as text, and
    // "&#x110000;" and "&#99999999999;" vanish as too large. The case with a null byte gives its
    // lengths, since a view of the bare literal would end at that byte.
    const struct {
        std::string_view document;
        std::string_view nodes;
    } CASES[] = {
        {"<a/>", "<a/>"},
        {"<?xml version='1.0' ?>\n<a></a>\n", "?xml:version='1.0' ?_<a></a>_"},
        {"<!DOCTYPE a><?go?><!-- -- --><a b = \"'1'\" c='\"'\n/>", "?go:?#' -- '<a b='1' c=\"/>"},
        {"<?go a?b>c?><a/>", "?go:a?b>c?<a/>"},
        {"<a> t <b>x</b > <!--c-->y<![CDATA[<&lt;]]]></a>", "<a>' t '<b>'x'</b>_#'c''y'C'<&lt;]'</a>"},
        {"<a b='&lt;&#65;&#x42;&#233;&nbsp;&#0;&#x110000;&#x20AC;&#x1F600;&quot;&apos;&amp;amp;&gt;&'/>",
         "<a b=<AB\u00E9&nbsp;&#0;\u20AC\U0001F600\"'&amp;>&/>"},
        {"<a b='1' b='2'>&#99999999999;&;&#X41;&#65</a>", "<a b=1 b=2>'&;&#X41;&#65'</a>"},
        {std::string_view("<a>x\0y</a>", 10), std::string_view("<a>'x\0y'</a>", 12)},
        {"<p:a xmlns:p='u' p:b='1' q:c='2' xsi:nil='true'/>",
         "<p:a xmlns:p=u p:b=1 q:c=2 xsi:nil=true/>!Prefix is not defined: 'q:c'"},
        {"<a p:b='1' xmlns:p='u'/>", "<a p:b=1 xmlns:p=u/>"},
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
        {"<?a b?c>", " No closing tag for PI: 'a'"},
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
    // The empty declaration takes "c" out of the default namespace. "p:d" declares its prefix
    // anew, and "p:e" behind it is in "v" again, so the inner declaration was popped. The second
    // "v:b" and "u:a" are end tags, which still see the declarations of their elements.
    EXPECT_THAT(names, testing::ElementsAre("u:a", "v:b", ":c", "w:d", "v:e", "v:b", "u:f", "u:a"));
}

TEST(MiniReader, TakesOnlyDeclaredPrefixesWithACallersStack) {
    NamespaceRegistry registry;
    PrefixStack prefixes(&registry);
    // Declared before the document is opened, so "p" is known although the document never declares
    // it. "q" is not, and ends the reading, where without a caller's stack it would be a warning.
    prefixes.pushPrefix("p", "u");
    MiniReader reader;
    reader.setPrefixStack(&prefixes);
    EXPECT_EQ(readAll(reader, reader.open("<p:a><q:b/></p:a>", "test")), "<p:a> Undefined namespace for prefix: 'q:b'");
}

TEST(MiniReader, FindsAttributesByNameAndNamespace) {
    MiniReader reader;
    ASSERT_EQ(reader.open("<p:a xmlns='u' b='1' p:b='2' xmlns:p='v' xsi:b='3'/>", "test"), 0);
    ASSERT_EQ(reader.advanceToNextNode(), 0);
    EXPECT_EQ(reader.nodePrefix(), "p");
    EXPECT_EQ(reader.nodeNamespaceId(), 1);

    // Hands its arguments to the lookupAttribute() that takes them: an index, a qualified name, or
    // a local name with a namespace. Any result but 0 becomes "none".
    const auto valueOf = [&](auto... key) {
        ElementAttribute attribute;
        return reader.lookupAttribute(&attribute, key...) == 0 ? attribute.value() : "none";
    };
    // Indexes start at 0 and follow the order in the tag, declarations included, so "xmlns" is 0
    // and "xsi:b" is 4.
    EXPECT_EQ(valueOf(4), "3");
    EXPECT_EQ(valueOf(5), "none");
    EXPECT_EQ(valueOf("p:b"), "2");
    EXPECT_EQ(valueOf("b", "v"), "2");
    EXPECT_EQ(valueOf("b", "u"), "none") << "the default namespace is for elements";
    EXPECT_EQ(valueOf("b", -1), "1");
    EXPECT_EQ(valueOf("b", 0x40000003), "3");
    EXPECT_EQ(valueOf("", 0x40000001), "u");
}

TEST(MiniReader, PrintsItsNodes) {
    MiniReader reader;
    ASSERT_EQ(reader.open("<a b='1'>t</a>", "test"), 0);
    std::ostringstream text;
    while (reader.advanceToNextNode() == 0) reader.printNode(text);
    // A position is where the reader stands after the node. The start tag has 9 bytes, hence 1:10;
    // the text adds one, and the "<" behind it, which has been taken already, another: 1:12.
    EXPECT_EQ(
        text.str(),
        "  Node pos=1:10 type=NODE_TYPE_ELEMENT(NODE_TYPE_ELEMENT) empty=0 hasValue=0 name=a value=(null) uri=\n"
        "    ATTRIBUTE  b=1 uri=\n"
        "    Node pos=1:12 type=NODE_TYPE_TEXT(NODE_TYPE_TEXT) empty=0 hasValue=1 name=(null) value=t uri=(null)\n"
        "  Node pos=1:15 type=NODE_TYPE_END_ELEMENT(NODE_TYPE_END_ELEMENT) empty=0 hasValue=0 name=a value=(null) "
        "uri=\n");
}

TEST(MiniReader, SkipsToTheEndOfAnElement) {
    constexpr auto parsed = &MiniReader::skipToEndOfElement, raw = &MiniReader::skipToEndOfElementRaw,
                   bare = &MiniReader::skipToEndOfElementBare;
    // The depth goes to 1 at "<a>", stays there for "<a/>" and "<ab/>", is 2 at "<a b='1'>" and 1
    // at "</a>". The end tags in the comment and in CDATA don't count, so "</a >" brings it to 0.
    constexpr std::string_view TRICKY = "<a><a/><ab/><a b='1'></a><!--</a>--><![CDATA[</a>]]></a ><z/></r>";
    const struct {
        int (MiniReader::*skip)();
        std::string_view text;
        int result;
        const char* rest;
    } CASES[] = {
        {parsed, TRICKY, 0, "</a><z/></r>"},
        {raw, TRICKY, 0, "</a><z/></r>"},
        {bare, "<a><a/><a></a ></a><z/></r>", 0, "</a><z/></r>"},
        {parsed, "<a/></r>", 0, "<a/></r>"},
        {raw, "<a/></r>", 0, "<a/></r>"},
        {parsed, "<a></r>", -1, "Opening and closing tag mismatch: 'r'"},
        {raw, "<a><!--</a>", -1, "Unclosed comment."},
        {raw, "<a><![CDATA[</a>", -1, "Unclosed CDATA."},
        {bare, "<a></r>", -2, ""},
    };
    for (const auto& [skip, text, result, rest] : CASES) {
        MiniReader reader;
        ASSERT_EQ(reader.open(std::string("<r>").append(text), "test"), 0);
        // The first call gives "<r>", the second the element to skip. The bitwise or runs both,
        // and is 0 only if both gave 0.
        ASSERT_EQ(reader.advanceToNextNode() | reader.advanceToNextNode(), 0);
        ASSERT_EQ((reader.*skip)(), result) << text;
        const std::string first = result == 0 ? describeNode(reader) : reader.errorInfo().message;
        // After a skip the rest is read to the end, which works only if the open elements still
        // match the tags. A result of -2 reports no error, hence the empty text in the bare case.
        EXPECT_EQ(result == 0 ? first + readAll(reader, 0) : first, rest) << text;
    }
}

TEST(MiniReader, OpensOneDocumentAtATime) {
    MiniReader reader;
    EXPECT_EQ(reader.advanceToNextNode(), -1);
    EXPECT_EQ(reader.openFile("no such file"), -1);
    EXPECT_EQ(reader.openFile("."), -1);
    // This "a" is never closed, and its prefix is still declared when the reader is closed. The
    // next document must inherit neither, so "p" gives a warning there.
    ASSERT_EQ(reader.open("<a xmlns:p='u'>", "test", "UTF-8"), 0);
    EXPECT_EQ(reader.documentEncoding(), "UTF-8");
    EXPECT_EQ(reader.advanceToNextNode(), 0);
    EXPECT_EQ(reader.open("<b/>", "test"), -1);
    reader.close();
    EXPECT_EQ(readAll(reader, reader.open("<p:b/>", "test")), "<p:b/>!Undefined namespace for prefix: 'p:b'");
}

TEST(MiniReader, KnowsLineAndColumn) {
    MiniReader reader;
    ASSERT_EQ(reader.open("<a b='&#10;\n'>\n<b/>&#10;\n</c>", "test"), 0);
    const auto readNode = [&] {
        EXPECT_EQ(reader.advanceToNextNode(), 0);
        return std::pair(reader.lineNumber(), reader.columnNumber());
    };
    EXPECT_EQ(readNode(), std::pair(2, 3));
    // The whitespace is the one line end, and the "<" behind it, already taken, leads to column 2.
    EXPECT_EQ(readNode(), std::pair(3, 2));
    EXPECT_EQ(readNode(), std::pair(3, 5));
    EXPECT_EQ(readNode(), std::pair(4, 2));
    ASSERT_EQ(reader.advanceToNextNode(), -1);
    std::ostringstream text;
    text << reader.errorInfo();
    // The error stands behind the whole end tag, whose 4 bytes fill columns 1 to 4.
    EXPECT_EQ(text.str(), "test:4.5: Error: Opening and closing tag mismatch: 'c'");
}

}  // namespace
