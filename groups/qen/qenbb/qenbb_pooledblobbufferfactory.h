// The factory that all blobs of the library grow through: buffers of one size. All factories of a size share one pool,
// which lasts as long as the process: payloads may outlive the session whose factory they came from.
#pragma once

#include "qenbb_blob.h"
#include "qorma_allocator.h"

namespace Tarnwell::qenbb {

class PooledBlobBufferFactory : public BlobBufferFactory {
public:
    explicit PooledBlobBufferFactory(int bufferSize);

    int bufferSize() const { return d_bufferSize; }
    void allocate(BlobBuffer* buffer) override;

private:
    const int d_bufferSize;
    qorma::Allocator* const d_pool;
};

}  // namespace Tarnwell::qenbb
