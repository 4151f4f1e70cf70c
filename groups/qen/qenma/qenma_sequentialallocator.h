// Arenas: memory for data whose pieces all die together. Taking a piece moves a pointer, giving one back does nothing,
// and everything comes back at once. For one thread.
#pragma once

#include <sanitizer/asan_interface.h>

#include <algorithm>
#include <cstdint>
#include <span>
#include <vector>

#include "qenma_chunkgrowth.h"
#include "qenma_managedallocator.h"
#include "qorma_default.h"

namespace Tarnwell::qenma {

enum class AlignmentStrategy {
    e_MAXIMUM,  // every piece stands at a multiple of 16
    e_NATURAL,  // aligned for every type of its size
    e_BYTE      // no gaps
};

struct ArenaOptions {
    size_t firstBlockSize = 256;
    size_t maxBlockSize = size_t(-1);  // larger pieces get blocks of their own, which a rewind gives back
    GrowthStrategy growth = GrowthStrategy::e_GEOMETRIC;
    AlignmentStrategy alignment = AlignmentStrategy::e_NATURAL;
};

class SequentialAllocator : public ManagedAllocator {
public:
    explicit SequentialAllocator(qorma::Allocator* allocator = nullptr)
        : SequentialAllocator(ArenaOptions(), allocator) {}
    explicit SequentialAllocator(const ArenaOptions& options, qorma::Allocator* allocator = nullptr)
        : SequentialAllocator({}, options, allocator) {}
    ~SequentialAllocator() override {
        if (!d_blocks.empty()) SequentialAllocator::release();
    }
    SequentialAllocator(const SequentialAllocator&) = delete;
    SequentialAllocator& operator=(const SequentialAllocator&) = delete;

    void* allocate(size_t size) override {
        if (size == 0) return nullptr;
        while (!fits(size)) startBlock(size);
        char* const address = d_position + padding(size);
        d_position = address + size;
        ASAN_UNPOISON_MEMORY_REGION(address, size);  // a pool may have had its blocks here
        return address;
    }
    void deallocate(void*) override {}

    void release() override;            // gives all blocks back
    void rewind();                      // keeps them for the next data
    void reserveCapacity(size_t size);  // so that the next bytes, up to this size, lie in one block

    // Both change the size of the last piece and return the new one; for any other piece they return the old one.
    size_t expand(void* address, size_t size);  // to the end of the block
    size_t truncate(void* address, size_t oldSize, size_t newSize);

protected:
    // Starts in the buffer.
    SequentialAllocator(std::span<char> buffer, const ArenaOptions& options, qorma::Allocator* allocator)
        : d_position(buffer.data()),
          d_end(buffer.data() + buffer.size()),
          d_sizeMask(options.alignment == AlignmentStrategy::e_NATURAL ? size_t(-1) : 0),
          d_maxAlignment(options.alignment == AlignmentStrategy::e_BYTE ? 1 : 16),
          d_buffer(buffer),
          d_firstBlockSize(options.firstBlockSize),
          d_maxBlockSize(options.maxBlockSize),
          d_growth(options.growth),
          d_allocator(allocator) {}

private:
    qorma::Allocator* allocator() { return d_allocator = qorma::Default::allocator(d_allocator); }
    size_t padding(size_t size) const {
        const size_t multiple = (size & d_sizeMask) | d_maxAlignment;
        const size_t alignment = multiple & -multiple;
        return -reinterpret_cast<uintptr_t>(d_position) & (alignment - 1);
    }
    bool fits(size_t size) const {
        const size_t room = d_end - d_position;
        return size <= room && padding(size) <= room - size;
    }
    bool isLast(void* address, size_t size) const { return static_cast<char*>(address) + size == d_position; }
    void startBlock(size_t size);
    size_t nextBlockSize() const;
    void use(std::span<char> block);

    char* d_position;
    char* d_end;
    const size_t d_sizeMask;  // of the bits of a piece's size that may align it
    const size_t d_maxAlignment;
    const std::span<char> d_buffer;
    std::vector<std::span<char>> d_blocks;
    size_t d_numUsedBlocks = 0;  // since the last rewind
    const size_t d_firstBlockSize;
    const size_t d_maxBlockSize;
    const GrowthStrategy d_growth;
    qorma::Allocator* d_allocator;  // null: the default, which most arenas on the stack never need
};

// Starts in a buffer of the caller, mostly on the stack, which must outlive it.
class BufferedSequentialAllocator : public SequentialAllocator {
public:
    BufferedSequentialAllocator(char* buffer, size_t size, qorma::Allocator* allocator = nullptr)
        : BufferedSequentialAllocator(buffer, size, {.firstBlockSize = std::max<size_t>(size, 256)}, allocator) {}
    BufferedSequentialAllocator(char* buffer, size_t size, const ArenaOptions& options,
                                qorma::Allocator* allocator = nullptr)
        : SequentialAllocator({buffer, size}, options, allocator) {}
};

}  // namespace Tarnwell::qenma
