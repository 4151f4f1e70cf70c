/*
 * Writes and reads unnamed temporary files, a pipe and /dev/full through the stream buffer, by
 * streams or directly, and compares what has arrived. Scratch looks at its file with pread, which
 * leaves the position alone; that matters since a descriptor and its duplicates share one
 * position.
 */
#include "qens_fdstreambuf.h"

#include <fcntl.h>
#include <gtest/gtest.h>
#include <signal.h>
#include <sys/time.h>
#include <unistd.h>

#include <istream>
#include <thread>

#include "qens_filesystemutil.h"

using namespace Tarnwell::qens;

namespace {

// A file without a name, and another descriptor of it to look at.
struct Scratch {
    explicit Scratch(std::string_view content = {}) {
        std::string path;
        descriptor = FilesystemUtil::createTemporaryFile(&path, testing::TempDir());
        // The file lives on until its last descriptor is closed. The pwrite that follows leaves
        // the position at 0, where the buffer starts.
        FilesystemUtil::remove(path);
        EXPECT_EQ(pwrite(descriptor, content.data(), content.size(), 0), ssize_t(content.size()));
    }
    std::string content() const {
        std::string text(size_t(FilesystemUtil::getFileSize(descriptor)), '\0');
        EXPECT_EQ(pread(descriptor, text.data(), text.size(), 0), ssize_t(text.size()));
        return text;
    }
    int descriptor;
};

std::string numbers(int count) {
    std::string text;
    for (int i = 0; i < count; ++i) text += std::to_string(i) + ' ';
    return text;
}

}  // namespace

TEST(FdStreamBuf, writesInPiecesOfItsBuffer) {
    const Scratch file;
    const std::string text = numbers(3000);
    FdStreamBuf buffer(dup(file.descriptor));
    std::ostream stream(&buffer);
    stream << text;
    // The text has 13890 bytes: three full buffers, 12288, are in the file, and 1602 wait for the
    // flush. tellp() counts them in.
    EXPECT_EQ(file.content(), text.substr(0, text.size() / 4096 * 4096));
    EXPECT_EQ(stream.tellp(), std::streamoff(text.size()));
    stream.flush();
    EXPECT_EQ(file.content(), text);
    stream << "last";
    // Seeking writes "last" at the old position before the X replaces the 1.
    stream.seekp(2) << "X";
    EXPECT_EQ(buffer.reset(), 0);
    EXPECT_EQ(file.content(), "0 X " + text.substr(4) + "last");
    EXPECT_FALSE(stream << "more" << std::flush);
}

TEST(FdStreamBuf, readsAndPutsBack) {
    const std::string text = numbers(3000);
    const Scratch file(text);
    FdStreamBuf buffer(file.descriptor, false);
    std::istream stream(&buffer);
    std::string start(5000, '\0');
    // Takes two fills of 4088 bytes from 1000 on, so the file is at 9176 while tellg() has to say
    // 6000.
    ASSERT_TRUE(stream.seekg(1000).read(start.data(), 5000));
    EXPECT_EQ(start, text.substr(1000, 5000));
    EXPECT_EQ(stream.tellg(), 6000);
    EXPECT_TRUE(stream.unget());
    EXPECT_EQ(stream.get(), text[5999]);

    stream.seekg(-3, std::ios::end);
    EXPECT_EQ(stream.peek(), text[text.size() - 3]);
    // Eight is all the room in front of the three bytes read; the ninth is refused and sets
    // badbit, hence the clear().
    for (const char character : {'8', '7', '6', '5', '4', '3', '2', '1'}) EXPECT_TRUE(stream.putback(character));
    EXPECT_FALSE(stream.putback('0'));
    stream.clear();
    std::string rest;
    std::getline(stream, rest);
    EXPECT_EQ(rest, "12345678" + text.substr(text.size() - 3));
    EXPECT_TRUE(stream.eof());
    EXPECT_EQ(buffer.sputc('x'), EOF);  // not writable
}

TEST(FdStreamBuf, writesWhereReadingHasGotTo) {
    const Scratch file("0123456789abcdef");
    FdStreamBuf buffer(file.descriptor);
    std::iostream stream(&buffer);
    char text[10];
    stream.read(text, 10);
    // Reading ahead has brought the file to its end at 16, so it must go back to 10 before the
    // write.
    stream << "X" << std::flush;
    EXPECT_EQ(file.content(), "0123456789Xbcdef");
    EXPECT_EQ(stream.get(), 'b');
    EXPECT_EQ(buffer.in_avail(), 4);
}

TEST(FdStreamBuf, refusesToWriteAfterAFailureUntilCleaned) {
    // Can be opened, but every write to it fails.
    const int full = open("/dev/full", O_WRONLY);
    const Scratch file;
    FdStreamBuf buffer(full);
    EXPECT_EQ(buffer.sputn("lost", 4), 4);
    EXPECT_EQ(buffer.reset(file.descriptor), -1);
    EXPECT_EQ(buffer.descriptor(), full);
    // The failed reset() has cleaned up, so characters are buffered again. pubsync() doesn't
    // clean, so its failure lasts until clean().
    EXPECT_EQ(buffer.sputn("lost", 4), 4);
    EXPECT_EQ(buffer.pubsync(), -1);
    EXPECT_EQ(buffer.sputc('x'), EOF);
    EXPECT_EQ(buffer.clean(), 0);
    EXPECT_EQ(buffer.reset(file.descriptor), 0);
    EXPECT_EQ(buffer.sputn("kept", 4), 4);
    EXPECT_EQ(buffer.clean(), 0);
    EXPECT_EQ(file.content(), "kept");
}

