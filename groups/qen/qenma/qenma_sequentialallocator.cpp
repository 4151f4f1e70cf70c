#include "qenma_sequentialallocator.h"

#include <algorithm>
#include <new>

namespace Tarnwell::qenma {

void SequentialAllocator::release() {
    for (const std::span<char> block : d_blocks) allocator()->deallocate(block.data());
    d_blocks.clear();
    rewind();
}

void SequentialAllocator::rewind() {
    std::erase_if(d_blocks, [this](std::span<char> block) {
        if (block.size() <= d_maxBlockSize) return false;
        allocator()->deallocate(block.data());
        return true;
    });
    d_numUsedBlocks = 0;
    use(d_buffer);
}

void SequentialAllocator::reserveCapacity(size_t size) {
    if (size > 0 && !fits(size)) startBlock(size);
}

size_t SequentialAllocator::expand(void* address, size_t size) {
    if (!isLast(address, size)) return size;
    size += d_end - d_position;
    d_position = d_end;
    return size;
}

size_t SequentialAllocator::truncate(void* address, size_t oldSize, size_t newSize) {
    if (!isLast(address, oldSize)) return oldSize;
    d_position -= oldSize - newSize;
    return newSize;
}

// Takes the next block that is large enough. Blocks stay in order, so that the same requests after a rewind find the
// same blocks again.
void SequentialAllocator::startBlock(size_t size) {
    constexpr size_t ALIGNMENT = 16;
    if (size > size_t(-1) - 2 * ALIGNMENT) throw std::bad_alloc();
    size = (size + 2 * ALIGNMENT - 1) / ALIGNMENT * ALIGNMENT;  // room for any padding

    while (d_numUsedBlocks < d_blocks.size() && d_blocks[d_numUsedBlocks].size() < size) ++d_numUsedBlocks;
    if (d_numUsedBlocks == d_blocks.size()) {
        size = std::max(size, nextBlockSize());
        if (d_blocks.size() == d_blocks.capacity()) d_blocks.reserve(2 * d_blocks.size() + 4);  // before it can leak
        d_blocks.emplace_back(static_cast<char*>(allocator()->allocate(size)), size);
    }
    use(d_blocks[d_numUsedBlocks++]);
}

// Depends on the blocks that are held, so that an arena that is released again and again starts small each time.
size_t SequentialAllocator::nextBlockSize() const {
    size_t size = std::min(d_firstBlockSize, d_maxBlockSize);
    if (d_growth == GrowthStrategy::e_CONSTANT) return size;
    for (size_t i = 0; i < d_blocks.size() && size < d_maxBlockSize; ++i) size += std::min(size, d_maxBlockSize - size);
    return size;
}

void SequentialAllocator::use(std::span<char> block) {
    d_position = block.data();
    d_end = d_position + block.size();
}

}  // namespace Tarnwell::qenma
