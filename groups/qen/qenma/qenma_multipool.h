// An allocator with one pool for each power of two from 8 bytes on; what is larger than the last pool's blocks comes
// from the allocator below.
#pragma once

#include <deque>
#include <vector>

#include "qenma_pool.h"

namespace Tarnwell::qenma {

template <class PoolType>
class BasicMultipoolAllocator : public ManagedAllocator {
public:
    static constexpr int DEFAULT_NUM_POOLS = 10;  // up to 4096 bytes

    explicit BasicMultipoolAllocator(int numPools = DEFAULT_NUM_POOLS, qorma::Allocator* allocator = nullptr,
                                     ChunkGrowth growth = {})
        : BasicMultipoolAllocator(std::vector(size_t(std::max(numPools, 0)), growth), allocator) {}
    // One pool for each growth, that of the smallest blocks first.
    explicit BasicMultipoolAllocator(const std::vector<ChunkGrowth>& growths, qorma::Allocator* allocator = nullptr);

    void* allocate(size_t size) override;
    void deallocate(void* address) override;
    void release() override;

    // Makes sure that so many blocks of this size are free. Only logs, and not every time, where the size has no pool.
    void reserveCapacity(size_t size, int numBlocks);

private:
    bool isPooled(size_t size) const { return size <= size_t{8} << (d_pools.size() - 1); }

    BlockList d_blocks;  // the large ones and the pools' chunks
    std::deque<PoolType> d_pools;
};

using MultipoolAllocator = BasicMultipoolAllocator<Pool>;                      // for one thread
using ConcurrentMultipoolAllocator = BasicMultipoolAllocator<ConcurrentPool>;  // for many

extern template class BasicMultipoolAllocator<Pool>;
extern template class BasicMultipoolAllocator<ConcurrentPool>;

}  // namespace Tarnwell::qenma
