/*
 * Checks the BER encoder and decoder against octets written out in hex, and against the exact text
 * of their logs. The helpers below fold success and failure into one string, so a test compares
 * either the result or the error in a single line. A filled Message serves for the octet layout,
 * the round trip and the cut inputs, while hand-made octets cover forms the encoder does not
 * write. Further types defined here probe the memory limit and a type that encodes itself.
 */
#include <gtest/gtest.h>

#include "qenat_print.h"
#include "qutber_berdecoder.h"
#include "qutber_berencoder.h"
#include "qutber_beruniversaltagnumber.h"
#include "qutber_testmessage.h"
#include "qutber_testutil.h"

using namespace Tarnwell;
using namespace qutber;

namespace {

template <class T>
std::string print(const T& value) {
    // The temporary stream keeps its own type through the insertion, as C++20 has it, which is why
    // str() can be called on the result.
    return (std::ostringstream() << qenat::printed(value)).str();
}

// The log of a failure, else the octets.
template <class T>
std::string encode(const T& value, const BerEncoderOptions& options = {}) {
    std::stringbuf buffer;
    BerEncoder encoder(options);
    return encoder.encode(&buffer, value) ? encoder.loggedMessages() : toHex(buffer.str());
}

// The first line of the log of a failure, else the value.
template <class T>
std::string decode(std::string_view octets, const BerDecoderOptions& options = {}) {
    std::stringbuf buffer(fromHex(octets));
    BerDecoder decoder(options);
    T value;
    const int result = decoder.decode(&buffer, &value);
    // The severity has to agree with the returned status in each decoding made through this
    // helper, whatever the calling test is about.
    EXPECT_EQ(result, decoder.severity()) << octets;
    if (result == 0) return print(value);
    return decoder.loggedMessages().substr(0, decoder.loggedMessages().find('\n'));
}

// The members get values that differ from their defaults or show an edge of the encoding: the
// optional is present though 0, 300 needs two octets, -1 becomes FF, and the bytes contain a NUL.
Message full() {
    Message message;
    message.number = 5;
    message.text = "ab";
    message.optional = 0;
    message.numbers = {1, 300};
    message.items = {{7}};
    message.tagged.make<Content::number>(1);
    message.untagged.make<Content::text>("c");
    message.nillable.emplace().id = 3;
    message.colour = Colour::GREEN;
    EXPECT_EQ(message.reason.set(2), 0);
    message.bytes = {'x', '\0'};
    message.byteNumbers = {1, -1};
    message.flag = true;
    return message;
}

TEST(BerEncoder, WritesEachMemberUnderItsId) {
    // A constructed element opens with length 80, which means indefinite, and closes with 00 00. A
    // member's id is in its tag: 80 plus the id for a simple value, A0 plus the id for a
    // constructed one, so id 3 gives A3. Array elements carry universal tags instead, as in 02 02
    // 01 2C for 300. The tagged choice (A5) and the nillable (A7) have an A0 layer inside, which
    // the untagged choice (A6) lacks.
    EXPECT_EQ(encode(full()),
              "30 80 "
              "80 01 05 "
              "81 02 61 62 "
              "82 01 00 "
              "A3 80 02 01 01 02 02 01 2C 00 00 "
              "A4 80 30 80 80 01 07 00 00 00 00 "
              "A5 80 A0 80 80 01 01 00 00 00 00 "
              "A6 80 81 01 63 00 00 "
              "A7 80 A0 80 80 01 03 00 00 00 00 "
              "88 01 01 "
              "89 01 02 "
              "8A 02 78 00 "
              "AB 80 02 01 01 02 01 FF 00 00 "
              "8C 01 01 "
              "00 00");
}

TEST(BerEncoder, LeavesOutWhatItsOptionsSay) {
    // The optional without a value leaves no trace, so 82 is missing. The nillable without a value
    // is still written, as an empty A7 element, and so is the choice without a selection.
    EXPECT_EQ(encode(Message()),
              "30 80 80 01 00 81 00 A3 80 00 00 A4 80 00 00 A5 80 A0 80 00 00 00 00 A6 80 00 00 A7 80 00 00 "
              "88 01 00 89 01 00 8A 00 AB 80 00 00 8C 01 00 00 00");
    // A3, A4 and AB disappear. The empty bytes stay as 8A 00, since they are written as one simple
    // value and not as an array, and the empty text stays too.
    EXPECT_EQ(encode(Message(), {.encodeEmptyArrays = false}),
              "30 80 80 01 00 81 00 A5 80 A0 80 00 00 00 00 A6 80 00 00 A7 80 00 00 "
              "88 01 00 89 01 00 8A 00 8C 01 00 00 00");
    // The expected text is the log, because encoding now fails at the first choice that has no
    // selection.
    EXPECT_EQ(encode(Message(), {.disableUnselectedChoiceEncoding = true}),
              "ERROR: depth=2 tag=(CTX-5)\n"
              "ERROR: depth=2 tag=(CTX-5) name=tagged\n"
              "ERROR: depth=1 tag=(UNV-SEQUENCE)\n");
}

TEST(BerEncoder, TellsWhereItFailed) {
    // The base class refuses octets once the room is full. The sequence header, number, text and
    // array header take 9 octets and two elements take 6 more, so the third element gets one octet
    // in and fails. That is the index [2] in the log.
    struct SmallBuffer : std::streambuf {
        char room[16];
        SmallBuffer() { setp(room, room + sizeof room); }
    } buffer;
    Message message;
    message.numbers = {1, 2, 3, 4};
    BerEncoder encoder;
    EXPECT_NE(encoder.encode(&buffer, message), 0);
    EXPECT_EQ(encoder.loggedMessages(),
              "ERROR: depth=3 tag=(UNV-INT)\n"
              "ERROR: depth=3 tag=(CTX-3)[2]\n"
              "ERROR: depth=2 tag=(CTX-3) name=numbers\n"
              "ERROR: depth=1 tag=(UNV-SEQUENCE)\n");
    EXPECT_EQ(encode(std::vector<int>()), "ERROR: depth=1 tag=(UNV-SEQUENCE)\n") << "arrays are members only";
}

TEST(BerEncoder, FailsWhereTheOctetsCannotBeFlushed) {
    // The octets themselves all fit, so the failing sync() is the one thing that can make encode()
    // report an error.
    struct : std::stringbuf {
        int sync() override { return -1; }
    } buffer;
    EXPECT_NE(BerEncoder().encode(&buffer, Item()), 0);
}

TEST(BerCodec, KnowsItsOptionsByName) {
    // Case is ignored, but the whole name has to match: the mere beginning "trace" finds nothing.
    EXPECT_EQ(BerDecoderOptions::lookupAttributeInfo("traceLEVEL"), &BerDecoderOptions::MEMBERS[2]);
    EXPECT_EQ(BerDecoderOptions::lookupAttributeInfo("trace"), nullptr);
    EXPECT_EQ(print(BerDecoderOptions()),
              "[ MaxDepth = 32 SkipUnknownElements = 1 TraceLevel = 0 MaxSequenceSize = 8388608 ]");
    EXPECT_EQ(print(BerEncoderOptions()),
              "[ TraceLevel = 0 QoxVersionConformance = 10500 EncodeEmptyArrays = 1 EncodeDateAndTimeTypesAsBinary = 0 "
              "DatetimeFractionalSecondPrecision = 3 DisableUnselectedChoiceEncoding = 0 ]");
}

TEST(BerUniversalTagNumber, HasNames) {
    auto number = BerUniversalTagNumber::e_BOOL;
    EXPECT_EQ(BerUniversalTagNumber::fromString(&number, "utf8_String"), 0);
    // The failed lookup must leave number as the line before set it, which the next check relies
    // on.
    EXPECT_EQ(BerUniversalTagNumber::fromString(&number, "SET"), 1);
    EXPECT_EQ(BerUniversalTagNumber::toString(number), "UTF8_STRING");
    EXPECT_EQ(BerUniversalTagNumber::toString(17), "(* UNKNOWN *)");
}

TEST(BerDecoder, ReadsWhatTheEncoderWrites) {
    EXPECT_EQ(decode<Message>(encode(full())), print(full()));
    EXPECT_EQ(decode<Message>(encode(Message())), print(Message()));
}

TEST(BerDecoder, ReadsEveryFormOfAnElement) {
    const std::string item = "[ id = 5 ]";
    // The same item comes with a short length, a length in the long form (81 03) and an indefinite
    // one.
    EXPECT_EQ(decode<Item>("30 03 80 01 05"), item);
    EXPECT_EQ(decode<Item>("30 81 03 80 01 05 FF"), item) << "octets behind the value are another's";
    EXPECT_EQ(decode<Item>("30 80 80 01 01 80 01 05 00 00"), item) << "the last value holds";
    EXPECT_EQ(decode<Item>("30 00"), "[ id = 0 ]");

    const std::string number = "[ number = 5 ]";
    EXPECT_EQ(decode<Content>("30 80 A0 80 80 01 05 00 00 00 00"), number);
    EXPECT_EQ(decode<Content>("30 05 A0 03 80 01 05"), number);
    // An empty A0 layer is accepted and leaves the choice without a selection.
    EXPECT_EQ(decode<Content>("30 02 A0 00"), "[SELECTION UNDEFINED\n ]");
}

TEST(BerDecoder, ReadsAMemberThatComesTwiceIntoTheSameValue) {
    // A3 comes twice and its elements are appended, giving 1 and 2. The second A7 holds an item
    // without an id, so the 3 read before must not show through.
    std::stringbuf buffer(
        fromHex("30 80 A3 03 02 01 01 81 01 61 A7 05 A0 03 80 01 03 "
                "A3 03 02 01 02 81 00 A7 02 A0 00 00 00"));
    Message message;
    ASSERT_EQ(BerDecoder().decode(&buffer, &message), 0);
    EXPECT_EQ(message.numbers, (std::vector<int64_t>{1, 2}));
    EXPECT_EQ(message.text, "a") << "an empty text leaves the first";
    EXPECT_EQ(message.nillable.value().id, 0) << "an optional value starts afresh";
}

TEST(BerDecoder, SkipsAndCountsUnknownMembers) {
    // The zeros in the second case include a value of 00, which must not be taken for the end of
    // the contents. In the third, the contents are no valid elements, and the length alone has to
    // carry the decoder over them. The last two have long tag numbers: 81 48 is 1 * 128 + 72 =
    // 200, and 87 FF FF FF 7F is 2147483647, the largest 31-bit number.
    for (const std::string unknown : {"85 02 01 02", "A5 80 A0 80 81 01 00 00 00 00 00", "A5 04 FF FF FF FF",
                                      "BF 81 48 00", "9F 87 FF FF FF 7F 00"}) {
        const std::string octets = "30 80 " + unknown + " 80 01 05 00 00";
        std::stringbuf buffer(fromHex(octets));
        BerDecoder decoder;
        Item item;
        EXPECT_EQ(decoder.decode(&buffer, &item), 0) << unknown << decoder.loggedMessages();
        EXPECT_EQ(item.id, 5);
        // An unknown element counts once, however many elements are nested in it.
        EXPECT_EQ(decoder.numUnknownElementsSkipped(), 1);
        EXPECT_EQ(decode<Item>(octets, {.skipUnknownElements = false}),
                  "ERROR: Unknown element (skipping is disabled)");
    }
    // A selection number the choice does not know is skipped in the same way, and the choice stays
    // unselected.
    EXPECT_EQ(decode<Content>("30 80 A0 80 82 01 05 00 00 00 00"), "[SELECTION UNDEFINED\n ]");
}

TEST(BerDecoder, SaysWhatIsWrong) {
    // The cases go from the outer header to the members in the order of their ids. Tags 9E and BE
    // have the unused number 30, as a primitive and a constructed element. In 30 80 A6 06 the
    // choice holds two selections, so three octets of its length remain after the first. The
    // length 84 7F FF FF FF is 2147483647, above the default limit of 8388608, and is refused as
    // too long although no contents follow.
    const struct {
        const char* octets;
        const char* error;
    } cases[] = {
        {"", "Error reading BER tag"},
        {"30", "Error reading BER length"},
        {"A0 00", "Expected UNIVERSAL tag class"},
        {"31 00", "Unexpected tag number"},
        {"10 00", "Expected CONSTRUCTED tag type for sequence"},
        {"30 02 80 01 05", "Expected length is not equal to consumed length"},
        {"30 04 80 01 05", "Error reading BER tag"},
        {"30 80 80 01 05 00 01", "Error reading end-of-contents octets"},
        {"30 03 02 01 05", "Expected CONTEXT tag class inside sequence"},
        {"30 03 A0 01 05", "Expected PRIMITIVE tag type for simple type"},
        {"30 80 80 80 05 00 00", "Error reading value for simple type"},
        {"30 80 80 02 05", "Error reading value for simple type"},
        {"30 80 9E 80 00 00", "Only CONSTRUCTED fields with INDEFINITE length can be skipped"},
        {"30 80 BE 80 80 02 00", "Error reading stream while skipping field"},
        {"30 80 9E 02 00", "Error reading stream while skipping field"},
        {"30 80 83 00 00 00", "Expected CONSTRUCTED tag class for array"},
        {"30 80 A3 03 80 01 05", "Expected UNIVERSAL tag class"},
        {"30 80 A3 03 04 01 05", "Unexpected tag number"},
        {"30 80 85 00 00 00", "Expected CONSTRUCTED tag type for choice"},
        {"30 80 A5 03 00 01 05", "Expected CONTEXT tag class for tagged choice"},
        {"30 80 A5 03 80 01 05", "Expected CONSTRUCTED tag type for tagged choice"},
        {"30 80 A5 02 A1 00", "Expected 0 as a tag number for tagged choice"},
        {"30 80 A5 05 A0 03 02 01 05", "Expected CONTEXT tag class for internal choice"},
        {"30 80 A6 06 80 01 05 80 01 05", "Expected length is not equal to consumed length"},
        {"30 80 87 00 00 00", "Expected CONSTRUCTED tag type for nullable"},
        {"30 80 A7 02 30 00", "Expected CONTEXT tag class for inner nillable"},
        {"30 80 A7 02 A1 00", "Expected 0 as tag number for inner nillable"},
        {"30 80 88 01 02", "Error converting enumeration value"},
        {"30 80 89 01 03", "Error converting from base type for customized"},
        {"30 80 8A 80 00 00", "'vector<char>' with indefinite length is not supported at this time"},
        {"30 80 8A 84 7F FF FF FF", "'vector<char>' length more then limit"},
        {"30 80 8A 02 00", "Stream error while reading 'vector<char>'"},
    };
    for (const auto& [octets, error] : cases) EXPECT_EQ(decode<Message>(octets), std::string("ERROR: ") + error);
}

TEST(BerDecoder, NamesTheElementsAroundAnError) {
    // The first item takes the octets 4 to 8 and is read well. The second starts at 9, and its id
    // promises three octets from 13 on, of which two are there. In the log, pos is where an
    // element starts and how far it has been read: items stands at 9 in the first report and at 13
    // in the second, after the failed element has been left. A length of -1 stands for the
    // indefinite one.
    std::stringbuf buffer(fromHex("30 80 A4 80 30 03 80 01 05 30 05 80 03 01 02"));
    BerDecoder decoder;
    Message message;
    EXPECT_NE(decoder.decode(&buffer, &message), 0);
    EXPECT_EQ(decoder.loggedMessages(),
              "ERROR: Error reading value for simple type\n"
              " within  depth=4 pos=(11,13) tag=(CTX-P-0) len=3 name=id\n"
              " within  depth=3 pos=(9,11) tag=(UNV-C-SEQUENCE) len=5\n"
              " within  depth=2 pos=(2,9) tag=(CTX-C-4) len=-1 name=items\n"
              " within  depth=1 pos=(0,2) tag=(UNV-C-SEQUENCE) len=-1\n"
              "ERROR: Error in decoding array element\n"
              " within  depth=2 pos=(2,13) tag=(CTX-C-4) len=-1 name=items\n"
              " within  depth=1 pos=(0,2) tag=(UNV-C-SEQUENCE) len=-1\n");
}

TEST(BerDecoder, TracesElementsWhenAsked) {
    std::stringbuf buffer(fromHex("30 03 80 01 05"));
    BerDecoder decoder({.traceLevel = 1});
    Item item;
    EXPECT_EQ(decoder.decode(&buffer, &item), 0);
    // On entering, pos covers the header alone; on leaving, it reaches to the end of the value.
    // The member's name appears only on leaving.
    EXPECT_EQ(decoder.loggedMessages(),
              "  Enter  depth=1 pos=(0,2) tag=(UNV-C-SEQUENCE) len=3\n"
              "    Enter  depth=2 pos=(2,4) tag=(CTX-P-0) len=1\n"
              "    Leave  depth=2 pos=(2,5) tag=(CTX-P-0) len=1 name=id\n"
              "  Leave  depth=1 pos=(0,5) tag=(UNV-C-SEQUENCE) len=3\n");
}

TEST(BerDecoder, LimitsDepthAndSize) {
    // Builds the outer sequence and depth - 1 unknown elements inside one another. Thus the limit,
    // 32 by default, is shown to hold for elements that are merely skipped as well.
    const auto nested = [](int depth) {
        std::string octets;
        for (int i = 1; i < depth; ++i) octets += "BE 80 ";
        for (int i = 1; i < depth; ++i) octets += "00 00 ";
        return "30 80 " + octets + "00 00";
    };
    EXPECT_EQ(decode<Item>(nested(32)), "[ id = 0 ]");
    EXPECT_EQ(decode<Item>(nested(33)), "ERROR: Max depth exceeded");

    const std::string threeNumbers = "30 80 A3 09 02 01 01 02 01 01 02 01 01 00 00";
    // The limit counts elements, and an array of exactly that many still passes. The text is
    // searched because the other members are printed too.
    EXPECT_NE(decode<Message>(threeNumbers, {.maxSequenceSize = 3}).find("numbers = [ 1 1 1 ]"), std::string::npos);
    EXPECT_EQ(decode<Message>(threeNumbers, {.maxSequenceSize = 2}), "ERROR: Array size exceeds the limit");
    EXPECT_EQ(decode<Message>("30 80 AB 06 02 01 01 02 01 01 00 00", {.maxSequenceSize = 1}),
              "ERROR: Array size exceeds the limit");
}

// Takes 1 MB, of which the octets give no more than the text, and nobody touches the rest.
struct LargeItem {
    // The empty body matters: with a defaulted constructor, value-initialization would fill the
    // rest with zeros and so touch the whole megabyte.
    LargeItem() {}
    // Moves the text alone, since a defaulted move would copy the rest as well whenever a vector
    // grows. Declaring it also removes the copy constructor.
    LargeItem(LargeItem&& other) noexcept : text(std::move(other.text)) {}

