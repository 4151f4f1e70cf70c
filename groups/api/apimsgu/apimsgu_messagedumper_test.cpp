/*
 * Checks the text that the dumpers write for whole messages, ticks, trace options and plain blobs.
 * Each test builds its input in memory, wraps it in a dumper and gets the text as a string through
 * text(), or through dump() for a prolog with its payload. Most checks look for substrings or
 * endings, so the layout around them may change. The tick tests lay out bytes by hand and
 * therefore depend on exact offsets.
 */
#include "apimsgu_messagedumper.h"

#include <gmock/gmock.h>

#include <sstream>

#include "apimsg_apikeyoptionutil.h"
#include "apimsg_stream.h"
#include "apimsg_vocabulary.h"
#include "qenbb_blobstreambuf.h"
#include "qenbb_blobutil.h"
#include "qenbb_pooledblobbufferfactory.h"

namespace Tarnwell::apimsgu {
namespace {

using apimsg::ClassicFieldType;
using apimsg::MessageProlog;
using apimsg::MessageType;
using apimsg::OptionType;
using testing::EndsWith;
using testing::HasSubstr;
using testing::Not;

// Shared by the blobs of the tests and outliving them: blobOf returns a blob whose buffers come
// from here, so a factory local to it wouldn't do.
qenbb::PooledBlobBufferFactory largeBuffers(1024);

template <class Dumper>
std::string text(const Dumper& dumper) {
    std::ostringstream stream;
    stream << dumper;
    return stream.str();
}

std::string dump(const MessageProlog& prolog, const qenbb::Blob& payload) {
    return text(MessageUtil::MessageHexDumper(&prolog, &payload));
}

qenbb::Blob blobOf(std::string_view bytes) {
    qenbb::Blob result(&largeBuffers);
    qenbb::BlobUtil::append(&result, bytes.data(), 0, static_cast<int>(bytes.size()));
    return result;
}

TEST(MessageHexDumper, showsWhatAMessageMeans) {
    MessageProlog prolog(MessageType::CLOSE, 0);
    prolog.setEncoding(apimsg::Encoding::e_BER);
    ASSERT_TRUE(prolog.addOption(OptionType::PROTOCOL_OPTION_DEST_ADDR, "address"));
    qenbb::Blob payload(&largeBuffers);
    {
        // The stream writes into the payload, and the inner scope ends it before the payload is
        // read.
        qenbb::OutBlobStreamBuf stream(&payload);
        ASSERT_EQ(0, MessageUtil::encodePayload(&stream, apimsg::Encoding::e_BER, apimsg::Close{{4711}}));
    }
    const std::string dumped = dump(prolog, payload);
    EXPECT_THAT(dumped, HasSubstr("messageType = 1292(CLOSE)"));
    EXPECT_THAT(dumped, HasSubstr("option: PROTOCOL_OPTION_DEST_ADDR(6) payloadLen: 8\n\n optionPayloadHexDump: \n"));
    EXPECT_THAT(dumped, HasSubstr("4711"));

    // These bytes are no BER encoding of a Close, so the dump ends with the decoder's return code.
    EXPECT_THAT(dump(prolog, blobOf("no message")), EndsWith("decoding failed rc: -1\n"));
    // The payload stays the same and just the type changes, which shows that the type picks the
    // decoder, and what is written for a type without one.
    prolog.setMessageType(MessageType::RESUBMIT);
    EXPECT_THAT(dump(prolog, payload), EndsWith("TBD: add this message to MessageUtil::MessageHexDumper\n"));
}

// The key, the authentication option and the payload all begin with "secret", so one search covers
// the three. Type 1214 is tried with service code 113, the others with 0. What remains of the
// payload is its size: "secrettoken" has 11 bytes.
TEST(MessageHexDumper, keepsSecrets) {
    for (const auto& [type, serviceCode] :
         {std::pair(1227, 0), std::pair(1228, 0), std::pair(1244, 0), std::pair(1245, 0), std::pair(1214, 113)}) {
        MessageProlog prolog(type, serviceCode);
        ASSERT_EQ(0, apimsg::ApiKeyOptionUtil::attachApiKeyOption(&prolog, "secretkey"));
        ASSERT_TRUE(prolog.addOption(OptionType::PROTOCOL_ENCRYPTED_AUTH_INFO, "secretauth"));
        const std::string dumped = dump(prolog, blobOf("secrettoken"));
        EXPECT_THAT(dumped, Not(HasSubstr("secret")));
        EXPECT_THAT(dumped, EndsWith("payload dump: \n11 bytes\n"));
    }
}

TEST(TickDataDumper, writesValuesByTheirType) {
    apimsg::ClassicTickWriter writer;
    // The 0x77 is expected back as "monId: 77", so that number is written in hexadecimal.
    writer.begin(0x77, 5, 1234, 0);
    // Numbers are read as big-endian: ff fe gives -2 and 3f c0 00 00 gives 1.5. The SHORT takes
    // just the first two of its four bytes. In the string, the unprintable byte 1 becomes an
    // asterisk. A DOUBLE of four bytes ends its line behind the length, without a value.
    const std::tuple<int, std::string_view, const char*> fields[] = {
        {ClassicFieldType::BOOL_TYPE, "\1", " datalength: 1 data: 1"},
        {ClassicFieldType::STRING_TYPE, "ab\1d", " data: ab*d"},
        {ClassicFieldType::SHORT_TYPE, "\xff\xfe..", " data: -2"},
        {ClassicFieldType::ULONG_TYPE, "\xff\xff\xff\xff", " data: 4294967295"},
        {ClassicFieldType::FLOAT_TYPE, "\x3f\xc0\0\0", " data: 1.5"},
        {ClassicFieldType::DOUBLE_TYPE, "1234", "DOUBLE_TYPE format: SMALL_FORMAT datalength: 4\n"},
        {ClassicFieldType::KVDATE_TYPE, "1234", " data: TBD "},
    };
    for (const auto& [type, data, expected] : fields) {
        // The length can't come from the view: the one over the FLOAT bytes stops at the first
        // zero and has length 2, although the literal holds all four bytes.
        const size_t length = type == ClassicFieldType::BOOL_TYPE ? 1 : 4;
        writer.addField(apimsg::ClassicFormat::SMALL_FORMAT, type, type, {data.data(), length});
    }
    apimsg::ClassicTickBlobWriter payload(&largeBuffers);
    payload.append(writer.tick());
    const std::string dumped = text(MessageUtil::TickDataDumper(&payload.blob()));
    EXPECT_THAT(dumped, HasSubstr(" numTicks: 1\n     type: 5 monId: 77 "));
    for (const auto& [type, data, expected] : fields) EXPECT_THAT(dumped, HasSubstr(expected));
}

TEST(TickDataDumper, writesTheLevelsThatATickHolds) {
    // The tick has 92 bytes: the side in the word at 28, then five levels of 12 bytes from 32 on,
    // as 32 + 5 * 12 = 92. The literals contain zeros, so their lengths are given explicitly.
    std::string tick = std::string("\x08\0\0\x77", 4) + std::string(88, '\0');
    tick[14] = '\x9c';
    tick[21] = 17;
    tick[31] = 2;
    tick.replace(32, 8, "\x41\x10\0\0\0\0\0\7", 8);    // 1/16 x 16
    tick.replace(44, 8, "\xc8\x40\0\0\xc0\0\0\0", 8);  // not available
    const apimsg::ClassicTick whole{tick};
    EXPECT_EQ(
        "     type: market depth BID monId: 77 time: 0\n     1: [1/7]  2: [N.A/N.A]  3: [0/0]  4: [0/0]  5: [0/0]\n",
        text(MessageUtil::TickDumper(&whole)));
    // 44 is 32 + 12, the end of the first level; the levels cut off are left out of the text
    // rather than shown as 0/0.
    const apimsg::ClassicTick cut{std::string_view(tick).substr(0, 44)};
    EXPECT_THAT(text(MessageUtil::TickDumper(&cut)), EndsWith("  1: [1/7]\n"));
    // Ends right before the side, so neither BID nor a level can be written.
    const apimsg::ClassicTick sideless{std::string_view(tick).substr(0, 28)};
    EXPECT_EQ("     type: market depth  monId: 77 time: 0\n   \n", text(MessageUtil::TickDumper(&sideless)));
}

TEST(TraceOptionPrinter, joinsTheTexts) {
    MessageProlog prolog;
    for (const char* trace : {"here", "and", "there"}) {
        ASSERT_TRUE(prolog.addOption(OptionType::PROTOCOL_OPTION_TRACE, trace));
    }
    EXPECT_EQ("here, and, there", text(MessageUtil::TraceOptionPrinter(&prolog, ", ")));
}

// Counting the x's ignores offsets and line breaks. Without a limit the dump stops at 2048 bytes
// of the 5000; 7 bytes from 4990 on still lie inside the data, and a start at 6000 lies behind it
// and gives nothing.
TEST(BufferChainDumper, stopsBeforeItGetsLong) {
    const qenbb::Blob data = blobOf(std::string(5000, 'x'));
    const auto numCharacters = [](const std::string& dump) { return std::count(dump.begin(), dump.end(), 'x'); };
    EXPECT_EQ(2048, numCharacters(text(BufferChainDumper(&data))));
    EXPECT_EQ(7, numCharacters(text(BufferChainDumper(&data, 4990, 7))));
    EXPECT_EQ(0, numCharacters(text(BufferChainDumper(&data, 6000, 7))));
}

}  // namespace
}  // namespace Tarnwell::apimsgu
