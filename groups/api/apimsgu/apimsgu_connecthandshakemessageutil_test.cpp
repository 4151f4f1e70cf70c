#include "apimsgu_connecthandshakemessageutil.h"

#include <gtest/gtest.h>

#include <cstring>

#include "qenbb_blobutil.h"
#include "qors_bigendian.h"

namespace Tarnwell::apimsgu {
namespace {

using apimsg::ConnectHandshakeMessage;
using apimsg::V0MsgHeader;
using Util = ConnectHandshakeMessageUtil;

TEST(ConnectHandshakeMessageUtil, createsWhatItLoads) {
    for (const bool isShort : {true, false}) {
        for (const char* features : {"", "0123456789"}) {
            V0MsgHeader header(isShort);
            header.setType(951);
            header.setServiceKey("Version 1.2.3.4");
            const ConnectHandshakeMessage message{77, ConnectHandshakeMessage::e_ASK, 5, 6, features};
            const std::string bytes = Util::create(header, message);
            EXPECT_EQ(bytes.size(), header.headerLength() + 28 + std::strlen(features));
            EXPECT_EQ(qors::loadBigEndian<uint32_t>(&bytes[4]), bytes.size());

            ConnectHandshakeMessage loaded;
            EXPECT_EQ(Util::load(&loaded, qenbb::BlobUtil::copyOf(bytes)).serviceKey().substr(0, 15),
                      isShort ? std::string(15, '\0') : "Version 1.2.3.4");
            EXPECT_EQ(loaded, message);
        }
    }
}

TEST(ConnectHandshakeMessageUtil, loadsWhatAShortBodyCovers) {
    const std::string whole = Util::create(V0MsgHeader(), {77, 1, 5, 6, "0123456789"});
    const struct {
        int bodyLength;
        ConnectHandshakeMessage expected;
    } cases[] = {{0, {}}, {7, {}}, {10, {77, 0, 0, 0, ""}}, {24, {77, 1, 5, 6, ""}}, {31, {77, 1, 5, 6, "012"}}};
    for (const auto& c : cases) {
        std::string bytes = whole.substr(0, V0MsgHeader::SHORT_LENGTH + c.bodyLength);
        qors::storeBigEndian<uint32_t>(&bytes[4], static_cast<uint32_t>(bytes.size()));
        ConnectHandshakeMessage loaded{9, 9, 9, 9, "before"};
        Util::load(&loaded, qenbb::BlobUtil::copyOf(bytes));
        EXPECT_EQ(loaded, c.expected) << c.bodyLength;
        char features[10];
        EXPECT_EQ(std::string(features, Util::copyFeatures(qenbb::BlobUtil::copyOf(bytes), features)), loaded.features);
    }

    std::string bytes = whole;
    bytes[V0MsgHeader::SHORT_LENGTH + 24] = '\x80';
    ConnectHandshakeMessage loaded;
    Util::load(&loaded, qenbb::BlobUtil::copyOf(bytes));
    EXPECT_EQ(loaded.features, "");
}

}  // namespace
}  // namespace Tarnwell::apimsgu
