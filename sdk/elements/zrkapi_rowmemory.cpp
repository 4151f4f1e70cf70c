#include "zrkapi_rowmemory.h"

#include <sanitizer/asan_interface.h>

#include <algorithm>
#include <new>
#include <utility>

#include "qormt_mutex.h"

namespace Tarnwell {

// The blocks of full size that no array has.
class RowMemory::Spares {
public:
    static Spares& instance() {
        static constinit Spares spares;
        return spares;
    }

    void* take() {
        const qormt::LockGuard guard(d_mutex);
        if (d_count == 0) return nullptr;
        void* const block = d_blocks[--d_count];
        ASAN_UNPOISON_MEMORY_REGION(block, BLOCK_SIZE);
        return block;
    }

    bool keep(void* block) {
        const qormt::LockGuard guard(d_mutex);
        if (d_count == MAX_COUNT) return false;
        ASAN_POISON_MEMORY_REGION(block, BLOCK_SIZE);
        d_blocks[d_count++] = block;
        return true;
    }

private:
    static constexpr size_t MAX_COUNT = (2 << 20) / BLOCK_SIZE;

    qormt::Mutex d_mutex;
    void* d_blocks[MAX_COUNT] GUARDED_BY(d_mutex){};
    size_t d_count GUARDED_BY(d_mutex) = 0;
};

RowMemory::~RowMemory() {
    while (d_blocks) {
        Block* const block = std::exchange(d_blocks, d_blocks->next);
        if (block->size != BLOCK_SIZE || !Spares::instance().keep(block)) ::operator delete(block);
    }
}

void RowMemory::grow(size_t size) {
    const size_t blockSize = std::max(sizeof(Block) + size, std::min(d_totalSize, BLOCK_SIZE));
    void* const spare = blockSize == BLOCK_SIZE ? Spares::instance().take() : nullptr;
    d_blocks = ::new (spare ? spare : ::operator new(blockSize)) Block{d_blocks, blockSize};
    d_next = reinterpret_cast<char*>(d_blocks + 1);
    d_numLeft = blockSize - sizeof(Block);
    d_totalSize += blockSize;
}

void RowMemory::takeOver(RowMemory* other) {
    while (other->d_blocks) {
        Block* const block = std::exchange(other->d_blocks, other->d_blocks->next);
        block->next = std::exchange(d_blocks, block);
    }
    d_totalSize += std::exchange(other->d_totalSize, 0);
    other->d_numLeft = 0;
}

}  // namespace Tarnwell
