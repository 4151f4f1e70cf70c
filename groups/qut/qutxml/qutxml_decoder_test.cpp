/*
 * Checks the decoder from outside: documents go in as text, stream or file, and the tests look at
 * the resulting Message, the exact log lines, the counters and the reported places. Message has a
 * member for each way of writing a value that is tested here, such as lists, nillable and untagged
 * members. Two helpers carry much of the work: decode() expects success and returns the value, and
 * errorsOf() returns the bare error texts. Several expectations pin the order of messages, which
 * runs from the innermost element outwards, so a change in how failures are passed up shows here
 * first.
 */
#include "qutxml_decoder.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>
#include <unistd.h>

#include <filesystem>
#include <fstream>
#include <locale>
#include <sstream>

#include "qenat_print.h"
#include "qutxml_testmessage.h"

using namespace Tarnwell;
using namespace Tarnwell::qutxml;

namespace {

// The contents are put into a root element m. EXPECT_EQ doesn't end the calling test, so a message
// comes back even after errors, with the log in the output.
Message decode(std::string_view contents) {
    Message message;
    Decoder decoder;
    EXPECT_EQ(decoder.decode(std::string("<m>").append(contents) + "</m>", &message), 0) << decoder.loggedMessages();
    return message;
}

// Members are matched by local name, with or without a prefix. The text after the root's end tag
// isn't well-formed, but decoding ends at that tag and doesn't get there.
TEST(Decoder, ReadsMembersOfEveryKind) {
    Message message;
    std::stringbuf document(R"(<?xml version="1.0"?>
        <!-- in any order -->
        <p:any xmlns:p="uri" name=" a&amp;b " sizes="1	2
3" unknown="1">
            <numbers>1</numbers><label>first</label><numbers> -2 </numbers>
            <p:count> 42 </p:count><unknown a="1">x<text>no</text></unknown>
            <optional>-9223372036854775808</optional>
            <words>one t<!-- -->wo	three</words>
            <items id="7" colour="Green"> x </items><items id="8"/><items/>
            <tagged><many>1</many><many>2</many></tagged><label></label><label> a<!-- -->b&lt;<![CDATA[&]]></label>
            <nillable xsi:nil="true"/><colour>Green</colour><reason>2</reason>
            <hex> 4 1 0<!-- -->a</hex><base64>QU<!-- -->I=</base64>
            <byteNumbers>-1</byteNumbers><byteNumbers>65</byteNumbers><byteList>1 -2 127</byteList>
            <flag>TRUE</flag><real>1.5</real><time>2020-01-02T03:04:05.006+01:00</time>
        </p:any> whatever </follows>)");
    Decoder decoder;
    ASSERT_EQ(decoder.decode(&document, &message), 0) << decoder.loggedMessages();
    EXPECT_EQ(decoder.loggedMessages(), "");
    // The text element inside the unknown one isn't counted again, and the unknown attribute isn't
    // counted at all.
    EXPECT_EQ(decoder.numUnknownElementsSkipped(), 1);

    EXPECT_EQ(message.name, " a&b ");
    EXPECT_THAT(message.sizes, testing::ElementsAre(1, 2, 3));
    EXPECT_EQ(message.count, 42);
    // Three label elements came: each start empties the string, so the last one wins. Its text
    // arrives in pieces, cut by a comment and a CDATA section, and these are joined with their
    // white space kept.
    EXPECT_EQ(message.label, " ab<&");
    EXPECT_EQ(message.optional, std::numeric_limits<int64_t>::min());
    EXPECT_THAT(message.numbers, testing::ElementsAre(1, -2));
    EXPECT_THAT(message.words, testing::ElementsAre("one", "two", "three"));
    ASSERT_EQ(message.items.size(), 3u);
    EXPECT_EQ(message.items[0].content, " x ");
    EXPECT_EQ(message.items[0].colour, Colour::GREEN);
    EXPECT_EQ(message.items[1].id, 8);
    // The third item is an empty element without attributes. The array gains its item before the
    // element is read, so a default one is there.
    EXPECT_EQ(message.items[2].id, 0);
    EXPECT_THAT(message.tagged.get<Content::many>(), testing::ElementsAre(1, 2));
    EXPECT_EQ(message.nillable, std::nullopt);
    EXPECT_EQ(message.colour, Colour::GREEN);
    EXPECT_EQ(message.reason.value(), 2);
    // The digits 4 1 0 a make two pairs, 0x41 and 0x0A. The comment falls between the digits of
    // the second pair, so the parser has to remember the 0 from one piece to the next.
    EXPECT_THAT(message.hex, testing::ElementsAre('A', '\n'));
    // The pieces QU and I= are one Base64 group, QUI=, which gives the two bytes 0x41 and 0x42.
    EXPECT_THAT(message.base64, testing::ElementsAre('A', 'B'));
    // Here every byte has an element of its own, holding a number: 65 is the letter A. The
    // byteList below has its numbers in a single element.
    EXPECT_THAT(message.byteNumbers, testing::ElementsAre(-1, 'A'));
    EXPECT_THAT(message.byteList, testing::ElementsAre(1, -2, 127));
    EXPECT_TRUE(message.flag);
    EXPECT_EQ(message.real, 1.5);
    // The zone +01:00 is an offset of 60 minutes.
    EXPECT_EQ(message.time, qent::DatetimeTz(qent::Datetime(2020, 1, 2, 3, 4, 5, 6), 60));
}

// An untagged choice has no element of its own, so its selections stand directly in m. Each one is
// decoded separately, and an array selection still collects its items.
TEST(Decoder, FindsUntaggedSelectionsInTheElementAround) {
    EXPECT_EQ(decode("<many>1</many>").untagged.get<Content::many>(), std::vector{1});
    EXPECT_EQ(decode("<many>1</many><many>2</many>").untagged.get<Content::many>(), (std::vector{1, 2}));
    EXPECT_EQ(decode("<number>1</number><number/>").untagged.get<Content::number>(), 0) << "each starts afresh";
    // Letter case counts in element names: MANY is skipped as unknown, and nothing is selected.
    EXPECT_EQ(decode("<MANY>1</MANY>").untagged.selectionId(), -1);
}

TEST(Decoder, TellsNilFromContent) {
    EXPECT_EQ(decode("<nillable>1</nillable>").nillable, 1);
    // The second element clears the 1 that the first one left.
    EXPECT_EQ(decode("<nillable>1</nillable><nillable nil='true'></nillable>").nillable, std::nullopt);
    // Only the value "true" makes a nil. With "false" the element counts as content, and without
    // any text its number stays 0.
    EXPECT_EQ(decode("<nillable nil='false'/>").nillable, 0);
}

TEST(Decoder, WarnsOfWhatItStillTakes) {
    Message message;
    Decoder decoder;
    // The place in the log below is where the reader stands after the whole tag: that has 14
    // characters, hence column 15.
    ASSERT_EQ(decoder.decode("<m count='1'/>", &message, "x.xml"), 0);
    EXPECT_EQ(message.count, 1);
    EXPECT_EQ(decoder.numWarnings(), 1);
    EXPECT_EQ(decoder.loggedMessages(),
              "x.xml:1.15: Warning: Object 'count' is being parsed as an attribute, but it does not have the "
              "'IS_ATTRIBUTE' flag set.\n");
}

// The messages, without their places.
std::vector<std::string> errorsOf(std::string_view document, const DecoderOptions& options = {}) {
    Message message;
    Decoder decoder(options);
    const int numErrors = decoder.decode(document, &message);
    std::vector<std::string> errors;
    std::istringstream log(decoder.loggedMessages());
    constexpr std::string_view LABEL = ": Error: ";
    for (std::string line; std::getline(log, line);) {
        // Some messages end in a line break of their own, which leaves an empty line in the log.
        // From the others everything up to and including the label is cut off.
        if (!line.empty()) errors.push_back(line.substr(line.find(LABEL) + LABEL.size()));
    }
    // A warning would add a line without adding to numErrors, so the documents given to this
    // helper must not earn any.
    EXPECT_EQ(numErrors, std::ssize(errors));
    return errors;
}

// Messages are listed from the inside out, as each element around a failed one adds its own. For
// "128 1" in byteList the word 128 doesn't fit a byte and stays in the parser, so ending the list
// fails on it again and adds two messages. Stray text directly in m doesn't stop the document, and
// its case ends after two messages.
TEST(Decoder, SaysWhatIsWrong) {
    const struct {
        std::string_view document;
        std::vector<std::string> errors;
    } CASES[] = {
        {"", {"Unable to open reader for input string."}},
        {"<!--c-->", {"Root Element not found", "Fatal error while looking for root-level element."}},
        {"<m><count>4 2</count></m>",
         {R"(Unable to parse "4 2" when parsing list or binary type".)", R"(Unable to add "4 2".)",
          "Unable to decode sub-element 'count'."}},
        {"<m><count><a/></count></m>",
         {R"(Attempted to create sub context for "a" inside simple type".)", "Unable to decode sub-element 'a'.",
          "Unable to decode sub-element 'count'."}},
        {"<m><label><a/></label></m>",
         {R"(Attempted to create sub context for "a" inside UTF8 type.)", "Unable to decode sub-element 'a'.",
          "Unable to decode sub-element 'label'."}},
        {"<m><hex>G</hex></m>",
         {R"(Unable to push "G" when parsing list or binary type".)", R"(Unable to add "G".)",
          "Unable to decode sub-element 'hex'."}},
        {"<m><hex>0</hex></m>",
         {R"(Unable to end parsing list or binary type".)", "Unable to end element.",
          "Unable to decode sub-element 'hex'."}},
        {"<m><byteList>128 1</byteList></m>",
         {R"(Unable to push "128 1" when parsing list or binary type".)", R"(Unable to add "128 1".)",
          R"(Unable to end parsing list or binary type".)", "Unable to end element.",
          "Unable to decode sub-element 'byteList'."}},
        {"<m><byteList><a/></byteList></m>",
         {R"(Unexpected sub-element "a" when parsing list or binary type".)", "Unable to decode sub-element 'a'.",
          "Unable to decode sub-element 'byteList'."}},
        {"<m sizes='1 x'/>",
         {"Unable to parse \"1 x\" (for 'sizes' attribute)\".", "Unable to parse attribute 'sizes'."}},
        {"<m> x </m>", {R"(Unexpected characters: "x".)", R"(Unable to add " x ".)"}},
        {"<m><tagged>x<text>a</text></tagged></m>",
         {R"(Invalid characters "x" when parsing choice.)", R"(Unable to add "x".)",
          "Unable to decode sub-element 'tagged'."}},
        {"<m><tagged> </tagged></m>",
         {"No elements selected in choice.", "Unable to end element.", "Unable to decode sub-element 'tagged'."}},
        {"<m><tagged><text/><number/></tagged></m>",
         {"Only one selection is permitted inside choice.", "Unable to decode sub-element 'number'.",
          "Unable to decode sub-element 'tagged'."}},
        {"<m><reason>3</reason></m>", {"Unable to end element.", "Unable to decode sub-element 'reason'."}},
        {"<m><count>1",
         {"Text out of root element: ''", "End of stream reached before element was done.",
          "Unable to decode sub-element 'count'."}},
    };
    for (const auto& [document, errors] : CASES) EXPECT_EQ(errorsOf(document), errors) << document;

    // A sequence refuses an unknown element without a message of its own, so the one from the
    // element's contents stands alone; a choice, below, adds its own first.
    EXPECT_THAT(errorsOf("<m><a/></m>", {.skipUnknownElements = false}),
                testing::ElementsAre("Unable to decode sub-element 'a'."));
    EXPECT_THAT(errorsOf("<m><tagged><a/></tagged></m>", {.skipUnknownElements = false}),
                testing::Contains(R"(Unable to make selection: "a".)"));
}

