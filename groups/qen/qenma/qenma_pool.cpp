/*
 * Cuts chunks into blocks with a header each and passes them round through a free list. A chunk is
 * added when allocate finds no free block or a reservation finds too few, and stays until release.
 */
#include "qenma_pool.h"

#include <sanitizer/asan_interface.h>

#include <algorithm>
#include <new>

namespace Tarnwell::qenma {

template <class FreeBlocks>
BasicPool<FreeBlocks>::BasicPool(size_t objectSize, qorma::Allocator* allocator, ChunkGrowth growth)
    : d_objectSize(objectSize),
      d_blockSize(withHeader(std::max<size_t>(objectSize, 1), sizeof(BlockHeader))),
      d_growth(growth),
      d_chunks(allocator) {}

template <class FreeBlocks>
void* BasicPool<FreeBlocks>::allocate() {
    BlockHeader* block = d_freeBlocks.pop();
    while (!block) {
        qormt::LockGuard guard(d_mutex);
        // Another thread may have added blocks while this one waited for the lock. The loop is
        // there because others may also take all the new ones first.
        block = d_freeBlocks.pop();
        if (!block) addChunk(d_growth.next());
    }
    ASAN_UNPOISON_MEMORY_REGION(block->data(), d_objectSize);
    return block->data();
}

template <class FreeBlocks>
void BasicPool<FreeBlocks>::deallocate(void* address) {
    // Must come before the push, after which another thread may already own the block.
    ASAN_POISON_MEMORY_REGION(address, d_objectSize);  // lets the address sanitizer see uses of a free block
    d_freeBlocks.push(BlockHeader::of(address));
}

template <class FreeBlocks>
void BasicPool<FreeBlocks>::reserveCapacity(int numBlocks) {
    // Counts free blocks by taking them out. Pushing them back from a stack restores their order.
    LocalFreeList found;
    while (numBlocks > 0) {
        BlockHeader* const block = d_freeBlocks.pop();
        if (!block) break;
        found.push(block);
        --numBlocks;
    }
    while (BlockHeader* const block = found.pop()) d_freeBlocks.push(block);
    // Needs no lock here: d_growth stays untouched, and d_chunks has a mutex of its own.
    if (numBlocks > 0) addChunk(numBlocks);
}

template <class FreeBlocks>
void BasicPool<FreeBlocks>::release() {
    d_freeBlocks.clear();
    d_chunks.release();
}

template <class FreeBlocks>
void BasicPool<FreeBlocks>::addChunk(int numBlocks) {
    size_t size = 0;
    if (__builtin_mul_overflow(d_blockSize, numBlocks, &size)) throw std::bad_alloc();
    char* const chunk = static_cast<char*>(d_chunks.allocate(size));
    const uint32_t list = FreeBlocks::ownList();
    // Backwards, so that the blocks are taken in the order of their addresses.
    for (size_t offset = size; offset > 0;) {
        offset -= d_blockSize;
        auto* const block = new (chunk + offset) BlockHeader;
        block->list = list;
        d_freeBlocks.push(block);
    }
}

template class BasicPool<LocalFreeList>;
template class BasicPool<ConcurrentFreeLists>;

}  // namespace Tarnwell::qenma
