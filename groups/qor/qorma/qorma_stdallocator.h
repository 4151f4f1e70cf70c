// The allocator of a standard container whose elements belong into a pool or an arena. (std::pmr's default is the host
// program's, and may change.)
#pragma once

#include <new>

#include "qorma_default.h"

namespace Tarnwell::qorma {

template <class T>
class StdAllocator {
public:
    using value_type = T;

    StdAllocator(Allocator* allocator = nullptr) : d_allocator(Default::allocator(allocator)) {}
    template <class U>
    StdAllocator(const StdAllocator<U>& other) : d_allocator(other.allocator()) {}

    T* allocate(size_t count) {
        if (count > size_t(-1) / sizeof(T)) throw std::bad_array_new_length();
        return static_cast<T*>(d_allocator->allocate(count * sizeof(T)));
    }
    void deallocate(T* address, size_t) { d_allocator->deallocate(address); }

    Allocator* allocator() const { return d_allocator; }

    template <class U>
    bool operator==(const StdAllocator<U>& other) const {
        return d_allocator == other.allocator();
    }

private:
    Allocator* d_allocator;
};

}  // namespace Tarnwell::qorma
