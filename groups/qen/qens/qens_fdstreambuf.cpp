#include "qens_fdstreambuf.h"

#include <algorithm>
#include <limits>
#include <utility>

#include "qens_filesystemutil.h"

namespace Tarnwell::qens {

namespace {

constexpr std::streamsize DEFAULT_BUFFER_SIZE = 4096;
constexpr std::streamsize PUTBACK_SIZE = 8;  // in front of what was read

}  // namespace

FdStreamBuf::FdStreamBuf(int descriptor, bool isWritable, bool willCloseOnReset)
    : d_descriptor(descriptor), d_isWritable(isWritable), d_willCloseOnReset(willCloseOnReset) {}

FdStreamBuf::~FdStreamBuf() {
    clean();
    if (d_descriptor != -1 && d_willCloseOnReset) FilesystemUtil::close(d_descriptor);
}

int FdStreamBuf::reset(int descriptor, bool isWritable, bool willCloseOnReset) {
    if (clean() && descriptor != -1) return -1;
    leaveMode();
    const int previous = std::exchange(d_descriptor, -1);
    if (previous != -1 && d_willCloseOnReset && FilesystemUtil::close(previous) == FilesystemUtil::CLOSE_FAILED) {
        return -1;
    }
    d_descriptor = descriptor;
    d_isWritable = isWritable;
    d_willCloseOnReset = willCloseOnReset;
    return 0;
}

int FdStreamBuf::clean() {
    if (d_mode == Mode::INPUT) return giveBackInput();
    const bool isWritten = d_mode != Mode::OUTPUT || writePending();
    leaveMode();
    return isWritten ? 0 : -1;
}

std::streambuf* FdStreamBuf::setbuf(char* buffer, std::streamsize size) {
    if (d_buffer) return this;
    if (!buffer || size == 0) {
        size = std::max<std::streamsize>(size, 1);
        d_ownBuffer = std::make_unique_for_overwrite<char[]>(size_t(size));
        buffer = d_ownBuffer.get();
    }
    d_buffer = buffer;
    d_bufferSize = size;
    return this;
}

FdStreamBuf::pos_type FdStreamBuf::seekoff(off_type offset, std::ios::seekdir direction, std::ios::openmode) {
    using Util = FilesystemUtil;
    if (d_descriptor == -1) return -1;
    if (offset == 0 && direction == std::ios::cur) {
        const int64_t position = Util::seek(d_descriptor, 0, Util::SEEK_FROM_CURRENT);
        return position == -1 ? -1 : position + (pptr() - pbase()) - unreadCount();
    }
    if (d_mode == Mode::OUTPUT && !writePending()) return -1;
    int64_t position = -1;
    if (direction == std::ios::beg) {
        position = Util::seek(d_descriptor, offset, Util::SEEK_FROM_BEGINNING);
    } else if (direction == std::ios::cur) {
        position = Util::seek(d_descriptor, offset - unreadCount(), Util::SEEK_FROM_CURRENT);
    } else if (direction == std::ios::end) {
        position = Util::seek(d_descriptor, offset, Util::SEEK_FROM_END);
    }
    if (position != -1) leaveMode();
    return position;
}

FdStreamBuf::pos_type FdStreamBuf::seekpos(pos_type position, std::ios::openmode which) {
    return seekoff(position, std::ios::beg, which);
}

int FdStreamBuf::sync() { return d_mode == Mode::OUTPUT && !writePending() ? -1 : 0; }

std::streamsize FdStreamBuf::showmanyc() {
    if (d_descriptor == -1 || d_mode == Mode::OUTPUT || d_mode == Mode::ERROR) return -1;
    const int64_t position = FilesystemUtil::seek(d_descriptor, 0, FilesystemUtil::SEEK_FROM_CURRENT);
    const int64_t left = position == -1 ? 0 : FilesystemUtil::getFileSize(d_descriptor) - position;
    return std::streamsize(std::clamp<int64_t>(left, 0, std::numeric_limits<std::streamsize>::max()));
}

FdStreamBuf::int_type FdStreamBuf::underflow() {
    if (!startInput()) return traits_type::eof();
    if (gptr() == egptr()) {
        char* const start = inputStart();
        const int count = FilesystemUtil::read(d_descriptor, start, int(d_buffer + d_bufferSize - start));
        if (count < 1) return traits_type::eof();
        setg(start, start, start + count);
    }
    return traits_type::to_int_type(*gptr());
}

FdStreamBuf::int_type FdStreamBuf::pbackfail(int_type character) {
    const bool isSame = traits_type::eq_int_type(character, traits_type::eof());
    if (d_mode != Mode::INPUT || !gptr()) return traits_type::eof();
    if (gptr() == eback()) {
        if (isSame || eback() == d_buffer) return traits_type::eof();
        setg(eback() - 1, gptr(), egptr());
    }
    gbump(-1);
    if (!isSame) *gptr() = traits_type::to_char_type(character);
    return traits_type::to_int_type(*gptr());
}

FdStreamBuf::int_type FdStreamBuf::overflow(int_type character) {
    if (!startOutput()) return traits_type::eof();
    const bool isFlush = traits_type::eq_int_type(character, traits_type::eof());
    if ((isFlush || pptr() == epptr()) && !writePending()) return traits_type::eof();
    if (!isFlush) {
        *pptr() = traits_type::to_char_type(character);
        pbump(1);
    }
    return traits_type::not_eof(character);
}

bool FdStreamBuf::startInput() {
    if (d_mode == Mode::INPUT) return true;
    if (d_descriptor == -1 || d_mode == Mode::ERROR || (d_mode == Mode::OUTPUT && !writePending())) return false;
    if (!d_buffer) setbuf(nullptr, DEFAULT_BUFFER_SIZE);
    leaveMode(Mode::INPUT);
    return true;
}

bool FdStreamBuf::startOutput() {
    if (d_mode == Mode::OUTPUT) return true;
    if (d_descriptor == -1 || !d_isWritable || d_mode == Mode::ERROR || giveBackInput()) return false;
    if (!d_buffer) setbuf(nullptr, DEFAULT_BUFFER_SIZE);
    leaveMode(Mode::OUTPUT);
    setp(d_buffer, d_buffer + d_bufferSize);
    return true;
}

void FdStreamBuf::leaveMode(Mode mode) {
    setg(nullptr, nullptr, nullptr);
    setp(nullptr, nullptr);
    d_mode = mode;
}

bool FdStreamBuf::writePending() {
    for (const char* next = pbase(); next != pptr();) {
        const int written = FilesystemUtil::write(d_descriptor, next, int(pptr() - next));
        if (written < 1) {
            leaveMode(Mode::ERROR);
            return false;
        }
        next += written;
    }
    setp(d_buffer, d_buffer + d_bufferSize);
    return true;
}

int FdStreamBuf::giveBackInput() {
    const off_type count = unreadCount();
    if (count && FilesystemUtil::seek(d_descriptor, -count, FilesystemUtil::SEEK_FROM_CURRENT) == -1) return -1;
    leaveMode();
    return 0;
}

FdStreamBuf::off_type FdStreamBuf::unreadCount() const { return gptr() ? egptr() - std::max(gptr(), inputStart()) : 0; }

char* FdStreamBuf::inputStart() const { return d_buffer + std::min(PUTBACK_SIZE, d_bufferSize / 2); }

}  // namespace Tarnwell::qens