TEST(Decoder, KeepsTheWorstProblemAndItsPlace) {
    Message message;
    message.count = 1;
    Decoder decoder;
    // The two errors are the value that can't be parsed and the attribute that fails with it. The
    // undefined prefix q earns a warning, which isn't in the result.
    EXPECT_EQ(decoder.decode("<q:m\n count='x'/>", &message), 2);
    // The 1 is gone because the value is reset as soon as a root element is found.
    EXPECT_EQ(message.count, 0);
    // Of two equally severe errors the first is kept. The second line has 12 characters, and the
    // reader stands behind them at column 13.
    EXPECT_EQ(decoder.worstError(), (ErrorInfo{ErrorInfo::e_ERROR, 2, 13, "STREAM.xml",
                                               "Unable to parse \"x\" (for 'count' attribute)\".\n"}));

    message.count = 1;
    EXPECT_EQ(decoder.decode("", &message), 1);
    EXPECT_EQ(message.count, 1) << "without a root element the value stays";
}

// The cases climb through the severities: nothing, an undefined prefix, stray text, and a failed
// sub-element, which stops the document and so counts as fatal.
TEST(Decoder, CopiesItsLogToTheStreamForTheWorstProblem) {
    const struct {
        const char* document;
        ErrorInfo::Severity severity;
    } CASES[] = {{"<m/>", ErrorInfo::e_NO_ERROR},
                 {"<q:m/>", ErrorInfo::e_WARNING},
                 {"<q:m>x</q:m>", ErrorInfo::e_ERROR},
                 {"<m><count>x</count></m>", ErrorInfo::e_FATAL_ERROR}};
    for (const auto& [document, severity] : CASES) {
        std::ostringstream errors, warnings;
        Decoder decoder({}, &errors, &warnings);
        Message message;
        EXPECT_EQ(decoder.decode(document, &message) > 0, severity >= ErrorInfo::e_ERROR);
        EXPECT_EQ(decoder.worstSeverity(), severity) << document;
        EXPECT_EQ(errors.str(), severity >= ErrorInfo::e_ERROR ? decoder.loggedMessages() : "");
        // In the third case there is a warning as well, but it goes to the error stream with the
        // rest of the log, and the warning stream stays empty.
        EXPECT_EQ(warnings.str(), severity == ErrorInfo::e_WARNING ? decoder.loggedMessages() : "");
    }
}

