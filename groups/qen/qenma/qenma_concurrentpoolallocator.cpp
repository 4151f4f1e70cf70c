/*
 * Serves requests from one pool, made on demand, and passes those that are too large on to the
 * allocator below. The tag in the header tells deallocate which way a block came.
 */
#include "qenma_concurrentpoolallocator.h"

#include <new>

namespace Tarnwell::qenma {
namespace {

enum Tag { e_POOLED, e_LARGE };

}  // namespace

ConcurrentPoolAllocator::ConcurrentPoolAllocator(qorma::Allocator* allocator, size_t blockSize, ChunkGrowth growth)
    : d_allocator(qorma::Default::allocator(allocator)), d_growth(growth) {
    if (blockSize > 0) poolFor(blockSize);
}

ConcurrentPool& ConcurrentPoolAllocator::poolFor(size_t size) {
    if (ConcurrentPool* const pool = d_pool.load(std::memory_order_acquire)) return *pool;
    qormt::LockGuard guard(d_mutex);
    if (!d_storage) {
        // A first request of 40 bytes makes blocks of 48, so later ones of up to 48 fit too.
        d_storage.emplace(withHeader(size, 0), d_allocator, d_growth);
        // Comes last and with release, so that whoever loads the pointer sees a finished pool.
        d_pool.store(&*d_storage, std::memory_order_release);
    }
    return *d_storage;
}

void* ConcurrentPoolAllocator::allocate(size_t size) {
    if (size == 0) return nullptr;
    ConcurrentPool& pool = poolFor(size);
    if (size <= pool.objectSize()) return pool.allocate();
    auto* const block = new (d_allocator->allocate(withHeader(size, sizeof(BlockHeader)))) BlockHeader;
    block->tag = e_LARGE;
    return block->data();
}

void ConcurrentPoolAllocator::deallocate(void* address) {
    if (!address) return;
    BlockHeader* const block = BlockHeader::of(address);
    // Pooled blocks keep the tag 0 they are made with, which is e_POOLED.
    if (block->tag == e_LARGE) {
        d_allocator->deallocate(block);
    } else {
        d_pool.load(std::memory_order_acquire)->deallocate(address);
    }
}

}  // namespace Tarnwell::qenma
