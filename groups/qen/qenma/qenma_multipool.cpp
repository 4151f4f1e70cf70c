/*
 * Rounds a request up to a power of two and hands it to the pool of that size, or takes a block
 * from d_blocks if it is too large. The tag in the header leads deallocate back to the same place.
 * The pools draw their chunks from d_blocks too.
 */
#include "qenma_multipool.h"

#include <atomic>
#include <bit>
#include <new>

#include "qors_assert.h"
#include "qors_log.h"

namespace Tarnwell::qenma {
namespace {

constexpr int LARGE_BLOCK = -1;  // tag of a block without a pool; that of others is the pool's index

// 8 gives 0, 9 and 16 give 1, 17 gives 2 and 4096 gives 9. Size 0 would wrap round, so the callers
// sort it out first.
int poolIndex(size_t size) { return std::bit_width((size - 1) / 8); }

void logRefusedReservation() {
    static std::atomic<unsigned> count{0};
    const unsigned number = count++;
    // Calls 0, 10, 20 and so on up to 100 are logged, counted over all multipools together.
    if (number > 100 || number % 10 != 0) return;
    qors::Log::logMessage(qors::LogSeverity::ERROR, __FILE__, __LINE__, "Allocating 0 bytes [reserveCapacity]");
}

}  // namespace

template <class PoolType>
BasicMultipoolAllocator<PoolType>::BasicMultipoolAllocator(const std::vector<ChunkGrowth>& growths,
                                                           qorma::Allocator* allocator)
    : d_blocks(allocator) {
    QORS_ASSERT_OPT(1 <= growths.size() && growths.size() <= 28);
    for (const ChunkGrowth& growth : growths) d_pools.emplace_back(size_t{8} << d_pools.size(), &d_blocks, growth);
}

template <class PoolType>
void* BasicMultipoolAllocator<PoolType>::allocate(size_t size) {
    if (size == 0) return nullptr;
    if (isPooled(size)) {
        const int index = poolIndex(size);
        void* const address = d_pools[index].allocate();
        // A new block has tag 0, which would return it to the smallest pool.
        BlockHeader::of(address)->tag = index;
        return address;
    }
    auto* const block = new (d_blocks.allocate(withHeader(size, sizeof(BlockHeader)))) BlockHeader;
    block->tag = LARGE_BLOCK;
    return block->data();
}

template <class PoolType>
void BasicMultipoolAllocator<PoolType>::deallocate(void* address) {
    if (!address) return;
    BlockHeader* const block = BlockHeader::of(address);
    if (block->tag == LARGE_BLOCK) {
        d_blocks.deallocate(block);
    } else {
        d_pools[block->tag].deallocate(address);
    }
}

template <class PoolType>
void BasicMultipoolAllocator<PoolType>::release() {
    // The pools go first, as the links of their chunk lists lie in memory that d_blocks frees.
    for (PoolType& pool : d_pools) pool.release();
    d_blocks.release();
}

template <class PoolType>
void BasicMultipoolAllocator<PoolType>::reserveCapacity(size_t size, int numBlocks) {
    if (size == 0) return;
    if (!isPooled(size)) return logRefusedReservation();
    d_pools[poolIndex(size)].reserveCapacity(numBlocks);
}

template class BasicMultipoolAllocator<Pool>;
template class BasicMultipoolAllocator<ConcurrentPool>;

}  // namespace Tarnwell::qenma
