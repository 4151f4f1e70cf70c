/*
 * Checks the header against literal bytes, so that a change of the layout shows even if loading
 * and storing still agree with each other. The helpers stored() and load() run the buffer and the
 * stream variant side by side and compare them, and most tests go through them. The cases cover
 * padding, resizing in place, the size limit, inline storage, the short form, damaged input, trace
 * records and printing.
 */
#include "apimsg_messageprolog.h"

#include <gmock/gmock.h>

#include <sstream>
#include <vector>

#include "apimsg_vocabulary.h"
#include "qutl_testobserver.h"

namespace Tarnwell::apimsg {
namespace {

// The buffer has exactly the size needed and is filled with '?', so that a byte left unwritten
// differs from the stream's.
std::string stored(const MessageProlog& prolog, bool asShortForm = false) {
    std::string bytes(asShortForm ? MessageProlog::SHORT_FORM_LENGTH : prolog.prologNumBytes(), '?');
    EXPECT_TRUE(prolog.store(bytes.data(), static_cast<int>(bytes.size()), asShortForm));
    std::stringbuf stream;
    EXPECT_TRUE(prolog.store(&stream, asShortForm));
    EXPECT_EQ(bytes, stream.str());
    return bytes;
}

// Both loads; they must agree.
int load(MessageProlog* prolog, const std::string& bytes) {
    std::stringbuf stream(bytes);
    MessageProlog fromStream;
    const int result = fromStream.load(&stream);
    EXPECT_EQ(result, prolog->load(bytes.data(), static_cast<int>(bytes.size())));
    // A short header keeps its form bit when it comes from a stream, so the images may differ
    // then.
    EXPECT_TRUE(fromStream.isShortProlog() || fromStream == *prolog);
    EXPECT_EQ(prolog->numOptions(), fromStream.numOptions());
    return result;
}

TEST(MessageProlog, beginsEmpty) {
    // The length is given because the literal contains zeros. 0x18 is the packet of 24 bytes, 6
    // the prolog in words, then one context-id word and 5 header words.
    const std::string expected("\1\6\0\0\0\0\0\x18\0\6\1\5\0\0\0\0\0\0\0\0\0\0\0\0", 24);
    EXPECT_EQ(expected, stored(MessageProlog()));
    EXPECT_EQ(6, MessageProlog(1, 0, 984, 9).versionMinor());
}

TEST(MessageProlog, padsThePayload) {
    // A payload of 5 gets 3 bytes of padding: 24 + 5 + 3 = 32.
    const struct {
        uint32_t payload, packet;
        int padding;
    } cases[] = {{0, 24, 0}, {1, 28, 3}, {4, 28, 0}, {5, 32, 3}, {7, 32, 1}};
    for (const auto& [payload, packet, padding] : cases) {
        MessageProlog prolog;
        prolog.setPayloadNumBytes(payload);
        EXPECT_EQ(packet, prolog.packetNumBytes());
        EXPECT_EQ(padding, prolog.paddingNumBytes());
        EXPECT_EQ(payload, prolog.payloadNumBytes());
    }
}

TEST(MessageProlog, keepsOptionsAndPayloadWhileFieldsChangeTheirLength) {
    MessageProlog prolog(MessageType::REQUEST, -5);
    prolog.setPayloadNumBytes(5);
    prolog.setFlags(MessageProlog::e_PARTIAL);
    prolog.setEncoding(Encoding::e_BER);
    ASSERT_TRUE(prolog.addOption(7, "12345"));
    ASSERT_TRUE(prolog.addOption(8, 258u));
    ASSERT_TRUE(prolog.addOption(7, ""));
    const uint32_t words[] = {1, 2, 3};
    prolog.setContextId(words, 3);
    // This call and the next one are out of range and must leave the three words in place.
    prolog.setContextId(words, 0);
    prolog.setContextId(words, 64);

    // Header, context id, "12345" with its option word, one data word with its own, and the empty
    // option.
    EXPECT_EQ(5 + 3 + 3 + 2 + 1, prolog.prologNumWords());
    EXPECT_EQ(5, prolog.payloadNumBytes());
    EXPECT_EQ(3, prolog.contextId(2));
    EXPECT_EQ(std::string_view("12345\0\0\0", 8), prolog.findOption(7)->data());
    EXPECT_EQ(258, prolog.findOption(8)->dataWord());
    EXPECT_EQ(1, prolog.findLastOption(7)->numWords());
    EXPECT_EQ(prolog.optionsEnd(), prolog.findOption(9));

    MessageProlog loaded;
    EXPECT_EQ(prolog.prologNumBytes(), load(&loaded, stored(prolog)));
    EXPECT_EQ(prolog, loaded);
    EXPECT_EQ(-5, loaded.serviceCode());
    EXPECT_EQ(MessageProlog::e_PARTIAL, loaded.flags());
    EXPECT_EQ(Encoding::e_BER, loaded.encoding());

    // Nothing of type 9 is there, so this passes optionsEnd(), which removes nothing.
    EXPECT_EQ(prolog.optionsEnd(), prolog.removeOption(prolog.findOption(9)));
    EXPECT_EQ(prolog, loaded);
    // The first option goes, and the result is the one that took its place.
    EXPECT_EQ(8, prolog.removeOption(prolog.findOption(7))->type());
    prolog.setContextId(77);
    EXPECT_EQ(258, prolog.findOption(8)->dataWord());
    EXPECT_EQ(2, prolog.numOptions());
    EXPECT_NE(prolog, loaded);
    prolog.removeAllOptions();
    EXPECT_EQ(24, prolog.prologNumBytes());
    // The 24 bytes left, the payload of 5 and its padding of 3: removing options leaves the
    // payload length alone.
    EXPECT_EQ(32, prolog.packetNumBytes());
    EXPECT_EQ(prolog.optionsEnd(), prolog.optionsBegin());
}

TEST(MessageProlog, growsToItsLimit) {
    MessageProlog prolog;
    std::vector<MessageProlog> copies;
    while (prolog.addOption(1, std::string(800, 'a'))) copies.push_back(prolog);
    // An option here takes 201 words. 326 of them fit behind the first 6 words, which leaves 65535
    // - 6 - 65526 = 3 words, or 12 bytes.
    const size_t left = 4 * (MessageProlog::MAX_WORDS - prolog.prologNumWords());
    // 9 bytes of data need 1 + 3 words, one too many; the 8 bytes below need 1 + 2 and fill the
    // header to the last word.
    EXPECT_FALSE(prolog.addOption(2, std::string(left - 3, 'b')));
    EXPECT_TRUE(prolog.addOption(2, std::string(left - 4, 'b')));
    const uint32_t words[] = {1, 2};
    // A second context-id word would exceed the limit, so the call changes nothing.
    prolog.setContextId(words, 2);
    EXPECT_EQ(MessageProlog::MAX_WORDS, prolog.prologNumWords());

    MessageProlog loaded;
    EXPECT_EQ(4 * MessageProlog::MAX_WORDS, load(&loaded, stored(prolog)));
    EXPECT_EQ(copies.size() + 1, loaded.numOptions());
    // A small header assigned to an object that has grown to the limit.
    loaded = copies[0];
    EXPECT_EQ(copies[0], loaded);
    EXPECT_EQ(std::string(800, 'a'), copies[1].findLastOption(1)->data());
}

TEST(MessageProlog, loadsUpTo1024BytesWithoutAllocating) {
    MessageProlog sent, loaded;
    // 24 bytes, one option word and 996 bytes of data make 1024, the size of the inline buffer.
    ASSERT_TRUE(sent.addOption(7, std::string(996, 'a')));
    const auto isInside = [&] {
        const void* const data = loaded.findOption(7)->data().data();
        // std::less orders pointers even if they belong to different objects, which a plain <
        // doesn't promise.
        return std::less<const void*>()(&loaded, data) && std::less<const void*>()(data, &loaded + 1);
    };
    ASSERT_EQ(1024, load(&loaded, stored(sent)));
    EXPECT_TRUE(isInside());
    std::stringbuf stream(stored(sent));
    ASSERT_EQ(1024, loaded.load(&stream));
    EXPECT_TRUE(isInside());
}

TEST(MessageProlog, travelsInShortForm) {
    const std::string bytes("\1\xa6\4\xb7\0\0\0\x10", 8);  // one byte of padding
    MessageProlog prolog;
    EXPECT_EQ(8, load(&prolog, bytes));
    EXPECT_EQ(MessageType::RESOLVE_RESPONSE, prolog.messageType());
    // The short header announces 16 bytes, 8 of them behind it. With the full header of 24 that
    // makes 32, and less one byte of padding the payload is 7.
    EXPECT_EQ(32, prolog.packetNumBytes());
    EXPECT_EQ(7, prolog.payloadNumBytes());
    EXPECT_EQ(bytes, stored(prolog, true));

    std::stringbuf stream(bytes);
    MessageProlog fromStream;
    EXPECT_EQ(8, fromStream.load(&stream));
    EXPECT_TRUE(fromStream.isShortProlog());
    EXPECT_THAT((std::ostringstream() << fromStream).str(), testing::EndsWith(" leadingFlags = [shortProlog ] ]"));
    EXPECT_EQ(stored(prolog), stored(fromStream));  // a peer must not read this as a short one

    // A length of 8 leaves nothing behind the header, yet the second byte announces one byte of
    // padding.
    for (const char length : {0, 7, 8}) {  // too short for header and padding
        EXPECT_EQ(-1, load(&prolog, std::string("\1\xa6\4\xb7\0\0\0", 7) + length));
    }
}

TEST(MessageProlog, refusesDamagedHeaders) {
    MessageProlog valid;
    ASSERT_TRUE(valid.addOption(7, 0u));
    // Valid bytes are 32 of prolog and 4 of payload with padding. The option starts at offset 24,
    // so byte 27 is the low byte of its length, which is 2.
    valid.setPayloadNumBytes(3);
    const struct {
        size_t offset;
        char value;
        const char* why;
    } cases[] = {
        {11, 4, "header too short"},
        {9, 4, "prolog shorter than its header"},
        {7, 32, "packet shorter than its header and padding"},
        {10, 0, "no context id"},
        {10, 5, "context id too long"},
        {27, 0, "option without its header word"},
        {27, 3, "option longer than the rest"},
        {27, 1, "a second option without its header word"},
    };
    for (const auto& [offset, value, why] : cases) {
        std::string bytes = stored(valid);
        MessageProlog prolog;
        // Loads a good header first, so that the refusal has something to clear.
        EXPECT_EQ(32, load(&prolog, bytes));
        bytes[offset] = value;
        EXPECT_EQ(-1, load(&prolog, bytes)) << why;
        EXPECT_EQ(MessageProlog(), prolog) << why;
    }
}

using MessagePrologLog = qutl::LoggerManagerTest;

TEST_F(MessagePrologLog, saysWhereAStreamEnded) {
    manager.categories().setAllThresholdLevels({0, qutl::Severity::TRACE, 0, 0});
    // Two words of extended header, the context id, and an option of one data word.
    const std::string bytes("\1\6\0\0\0\0\0\x28\0\x0a\1\7\0\0\0\0\0\0\0\0extended\0\0\0\5\0\7\0\2data", 40);
    // The parts end at 20, 28, 32, 36 and 40 bytes; an input cut one byte before such an end must
    // be reported for that part. The fifth input is whole but claims 3 words, which would reach 32
    // + 12 = 44.
    const std::pair<std::string, std::string> cases[] = {
        {bytes.substr(0, 19), "Header validation failed. ssize: 19"},
        {bytes.substr(0, 27), "Failed to reading extended header"},
        {bytes.substr(0, 31), "Failed to reading contextid"},
        {bytes.substr(0, 35), "Can't readin option"},
        {bytes.substr(0, 35) + "\3data", "Bad option length:3 type=7"},
        {bytes.substr(0, 39), "Failed to readin option data"},
        {bytes, "numOptions=1"},
    };
    MessageProlog prolog;
    for (const auto& [input, expected] : cases) {
        std::stringbuf stream(input);
        EXPECT_EQ(input == bytes ? 40 : -1, prolog.load(&stream));
        EXPECT_THAT(observer->takeLines(), testing::Contains("TRACE MessageProlog::load " + expected));
    }
    EXPECT_EQ(5, prolog.contextId());
    EXPECT_EQ("data", prolog.findOption(7)->data());

    EXPECT_EQ(40, prolog.load(bytes.data(), 40));  // as for every packet: without a record
    EXPECT_THAT(observer->takeLines(), testing::IsEmpty());
}

TEST(MessageProlog, prints) {
    MessageProlog prolog(MessageType::PING_REQUEST, ServiceCode::TOKENS);
    prolog.setFlags(MessageProlog::e_PARTIAL | MessageProlog::e_SOURCE_ROUTE);
    prolog.setContextId(17);
    // Three words with its data padded, and the timeout two: 6 + 3 + 2 = 11 words, or 44 bytes.
    ASSERT_TRUE(prolog.addOption(OptionType::PROTOCOL_OPTION_API_KEY, "secret"));
    ASSERT_TRUE(prolog.addOption(OptionType::PROTOCOL_OPTION_TIMEOUT, 30u));

    std::ostringstream line;
    // The operator passes no printer, so the options show in the lengths but not in the text.
    line << prolog;
    EXPECT_EQ(
        "MessageProlog = [ Version = 1.6 messageType = 1238(PING_REQUEST) serviceCode = 113(TOKENS) "
        "packetNumBytes = 44 prologNumWords = 11 headerNumWords = 5 payloadNumBytes = 0 contextId = 17 "
        "flags = [partial sourceRoute ] leadingFlags = none ]",
        line.str());

    std::ostringstream lines;
    prolog.print(lines, 1, 2, [](std::ostream& stream, const MessageProlog::Option& option, int, int) {
        // Declining leaves the option to print(), which writes its type and size without the data.
        if (option.type() != OptionType::PROTOCOL_OPTION_TIMEOUT) return false;
        stream << "timeout " << option.dataWord();
        return true;
    });
    EXPECT_THAT(lines.str(), testing::StartsWith("  MessageProlog = [\n    Version = 1.6\n"));
    EXPECT_THAT(lines.str(), testing::EndsWith("\n    [optionType = 25, optionNumWords = 2]\n    timeout 30\n  ]\n"));

    std::string bytes = stored(MessageProlog());
    // A leading flag without a name: the value isn't zero, so it prints as "[]" and not as "none".
    bytes[1] |= 0x10;
    ASSERT_EQ(24, load(&prolog, bytes));
    const uint32_t words[] = {0x01020304, 0xa0b0c0d0};
    // Two words, so the context id is printed as single bytes in hex and not as a number.
    prolog.setContextId(words, 2);
    EXPECT_THAT((std::ostringstream() << prolog).str(),
                testing::EndsWith(" contextId = 01 02 03 04 A0 B0 C0 D0  flags = none leadingFlags = [] ]"));
}

}  // namespace
}  // namespace Tarnwell::apimsg
