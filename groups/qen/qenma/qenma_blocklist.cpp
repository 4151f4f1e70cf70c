/*
 * Threads a list through the headers of the blocks it hands out, so that one of them or all can be
 * given back.
 */
#include "qenma_blocklist.h"

#include <new>

namespace Tarnwell::qenma {

// 24 bytes with a header of 16 make 48: 24 + 31 = 55, rounded down.
size_t withHeader(size_t size, size_t headerSize) {
    if (__builtin_add_overflow(size, headerSize + 15, &size)) throw std::bad_alloc();
    return size / 16 * 16;
}

void* BlockList::allocate(size_t size) {
    if (size == 0) return nullptr;
    size = withHeader(size, sizeof(Block));
    qormt::LockGuard guard(d_mutex);
    auto* const block = new (d_allocator->allocate(size)) Block{d_first, &d_first};
    if (d_first) d_first->link = &block->next;
    d_first = block;
    return block + 1;
}

void BlockList::deallocate(void* address) {
    if (!address) return;
    qormt::LockGuard guard(d_mutex);
    unlink(static_cast<Block*>(address) - 1);
}

void BlockList::release() {
    qormt::LockGuard guard(d_mutex);
    while (d_first) unlink(d_first);
}

// The link is d_first or the next of the block before, so the first block needs no case of its
// own.
void BlockList::unlink(Block* block) {
    *block->link = block->next;
    if (block->next) block->next->link = block->link;
    d_allocator->deallocate(block);
}

}  // namespace Tarnwell::qenma
