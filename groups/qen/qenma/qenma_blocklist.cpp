#include "qenma_blocklist.h"

#include <new>

namespace Tarnwell::qenma {

void* BlockList::allocate(size_t size) {
    if (size == 0) return nullptr;
    if (size > size_t(-1) - sizeof(Block)) throw std::bad_alloc();
    qormt::LockGuard guard(d_mutex);
    auto* const block = new (d_allocator->allocate(sizeof(Block) + size)) Block{d_first, &d_first};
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

void BlockList::unlink(Block* block) {
    *block->link = block->next;
    if (block->next) block->next->link = block->link;
    d_allocator->deallocate(block);
}

}  // namespace Tarnwell::qenma
