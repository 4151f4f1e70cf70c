/*
 * Converts messages to the legacy form and back, in some tests comparing byte for byte, in others
 * after a round trip. The helpers toV0 and fromV0 carry plain strings into and out of blobs, so
 * that whole messages can be written as literals. Damaged messages are put together from a header
 * and a body, and the tests look at the result code and at what is left of payload and options.
 */
#include "apimsgu_messageutil.h"

#include <gtest/gtest.h>

#include <sstream>

#include "apimsg_stream.h"
#include "apimsg_v0msgheader.h"
#include "apimsg_vocabulary.h"
#include "qenbb_blobutil.h"
#include "qenbb_pooledblobbufferfactory.h"

namespace Tarnwell::apimsgu {
namespace {

using apimsg::MessageProlog;
using apimsg::MessageType;
using apimsg::OptionType;
using apimsg::V0MsgHeader;
using namespace std::string_literals;

qenbb::PooledBlobBufferFactory factory(16);  // so that headers and tails stand over several buffers

qenbb::Blob blob(std::string_view bytes) {
    qenbb::Blob result(&factory);
    qenbb::BlobUtil::append(&result, bytes.data(), 0, static_cast<int>(bytes.size()));
    return result;
}

constexpr auto bytesOf = qenbb::BlobUtil::bytesOf;

std::string toV0(const MessageProlog& prolog, std::string_view payload, bool asShortHeader = true) {
    qenbb::Blob message(&factory);
    EXPECT_EQ(0, MessageUtil::convertToV0(&message, prolog, blob(payload), asShortHeader));
    return bytesOf(message);
}

struct Message {
    int result;
    MessageProlog prolog;
    std::string payload;
};

Message fromV0(const std::string& bytes) {
    Message message;
    qenbb::Blob payload;
    // The message begins at 6, the length of "before", so offsets counted from the start of the
    // blob give wrong payloads. The source blob is gone when bytesOf runs; the payload must keep
    // its buffers alive.
    message.result = MessageUtil::convertFromV0(&message.prolog, &payload, blob("before" + bytes + "behind"), 6);
    message.payload = bytesOf(payload);
    return message;
}

// A short legacy message of a type that has a tail but no prefix.
std::string sessionMessage(int32_t misc, const std::string& body) {
    // misc is where the payload ends, counted from the start of the header, which has 24 bytes.
    V0MsgHeader header;
    header.setType(MessageType::DOWNSTREAM_SESSION_MSG);
    header.setMisc(misc);
    header.setTotalLength(static_cast<uint32_t>(24 + body.size()));
    return std::string(header.bytes()) + body;
}

TEST(MessageUtil, writesARequestWithItsTail) {
    MessageProlog prolog(MessageType::REQUEST, 100);
    prolog.setContextId(7);
    prolog.setEncoding(2);
    prolog.setFlags(0x0102);
    // The total is 0x36 = 54: 24 of header, 4 for the user, 10 of payload, 16 of tail. The tail
    // begins at 0x26 = 38. Its first word, 12, doesn't count itself; then come the number of items
    // and one item with encoding 2 and flags 0x0102, low byte first.
    EXPECT_EQ(
        "\0\0\4\xbe\0\0\0\x36\0\0\0\7\0\0\1\0\0\0\0\x26\0\0\0\x64"s
        "\0\0\0\0"
        "0123456789"
        "\0\0\0\x0c\0\0\0\1\0\x15\0\4\2\0\2\1"s,
        toV0(prolog, "0123456789"));
    prolog.setServiceCode(9000);  // the servers there know the encoding
    EXPECT_EQ(38, toV0(prolog, "0123456789").size());

    const uint32_t words[] = {1, 2};
    prolog.setContextId(words, 2);
    qenbb::Blob message(&factory);
    EXPECT_EQ(-1, MessageUtil::convertToV0(&message, prolog, blob("")));
}

TEST(MessageUtil, placesOptionsInTheLongHeader) {
    MessageProlog prolog(MessageType::ERRORCOMM, 9);
    prolog.setContextId(7);
    const std::string key(32, 'k');
    // The first two words of the address pair go in reversed, abcd as dcba, the others as they
    // are. The timeout travels in units of 4, so 30 becomes 7. Of two users the first counts.
    // Header, key and body make 56 + 32 + 4 = 0x5c.
    const std::pair<int, std::string> options[] = {{OptionType::PROTOCOL_OPTION_ADDR_PAIR, "abcdefghijklmnop"},
                                                   {OptionType::PROTOCOL_OPTION_TIMEOUT, "\0\0\0\x1e"s},
                                                   {OptionType::PROTOCOL_OPTION_SERVICE_KEY, key},
                                                   {OptionType::APP_V0HDR_OPTIONTYPE_MISCVALUE, "misc"},
                                                   {OptionType::APP_V0HDR_OPTIONTYPE_CPUSERID1, "user"},
                                                   {OptionType::APP_V0HDR_OPTIONTYPE_CPUSERID1, "more"}};
    for (const auto& [type, data] : options) ASSERT_TRUE(prolog.addOption(type, data));
    EXPECT_EQ("\0\0\3\xbc\0\0\0\x5c\0\0\0\7\0\7\0\0hgfemnop\0\0\0\0dcbaijklmiscuser\0\0\0\0\0\0\0\0\0\0\0\x09"s + key +
                  "body",
              toV0(prolog, "body", false));

    // The key option is still set, but the body follows the user at once, as service 9 takes no
    // key.
    prolog.setMessageType(MessageType::CLIENTREQUEST);  // in short form its user comes first, once, and reversed
    EXPECT_EQ("resubody", toV0(prolog, "body").substr(24, 8));
}

TEST(MessageUtil, returnsOptionsAndPayloadFromTheLegacyForm) {
    for (const bool asShortHeader : {true, false}) {
        for (const int type : {MessageType::REQUEST, MessageType::RESPONSE, MessageType::ERRORCOMM}) {
            MessageProlog prolog(type, 28);
            prolog.setContextId(77);
            prolog.setEncodingAndFlags(0x12345678);
            const bool isRequest = MessageUtil::isRequestType(type), isLong = !asShortHeader;
            const bool hasPrefix = asShortHeader && type == MessageType::REQUEST;
            // Adds an option just where the form under test has a place for it; others would get
            // lost and fail the comparison.
            const auto addIf = [&](bool isCarried, int optionType, std::string_view data) {
                EXPECT_TRUE(!isCarried || prolog.addOption(optionType, data));
            };
            addIf(isRequest, OptionType::TAIL_OPTION_UUID, "uuid");
            addIf(isRequest, OptionType::TAIL_OPTION_TOOL, "");
            addIf(hasPrefix, OptionType::APP_V0HDR_OPTIONTYPE_CPUSERID1, "1234");
            addIf(isLong, OptionType::PROTOCOL_OPTION_ADDR_PAIR, "AAAABBBBCCCCDDDD");
            addIf(isLong || hasPrefix, OptionType::PROTOCOL_OPTION_SERVICE_KEY, "a service key of 32 characters..");
            addIf(isLong, OptionType::APP_V0HDR_OPTIONTYPE_CPUSERID1, "5678");
            addIf(!isRequest, OptionType::APP_V0HDR_OPTIONTYPE_MISCVALUE, "\xff\xff\xf7\x69");
            // 0x1c = 28 is a multiple of 4 and so comes back whole.
            addIf(true, OptionType::PROTOCOL_OPTION_TIMEOUT, "\0\0\0\x1c"s);
            prolog.setPayloadNumBytes(13);

            const Message back = fromV0(toV0(prolog, "a new payload", asShortHeader));
            EXPECT_EQ(0, back.result);
            EXPECT_EQ("a new payload", back.payload);
            // The legacy form brings back no version, and encoding and flags only with the tail of
            // a request.
            prolog.setVersion(0, 0);
            if (!isRequest) prolog.setEncodingAndFlags(0);
            EXPECT_EQ(prolog, back.prolog) << prolog << '\n' << back.prolog;
        }
    }
}

// The key of 5 characters is filled up with 27 zero bytes to 32. The timeout has one byte in units
// of 4, so 1030 is cut to 255 * 4 = 1020; the empty option behind it changes nothing.
TEST(MessageUtil, completesWhatOptionsLack) {
    MessageProlog prolog(MessageType::REQUEST, 28);
    ASSERT_TRUE(prolog.addOption(OptionType::PROTOCOL_OPTION_SERVICE_KEY, "short"));
    ASSERT_TRUE(prolog.addOption(OptionType::PROTOCOL_OPTION_ADDR_PAIR, "short"));
    ASSERT_TRUE(prolog.addOption(OptionType::PROTOCOL_OPTION_TIMEOUT, 1030u));
    ASSERT_TRUE(prolog.addOption(OptionType::PROTOCOL_OPTION_TIMEOUT, ""));
    const Message back = fromV0(toV0(prolog, "payload"));
    EXPECT_EQ("payload", back.payload);
    EXPECT_EQ("short" + std::string(27, '\0'), back.prolog.findOption(OptionType::PROTOCOL_OPTION_SERVICE_KEY)->data());
    EXPECT_EQ(1020, back.prolog.findOption(OptionType::PROTOCOL_OPTION_TIMEOUT)->dataWord());
}

TEST(MessageUtil, leavesOutOptionsThatOverflowTheTail) {
    MessageProlog prolog(MessageType::RESPONSE, 100);
    // With 8 bytes for the tail's first two words and 4 for the head of each item, the first
    // option reaches 1012. The second would reach 2116, beyond 2048, and is skipped; the later
    // ones still fit, at 2016 and 2040.
    for (const int length : {1000, 1100, 1000, 20}) {
        ASSERT_TRUE(prolog.addOption(OptionType::TAIL_OPTION_TOOL, std::string(length, 'x')));
    }
    const Message back = fromV0(toV0(prolog, ""));
    EXPECT_EQ(3, back.prolog.numOptions());
    EXPECT_EQ(20, back.prolog.findLastOption(OptionType::TAIL_OPTION_TOOL)->data().size());
}

TEST(MessageUtil, findsTheEndOfThePayload) {
    // A misc of 30 ends the payload after 6 bytes. With 0, -1 or 24, the end of the header, there
    // counts as no tail and the payload is the whole body. 20 lies inside the header and 35 behind
    // the total of 34, so both are refused.
    const struct {
        int32_t misc;
        int result;
        const char* payload;
    } cases[] = {{0, 0, "0123456789"}, {30, 0, "012345"}, {34, 0, "0123456789"}, {24, 0, "0123456789"},
                 {20, -1, ""},         {35, -1, ""},      {INT32_MAX, -1, ""},   {-1, 0, "0123456789"}};
    for (const auto& [misc, result, payload] : cases) {
        const Message message = fromV0(sessionMessage(misc, "0123456789"));
        EXPECT_EQ(result, message.result) << misc;
        EXPECT_EQ(payload, message.payload) << misc;
    }

    std::string beyondTheData = sessionMessage(0, "0123456789");
    // Byte 7 is the low byte of the total length. From the offset on there are 34 + 6 = 40 bytes,
    // one too few, though the whole blob has 46.
    beyondTheData[7] = 41;
    EXPECT_EQ(-1, fromV0(beyondTheData).result);
}

TEST(MessageUtil, refusesRequestsWithoutTheirPrefix) {
    V0MsgHeader header;
    header.setType(MessageType::REQUEST);
    const auto result = [&](int serviceCode, int bodyLength) {
        header.setServiceCode(serviceCode);
        header.setTotalLength(24 + bodyLength);
        return fromV0(std::string(header.bytes()) + std::string(bodyLength, 'x'));
    };
    // A request needs 4 bytes for its user, and for service 28 another 32 for the key: 20 fall
    // short, 36 are just enough. An empty body is accepted, and the user option is there
    // nevertheless.
    EXPECT_EQ(-1, result(5, 2).result);
    EXPECT_EQ(-1, result(28, 20).result);
    EXPECT_EQ(0, result(28, 36).result);
    const Message empty = result(5, 0);
    EXPECT_EQ(0, empty.result);
    EXPECT_EQ(2, empty.prolog.findOption(OptionType::APP_V0HDR_OPTIONTYPE_CPUSERID1)->numWords());
}

TEST(MessageUtil, readsWhatIsSoundOfATail) {
    const std::string feature = "\0\x16\0\5abcde"s, misaligned = "\0\x14\0\6abcdef"s, uuid = "\0\x12\0\4uuid"s;
    // Items are packed without padding behind length and count: 0x1f = 31 is 4 + 9 + 10 + 8. The
    // feature is padded to 8 bytes when read, while the 6 bytes of type 0x14 are dropped. A length
    // of 0x13 = 19 cuts the second uuid short by one byte, and 0x0d = 13 exceeds the 12 bytes
    // present. 0x1000 is refused although enough bytes follow. A count of 0 still yields the first
    // item.
    const struct {
        const char* what;
        std::string tail;
        std::string data;  // of all options
    } cases[] = {
        {"padded and skipped", "\0\0\0\x1f\0\0\0\3"s + feature + misaligned + uuid, "abcde\0\0\0uuid"s},
        {"one item announced", "\0\0\0\x14\0\0\0\1"s + uuid + uuid, "uuid"},
        {"item beyond the tail", "\0\0\0\x13\0\0\0\2"s + uuid + uuid, "uuid"},
        {"encoding cut off", "\0\0\0\x08\0\0\0\1\0\x15\0\0"s, ""},
        {"no length", "\0\0\0\0\0\0\0\1"s + uuid, ""},
        {"length beyond the message", "\0\0\0\x0d\0\0\0\1"s + uuid, ""},
        {"length beyond the limit", "\0\0\x10\0\0\0\0\1"s + uuid + std::string(5000, 'x'), ""},
        {"no item announced", "\0\0\0\x14\0\0\0\0"s + uuid + uuid, "uuid"},
        {"type beyond those of options", "\0\0\0\x14\0\0\0\2\xfc\x14\0\4fake"s + uuid, "uuid"},
        {"head cut off", "\0\0\0\x0c\0\0\0"s, ""},
        {"negative count", "\0\0\0\x0c\xff\0\0\1"s + uuid, ""},
    };
    for (const auto& [what, tail, data] : cases) {
        const Message message = fromV0(sessionMessage(24 + 4, "body" + tail));
        EXPECT_EQ(0, message.result) << what;
        EXPECT_EQ("body", message.payload) << what;
        std::string found;
        for (const auto& option : message.prolog.options()) found += option.data();
        EXPECT_EQ(data, found) << what;
    }
}

TEST(MessageUtil, writesAWholeMessage) {
    MessageProlog prolog(MessageType::CONNECTASK, 0);
    prolog.setPayloadNumBytes(5);
    qenbb::Blob message(&factory);
    MessageUtil::writeMessage(&message, prolog, "hello");
    EXPECT_EQ(prolog.packetNumBytes(), message.length());
    // The 5 bytes are padded with 3 zeros to whole words.
    EXPECT_EQ("hello\0\0\0"s, bytesOf(message).substr(prolog.prologNumBytes()));
    EXPECT_EQ(prolog.prologNumBytes(), prolog.load(bytesOf(message).data(), message.length()));
}

TEST(MessageUtil, codesPayloadsByTheirEncoding) {
    const apimsg::Close close{{17, 18}};
    // One buffer serves the whole test: the failed encoding writes nothing, decoding with encoding
    // 0 must leave the bytes for the next call, and a good decoding uses them up, so the last one
    // fails.
    std::stringbuf payload;
    EXPECT_EQ(-1, MessageUtil::encodePayload(&payload, apimsg::Encoding::e_PRIVATE, close));
    EXPECT_EQ("", payload.str());
    for (const int encoding : {apimsg::Encoding::e_XML, apimsg::Encoding::e_BER}) {
        EXPECT_EQ(0, MessageUtil::encodePayload(&payload, encoding, close));
        apimsg::Close decoded;
        EXPECT_EQ(-1, MessageUtil::decodePayload(&decoded, 0, &payload));
        EXPECT_EQ(0, MessageUtil::decodePayload(&decoded, encoding, &payload));
        EXPECT_EQ(close.streamHandleList, decoded.streamHandleList);
        EXPECT_EQ(-1, MessageUtil::decodePayload(&decoded, encoding, &payload));
    }
}

TEST(MessageUtil, takesTheWholeBodyOfATick) {
    // For the session message above, a misc of 30 ended the payload after 6 bytes; a tick ignores
    // it and has no tail.
    std::string tick = sessionMessage(30, "0123456789");
    MessageProlog prolog;
    qenbb::Blob payload;
    EXPECT_EQ(0, MessageUtil::convertFromV0Tick(&prolog, &payload, blob(tick), 0));
    EXPECT_EQ("0123456789", bytesOf(payload));
    EXPECT_EQ(10, prolog.payloadNumBytes());
    EXPECT_EQ(0, prolog.numOptions());
    EXPECT_EQ(-1, MessageUtil::convertFromV0Tick(&prolog, &payload, blob(sessionMessage(0, "")), 0));
}

}  // namespace
}  // namespace Tarnwell::apimsgu
