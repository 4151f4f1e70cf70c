// Bytes that a channel has received, as a shared chain of pooled buffers. The network's channels carry blobs alone:
// here are the ways between the two, and to a vectored write.
#pragma once

#include <sys/uio.h>

#include <memory>
#include <utility>

#include "qimma_pooledbufferchain.h"

namespace Tarnwell::qimma {

// Copies share the chain. Lengths and offsets that lie beyond the source are failed assertions.
class DataMsg {
public:
    static constexpr int MAX_VECTORS = 1024;  // what one writev() takes

    DataMsg() = default;
    DataMsg(std::shared_ptr<PooledBufferChain> data, int dataLength, int neededLength, int channelId)
        : d_data(std::move(data)), d_dataLength(dataLength), d_neededLength(neededLength), d_channelId(channelId) {}

    const std::shared_ptr<PooledBufferChain>& data() const { return d_data; }
    int dataLength() const { return d_dataLength; }
    int neededLength() const { return d_neededLength; }  // of the data, for the next delivery
    int channelId() const { return d_channelId; }        // where they came from, or -1

    // Copy the first bytes; a length of 0 changes nothing. The first makes the blob that long, the second puts a new
    // chain of the factory in place of the data, and leaves the other fields.
    void copyToBlob(qenbb::Blob* blob, int length) const;
    void setFromBlob(const qenbb::Blob& blob, int length, PooledBufferChainFactory* factory);

    // Puts this range behind the blob's data, which share the chain.
    void appendChainRegion(qenbb::Blob* blob, int offset, int length) const;

    // Describes the bytes from the offset on in an array of MAX_VECTORS, from an index on, as far as it reaches.
    // Returns the index behind the last entry.
    int loadFromChain(iovec* vectors, int index, int offset) const;

private:
    std::shared_ptr<PooledBufferChain> d_data;
    int d_dataLength = 0;
    int d_neededLength = 0;
    int d_channelId = -1;
};

}  // namespace Tarnwell::qimma
