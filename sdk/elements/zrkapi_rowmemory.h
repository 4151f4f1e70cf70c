// The memory of the rows of one array, which all end together. It grows by doubling, and then in blocks of one size.
// Some of those are kept for the next array: the heap gives its pages back whenever a large tree has ended, and new
// ones cost several times as much as filling them.
#pragma once

#include <cstddef>

namespace Tarnwell {

class RowMemory {
public:
    static constexpr size_t BLOCK_SIZE = 16 * 1024;

    RowMemory() = default;
    ~RowMemory();
    RowMemory(const RowMemory&) = delete;
    RowMemory& operator=(const RowMemory&) = delete;

    // Aligned for numbers and pointers.
    void* allocate(size_t size) {
        size = (size + ALIGNMENT - 1) / ALIGNMENT * ALIGNMENT;
        if (size > d_numLeft) grow(size);
        d_numLeft -= size;
        d_next += size;
        return d_next - size;
    }

    // What the other one has handed out lasts as long as this one.
    void takeOver(RowMemory* other);

private:
    static constexpr size_t ALIGNMENT = 8;

    struct alignas(ALIGNMENT) Block {
        Block* next;
        size_t size;  // with this head
    };
    class Spares;

    void grow(size_t size);

    Block* d_blocks = nullptr;
    char* d_next = nullptr;
    size_t d_numLeft = 0;
    size_t d_totalSize = 0;
};

}  // namespace Tarnwell
