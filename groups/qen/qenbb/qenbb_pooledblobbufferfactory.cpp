#include "qenbb_pooledblobbufferfactory.h"

#include <map>

#include "qenma_concurrentpoolallocator.h"
#include "qorma_stdallocator.h"
#include "qormt_mutex.h"
#include "qors_assert.h"

namespace Tarnwell::qenbb {
namespace {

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

// One block of the pool holds the bytes and their count.
void PooledBlobBufferFactory::allocate(BlobBuffer* buffer) {
    auto bytes = std::allocate_shared_for_overwrite<char[]>(qorma::StdAllocator<char>(d_pool), d_bufferSize);
    char* const data = bytes.get();
    buffer->reset({std::move(bytes), data}, d_bufferSize);
}

}  // namespace Tarnwell::qenbb
