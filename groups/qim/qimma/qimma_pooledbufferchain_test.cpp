/*
 * Tests the chain, its factory, the pool with a chosen chunk size and the blob buffers taken from
 * such a pool. The chains are small, with 10 or 100 bytes to a buffer, so that the cases cross
 * buffer boundaries and the expected numbers of buffers can be worked out by hand. Reuse of chains
 * and blocks is shown by comparing addresses.
 */
#include "qimma_pooledbufferchain.h"

#include <gtest/gtest.h>

#include <string>

#include "qenbb_blobutil.h"
#include "qenbb_pooledblobbufferfactory.h"
#include "qimma_pool.h"
#include "qimma_poolbasedblobbufferfactory.h"

namespace Tarnwell::qimma {
namespace {

std::string textOf(const PooledBufferChain& chain) {
    std::string text(chain.length(), '\0');
    chain.copyOut(text.data(), chain.length(), 0);
    return text;
}

TEST(PooledBufferChain, holdsNoMoreBuffersThanItsDataNeed) {
    PooledBufferChain chain(100);
    // One chain goes through the lengths in turn, up and down. 250 bytes need 3 buffers, and
    // exactly 100 still fit in one.
    for (const auto& [length, expected] : {std::pair(0, 0), {1, 1}, {250, 3}, {120, 2}, {100, 1}, {0, 0}}) {
        chain.setLength(length);
        EXPECT_EQ(chain.length(), length);
        EXPECT_EQ(chain.numBuffers(), expected) << length;
    }
}

TEST(PooledBufferChain, copiesAcrossBuffers) {
    PooledBufferChain chain(10);
    chain.append("0123456789", 10);
    // Overwrites the last two bytes of the first buffer and puts two more into a second one, for a
    // length of 12.
    chain.replace(8, "abcd", 4);
    EXPECT_EQ(textOf(chain), "01234567abcd");
    EXPECT_EQ(*chain.address(11), 'd');

    PooledBufferChain other(10);
    other.setLength(50);
    // The source range spans two buffers, and the target shrinks from 50 bytes to the 7 copied.
    other.copyFromChain(0, chain, 5, 7);
    EXPECT_EQ(textOf(other), "567abcd");

    chain.setLength(45);
    char* buffers[8] = {};
    // 45 bytes take 5 buffers, so from index 2 on there are 3, though the array has room for 8.
    EXPECT_EQ(chain.loadBuffers(buffers, 8, 2), 3);
    EXPECT_EQ(buffers[2], chain.buffer(4));
    EXPECT_EQ(chain.loadBuffers(buffers, 8, 5), 0);
    // Starts with an entry of its own to show that the vector is resized rather than added to.
    std::vector<char*> all{nullptr};
    chain.loadBuffers(&all);
    EXPECT_EQ(all.size(), 5);
    EXPECT_EQ(all.back(), chain.buffer(4));
}

TEST(PooledBufferChain, takesTheBytesOfAnyBlob) {
    qenbb::PooledBlobBufferFactory blobFactory(7);
    qenbb::Blob blob(&blobFactory);
    qenbb::BlobUtil::append(&blob, "0123456789abcdef", 0, 16);
    const PooledBufferChain chain(blob, 10);
    EXPECT_EQ(textOf(chain), "0123456789abcdef");
    EXPECT_EQ(*chain.address(10), 'a');
}

TEST(PooledBufferChainFactory, reusesChainsAndMayGoBeforeSharedOnes) {
    std::shared_ptr<PooledBufferChain> shared;
    {
        PooledBufferChainFactory factory(10);
        PooledBufferChain* const chain = factory.allocate(15);
        EXPECT_EQ(chain->numBuffers(), 2);
        factory.deleteObject(chain);
        factory.deleteObject(nullptr);
        shared = PooledBufferChainUtil::makeSharedChain(&factory, 5);
        // The same chain as before, yet with the 5 bytes asked for now and not its former 15.
        EXPECT_EQ(shared.get(), chain);
    }
    EXPECT_EQ(shared->length(), 5);
    // The factory is gone, but the chain has its own source of buffers and can still grow.
    shared->append("x", 1);
}

TEST(Pool, takesTheSizeOfItsChunks) {
    Pool constant(100, 8);
    char* const first = static_cast<char*>(constant.allocate());
    // Blocks of one chunk are neighbours, and those for objects of 100 bytes lie 128 bytes apart.
    EXPECT_EQ(static_cast<char*>(constant.allocate()) - first, 128);
    // A count of 0 is raised to 1, so the pool still works.
    Pool single(100, 0);
    EXPECT_EQ(single.objectSize(), 100);
    EXPECT_NE(single.allocate(), single.allocate());
}

TEST(PoolBasedBlobBufferFactory, givesBlocksBackToItsPool) {
    Pool pool(100);
    PoolBasedBlobBufferFactory factory(&pool);
    qenbb::Blob blob(&factory);
    blob.setLength(150);
    // The blob holds two whole blocks, though its data fill one and a half.
    EXPECT_EQ(blob.totalSize(), 200);
    char* const last = blob.buffer(1).data();
    blob.removeAll();
    // Getting the blob's former block from the pool proves that it was given back there.
    EXPECT_EQ(pool.allocate(), last);

    PooledBufferChain chain(&pool);
    chain.setLength(101);
    EXPECT_EQ(chain.bufferSize(), 100);
    EXPECT_EQ(chain.numBuffers(), 2);
}

}  // namespace
}  // namespace Tarnwell::qimma
