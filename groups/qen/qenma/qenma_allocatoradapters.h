// Allocators that pass every request on to another one.
#pragma once

#include <algorithm>
#include <mutex>

#include "qorma_default.h"
#include "qormt_mutex.h"
#include "qors_exceptionutil.h"

namespace Tarnwell::qenma {

// Asks for multiples of an alignment, a power of two of at most 16. An arena below then aligns every block to it.
class AligningAllocator : public qorma::Allocator {
public:
    AligningAllocator(size_t alignment, qorma::Allocator* allocator)
        : d_mask(std::min<size_t>(alignment, 16) - 1), d_allocator(qorma::Default::allocator(allocator)) {}

    void* allocate(size_t size) override {
        if (size > size_t(-1) - d_mask) qors::ExceptionUtil::throwBadAlloc();
        return d_allocator->allocate((size + d_mask) & ~d_mask);
    }
    void deallocate(void* address) override { d_allocator->deallocate(address); }

private:
    const size_t d_mask;
    qorma::Allocator* const d_allocator;
};

// Lets many threads share an allocator that is made for one. Whoever else uses it locks the same mutex; without a mutex
// requests just pass.
class ConcurrentAllocatorAdapter : public qorma::Allocator {
public:
    ConcurrentAllocatorAdapter(qormt::Mutex* mutex, qorma::Allocator* allocator)
        : d_mutex(mutex), d_allocator(qorma::Default::allocator(allocator)) {}

    void* allocate(size_t size) override {
        const auto guard = lock();
        return d_allocator->allocate(size);
    }
    void deallocate(void* address) override {
        const auto guard = lock();
        d_allocator->deallocate(address);
    }

private:
    std::unique_lock<qormt::Mutex> lock() {
        return d_mutex ? std::unique_lock(*d_mutex) : std::unique_lock<qormt::Mutex>();
    }

    qormt::Mutex* const d_mutex;
    qorma::Allocator* const d_allocator;
};

}  // namespace Tarnwell::qenma
