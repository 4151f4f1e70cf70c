// The free blocks of a pool, last in first out.
#pragma once

#include <atomic>
#include <cstddef>
#include <cstdint>

namespace Tarnwell::qenma {

// Stands before every block of a pool. Nothing of the free list lies in the caller's bytes, as another thread may still
// read it.
struct alignas(16) BlockHeader {
    std::atomic<BlockHeader*> next{nullptr};
    uint32_t list = 0;  // that the block returns to
    int32_t tag = 0;    // free for the pool's owner

    void* data() { return this + 1; }
    static BlockHeader* of(void* data) { return static_cast<BlockHeader*>(data) - 1; }
};

// For one thread.
class LocalFreeList {
public:
    static uint32_t ownList() { return 0; }

    void push(BlockHeader* block) {
        block->next.store(d_first, std::memory_order_relaxed);
        d_first = block;
    }
    BlockHeader* pop() {
        BlockHeader* const block = d_first;
        if (block) d_first = block->next.load(std::memory_order_relaxed);
        return block;
    }
    void clear() { d_first = nullptr; }

private:
    BlockHeader* d_first = nullptr;
};

// For many threads, without a lock. Blocks are never freed while the list is in use: a thread may look at one that
// another has just taken.
class alignas(2 * sizeof(void*)) FreeList {
public:
    void push(BlockHeader* block);
    BlockHeader* pop();
    void clear() { d_first = nullptr; }

private:
    bool exchange(BlockHeader* first, uintptr_t version, BlockHeader* newFirst);

    // Whoever takes a block changes both together: the version tells one that was taken and returned meanwhile from one
    // that never left.
    std::atomic<BlockHeader*> d_first{nullptr};
    std::atomic<uintptr_t> d_version{0};
};

// Several free lists, so that busy threads don't meet: each thread takes blocks from the same one, and they return to
// it whoever frees them. A thread whose list is empty takes over blocks of the others, so that the lists together hold
// little more than was ever in use at once.
class ConcurrentFreeLists {
public:
    static uint32_t ownList();

    void push(BlockHeader* block) { d_lists[block->list].list.push(block); }
    BlockHeader* pop();
    void clear() {
        for (auto& [list] : d_lists) list.clear();
    }

private:
    static constexpr uint32_t NUM_LISTS = 8;

    BlockHeader* takeOver(uint32_t own);

    struct alignas(64) CacheLine {
        FreeList list;
    };
    CacheLine d_lists[NUM_LISTS];
};

}  // namespace Tarnwell::qenma