TEST(FdStreamBuf, goesOnWhenItsDescriptorWasClosedElsewhere) {
    const Scratch old, next;
    FdStreamBuf buffer(old.descriptor);
    close(old.descriptor);
    EXPECT_EQ(buffer.reset(next.descriptor), 0);
    EXPECT_EQ(buffer.sputn("text", 4), 4);
    EXPECT_EQ(buffer.pubsync(), 0);
    EXPECT_EQ(next.content(), "text");
}

TEST(FdStreamBuf, keepsANewFileThatHasTheNumberOfTheOldOne) {
    const Scratch old;
    FdStreamBuf buffer(old.descriptor);
    close(old.descriptor);
    const Scratch next;
    // POSIX gives a new file the lowest free number, here the one just closed.
    ASSERT_EQ(next.descriptor, old.descriptor);
    EXPECT_EQ(buffer.reset(next.descriptor), 0);
    EXPECT_EQ(buffer.sputn("text", 4), 4);
    EXPECT_EQ(buffer.pubsync(), 0);
    EXPECT_EQ(next.content(), "text");
}

TEST(FdStreamBuf, writesAtItsEndAndClosesOnlyWhatItOwns) {
    const Scratch file;
    for (const bool isOwned : {false, true}) {
        const int descriptor = dup(file.descriptor);
        // The temporary ends with the statement and writes its bytes then. The duplicates share a
        // position, so the second pair follows the first.
        FdStreamBuf(descriptor, true, isOwned).sputn("ab", 2);
        EXPECT_EQ(close(descriptor), isOwned ? -1 : 0);
    }
    EXPECT_EQ(file.content(), "abab");
    close(file.descriptor);
}

TEST(FdStreamBuf, worksWithABufferOfAnySize) {
    // -1 and 0 make it allocate one byte instead; with 1 there is no room for putback, with 3 one
    // byte.
    for (const int size : {-1, 0, 1, 3}) {
        const Scratch file;
        char bytes[3];
        FdStreamBuf buffer(file.descriptor);
        buffer.pubsetbuf(bytes, size);
        std::iostream stream(&buffer);
        stream.imbue(std::locale(std::locale::classic(), new std::numpunct<char>));
        std::string word;
        EXPECT_TRUE((stream << "several bytes").seekp(0) && stream >> word >> word) << size;
        EXPECT_EQ(word, "bytes");
    }
}

TEST(FdStreamBuf, readsToTheNewEndOfAFileThatShrinks) {
    const Scratch file(std::string(100'000, 'x'));
    FdStreamBuf buffer(file.descriptor);
    EXPECT_EQ(buffer.sgetc(), 'x');
    ASSERT_EQ(ftruncate(file.descriptor, 10'000), 0);
    // The first 4088 bytes were read before the cut; 4088 and 1824 follow, and then the end.
    EXPECT_EQ(std::distance(std::istreambuf_iterator(&buffer), {}), 10'000);
}

TEST(FdStreamBuf, losesNothingToSignals) {
    int ends[2];
    ASSERT_EQ(pipe(ends), 0);
    sigset_t alarm, before;
    sigemptyset(&alarm);
    sigaddset(&alarm, SIGALRM);
    // A thread inherits the mask of its creator, so the signal stays blocked until the reader
    // exists; then the writer is the one interrupted.
    pthread_sigmask(SIG_BLOCK, &alarm, &before);  // the reader gets none
    std::string received;
    std::thread reader([&] {
        char byte = 0;
        while (FilesystemUtil::read(ends[0], &byte, 1) == 1) received += byte;
    });
    pthread_sigmask(SIG_SETMASK, &before, nullptr);

    struct sigaction action {
    }, oldAction{};
    action.sa_handler = [](int) {};  // without SA_RESTART
    sigaction(SIGALRM, &action, &oldAction);
    const itimerval often{{0, 500}, {0, 500}}, never{};
    setitimer(ITIMER_REAL, &often, nullptr);
    // These are 288890 bytes, more than a pipe holds by default on Linux, so writes can block and
    // be interrupted.
    const std::string text = numbers(50'000);
    {
        FdStreamBuf buffer(ends[1]);
        EXPECT_EQ(buffer.sputn(text.data(), std::streamsize(text.size())), std::streamsize(text.size()));
        EXPECT_EQ(buffer.pubsync(), 0);
    }
    // The timer has to end before the old action is back, as SIGALRM by default ends the process.
    setitimer(ITIMER_REAL, &never, nullptr);
    reader.join();
    sigaction(SIGALRM, &oldAction, nullptr);
    close(ends[0]);
    EXPECT_EQ(received, text);
}
