// For tests: sees what is asked of the allocator below, and that everything comes back. For one thread.
#pragma once

#include <gtest/gtest.h>

#include <vector>

#include "qorma_default.h"
#include "qorma_testallocatorexception.h"

namespace Tarnwell::qenma {

class TestAllocator : public qorma::Allocator {
public:
    ~TestAllocator() override { EXPECT_EQ(numBlocks, 0) << "blocks are lost"; }

    void* allocate(size_t size) override {
        if (isExhausted) throw qorma::TestAllocatorException();
        void* const address = qorma::NewDeleteAllocator::singleton().allocate(size);
        sizes.push_back(size);
        if (address) ++numBlocks;
        return address;
    }
    void deallocate(void* address) override {
        if (address) --numBlocks;
        qorma::NewDeleteAllocator::singleton().deallocate(address);
    }

    std::vector<size_t> sizes;
    int numBlocks = 0;
    bool isExhausted = false;
};

}  // namespace Tarnwell::qenma
