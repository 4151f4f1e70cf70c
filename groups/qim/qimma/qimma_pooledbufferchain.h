// The byte container of packets: a blob whose buffers all have one size, and none behind the data.
#pragma once

#include <memory>
#include <vector>

#include "qenbb_blob.h"
#include "qencc_objectpool.h"
#include "qimma_pool.h"

namespace Tarnwell::qimma {

// Positions are offsets from the start. Ranges that are read must lie within the chain. For one thread at a time.
class PooledBufferChain {
public:
    explicit PooledBufferChain(int bufferSize);
    explicit PooledBufferChain(Pool* pool);  // over its blocks; it must outlive them
    explicit PooledBufferChain(const qenbb::Blob& blob, int bufferSize = 4096);  // copies the bytes
    PooledBufferChain(const PooledBufferChain&) = delete;
    PooledBufferChain& operator=(const PooledBufferChain&) = delete;

    int length() const { return d_blob.length(); }
    int bufferSize() const { return d_bufferSize; }
    int numBuffers() const { return d_blob.numDataBuffers(); }
    char* buffer(int index) const { return d_blob.buffer(index).data(); }
    char* address(int position) const { return buffer(position / bufferSize()) + position % bufferSize(); }

    void setLength(int length);
    void removeAll() { d_blob.removeAll(); }

    void append(const char* source, int length);
    void replace(int offset, const char* source, int length);  // lengthens the chain as needed

    // The chain ends with the copied bytes.
    void copyFromChain(int offset, const PooledBufferChain& source, int sourceOffset, int length);
    void copyOut(char* destination, int length, int offset) const;

    // Loads the addresses of at most so many buffers, for a vectored write, and returns their number.
    int loadBuffers(char** buffers, int count, int firstIndex) const;
    void loadBuffers(std::vector<char*>* buffers) const;  // of all

private:
    std::unique_ptr<qenbb::BlobBufferFactory> d_factory;
    int d_bufferSize;
    qenbb::Blob d_blob;
};

// Keeps chains for reuse, for many threads. It must outlive those that allocate() returns, but not the shared ones.
class PooledBufferChainFactory {
public:
    explicit PooledBufferChainFactory(int bufferSize);

    PooledBufferChain* allocate(int length);
    void deleteObject(PooledBufferChain* chain);

private:
    friend struct PooledBufferChainUtil;
    std::shared_ptr<qencc::ObjectPool<PooledBufferChain>> d_chains;
};

struct PooledBufferChainUtil {
    // Returns to its factory with the last reference.
    static std::shared_ptr<PooledBufferChain> makeSharedChain(PooledBufferChainFactory* factory, int length = 0);
};

}  // namespace Tarnwell::qimma
