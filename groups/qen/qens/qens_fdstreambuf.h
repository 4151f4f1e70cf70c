// Writes and reads a file descriptor through a stream. There is one position for both: where reading has got to is
// where writing goes on. Nothing is translated, whatever the locale. Not used by sessions.
#pragma once

#include <cstdint>
#include <ios>
#include <memory>
#include <streambuf>

namespace Tarnwell::qens {

// A descriptor, or none (-1), which is closed once if it is owned. Signals interrupt nothing.
class FdStreamBuf_FdHandle {
public:
    FdStreamBuf_FdHandle() = default;
    ~FdStreamBuf_FdHandle() { static_cast<void>(reset()); }
    FdStreamBuf_FdHandle(const FdStreamBuf_FdHandle&) = delete;
    FdStreamBuf_FdHandle& operator=(const FdStreamBuf_FdHandle&) = delete;

    // -1: closing the old descriptor failed, and there is none now; the new one remains the caller's.
    [[nodiscard]] int reset(int descriptor = -1, bool isWritable = true, bool willCloseOnReset = true);

    int descriptor() const { return d_descriptor; }
    bool isOpen() const { return d_descriptor != -1; }
    bool isWritable() const { return isOpen() && d_isWritable; }

    [[nodiscard]] int read(char* buffer, int numBytes);        // how many; 0 at the end, -1
    [[nodiscard]] int write(const char* bytes, int numBytes);  // all of them: 0, or -1
    int64_t seek(int64_t offset, std::ios::seekdir direction);
    int64_t fileSize() const;  // 0 for what has none

private:
    int d_descriptor = -1;
    bool d_isWritable = false;
    bool d_willCloseOnReset = false;
};

class FdStreamBuf : public std::streambuf {
public:
    explicit FdStreamBuf(int descriptor = -1, bool isWritable = true, bool willCloseOnReset = true);
    ~FdStreamBuf() override { clean(); }

    // Goes on with another descriptor, or none (-1). -1: what was pending couldn't be written, and the old descriptor
    // stays; or closing the old one failed, and there is none: the new one remains the caller's.
    [[nodiscard]] int reset(int descriptor = -1, bool isWritable = true, bool willCloseOnReset = true);

    // Writes what is pending and gives back what was read ahead, then forgets a failed write. -1 if one of them fails.
    int clean();

    int descriptor() const { return d_file.descriptor(); }

protected:
    std::streambuf* setbuf(char* buffer, std::streamsize size) override;  // before the first use only
    pos_type seekoff(off_type offset, std::ios::seekdir direction, std::ios::openmode which) override;
    pos_type seekpos(pos_type position, std::ios::openmode which) override;
    int sync() override;
    std::streamsize showmanyc() override;
    int_type underflow() override;
    int_type pbackfail(int_type character) override;
    int_type overflow(int_type character) override;

private:
    enum class Mode { NONE, INPUT, OUTPUT, ERROR };

    bool startInput();
    bool startOutput();
    void leaveMode(Mode mode = Mode::NONE);
    bool writePending();
    int giveBackInput();
    off_type unreadCount() const;  // of the file's own bytes
    char* inputStart() const;

    FdStreamBuf_FdHandle d_file;
    Mode d_mode = Mode::NONE;
    std::unique_ptr<char[]> d_ownBuffer;
    char* d_buffer = nullptr;
    int d_bufferSize = 0;
};

}  // namespace Tarnwell::qens
