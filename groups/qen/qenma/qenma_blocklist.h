// Draws blocks from another allocator and remembers them, so that they can be freed all together. Safe for many
// threads, even where the other allocator isn't.
#pragma once

#include "qenma_managedallocator.h"
#include "qorma_default.h"
#include "qormt_mutex.h"

namespace Tarnwell::qenma {

// What to ask for a block with a header: a multiple of 16, which an arena aligns too. Throws std::bad_alloc.
size_t withHeader(size_t size, size_t headerSize);

class BlockList : public ManagedAllocator {
public:
    explicit BlockList(qorma::Allocator* allocator = nullptr) : d_allocator(qorma::Default::allocator(allocator)) {}
    ~BlockList() override { BlockList::release(); }
    BlockList(const BlockList&) = delete;
    BlockList& operator=(const BlockList&) = delete;

    void* allocate(size_t size) override;
    void deallocate(void* address) override;
    void release() override;

private:
    struct alignas(16) Block {
        Block* next;
        Block** link;  // that points to this block
    };

    void unlink(Block* block) REQUIRES(d_mutex);

    qormt::Mutex d_mutex;
    Block* d_first GUARDED_BY(d_mutex) = nullptr;
    qorma::Allocator* const d_allocator PT_GUARDED_BY(d_mutex);
};

}  // namespace Tarnwell::qenma
