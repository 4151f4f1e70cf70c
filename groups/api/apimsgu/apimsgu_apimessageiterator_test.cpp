#include "apimsgu_apimessageiterator.h"

#include <gtest/gtest.h>

#include "apimsgu_messageutil.h"
#include "qenbb_blobutil.h"
#include "qenbb_pooledblobbufferfactory.h"

namespace Tarnwell::apimsgu {
namespace {

TEST(ApiMessageIterator, visitsWholeMessages) {
    qenbb::PooledBlobBufferFactory factory(16);
    qenbb::Blob data(&factory);
    for (const std::string_view payload : {"first", "", "third"}) {
        apimsg::MessageProlog prolog(1214, 90);
        prolog.setPayloadNumBytes(static_cast<uint32_t>(payload.size()));
        MessageUtil::writeMessage(&data, prolog, payload);
    }
    const char shortForm[] = "\1\x86\4\xb7\0\0\0\x0cword";  // a header of 8 bytes
    qenbb::BlobUtil::append(&data, shortForm, 0, 12);
    const int lengthOfAll = data.length();
    qenbb::BlobUtil::append(&data, shortForm, 0, 11);

    std::string payloads;
    ApiMessageIterator message(data);
    EXPECT_TRUE(message.hasMoreMessages());
    while (++message) {
        payloads += qenbb::BlobUtil::bytesOf(message.payload()) + ';';
    }
    EXPECT_EQ("first;;third;word;", payloads);
    EXPECT_EQ(lengthOfAll, message.numBytesConsumed());
    EXPECT_EQ(11, message.rest().length());
    EXPECT_FALSE(message.hasMoreMessages());
    EXPECT_FALSE(++message);
}

}  // namespace
}  // namespace Tarnwell::apimsgu
