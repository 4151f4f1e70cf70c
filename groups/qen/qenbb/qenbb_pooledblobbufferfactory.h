// The factory that all blobs of the library grow through: buffers of one size.
#pragma once

#include "qenbb_blob.h"

namespace Tarnwell::qenbb {

class PooledBlobBufferFactory : public BlobBufferFactory {
public:
    explicit PooledBlobBufferFactory(int bufferSize);

    int bufferSize() const { return d_bufferSize; }
    void allocate(BlobBuffer* buffer) override;

private:
    const int d_bufferSize;
};

}  // namespace Tarnwell::qenbb
