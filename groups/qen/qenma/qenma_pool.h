// Blocks of one size, for objects that come and go often. Memory is drawn in chunks and kept for reuse until the pool
// is released or destroyed.
#pragma once

#include "qenma_blocklist.h"
#include "qenma_chunkgrowth.h"
#include "qenma_freelist.h"

namespace Tarnwell::qenma {

template <class FreeBlocks>
class BasicPool {
public:
    explicit BasicPool(size_t objectSize, qorma::Allocator* allocator = nullptr, ChunkGrowth growth = {});

    size_t objectSize() const { return d_objectSize; }

    void* allocate();
    void deallocate(void* address);

    void reserveCapacity(int numBlocks);  // makes sure that so many blocks are free
    void release();                       // frees all blocks; nobody may use the pool meanwhile

private:
    void addChunk(int numBlocks);

    const size_t d_objectSize;
    const size_t d_blockSize;
    FreeBlocks d_freeBlocks;
    qormt::Mutex d_mutex;  // held while the pool grows
    ChunkGrowth d_growth GUARDED_BY(d_mutex);
    BlockList d_chunks;
};

using Pool = BasicPool<LocalFreeList>;                  // for one thread
using ConcurrentPool = BasicPool<ConcurrentFreeLists>;  // for many; takes a lock only to grow

extern template class BasicPool<LocalFreeList>;
extern template class BasicPool<ConcurrentFreeLists>;

}  // namespace Tarnwell::qenma
