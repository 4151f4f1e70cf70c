/*
 * Tests the ways from a message to blobs and back, and to a vectored write. The fixture gives
 * chains buffers of 10 bytes and blobs buffers of 7, so that the pieces on the two sides end at
 * different places. The text has 36 characters that are all different, so a misplaced piece shows
 * up in the comparison.
 */
#include "qimma_datamsg.h"

#include <gtest/gtest.h>

#include <string>
#include <string_view>
#include <vector>

#include "qenbb_blobutil.h"
#include "qenbb_pooledblobbufferfactory.h"

namespace Tarnwell::qimma {
namespace {

constexpr std::string_view TEXT = "0123456789abcdefghijklmnopqrstuvwxyz";

class DataMsgTest : public testing::Test {
protected:
    DataMsg message(std::string_view text) {
        auto chain = PooledBufferChainUtil::makeSharedChain(&d_chains);
        chain->append(text.data(), static_cast<int>(text.size()));
        return {std::move(chain), static_cast<int>(text.size()), 8, 3};
    }

    PooledBufferChainFactory d_chains{10};
    qenbb::PooledBlobBufferFactory d_buffers{7};
    qenbb::Blob d_blob{&d_buffers};
};

TEST_F(DataMsgTest, copiesItsFirstBytesToBlobsAndBack) {
    const DataMsg original = message(TEXT);
    // Part of a buffer, exactly one, two and a half, and the whole text.
    for (const int length : {1, 10, 25, 36}) {
        original.copyToBlob(&d_blob, length);
        EXPECT_EQ(qenbb::BlobUtil::bytesOf(d_blob), TEXT.substr(0, length));
    }
    DataMsg copy = original;
    // A length of 0 must keep the very same chain, not an equal one.
    copy.setFromBlob(d_blob, 0, &d_chains);
    EXPECT_EQ(copy.data(), original.data());
    copy.setFromBlob(d_blob, 25, &d_chains);
    EXPECT_EQ(copy.data()->length(), 25);
    EXPECT_EQ(copy.channelId(), 3);
    // Emptied so that the bytes checked next can come from the copy's new chain alone.
    d_blob.removeAll();
    copy.copyToBlob(&d_blob, 25);
    EXPECT_EQ(qenbb::BlobUtil::bytesOf(d_blob), TEXT.substr(0, 25));
    copy.copyToBlob(&d_blob, 0);
    EXPECT_EQ(d_blob.length(), 25);
}

TEST_F(DataMsgTest, lendsItsBytesToABlobThatOutlivesIt) {
    // A byte of the blob's own comes first, so the lent region has to go behind existing data.
    qenbb::BlobUtil::append(&d_blob, "<", 0, 1);
    std::weak_ptr<PooledBufferChain> chain;
    {
        const DataMsg lender = message(TEXT);
        chain = lender.data();
        lender.appendChainRegion(&d_blob, 8, 14);
        lender.appendChainRegion(&d_blob, 30, 0);
        // The same address shows that the bytes are lent, not copied.
        EXPECT_EQ(d_blob.buffer(1).data(), lender.data()->address(8));
    }
    EXPECT_EQ(qenbb::BlobUtil::bytesOf(d_blob), "<89abcdefghijkl");
    // One buffer for "<" and three for the region, of 2, 10 and 2 bytes; the region of length 0
    // adds none.
    EXPECT_EQ(d_blob.numDataBuffers(), 4);
    d_blob.removeAll();
    // The lender is gone already, so the blob's buffers were the last to hold the chain.
    EXPECT_TRUE(chain.expired());
}

TEST_F(DataMsgTest, describesItsBytesForAVectoredWriteAsFarAsThatReaches) {
    const DataMsg text = message(TEXT);
    std::vector<iovec> vectors(DataMsg::MAX_VECTORS);
    // Offset 13 leaves pieces of 7, 10 and 6 bytes, which fill the entries 2 to 4.
    ASSERT_EQ(text.loadFromChain(vectors.data(), 2, 13), 5);
    std::string bytes;
    for (int i = 2; i < 5; ++i) bytes.append(static_cast<const char*>(vectors[i].iov_base), vectors[i].iov_len);
    EXPECT_EQ(bytes, TEXT.substr(13));
    // An array that is already full gets no entry, and the index comes back unchanged.
    EXPECT_EQ(text.loadFromChain(vectors.data(), DataMsg::MAX_VECTORS, 0), DataMsg::MAX_VECTORS);

    const DataMsg longText = message(std::string(20'000, 'x'));
    // 20000 bytes fill 2000 buffers, more than the array can describe.
    EXPECT_EQ(longText.loadFromChain(vectors.data(), 0, 0), DataMsg::MAX_VECTORS);
}

TEST_F(DataMsgTest, refusesLengthsBeyondItsSource) {
    DataMsg text = message(TEXT);
    iovec vectors[DataMsg::MAX_VECTORS];
    EXPECT_DEATH(text.copyToBlob(&d_blob, 37), "Assertion failed");
    // The blob is still empty, as a death test runs its statement in a child process.
    EXPECT_DEATH(text.setFromBlob(d_blob, 1, &d_chains), "Assertion failed");
    EXPECT_DEATH(text.appendChainRegion(&d_blob, 30, 7), "Assertion failed");
    EXPECT_DEATH(text.loadFromChain(vectors, 0, 36), "Assertion failed");
}

}  // namespace
}  // namespace Tarnwell::qimma
