// Reads and writes a chain of pooled buffers, at two positions that move independently. Reading starts at the
// beginning, writing behind the data. What was written counts as data from a sync, a seek, a read or the destruction
// on.
#pragma once

#include <ios>
#include <memory>
#include <streambuf>

#include "qimma_pooledbufferchain.h"

namespace Tarnwell::qimsb {

class PooledBufferChainStreamBuf : public std::streambuf {
public:
    explicit PooledBufferChainStreamBuf(std::shared_ptr<qimma::PooledBufferChain> chain);
    explicit PooledBufferChainStreamBuf(qimma::PooledBufferChain* chain);  // which must outlive the stream buffer
    ~PooledBufferChainStreamBuf() override { PooledBufferChainStreamBuf::sync(); }

    const std::shared_ptr<qimma::PooledBufferChain>& chain() const { return d_chain; }

    // Starts afresh, on another chain if there is one, which must outlive the stream buffer.
    void reset(qimma::PooledBufferChain* chain = nullptr);

    void setGetPosition(int position);
    void setPutPosition(int position);

protected:
    // A seek that names both sides moves both positions; it can't start from the current one.
    pos_type seekoff(off_type offset, std::ios::seekdir direction, std::ios::openmode which) override;
    pos_type seekpos(pos_type position, std::ios::openmode which) override;
    int sync() override;
    std::streamsize showmanyc() override;
    int_type underflow() override;
    int_type pbackfail(int_type character) override;
    int_type overflow(int_type character) override;

private:
    int getPosition() const { return d_getAreaStart + static_cast<int>(gptr() - eback()); }
    int putPosition() const { return d_putAreaStart + static_cast<int>(pptr() - pbase()); }

    std::shared_ptr<qimma::PooledBufferChain> d_chain;
    int d_getAreaStart = 0;  // positions where the two areas begin
    int d_putAreaStart = 0;
};

// Makes stream buffers over new chains, which return to their factory with the last reference.
class PooledBufferChainStreamBufFactory {
public:
    explicit PooledBufferChainStreamBufFactory(qimma::PooledBufferChainFactory* chainFactory)
        : d_chainFactory(chainFactory) {}

    std::unique_ptr<PooledBufferChainStreamBuf> allocate() {
        return std::make_unique<PooledBufferChainStreamBuf>(
            qimma::PooledBufferChainUtil::makeSharedChain(d_chainFactory));
    }

private:
    qimma::PooledBufferChainFactory* const d_chainFactory;
};

}  // namespace Tarnwell::qimsb
