/*
 * Keeps free blocks in linked stacks that threads change by compare-and-swap. A thread pops from
 * its own list and, when that is empty, moves blocks over from another; the list field of a block
 * decides where a push puts it.
 */
#include "qenma_freelist.h"

#include <bit>

namespace Tarnwell::qenma {
namespace {

#ifdef __SIZEOF_INT128__
typedef unsigned __int128 TwoWords __attribute__((may_alias));
#else
typedef uint64_t TwoWords __attribute__((may_alias));
#endif

}  // namespace

// std::atomic would call a library of its own for two words of 64 bits.
bool FreeList::exchange(BlockHeader* first, uintptr_t version, BlockHeader* newFirst) {
    struct Words {
        BlockHeader* first;
        uintptr_t version;
    };
    static_assert(sizeof(FreeList) == sizeof(TwoWords));
    return __sync_bool_compare_and_swap(reinterpret_cast<TwoWords*>(this),
                                        std::bit_cast<TwoWords>(Words{first, version}),
                                        std::bit_cast<TwoWords>(Words{newFirst, version + 1}));
}

// Leaves the version alone: whatever happened meanwhile, the block is linked to the very one that
// the exchange compares with.
void FreeList::push(BlockHeader* block) {
    BlockHeader* first = d_first.load(std::memory_order_relaxed);
    do {
        block->next.store(first, std::memory_order_relaxed);
    } while (!d_first.compare_exchange_weak(first, block, std::memory_order_release, std::memory_order_relaxed));
}

BlockHeader* FreeList::pop() {
    for (;;) {
        // The version must be read before the first block. Otherwise a block taken in between, and
        // pushed again after its next was read here, would pass the exchange with a next that is
        // out of date.
        const uintptr_t version = d_version.load(std::memory_order_acquire);
        BlockHeader* const first = d_first.load(std::memory_order_acquire);
        if (!first || exchange(first, version, first->next.load(std::memory_order_relaxed))) return first;
    }
}

uint32_t ConcurrentFreeLists::ownList() {
    static std::atomic<uint32_t> numThreads{0};
    // Numbers start at 0, so the ninth thread shares list 0 with the first.
    static thread_local const uint32_t list = numThreads.fetch_add(1, std::memory_order_relaxed) % NUM_LISTS;
    return list;
}

BlockHeader* ConcurrentFreeLists::pop() {
    const uint32_t own = ownList();
    BlockHeader* const block = d_lists[own].list.pop();
    return block ? block : takeOver(own);
}

// Several at once: neighbours in memory should stay with one thread, as they share cache lines.
BlockHeader* ConcurrentFreeLists::takeOver(uint32_t own) {
    constexpr int MAX_NUM_BLOCKS = 16;
    BlockHeader* kept = nullptr;
    for (uint32_t step = 1; step < NUM_LISTS && !kept; ++step) {
        FreeList& other = d_lists[(own + step) % NUM_LISTS].list;
        for (int i = 0; i < MAX_NUM_BLOCKS; ++i) {
            BlockHeader* const block = other.pop();
            if (!block) break;
            // Must be set before the push, which goes by it. Of 16 blocks found, 15 go to the own
            // list and the last is returned.
            block->list = own;
            if (kept) push(kept);
            kept = block;
        }
    }
    return kept;
}

}  // namespace Tarnwell::qenma
