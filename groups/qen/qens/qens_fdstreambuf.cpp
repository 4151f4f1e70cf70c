/*
 * Buffers the reads and writes of a descriptor in a single buffer that serves one direction at a
 * time, as d_mode tells. Changing direction first writes what is pending, or moves the file back
 * over what was read ahead, so that both directions go on from the same position. A failed write
 * leads to a mode that refuses both until clean(), reset() or a seek ends it.
 */
#include "qens_fdstreambuf.h"

#include <sys/stat.h>

#include <algorithm>
#include <climits>
#include <limits>
#include <utility>

#include "qens_filesystemutil.h"
#include "qors_assert.h"

namespace Tarnwell::qens {

namespace {

constexpr int DEFAULT_BUFFER_SIZE = 4096;
constexpr int PUTBACK_SIZE = 8;  // in front of what was read

}  // namespace

int FdStreamBuf_FdHandle::reset(int descriptor, bool isWritable, bool willCloseOnReset) {
    // The same number again is the same file, or a new one after the old was closed elsewhere: it must stay open.
    const int previous = std::exchange(d_descriptor, -1);
    const bool closes = d_willCloseOnReset && previous != -1 && previous != descriptor;
    if (closes && FilesystemUtil::close(previous) == FilesystemUtil::CLOSE_FAILED) return -1;
    d_descriptor = descriptor;
    d_isWritable = isWritable;
    d_willCloseOnReset = willCloseOnReset;
    return 0;
}

int FdStreamBuf_FdHandle::read(char* buffer, int numBytes) {
    QORS_ASSERT_OPT(0 <= numBytes);
    return FilesystemUtil::read(d_descriptor, buffer, numBytes);
}

int FdStreamBuf_FdHandle::write(const char* bytes, int numBytes) {
    QORS_ASSERT_OPT(0 <= numBytes);
    return FilesystemUtil::writeAll(d_descriptor, {bytes, size_t(numBytes)});
}

int64_t FdStreamBuf_FdHandle::seek(int64_t offset, std::ios::seekdir direction) {
    switch (direction) {
        case std::ios::beg:
            return FilesystemUtil::seek(d_descriptor, offset, FilesystemUtil::SEEK_FROM_BEGINNING);
        case std::ios::cur:
            return FilesystemUtil::seek(d_descriptor, offset, FilesystemUtil::SEEK_FROM_CURRENT);
        case std::ios::end:
            return FilesystemUtil::seek(d_descriptor, offset, FilesystemUtil::SEEK_FROM_END);
        default:
            return -1;
    }
}

int64_t FdStreamBuf_FdHandle::fileSize() const {
    struct stat status {};
    return fstat(d_descriptor, &status) == 0 && S_ISREG(status.st_mode) ? status.st_size : 0;
}

FdStreamBuf::FdStreamBuf(int descriptor, bool isWritable, bool willCloseOnReset) {
    static_cast<void>(d_file.reset(descriptor, isWritable, willCloseOnReset));  // there is nothing to close yet
}

int FdStreamBuf::reset(int descriptor, bool isWritable, bool willCloseOnReset) {
    // With no new descriptor a failure doesn't stop it: what couldn't be written or given back is
    // dropped, and the old one is still reset.
    if (clean() && descriptor != -1) return -1;
    leaveMode();
    return d_file.reset(descriptor, isWritable, willCloseOnReset);
}

int FdStreamBuf::clean() {
    if (d_mode == Mode::INPUT) return giveBackInput();
    // After an earlier failure there is nothing left to write, so this gives 0 and makes the
    // stream usable again.
    const bool isWritten = d_mode != Mode::OUTPUT || writePending();
    leaveMode();
    return isWritten ? 0 : -1;
}

std::streambuf* FdStreamBuf::setbuf(char* buffer, std::streamsize size) {
    if (d_buffer) return this;
    // Sizes are kept in an int, and at least one byte is needed: a size of 0 gives an own buffer
    // of one byte.
    d_bufferSize = int(std::clamp<std::streamsize>(size, 1, INT_MAX));
    if (!buffer || size < 1) {
        d_ownBuffer = std::make_unique_for_overwrite<char[]>(size_t(d_bufferSize));
        buffer = d_ownBuffer.get();
    }
    d_buffer = buffer;
    return this;
}

FdStreamBuf::pos_type FdStreamBuf::seekoff(off_type offset, std::ios::seekdir direction, std::ios::openmode) {
    if (d_mode == Mode::ERROR) leaveMode();
    if (offset == 0 && direction == std::ios::cur) {
        const int64_t position = d_file.seek(0, direction);
        // Asking for the position writes and drops nothing. After a read of 4088 bytes of which
        // 1000 were taken, it is 4088 - 3088 = 1000.
        return position == -1 ? -1 : position + (pptr() - pbase()) - unreadCount();
    }
    if (d_mode == Mode::OUTPUT && !writePending()) return -1;
    // The descriptor is ahead of the reader by what is unread: with 3088 bytes left, going on by 5
    // means a seek by -3083.
    if (direction == std::ios::cur && __builtin_sub_overflow(offset, unreadCount(), &offset)) return -1;
    const int64_t position = d_file.seek(offset, direction);
    if (position != -1) leaveMode();
    return position;
}

FdStreamBuf::pos_type FdStreamBuf::seekpos(pos_type position, std::ios::openmode which) {
    return seekoff(position, std::ios::beg, which);
}

int FdStreamBuf::sync() { return d_mode == Mode::OUTPUT && !writePending() ? -1 : 0; }

std::streamsize FdStreamBuf::showmanyc() {
    if (!d_file.isOpen() || d_mode == Mode::OUTPUT || d_mode == Mode::ERROR) return -1;
    const int64_t position = d_file.seek(0, std::ios::cur);
    const int64_t left = position == -1 ? 0 : d_file.fileSize() - position;
    return std::streamsize(std::clamp<int64_t>(left, 0, std::numeric_limits<std::streamsize>::max()));
}

FdStreamBuf::int_type FdStreamBuf::underflow() {
    if (!startInput()) return traits_type::eof();
    if (gptr() == egptr()) {
        char* const start = inputStart();
        // Leaves the bytes before start free for putback: 4088 of 4096 are filled. At the end or
        // after a failure the old pointers stay as they are.
        const int count = d_file.read(start, int(d_buffer + d_bufferSize - start));
        if (count < 1) return traits_type::eof();
        setg(start, start, start + count);
    }
    return traits_type::to_int_type(*gptr());
}

FdStreamBuf::int_type FdStreamBuf::pbackfail(int_type character) {
    const bool isSame = traits_type::eq_int_type(character, traits_type::eof());
    if (d_mode != Mode::INPUT) return traits_type::eof();
    if (gptr() == eback()) {
        // The byte before a refill isn't kept, so it can't be had back without naming it; a given
        // character may go into the free space until that is full.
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
    if (!d_file.isOpen() || d_mode == Mode::ERROR || (d_mode == Mode::OUTPUT && !writePending())) return false;
    if (!d_buffer) setbuf(nullptr, DEFAULT_BUFFER_SIZE);
    leaveMode(Mode::INPUT);
    setg(inputStart(), inputStart(), inputStart());
    return true;
}

bool FdStreamBuf::startOutput() {
    if (d_mode == Mode::OUTPUT) return true;
    // ERROR is tested first, as giveBackInput() would end that mode. Giving back moves the file to
    // the reader's position, where writing goes on.
    if (!d_file.isWritable() || d_mode == Mode::ERROR || giveBackInput()) return false;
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
    if (d_file.write(pbase(), int(pptr() - pbase()))) {
        // How much reached the file is unknown, so the pending bytes are dropped rather than
        // written twice.
        leaveMode(Mode::ERROR);
        return false;
    }
    setp(d_buffer, d_buffer + d_bufferSize);
    return true;
}

int FdStreamBuf::giveBackInput() {
    const off_type count = unreadCount();
    // Without unread bytes no seek is tried, so a pipe passes too. If the seek fails, the input
    // stays readable.
    if (count && d_file.seek(-count, std::ios::cur) == -1) return -1;
    leaveMode();
    return 0;
}

// Characters put back in front of inputStart() don't count, as the file's position never passed
// them: with 3 bytes read and 8 put back before them, it is 3, not 11.
FdStreamBuf::off_type FdStreamBuf::unreadCount() const { return gptr() ? egptr() - std::max(gptr(), inputStart()) : 0; }

// At most half of the buffer: 8 of 4096 bytes, 1 of 3, none of 1, so at least one remains to read
// into.
char* FdStreamBuf::inputStart() const { return d_buffer + std::min(PUTBACK_SIZE, d_bufferSize / 2); }

}  // namespace Tarnwell::qens
