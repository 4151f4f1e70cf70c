// Stream buffers over a range of somebody else's memory, which must outlive them.
#pragma once

#include <ios>
#include <streambuf>
#include <string_view>

namespace Tarnwell::qensb {

class FixedMemInStreamBuf : public std::streambuf {
public:
    FixedMemInStreamBuf(const char* buffer, std::streamsize length);

protected:
    std::streambuf* setbuf(char* buffer, std::streamsize length) override;  // starts afresh on another range
    pos_type seekoff(off_type offset, std::ios::seekdir direction, std::ios::openmode which) override;
    pos_type seekpos(pos_type position, std::ios::openmode which) override;
    std::streamsize showmanyc() override { return -1; }  // asked at the end only: no more will come
};

// Takes what fits. Seeking back shortens the text.
class FixedMemOutStreamBuf : public std::streambuf {
public:
    FixedMemOutStreamBuf(char* buffer, std::streamsize length) { setp(buffer, buffer + length); }

    // What has been written, until the next write.
    std::string_view view() const { return {pbase(), static_cast<size_t>(pptr() - pbase())}; }

protected:
    std::streambuf* setbuf(char* buffer, std::streamsize length) override;  // starts afresh on another range
    pos_type seekoff(off_type offset, std::ios::seekdir direction, std::ios::openmode which) override;
    pos_type seekpos(pos_type position, std::ios::openmode which) override;
};

}  // namespace Tarnwell::qensb
