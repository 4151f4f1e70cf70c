// Arenas: memory for data whose pieces all die together. Taking a piece moves a pointer, giving one back does nothing,
// and everything comes back at once. For one thread.
#pragma once

#include <sanitizer/asan_interface.h>

#include <cstdint>
#include <span>
#include <vector>

#include "qenma_managedallocator.h"
#include "qorma_default.h"

namespace Tarnwell::qenma {

class SequentialAllocator : public ManagedAllocator {
public:
    explicit SequentialAllocator(qorma::Allocator* allocator = nullptr) : SequentialAllocator({}, allocator) {}
    ~SequentialAllocator() override { SequentialAllocator::release(); }
    SequentialAllocator(const SequentialAllocator&) = delete;
    SequentialAllocator& operator=(const SequentialAllocator&) = delete;

    // Aligned for every type of this size.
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
    SequentialAllocator(std::span<char> buffer, qorma::Allocator* allocator);  // starts in the buffer

private:
    size_t padding(size_t size) const {
        const size_t alignment = (size | 16) & -(size | 16);
        return -reinterpret_cast<uintptr_t>(d_position) & (alignment - 1);
    }
    bool fits(size_t size) const {
        const size_t room = d_end - d_position;
        return size <= room && padding(size) <= room - size;
    }
    bool isLast(void* address, size_t size) const { return static_cast<char*>(address) + size == d_position; }
    void startBlock(size_t size);
    void use(std::span<char> block);

    char* d_position;
    char* d_end;
    const std::span<char> d_buffer;
    std::vector<std::span<char>> d_blocks;
    size_t d_numUsedBlocks = 0;  // since the last rewind
    size_t d_nextBlockSize;
    qorma::Allocator* const d_allocator;
};

// Starts in a buffer of the caller, mostly on the stack, which must outlive it.
class BufferedSequentialAllocator : public SequentialAllocator {
public:
    BufferedSequentialAllocator(char* buffer, size_t size, qorma::Allocator* allocator = nullptr)
        : SequentialAllocator({buffer, size}, allocator) {}
};

}  // namespace Tarnwell::qenma
