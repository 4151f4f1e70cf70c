/*
 * Compares whole documents and whole logs with literal text, so a change in spacing, attribute
 * order or wording shows up here. The local encode() returns the document on success and the log
 * on failure, which lets both be checked in the same way. One document is also decoded and encoded
 * again to show that nothing is lost between the two directions. The last test covers the options
 * themselves: parsing a style's name and printing the defaults.
 */
#include "qutxml_encoder.h"

#include <gtest/gtest.h>

#include <sstream>

#include "qenat_print.h"
#include "qutxml_decoder.h"
#include "qutxml_testmessage.h"

using namespace Tarnwell;
using namespace Tarnwell::qutxml;

namespace {

// Every call also checks that the error stream received exactly the log; after a success both are
// empty.
std::string encode(const auto& value, const EncoderOptions& options = {}) {
    std::stringbuf buffer;
    std::ostringstream errors;
    Encoder encoder(options, &errors);
    const int result = encoder.encode(&buffer, value);
    EXPECT_EQ(errors.str(), encoder.loggedMessages());
    return result == 0 ? buffer.str() : encoder.loggedMessages();
}

// Values are chosen for their edges: "<a>" needs escaping, the second item has no colour and an
// empty text, '\n' needs a leading zero in hex, and -1 shows that bytes are printed signed.
// Members not set here appear in the document with their defaults.
Message message() {
    Message message;
    message.name = "<a>";
    message.sizes = {1, 2};
    message.numbers = {1, 2};
    message.words = {"one", "two"};
    message.items = {{7, Colour::GREEN, "x"}, {8, {}, ""}};
    message.tagged.make<Content::number>(3);
    message.untagged.make<Content::many>({4, 5});
    message.hex = {'A', '\n'};
    message.base64 = {'A'};
    message.byteNumbers = {'A', -1};
    message.byteList = {'A', -1};
    message.real = 1.5;
    return message;
}

TEST(Encoder, WritesMembersOfEveryKind) {
    constexpr std::string_view DOCUMENT =
        R"(<?xml version="1.0" encoding="UTF-8" ?>)"
        R"(<Message xmlns:xsi="http://www.w3.org/2001/XMLSchema-instance" name="&lt;a&gt;" sizes="1 2">)"
        "<count>0</count><label></label><numbers>1</numbers><numbers>2</numbers><words>one two</words>"
        R"(<items id="7" colour="Green">x</items><items id="8"></items>)"
        "<tagged><number>3</number></tagged><many>4</many><many>5</many><nillable/><colour>Red</colour>"
        "<reason>0</reason><hex>410A</hex><base64>QQ==</base64><byteNumbers>65</byteNumbers>"
        "<byteNumbers>-1</byteNumbers><byteList>65 -1</byteList><flag>false</flag><real>1.5</real></Message>";
    EXPECT_EQ(encode(message()), DOCUMENT);

    // The decoded message is compared by its text, so a member that the decoder dropped or changed
    // would alter the second document.
    Message decoded;
    Decoder decoder;
    ASSERT_EQ(decoder.decode(DOCUMENT, &decoded), 0) << decoder.loggedMessages();
    EXPECT_EQ(encode(decoded), DOCUMENT);
}

// Has a plain attribute, one that may be absent, a nillable element and an array of choices, for
// cases of layout and null values.
struct Root {
    std::string name;
    std::optional<std::string> longName;
    std::optional<int> nothing;
    std::vector<Content> contents;

