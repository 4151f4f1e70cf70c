// The allocator protocol. Only memory that is really drawn from a pool or an arena goes through it: blob buffers,
// messages, event and log records. Everything else lives in plain standard containers on the ordinary heap.
#pragma once

#include <cstddef>

namespace Tarnwell::qorma {

// Whoever takes a block gives it back to the allocator that it came from; the allocator outlives all its blocks.
class Allocator {
public:
    virtual ~Allocator() = default;

    // A block aligned for any type; null for a size of 0. Throws std::bad_alloc.
    virtual void* allocate(size_t size) = 0;
    virtual void deallocate(void* address) = 0;
};

}  // namespace Tarnwell::qorma
