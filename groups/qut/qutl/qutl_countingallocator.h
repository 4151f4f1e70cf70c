// Knows how much memory is held through it. For one thread.
#pragma once

#include "qenma_blocklist.h"
#include "qorma_default.h"

namespace Tarnwell::qutl {

class CountingAllocator : public qorma::Allocator {
public:
    explicit CountingAllocator(qorma::Allocator* allocator = nullptr)
        : d_allocator(qorma::Default::allocator(allocator)) {}

    void* allocate(size_t size) override {
        const size_t total = qenma::withHeader(size, HEADER_SIZE);
        void* const block = d_allocator->allocate(total);
        *static_cast<size_t*>(block) = total;
        d_numBytesTotal += total;
        return static_cast<char*>(block) + HEADER_SIZE;
    }
    void deallocate(void* address) override {
        if (!address) return;
        void* const block = static_cast<char*>(address) - HEADER_SIZE;
        d_numBytesTotal -= *static_cast<size_t*>(block);
        d_allocator->deallocate(block);
    }

    size_t numBytesTotal() const { return d_numBytesTotal; }  // of the blocks handed out, each with its header

private:
    static constexpr size_t HEADER_SIZE = 16;

    qorma::Allocator* d_allocator;
    size_t d_numBytesTotal = 0;
};

}  // namespace Tarnwell::qutl