    std::string text;
    char rest[(1 << 20) - sizeof(std::string)];

    ATTRIBUTES(LargeItem) = {ATTRIBUTE(text)};
};

struct LargeItems {
    // Two arrays, to show that they draw on one common allowance: 33 items would be well below 64
    // MB if each array were counted by itself.
    std::vector<LargeItem> first, second;

    ATTRIBUTES(LargeItems) = {ATTRIBUTE(first), ATTRIBUTE(second)};
};

TEST(BerDecoder, MakesItemsOf64MegabytesOrOf32TimesTheOctets) {
    const auto decodeItems = [](int numFirst, int numSecond, const std::string& item) {
        // These are raw octets, not hex, as are the items appended to them.
        std::string octets = fromHex("30 80 A0 80");
        while (numFirst--) octets += item;
        octets += fromHex("00 00 A1 80");
        while (numSecond--) octets += item;
        std::stringbuf buffer(octets + fromHex("00 00 00 00"));
        BerDecoder decoder;
        LargeItems items;
        if (decoder.decode(&buffer, &items) == 0) return std::string();
        return decoder.loggedMessages().substr(0, decoder.loggedMessages().find('\n'));
    };
    const std::string empty = fromHex("30 00");
    // An empty item is two octets long, so 32 times the octets comes to a few kilobytes and the 64
    // MB decide. 32 + 32 items reach that exactly, and one more is refused.
    EXPECT_EQ(decodeItems(32, 32, empty), "");
    EXPECT_EQ(decodeItems(32, 33, empty), "ERROR: Array size exceeds the limit");
    // Such an item has 0xC000 + 8 = 49160 octets, and 32 times that is about 1.5 MB, more than the
    // 1 MB it takes in memory. The allowance therefore grows faster than the items use it up, and
    // the 65th passes.
    EXPECT_EQ(decodeItems(32, 33, fromHex("30 82 C0 04 80 82 C0 00") + std::string(0xC000, 'a')), "");
}

// A value that no table describes: a number, and further ones in it.
struct Tree {
    // Used as context tag numbers: 80 marks the number and A1 a child.
    enum { NUMBER, CHILD };
    int number = 0;
    std::vector<Tree> children;