    ATTRIBUTES(Root) = {ATTRIBUTE(name, e_ATTRIBUTE), ATTRIBUTE(longName, e_ATTRIBUTE), ATTRIBUTE(nothing, e_NILLABLE),
                        ATTRIBUTE(contents)};
};

TEST(Encoder, LaysDocumentsOut) {
    // Sixty characters push longName past the default wrap column of 80: the line before it is 51
    // long and the attribute would add 72.
    Root root{"a", std::string(60, 'b'), {}, std::vector<Content>(1)};
    root.contents[0].make<Content::text>("c");
    EXPECT_EQ(encode(root, {.objectNamespace = "urn:a&b",
                            .schemaLocation = "a.xsd",
                            .tag = "root",
                            .encodingStyle = EncodingStyle::PRETTY}),
              R"(<?xml version="1.0" encoding="UTF-8" ?>
<root xmlns="urn:a&amp;b"
    xmlns:xsi="http://www.w3.org/2001/XMLSchema-instance"
    xsi:schemaLocation="urn:a&amp;b a.xsd" name="a"
    longName="bbbbbbbbbbbbbbbbbbbbbbbbbbbbbbbbbbbbbbbbbbbbbbbbbbbbbbbbbbbb">
    <nothing xsi:nil="true"/>
    <contents>
        <text>c</text>
    </contents>
</root>
)");
    // Without namespace and alias the null has no xsi:nil. The empty name is still written, while
    // the null longName and the empty contents vanish.
    EXPECT_EQ(encode(Root{}, {.outputXMLHeader = false, .outputXSIAlias = false}),
              R"(<Root name=""><nothing/></Root>)");

    // A choice as root gets one element named after its type, with the selection directly inside.
    Content choice;
    choice.make<Content::number>(1);
    EXPECT_EQ(encode(choice, {.outputXMLHeader = false, .outputXSIAlias = false}),
              "<Content><number>1</number></Content>");
}

TEST(Encoder, SaysWhatCannotBeWritten) {
    EXPECT_EQ(encode(Content()),
              "Undefined selection is not allowed : tag=??? formattingMode=0\n"
              "Failed to encode: tag=Content formattingMode=0\n");
    // The first line shows the mode of the member, the last one that of the options.
    EXPECT_EQ(encode(Root{"\x01", {}, {}, {}}),
              "Failed to encode attribute: tag=name formattingMode=131076\n"
              "Failed to encode: tag=Root formattingMode=0\n");
    // The log grows from the inside out: the selection, the choice around it, its place in the
    // array, then the root.
    EXPECT_EQ(encode(Root{"a", {}, {}, std::vector<Content>(1)}),
              "Undefined selection is not allowed : tag=??? formattingMode=0\n"
              "Unable to encode value: tag=contents formattingMode=0\n"
              "Error while encoding array element: index=0 tag=contents formattingMode=0\n"
              "Failed to encode: tag=Root formattingMode=0\n");

    Message wrong = message();
    wrong.words = {"\x01"};
    // The options' mode 4 turns up only in the root's line; the list's line stays at 0.
    EXPECT_EQ(encode(wrong, {.formattingMode = 4}),
              "Error while encoding list for: tag=words formattingMode=0\n"
              "Failed to encode: tag=Message formattingMode=4\n");

    // A bare std::streambuf has no room and its overflow() reports failure, so sputn takes nothing
    // and the finished document cannot be delivered.
    struct : std::streambuf {
    } full;
    EXPECT_EQ(Encoder().encode(&full, message()), -1);
}

TEST(EncoderOptions, AreKnownByName) {
    EncoderOptions options;
    EXPECT_EQ(fromString(&options.encodingStyle, "qirxml_Pretty"), 0);
    EXPECT_EQ(fromString(&options.encodingStyle, "plain"), -1);
    // EncodingStyle is still PRETTY, so the rejected name "plain" did not touch it.
    EXPECT_EQ((std::ostringstream() << qenat::printed(options)).str(),
              "[ ObjectNamespace =  SchemaLocation =  Tag =  FormattingMode = 0 InitialIndentLevel = 0 "
              "SpacesPerLevel = 4 WrapColumn = 80 MaxDecimalTotalDigits = NULL MaxDecimalFractionDigits = NULL "
              "SignificantDoubleDigits = NULL EncodingStyle = PRETTY AllowControlCharacters = 0 OutputXMLHeader = 1 "
              "OutputXSIAlias = 1 DatetimeFractionalSecondPrecision = 6 UseZAbbreviationForUtc = 0 ]");
}

}  // namespace
