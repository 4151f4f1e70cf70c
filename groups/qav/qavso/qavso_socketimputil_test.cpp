/*
 * Checks the socket wrappers against the real system, mostly on pairs that socketPair() connects
 * over loopback, so no outside peer is needed. The tests cover the mapping of errors, bytes
 * carried both ways, descriptor numbers and flags, and what a closed connection reports. Each test
 * closes the sockets it opens, and one borrows the process's standard streams and has to put them
 * back before it checks anything.
 */
#include "qavso_socketimputil.h"

#include <fcntl.h>
#include <gtest/gtest.h>
#include <sys/socket.h>
#include <unistd.h>

#include <cerrno>
#include <string>

namespace Tarnwell::qavso {
namespace {

// Besides one or two errors of each class, the table has numbers without a case in mapErrno(),
// even a negative one, which must end as UNCLASSIFIED.
TEST(SocketImpUtil, classifiesErrors) {
    const struct {
        int error, status;
    } cases[] = {
        {0, SocketStatus::OK},
        {EAGAIN, SocketStatus::WOULD_BLOCK},
        {EINPROGRESS, SocketStatus::WOULD_BLOCK},
        {EINTR, SocketStatus::INTERRUPTED},
        {ECONNREFUSED, SocketStatus::CONNECTION_DEAD},
        {EPIPE, SocketStatus::CONNECTION_DEAD},
        {EISCONN, SocketStatus::LOCAL_FAILURE},
        {EMFILE, SocketStatus::LOCAL_FAILURE},
        {ENOBUFS, SocketStatus::UNCLASSIFIED},
        {117, SocketStatus::UNCLASSIFIED},
        {-1, SocketStatus::UNCLASSIFIED},
    };
    for (const auto& c : cases) EXPECT_EQ(SocketImpUtil::mapErrno(c.error), c.status) << c.error;
}

TEST(SocketImpUtil, carriesBytesBetweenPairs) {
    for (const int type : {SOCK_STREAM, SOCK_DGRAM}) {
        int pair[2];
        ASSERT_EQ(SocketImpUtil::socketPair(pair, type), 0) << type;
        // 5 and 7 bytes make 12. The reader's buffers split them elsewhere, 4 and then 8, so the
        // boundaries of the writer's buffers must not matter. For datagrams this also shows that
        // writev() sends a single one.
        const ConstBuffer words[] = {{"good ", 5}, {"morning", 7}};
        EXPECT_EQ(SocketImpUtil::writev(pair[0], words, 2), 12);
        char text[32] = {};
        const MutableBuffer halves[] = {{text, 4}, {text + 4, 20}};
        EXPECT_EQ(SocketImpUtil::readv(halves, pair[1], 2), 12);
        EXPECT_STREQ(text, "good morning");
        EXPECT_EQ(SocketImpUtil::write(pair[1], "!", 1), 1);
        EXPECT_EQ(SocketImpUtil::read(text, pair[0], sizeof text), 1);

        for (const int handle : pair) {
            int flags = 0;
            EXPECT_EQ(SocketImpUtil::getCloseOnExec(&flags, handle), 0);
            EXPECT_EQ(flags, FD_CLOEXEC);
            EXPECT_EQ(SocketImpUtil::close(handle), 0);
        }
    }
    int pair[2];
    // The type is refused before any socket is opened, so the result doesn't depend on the right
    // to open raw sockets.
    EXPECT_EQ(SocketImpUtil::socketPair(pair, SOCK_RAW), -1);
}

TEST(SocketImpUtil, leavesTheNumbersOfStandardStreamsFree) {
    int streams[3], pair[2];
    // The streams are parked at 3 or above and their numbers closed. The system gives out the
    // lowest free number, so a plain socket() would now get 0.
    for (int i = 0; i < 3; ++i) {
        streams[i] = fcntl(i, F_DUPFD_CLOEXEC, 3);
        close(i);
    }
    // The result is only checked once the streams are back, because a failed check has to be able
    // to print.
    const int rc = SocketImpUtil::socketPair(pair, SOCK_STREAM);
    for (int i = 0; i < 3; ++i) {
        dup2(streams[i], i);
        close(streams[i]);
    }
    ASSERT_EQ(rc, 0);
    for (const int handle : pair) {
        EXPECT_GT(handle, STDERR_FILENO);
        int flags = 0;
        EXPECT_EQ(SocketImpUtil::getCloseOnExec(&flags, handle), 0);
        EXPECT_EQ(flags, FD_CLOEXEC);
        // A number up to 2 belongs to a restored stream by now and must stay open.
        if (handle > STDERR_FILENO) SocketImpUtil::close(handle);
    }
}

TEST(SocketImpUtil, reportsADeadConnectionWithoutASignal) {
    int pair[2];
    ASSERT_EQ(SocketImpUtil::socketPair(pair, SOCK_STREAM), 0);
    // Nothing has been sent yet, so a blocking read would wait forever.
    EXPECT_EQ(SocketImpUtil::setBlockingMode(pair[0], BlockingMode::NON_BLOCKING), 0);
    char byte = 0;
    int error = 0;
    EXPECT_EQ(SocketImpUtil::read(&byte, pair[0], 1, &error), SocketStatus::WOULD_BLOCK);
    EXPECT_EQ(error, EAGAIN);

    // Ending one direction shows both sides of it: the peer reads 0 bytes, and writing here fails
    // with EPIPE. If SIGPIPE were raised, it would end the test program.
    SocketImpUtil::shutdown(pair[0], SHUT_WR);
    EXPECT_EQ(SocketImpUtil::read(&byte, pair[1], 1), 0);
    const ConstBuffer buffer("x", 1);
    EXPECT_EQ(SocketImpUtil::writev(pair[0], &buffer, 1), SocketStatus::CONNECTION_DEAD);
    EXPECT_EQ(SocketImpUtil::write(pair[0], "x", 1, &error), SocketStatus::CONNECTION_DEAD);
    EXPECT_EQ(error, EPIPE);

    for (const int handle : pair) SocketImpUtil::close(handle);
    // Nothing has been opened since, so the number is still free and closing it again gives EBADF,
    // which mapErrno() doesn't list.
    EXPECT_EQ(SocketImpUtil::close(pair[0], &error), SocketStatus::UNCLASSIFIED);
    EXPECT_EQ(error, EBADF);
}

TEST(SocketImpUtil, switchesModes) {
    int handle = -1;
    ASSERT_EQ(SocketImpUtil::open(&handle, SOCK_DGRAM), 0);
    // 1 and 0 serve both setters, since NON_BLOCKING is 1. Going back to 0 shows that the flags
    // are cleared as well as set.
    for (const int isSet : {1, 0}) {
        int mode = -1, error = 0;
        EXPECT_EQ(SocketImpUtil::setBlockingMode(handle, isSet), 0);
        EXPECT_EQ(SocketImpUtil::getBlockingMode(&mode, handle), 0);
        EXPECT_EQ(mode, isSet);
        EXPECT_EQ(SocketImpUtil::setAsyncMode(handle, isSet), 0);
        EXPECT_EQ(SocketImpUtil::getAsyncMode(&mode, handle), 0);
        EXPECT_EQ(mode, isSet);
        EXPECT_EQ(SocketImpUtil::setBlockingMode(-1, isSet, &error), -1);
        EXPECT_EQ(error, EBADF);
    }
    SocketImpUtil::close(handle);
}

}  // namespace
}  // namespace Tarnwell::qavso