    // The defaults give the outermost tree the tag of a sequence, 30. A child is called with its
    // context tag instead, so it has no sequence header of its own.
    int encodeBer(BerEncoder* encoder, int tagClass = BerConstants::e_UNIVERSAL, int tagNumber = 16) const {
        return encoder->encodeConstructed(tagClass, tagNumber, [&] {
            // Lives until the lambda returns, and so spans the number and the whole subtree.
            const BerEncoder::Nesting nesting(encoder);
            int result = encoder->encodeSimple(number, BerConstants::e_CONTEXT_SPECIFIC, NUMBER);
            for (const Tree& child : children) {
                // Once something has failed, the short circuit keeps further children from being
                // written, and the failure is passed up as 1.
                result = result || child.encodeBer(encoder, BerConstants::e_CONTEXT_SPECIFIC, CHILD);
            }
            return result;
        });
    }

    // For the outermost tree only, whose header nobody has read yet.
    int decodeBer(BerDecoder* decoder) {
        BerDecoderNode node(decoder);
        if (int error = node.readHeader()) return error;
        return decodeMembers(decoder, &node);
    }
    // Expects a node whose header has been read, and reads its trailer at the end. A child comes
    // here directly, because the loop had to read its header to learn the tag; going through
    // decodeBer() would take the child's first member for a header.
    int decodeMembers(BerDecoder* decoder, BerDecoderNode* node) {
        while (node->hasMore()) {
            BerDecoderNode member(decoder);
            int error = member.readHeader();
            if (error) return error;
            if (member.tagNumber() == NUMBER) {
                error = member.decodeSimple(&number) || member.readTrailer();
            } else if (member.tagNumber() == CHILD) {
                // No trailer is read here, as the nested call has already done so. The reference
                // to the new child stays valid meanwhile, since the recursion adds to the child's
                // own vector and not to this one.
                error = children.emplace_back().decodeMembers(decoder, &member);
            } else {
                error = member.skipUnknownMember();
            }
            if (error) return error;
        }
        return node->readTrailer();
    }
};

TEST(BerCodec, LetsATypeWithoutATableWriteAndReadItself) {
    const std::string octets = "30 80 80 01 01 A1 80 80 01 02 A1 80 80 01 03 00 00 00 00 00 00";
    EXPECT_EQ(encode(Tree{1, {{2, {{3, {}}}}}}), octets);

    // Cutting off six characters removes "30 80 ", which is put back with an unknown member 82
    // behind it. That member is not kept, so encoding the tree again gives the original octets.
    std::stringbuf buffer(fromHex("30 80 82 01 09 " + octets.substr(6)));
    BerDecoder decoder;
    Tree tree;
    EXPECT_EQ(decoder.decode(&buffer, &tree), 0) << decoder.loggedMessages();
    EXPECT_EQ(encode(tree), octets);
    EXPECT_EQ(decoder.numUnknownElementsSkipped(), 1);
}

TEST(BerDecoder, RefusesAnInputCutAnywhere) {
    const std::string octets = fromHex(encode(full()));
    // The full size is included as the one case that must succeed. Even a cut of the last octet
    // has to fail, because the outer sequence has an indefinite length and ends only with its 00
    // 00.
    for (size_t size = 0; size <= octets.size(); ++size) {
        std::stringbuf buffer(octets.substr(0, size));
        Message message;
        EXPECT_EQ(BerDecoder().decode(&buffer, &message) == 0, size == octets.size()) << size;
    }
}

}  // namespace
