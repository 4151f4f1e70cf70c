// For a standard container that shall know how much memory it holds. For one thread.
#pragma once

#include <memory>

#include "qenma_blocklist.h"

namespace Tarnwell::qutl {

template <class T>
class CountingAllocator {
public:
    using value_type = T;

    // Counts there, each block with the header that the heap gives it.
    explicit CountingAllocator(size_t* numBytesTotal) : d_numBytesTotal(numBytesTotal) {}
    template <class U>
    CountingAllocator(const CountingAllocator<U>& other) : d_numBytesTotal(other.d_numBytesTotal) {}

    T* allocate(size_t count) {
        T* const block = std::allocator<T>().allocate(count);
        *d_numBytesTotal += totalSize(count);
        return block;
    }
    void deallocate(T* block, size_t count) {
        *d_numBytesTotal -= totalSize(count);
        std::allocator<T>().deallocate(block, count);
    }

    template <class U>
    bool operator==(const CountingAllocator<U>& other) const {
        return d_numBytesTotal == other.d_numBytesTotal;
    }

private:
    template <class U>
    friend class CountingAllocator;

    static constexpr size_t HEADER_SIZE = 16;
    static size_t totalSize(size_t count) { return qenma::withHeader(count * sizeof(T), HEADER_SIZE); }

    size_t* d_numBytesTotal;
};

}  // namespace Tarnwell::qutl
