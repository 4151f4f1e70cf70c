/*
 * Fills buffers of one size from a pool that is looked up once, at construction.
 */
#include "qenbb_pooledblobbufferfactory.h"

#include <map>

#include "qenma_concurrentpoolallocator.h"
#include "qormt_mutex.h"
#include "qors_assert.h"

namespace Tarnwell::qenbb {
namespace {

// The lock covers the lookup only: a std::map doesn't move its values, so the address stays good
// while other sizes are added.
qorma::Allocator* poolFor(int bufferSize) {
    static constinit qormt::Mutex mutex;
    static auto& pools = *new std::map<int, qenma::ConcurrentPoolAllocator>;
    qormt::LockGuard guard(mutex);
    return &pools[bufferSize];
}

}  // namespace

PooledBlobBufferFactory::PooledBlobBufferFactory(int bufferSize)
    : d_bufferSize(bufferSize), d_pool(poolFor(bufferSize)) {
    QORS_ASSERT_OPT(0 < bufferSize);
}

void PooledBlobBufferFactory::allocate(BlobBuffer* buffer) { buffer->reset(d_bufferSize, d_pool); }

}  // namespace Tarnwell::qenbb
