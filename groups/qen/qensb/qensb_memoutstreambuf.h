// Collects what is written in one piece of memory, and shows it without a copy. Seeking back shortens the text, so that
// one buffer serves many texts.
#pragma once

#include <memory>

#include "qensb_fixedmemstreambuf.h"

namespace Tarnwell::qensb {

class MemOutStreamBuf : public FixedMemOutStreamBuf {
public:
    explicit MemOutStreamBuf(int initialCapacity = 0) : FixedMemOutStreamBuf(nullptr, 0) { reserve(initialCapacity); }
    MemOutStreamBuf(const MemOutStreamBuf&) = delete;
    MemOutStreamBuf& operator=(const MemOutStreamBuf&) = delete;

    int capacity() const { return static_cast<int>(epptr() - pbase()); }
    void reserve(int newCapacity);  // never shrinks
    void release();                 // frees the memory; the next write starts afresh

protected:
    std::streambuf* setbuf(char*, std::streamsize) override { return this; }  // the memory is always its own
    std::streamsize xsputn(const char* source, std::streamsize count) override;
    int_type overflow(int_type character) override;

private:
    void makeRoom(std::streamsize count);  // throws std::bad_alloc beyond the largest int

    std::unique_ptr<char[]> d_buffer;
};

}  // namespace Tarnwell::qensb
