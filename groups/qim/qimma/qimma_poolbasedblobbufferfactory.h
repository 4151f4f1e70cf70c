// Takes the buffers of blobs from a pool of the caller's, which must outlive them.
#pragma once

#include "qenbb_blob.h"
#include "qimma_pool.h"

namespace Tarnwell::qimma {

class PoolBasedBlobBufferFactory : public qenbb::BlobBufferFactory {
public:
    explicit PoolBasedBlobBufferFactory(Pool* pool) : d_pool(pool) {}

    void allocate(qenbb::BlobBuffer* buffer) override {
        buffer->reset(
            {static_cast<char*>(d_pool->allocate()), [pool = d_pool](char* block) { pool->deallocate(block); }},
            static_cast<int>(d_pool->objectSize()));
    }

private:
    Pool* const d_pool;
};

}  // namespace Tarnwell::qimma
