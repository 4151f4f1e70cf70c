#include "apimsg_v0msgheader.h"

#include <gmock/gmock.h>

#include <sstream>

#include "apimsg_vocabulary.h"
#include "qenbb_blobutil.h"
#include "qenbb_pooledblobbufferfactory.h"

namespace Tarnwell::apimsg {
namespace {

TEST(V0MsgHeader, readsBothForms) {
    for (const bool isShort : {true, false}) {
        V0MsgHeader header(isShort);
        header.setType(1214);
        header.setId(7);
        header.setMisc(38);
        header.setServiceCode(-5);
        header.setTotalLength(100);
        header.setTimeOut(5000);

        qenbb::PooledBlobBufferFactory factory(10);
        qenbb::Blob data(&factory);
        const int length = header.headerLength();
        qenbb::BlobUtil::append(&data, "xxx", 0, 3);
        qenbb::BlobUtil::append(&data, header.bytes().data(), 0, length);

        V0MsgHeader read;
        EXPECT_EQ(0, parseMsgHeader(&read, data, 3));
        EXPECT_EQ(header.bytes(), read.bytes());
        EXPECT_EQ(100 - length, read.msgLength());
        EXPECT_EQ(1020, read.timeOut());
        std::ostringstream text;
        text << read;
        EXPECT_EQ("Type: 1214 Id: 7 ServiceCode: -5 misc: 38 Len: " + std::to_string(100 - length), text.str());

        std::ostringstream dump, expected;
        V0Message::hexDump(dump, data, 3);
        qenbb::BlobUtil::hexDump(expected, data, 3, length);
        EXPECT_EQ(expected.str(), dump.str());

        data.setLength(3 + length - 5);
        EXPECT_EQ(5, parseMsgHeader(&read, data, 3));
        data.setLength(3 + 10);
        EXPECT_EQ(14, parseMsgHeader(&read, data, 3));
    }
}

TEST(V0MsgHeader, mustBeWithinItsMessage) {
    qenbb::PooledBlobBufferFactory factory(100);
    for (const bool isShort : {true, false}) {
        V0MsgHeader header(isShort);
        header.setTotalLength(header.headerLength() - 1);
        qenbb::Blob data(&factory);
        qenbb::BlobUtil::append(&data, header.bytes().data(), 0, header.headerLength());
        EXPECT_EQ(-1, parseMsgHeader(nullptr, data, 0));
    }
}

TEST(V0Message, keepsSecretsOutOfItsDump) {
    V0MsgHeader header;
    header.setServiceCode(ServiceCode::TOKENS);
    header.setTotalLength(24 + 6);
    std::ostringstream dump;
    V0Message::hexDump(dump, qenbb::BlobUtil::copyOf(std::string(header.bytes()) + "secret"), 0);
    EXPECT_THAT(dump.str(),
                testing::AllOf(testing::Not(testing::HasSubstr("secret")), testing::EndsWith("|\n6 bytes\n")));
}

TEST(V0MessageType, namesTypesOfTheLegacyForm) {
    EXPECT_STREQ("CONTROLLER_DESUBSCRIBE", V0MessageType::toString(1029));
    EXPECT_STREQ("START_TLS", V0MessageType::toString(1200));
    EXPECT_STREQ("UNKNOWN", V0MessageType::toString(1201));
    EXPECT_STREQ("UNKNOWN", V0MessageType::toString(0x80000000));
}

}  // namespace
}  // namespace Tarnwell::apimsg
