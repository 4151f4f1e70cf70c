#include "qenbb_pooledblobbufferfactory.h"

#include "qors_assert.h"

namespace Tarnwell::qenbb {

PooledBlobBufferFactory::PooledBlobBufferFactory(int bufferSize) : d_bufferSize(bufferSize) {
    QORS_ASSERT_OPT(0 < bufferSize);
}

void PooledBlobBufferFactory::allocate(BlobBuffer* buffer) {
    auto bytes = std::make_shared_for_overwrite<char[]>(d_bufferSize);
    char* const data = bytes.get();
    buffer->reset({std::move(bytes), data}, d_bufferSize);
}

}  // namespace Tarnwell::qenbb
