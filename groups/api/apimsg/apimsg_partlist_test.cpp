/*
 * Checks that parts come back as they were added, and that a payload of many buffers or with a
 * damaged end is still split. The payloads come from PartListBuilder, are put together by hand
 * from raw bytes, or are a mixture of both.
 */
#include "apimsg_partlist.h"

#include <gtest/gtest.h>

#include "qenbb_blobutil.h"
#include "qenbb_pooledblobbufferfactory.h"

namespace Tarnwell::apimsg {
namespace {

constexpr auto text = qenbb::BlobUtil::bytesOf;

TEST(PartList, returnsThePartsThatWereAdded) {
    qenbb::PooledBlobBufferFactory factory(32);
    PartListBuilder builder(&factory);
    builder.addPart("abc", 1, 7);
    qenbb::Blob data(&factory);
    qenbb::BlobUtil::append(&data, "shared data", 0, 11);
    builder.addPart(data, 2, 8);
    builder.addPart("", 3, 9);
    EXPECT_EQ(3, builder.numParts());

    const PartList list(builder.blob());
    ASSERT_EQ(3, list.size());
    std::string seen;
    for (const qenbb::Blob& part : list) {
        seen += std::to_string(PartList::partType(part)) + ' ' + std::to_string(PartList::partAttribute(part)) + ' ' +
                std::to_string(PartList::partDataLength(part)) + ' ' + text(PartList::partData(part)) + ';';
    }
    EXPECT_EQ("1 7 3 abc;2 8 11 shared data;3 9 0 ;", seen);
}

TEST(PartList, splitsVeryManyPartsInVeryManyBuffers) {
    constexpr int numParts = 100'000;
    // Forty zero bytes are a whole head that announces no data, so each buffer is one part.
    const qenbb::Blob emptyPart = qenbb::BlobUtil::copyOf(std::string(40, '\0'));
    qenbb::Blob payload;
    for (int i = 0; i < numParts; ++i) payload.appendDataBuffer(emptyPart.buffer(0));
    EXPECT_EQ(numParts, PartList(payload).size());
}

TEST(PartList, endsWithADamagedPart) {
    qenbb::PooledBlobBufferFactory factory(32);
    // The largest int, and a number that is -16 if taken for an int; both must be cut down to what
    // is left.
    for (const std::string_view length : {"\x7f\xff\xff\xff", "\xff\xff\xff\xf0"}) {
        PartListBuilder builder(&factory);
        builder.addPart("first", 1, 0);
        qenbb::Blob payload = builder.blob();
        qenbb::BlobUtil::append(&payload, length.data(), 0, 4);
        const PartList list(payload);
        ASSERT_EQ(2, list.size());
        const qenbb::Blob& last = *(list.end() - 1);
        // The last part is just these 4 bytes, so its type lies past its end and reads as 0.
        EXPECT_EQ(length, text(last));
        EXPECT_EQ(0, PartList::partType(last));
        EXPECT_EQ(0, PartList::partData(last).length());
    }
}

}  // namespace
}  // namespace Tarnwell::apimsg
