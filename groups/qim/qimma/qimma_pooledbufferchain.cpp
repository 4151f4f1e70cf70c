/*
 * Keeps bytes in a blob whose buffers have one size, and recycles such chains through an object
 * pool. A chain owns the factory that feeds its blob, which makes its own buffers or takes them
 * from a caller's pool. Changes of length go through setLength(), which also drops buffers behind
 * the data, except for append() and removeAll(), which go to the blob directly. The chain factory
 * hands out chains either bare, to be given back by deleteObject(), or as shared pointers that
 * return them by themselves.
 */
#include "qimma_pooledbufferchain.h"

#include <algorithm>

#include "qenbb_blobutil.h"
#include "qenbb_pooledblobbufferfactory.h"
#include "qimma_poolbasedblobbufferfactory.h"

namespace Tarnwell::qimma {

// The factory is declared before the blob, so it exists when the blob gets its address and is
// destroyed after it.
PooledBufferChain::PooledBufferChain(int bufferSize)
    : d_factory(std::make_unique<qenbb::PooledBlobBufferFactory>(bufferSize)),
      d_bufferSize(bufferSize),
      d_blob(d_factory.get()) {}

PooledBufferChain::PooledBufferChain(Pool* pool)
    : d_factory(std::make_unique<PoolBasedBlobBufferFactory>(pool)),
      d_bufferSize(static_cast<int>(pool->objectSize())),
      d_blob(d_factory.get()) {}

PooledBufferChain::PooledBufferChain(const qenbb::Blob& blob, int bufferSize) : PooledBufferChain(bufferSize) {
    // The buffers must be there first, since the copy overwrites existing bytes.
    setLength(blob.length());
    qenbb::BlobUtil::copy(&d_blob, 0, blob, 0, blob.length());
}

void PooledBufferChain::setLength(int length) {
    d_blob.setLength(length);
    // A shortened blob may keep its spare buffers. With buffers of 100 bytes, going from 250 to
    // 120 bytes must leave 2 of the 3.
    d_blob.removeUnusedBuffers();
}

void PooledBufferChain::append(const char* source, int length) { qenbb::BlobUtil::append(&d_blob, source, 0, length); }

void PooledBufferChain::replace(int offset, const char* source, int length) {
    // Written as a subtraction so that the test itself cannot overflow. A range inside the data
    // leaves the length alone.
    if (length > d_blob.length() - offset) setLength(offset + length);
    qenbb::BlobUtil::copy(&d_blob, offset, source, length);
}

void PooledBufferChain::copyFromChain(int offset, const PooledBufferChain& source, int sourceOffset, int length) {
    // This may also cut the chain: whatever lay behind the copied range is gone, while the bytes
    // before the offset stay.
    setLength(offset + length);
    qenbb::BlobUtil::copy(&d_blob, offset, source.d_blob, sourceOffset, length);
}

void PooledBufferChain::copyOut(char* destination, int length, int offset) const {
    qenbb::BlobUtil::copy(destination, d_blob, offset, length);
}

int PooledBufferChain::loadBuffers(char** buffers, int count, int firstIndex) const {
    // A first index behind the last buffer gives 0. With 5 buffers, index 2 and room for 8, the
    // result is 3.
    const int numLoaded = std::clamp(numBuffers() - firstIndex, 0, count);
    for (int i = 0; i < numLoaded; ++i) buffers[i] = buffer(firstIndex + i);
    return numLoaded;
}

void PooledBufferChain::loadBuffers(std::vector<char*>* buffers) const {
    buffers->resize(numBuffers());
    loadBuffers(buffers->data(), numBuffers(), 0);
}

PooledBufferChainFactory::PooledBufferChainFactory(int bufferSize)
    : d_chains(std::make_shared<qencc::ObjectPool<PooledBufferChain>>(
          [bufferSize] { return PooledBufferChain(bufferSize); },
          [](PooledBufferChain* chain) { chain->removeAll(); })) {}

PooledBufferChain* PooledBufferChainFactory::allocate(int length) {
    PooledBufferChain* const chain = d_chains->getObject();
    chain->setLength(length);
    return chain;
}

void PooledBufferChainFactory::deleteObject(PooledBufferChain* chain) {
    if (chain) d_chains->releaseObject(chain);
}

std::shared_ptr<PooledBufferChain> PooledBufferChainUtil::makeSharedChain(PooledBufferChainFactory* factory,
                                                                          int length) {
    std::shared_ptr<PooledBufferChain> chain(
        factory->d_chains->getObject(),
        [pool = factory->d_chains](PooledBufferChain* released) { pool->releaseObject(released); });
    // By now the pointer owns the chain, so an exception here would still give it back.
    chain->setLength(length);
    return chain;
}

}  // namespace Tarnwell::qimma
