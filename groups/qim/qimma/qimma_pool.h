// A concurrent pool that can also be told the size of its chunks.
#pragma once

#include <algorithm>
#include <cstdlib>

#include "qenma_pool.h"

namespace Tarnwell::qimma {

class Pool : public qenma::ConcurrentPool {
public:
    using BasicPool::BasicPool;

    // Chunks of so many blocks; for a negative number of 1, 2, 4 ... blocks, up to its magnitude.
    Pool(size_t objectSize, int blocksPerChunk, qorma::Allocator* allocator = nullptr)
        : BasicPool(objectSize, allocator,
                    {blocksPerChunk > 0 ? qenma::GrowthStrategy::e_CONSTANT : qenma::GrowthStrategy::e_GEOMETRIC,
                     std::max(std::abs(blocksPerChunk), 1)}) {}
};

}  // namespace Tarnwell::qimma