TEST(Decoder, ReadsAFileWithACallersContext) {
    struct : Decoder_ElementContext {
        std::string parts;
        int parseAttribute(std::string_view name, std::string_view, Decoder*) override { return add(name); }
        int addCharacters(std::string_view text, Decoder*) override { return add(text); }
        int parseSubElement(std::string_view name, Decoder* decoder) override {
            return add(name) + decodeWith(decoder);
        }
        int endElement(Decoder*) override { return add("/"); }
        int add(std::string_view part) { return parts.append(part) += ' ', 0; }
    } context;
    // The process id keeps test processes that run at the same time from sharing a file.
    const std::string file = testing::TempDir() + "qutxml" + std::to_string(getpid()) + ".xml";
    // The temporary stream is closed at the end of this statement, so the file is complete before
    // the decoder opens it.
    std::ofstream(file) << "<a xmlns:p='u' p:b=''>c<!---->d<e/><f></f></a>";
    Decoder decoder;
    EXPECT_EQ(decoder.openFile(file), 0);
    // The decoder has to read on although the file's name is gone; the second openFile() further
    // down needs it gone to fail.
    std::filesystem::remove(file);
    EXPECT_EQ(context.decodeWith(&decoder), 0);
    // The namespace declaration isn't passed on as an attribute. The empty element e gives its
    // name but no slash, since its context isn't started or ended; f has an end tag of its own and
    // gives one, and the last slash is the root's.
    EXPECT_EQ(context.parts, "b c d e f / / ");

    EXPECT_EQ(decoder.openFile(file), -1);
    EXPECT_EQ(decoder.worstError().message, "Unable to open reader for input file.");
}

