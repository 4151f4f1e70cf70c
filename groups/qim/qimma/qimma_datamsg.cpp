/*
 * Moves bytes between a message's chain and blobs, by copying or by sharing, and lists them for a
 * vectored write. Memory is contiguous within one buffer at most, so each method goes through the
 * chain buffer by buffer. The two copies start at position 0 and advance by whole buffers; the
 * other two may start inside a buffer and first take what is left of it.
 */
#include "qimma_datamsg.h"

#include <algorithm>

#include "qenbb_blobutil.h"

namespace Tarnwell::qimma {

void DataMsg::copyToBlob(qenbb::Blob* blob, int length) const {
    if (length == 0) return;
    // Checked after the return for 0, so a message without a chain may be asked for no bytes.
    QORS_ASSERT_OPT(d_data && 0 < length && length <= d_data->length());
    blob->setLength(length);
    for (int position = 0; position < length; position += d_data->bufferSize()) {
        qenbb::BlobUtil::copy(blob, position, d_data->address(position),
                              std::min(length - position, d_data->bufferSize()));
    }
}

void DataMsg::setFromBlob(const qenbb::Blob& blob, int length, PooledBufferChainFactory* factory) {
    if (length == 0) return;
    QORS_ASSERT_OPT(0 < length && length <= blob.length());
    auto chain = PooledBufferChainUtil::makeSharedChain(factory, length);
    for (int position = 0; position < length; position += chain->bufferSize()) {
        qenbb::BlobUtil::copy(chain->address(position), blob, position,
                              std::min(length - position, chain->bufferSize()));
    }
    // Copies of this message keep the former chain.
    d_data = std::move(chain);
}

void DataMsg::appendChainRegion(qenbb::Blob* blob, int offset, int length) const {
    QORS_ASSERT_OPT(d_data && 0 <= offset && 0 <= length && length <= d_data->length() - offset);
    for (int end = offset + length; offset < end;) {
        // With buffers of 10 bytes, offset 8 and length 14 give pieces of 2, 10 and 2 bytes.
        const int size = std::min(end - offset, d_data->bufferSize() - offset % d_data->bufferSize());
        // The buffer's pointer shares the ownership of the whole chain but points into it, so the
        // chain lives until the blob lets go of the buffer.
        blob->appendDataBuffer({{d_data, d_data->address(offset)}, size});
        offset += size;
    }
}

int DataMsg::loadFromChain(iovec* vectors, int index, int offset) const {
    // The limit here is the message's own data length, which may be less than the chain's, and an
    // offset at its very end is refused.
    QORS_ASSERT_OPT(d_data && 0 <= offset && offset < d_dataLength && d_dataLength <= d_data->length());
    while (index < MAX_VECTORS && offset < d_dataLength) {
        const int size = std::min(d_dataLength - offset, d_data->bufferSize() - offset % d_data->bufferSize());
        vectors[index++] = {d_data->address(offset), static_cast<size_t>(size)};
        offset += size;
    }
    return index;
}

}  // namespace Tarnwell::qimma
