// Stream buffers that read and write a blob, which must outlive them. One thread at a time uses both.
#pragma once

#include <ios>
#include <streambuf>

#include "qenbb_blob.h"

namespace Tarnwell::qenbb {

// Reads the data from the first byte on. Never writes: received payloads are shared.
class InBlobStreamBuf : public std::streambuf {
public:
    explicit InBlobStreamBuf(const Blob* blob) : d_blob(blob) { setGetPosition(0); }

    void setGetPosition(int position);

protected:
    pos_type seekoff(off_type offset, std::ios::seekdir direction, std::ios::openmode which) override;
    pos_type seekpos(pos_type position, std::ios::openmode which) override;
    std::streamsize showmanyc() override { return d_blob->length() - getPosition(); }
    int_type underflow() override;
    int_type pbackfail(int_type character) override;  // steps back over the same character only

private:
    int getPosition() const { return d_previousLength + static_cast<int>(gptr() - eback()); }

    const Blob* d_blob;
    int d_bufferIndex = 0;     // of the buffer that the get area lies in
    int d_previousLength = 0;  // of the buffers before that one
};

// Writes behind the data, or over them after a seek back. What was written counts as data from a sync, a seek or the
// destruction on.
class OutBlobStreamBuf : public std::streambuf {
public:
    explicit OutBlobStreamBuf(Blob* blob) : d_blob(blob) { setPutPosition(blob->length()); }
    ~OutBlobStreamBuf() override { OutBlobStreamBuf::sync(); }

    void setPutPosition(int position);

protected:
    pos_type seekoff(off_type offset, std::ios::seekdir direction, std::ios::openmode which) override;
    pos_type seekpos(pos_type position, std::ios::openmode which) override;
    int sync() override;
    int_type overflow(int_type character) override;

private:
    int putPosition() const { return d_previousLength + static_cast<int>(pptr() - pbase()); }

    Blob* d_blob;
    int d_bufferIndex = 0;     // of the buffer that the put area covers
    int d_previousLength = 0;  // of the buffers before that one
};

}  // namespace Tarnwell::qenbb