TEST(Decoder, KnowsItsOptionsByName) {
    // The index follows the order in which DecoderOptions lists its attributes.
    EXPECT_EQ(DecoderOptions::lookupAttributeInfo("formattingMODE"), &DecoderOptions::MEMBERS[1]);
    EXPECT_EQ((std::ostringstream() << qenat::printed(DecoderOptions())).str(),
              "[ MaxDepth = 32 FormattingMode = 0 SkipUnknownElements = 1 ]");
}

TEST(Decoder, DoesNotFollowTheHostProgramsLocale) {
    struct Commas : std::numpunct<char> {
        char do_decimal_point() const override { return ','; }
        char do_thousands_sep() const override { return '.'; }
        std::string do_grouping() const override { return "\3"; }
    };
    // The new locale owns the Commas facet and deletes it with its last copy.
    const std::locale before = std::locale::global(std::locale(std::locale::classic(), new Commas));
    Message message;
    Decoder decoder;
    EXPECT_EQ(
        decoder.decode("<m><count>1000</count><real>1.5</real>" + std::string(1233, '\n') + "<q:a/></m>", &message), 0);
    // Put back before the checks, so that neither their output nor later tests run under the
    // changed locale.
    std::locale::global(before);
    EXPECT_EQ(message.count, 1000);
    EXPECT_EQ(message.real, 1.5);
    EXPECT_EQ(decoder.loggedMessages(), "STREAM.xml:1234.7: Warning: Undefined namespace for prefix: 'q:a'\n");
}

TEST(Decoder, CountsMoreProblemsThanItLogs) {
    std::string document = "<m>";
    for (int i = 0; i < 10'000; ++i) document += "<q:a/>";
    Message message;
    Decoder decoder;
    // Ten thousand warnings are still a success, since the result counts errors alone.
    EXPECT_EQ(decoder.decode(document + "</m>", &message), 0);
    EXPECT_EQ(decoder.numWarnings(), 10'000);
    // The log stops growing once it has passed 65,536 characters, and one more line of this length
    // stays well below the bound.
    EXPECT_LT(decoder.loggedMessages().size(), 70'000u);
}

TEST(Decoder, LimitsTheDepthOfElements) {
    const auto nested = [](int depth) {
        std::string document;
        for (int i = 0; i < depth; ++i) document += "<a>";
        for (int i = 0; i < depth; ++i) document += "</a>";
        return document;
    };
    // The innermost element has separate start and end tags, so it takes up a level too: 31 levels
    // pass under the default limit of 32, and one more fails.
    EXPECT_THAT(errorsOf(nested(31)), testing::IsEmpty());
    EXPECT_EQ(errorsOf(nested(32)).front(), "Reached maximum depth allowed.");
}

}  // namespace
