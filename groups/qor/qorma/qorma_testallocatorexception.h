// What an allocator throws that tests the lack of memory.
#pragma once

#include <new>

namespace Tarnwell::qorma {

class TestAllocatorException : public std::bad_alloc {
public:
    const char* what() const noexcept override { return "qorma::TestAllocatorException"; }
};

}  // namespace Tarnwell::qorma
