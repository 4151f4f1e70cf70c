// A concurrent pool as an allocator, for records of one type: the first request fixes the size of its blocks. Larger
// requests go to the allocator below, which must then be safe for many threads itself.
#pragma once

#include <atomic>
#include <optional>

#include "qenma_pool.h"

namespace Tarnwell::qenma {

class ConcurrentPoolAllocator : public qorma::Allocator {
public:
    // Block size 0: the first request's.
    explicit ConcurrentPoolAllocator(qorma::Allocator* allocator = nullptr, size_t blockSize = 0,
                                     ChunkGrowth growth = {});

    void* allocate(size_t size) override;
    void deallocate(void* address) override;

private:
    ConcurrentPool& poolFor(size_t size);

    qorma::Allocator* const d_allocator;
    const ChunkGrowth d_growth;
    qormt::Mutex d_mutex;  // held while the pool is made
    std::optional<ConcurrentPool> d_storage GUARDED_BY(d_mutex);
    std::atomic<ConcurrentPool*> d_pool{nullptr};
};

}  // namespace Tarnwell::qenma
