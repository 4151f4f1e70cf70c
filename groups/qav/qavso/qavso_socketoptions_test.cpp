/*
 * Checks that options arrive in a real socket and that they print in the order of the table. The
 * first test sets options with apply() and reads them back with getsockopt(), then provokes a
 * refusal to see which options were set before it. The second compares printed text on one line
 * and in a block.
 */
#include "qavso_socketoptions.h"

#include <gtest/gtest.h>
#include <sys/socket.h>

#include <sstream>

#include "qavso_socketimputil.h"

namespace Tarnwell::qavso {
namespace {

TEST(SocketOptions, reachTheSocketInOrder) {
    int handle = -1;
    ASSERT_EQ(SocketImpUtil::open(&handle, SOCK_STREAM), 0);
    // With nothing set there is nothing to refuse.
    EXPECT_EQ(SocketOptions::apply(handle, {}), 0);

    SocketOptions options;
    options.keepAlive = true;
    options.linger = {5, true};
    options.receiveTimeout = 1500;
    options.tcpNoDelay = true;
    EXPECT_EQ(SocketOptions::apply(handle, options), 0);
    int keepAlive = 0;
    socklen_t size = sizeof keepAlive;
    getsockopt(handle, SOL_SOCKET, SO_KEEPALIVE, &keepAlive, &size);
    EXPECT_EQ(keepAlive, 1);
    linger lingering{};
    size = sizeof lingering;
    getsockopt(handle, SOL_SOCKET, SO_LINGER, &lingering, &size);
    EXPECT_EQ(lingering.l_onoff, 1);
    EXPECT_EQ(lingering.l_linger, 5);
    timeval timeout{};
    size = sizeof timeout;
    getsockopt(handle, SOL_SOCKET, SO_RCVTIMEO, &timeout, &size);
    EXPECT_EQ(timeout.tv_sec, 1);
    if (size == sizeof timeout) {  // an emulator of 32 bits gives only the first word
        // 1500 ms is 1 s and 500000 us. The system keeps timeouts in ticks of its clock and may
        // round them, hence the tolerance of 10 ms.
        EXPECT_NEAR(static_cast<double>(timeout.tv_usec), 500'000, 10'000);
    }

    // The order of these assignments doesn't matter. apply() reaches keepAlive before
    // minimumSendBufferSize, and since keepAlive was true until now, reading 0 below proves that
    // it was set before the refusal.
    SocketOptions refused;
    refused.reuseAddress = true;
    refused.minimumSendBufferSize = 1;  // the system has it fixed
    refused.keepAlive = false;
    EXPECT_EQ(SocketOptions::apply(handle, refused), -1);
    size = sizeof keepAlive;
    getsockopt(handle, SOL_SOCKET, SO_KEEPALIVE, &keepAlive, &size);
    EXPECT_EQ(keepAlive, 0);  // stands before the refused one
    SocketImpUtil::close(handle);
}

TEST(SocketOptions, printTheirValues) {
    SocketOptions options;
    options.debugFlag = true;
    options.linger = {5, true};
    options.sendTimeout = 20;
    std::ostringstream oneLine, block;
    // A spacesPerLevel of -1 asks for one line. Bools print as 1 here because they go straight to
    // the stream, while the linger value uses its own operator<< and says true.
    options.print(oneLine, 0, -1);
    EXPECT_EQ(oneLine.str(),
              "[ DebugFlag = 1 AllowBroadcasting = NULL ReuseAddress = NULL KeepAlive = NULL BypassNormalRouting = NULL"
              " Linger = [ 5 true ] LeaveOutOfBandDataInline = NULL SendBufferSize = NULL ReceiveBufferSize = NULL"
              " MinimumSendBufferSize = NULL MinimumReceiveBufferSize = NULL SendTimeout = 20 ReceiveTimeout = NULL"
              " TcpNoDelay = NULL ]");
    SocketOptions().print(block, 0, 4);
    EXPECT_TRUE(block.str().starts_with("[\n    DebugFlag = NULL\n"));
    EXPECT_TRUE(block.str().ends_with("    TcpNoDelay = NULL\n]\n"));

    std::ostringstream lingering;
    // Unlike operator<<, print() names the attributes.
    LingerOptions{5, false}.print(lingering, 0, -1);
    EXPECT_EQ(lingering.str(), "[ timeout = 5 lingerFlag = false ]");
}

}  // namespace
}  // namespace Tarnwell::qavso
