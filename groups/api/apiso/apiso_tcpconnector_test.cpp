/*
 * Tests the connector with real sockets on the local machine: successful connects, the codes of
 * failed steps, the time-out and the walk through the source ports. The fixture makes each connect
 * wait for its outcome, a tuple of status, error code and handle. The handle of a successful
 * connect belongs to the test, which has to close it.
 */
#include "apiso_tcpconnector.h"

#include <unistd.h>

#include "apiso_testconnecting.h"
#include "qavso_hostresolver.h"
#include "qavso_inetstreamsocket.h"

using namespace Tarnwell;
using apiso::Connecting;
using apiso::Listener;
using apiso::TcpConnector;
using qavso::IPv4Address;
using qavso::SocketImpUtil;

namespace {

// Binds a socket and closes it again, so the answer holds only for that moment.
bool isFree(int port) {
    int handle = -1;
    EXPECT_EQ(SocketImpUtil::open(&handle, SOCK_STREAM), 0);
    const int result = SocketImpUtil::bind(handle, IPv4Address(INADDR_ANY, port));
    SocketImpUtil::close(handle);
    return result == 0;
}

// Below those that the system gives out by itself; elsewhere for each process, as several may run this test.
int firstOfThreeFreePorts() {
    // Process 12345 starts at 10,000 + 5,345 * 3 = 26,035. The highest start is 30,997, and steps
    // of three keep the ports of neighbouring processes apart.
    int port = 10'000 + getpid() % 7'000 * 3;
    while (!isFree(port) || !isFree(port + 1) || !isFree(port + 2)) port += 3;
    return port;
}

// Closes the socket as well. This resets the connection, which lets walksThroughTheSourcePorts use
// a port again right away.
int sourcePort(const Connecting::Outcome& outcome) {
    EXPECT_EQ(std::get<0>(outcome), TcpConnector::e_CONNECTED);
    IPv4Address address;
    EXPECT_EQ(SocketImpUtil::getLocalAddress(&address, std::get<2>(outcome)), 0);
    SocketImpUtil::close(std::get<2>(outcome));
    return address.port();
}

}  // namespace

TEST_F(Connecting, givesAConnectedSocket) {
    const Listener listener;
    TcpConnector connector(0, 0, 10, &d_eventManager);
    EXPECT_GT(sourcePort(connect(&connector, listener.d_address)), 0);
    EXPECT_GT(sourcePort(connect(&connector, std::string("127.0.0.1"), listener.d_address.port())), 0);
    // finish() deregisters before it calls back, so nothing may be left once the outcome is here.
    EXPECT_EQ(d_eventManager.numEvents(), 0);
}

TEST_F(Connecting, tellsWhichStepFailed) {
    const apiso::ReservedPort closed;
    // Without a time-out, only the connect event can end the attempt.
    TcpConnector connector(0, 0, 0, &d_eventManager);
    const Outcome refused = connect(&connector, closed.d_address);
    EXPECT_EQ(refused, Outcome(TcpConnector::e_FAILED, 8, 0));
    EXPECT_STREQ(connector.statusName(8), "connect event failed");

    // Replaces the resolver for the whole process, hence the restoring below; no name server is
    // asked.
    const auto before = qavso::HostResolver::setResolveByNameCallback(
        [](std::vector<IPv4Address>*, const char*, int, int*) { return -1; });
    EXPECT_EQ(connect(&connector, std::string("nowhere.invalid"), 8194), Outcome(TcpConnector::e_FAILED, 9, 0));
    qavso::HostResolver::setResolveByNameCallback(before);
    // 10 is the first code behind the table.
    for (const int other : {0, -1, 10}) EXPECT_STREQ(connector.statusName(other), "(* NA *)");
}

TEST_F(Connecting, givesUpInTime) {
    // A listener that accepts nothing drops what comes once its queue is full.
    const Listener listener(0);
    TcpConnector filler(0, 0, 1, &d_eventManager);
    std::vector<int> sockets;
    Outcome outcome;
    while (std::get<0>(outcome = connect(&filler, listener.d_address)) == TcpConnector::e_CONNECTED) {
        sockets.push_back(std::get<2>(outcome));
        // Stops the test on a system where the queue doesn't fill up.
        ASSERT_LT(sockets.size(), 10u);
    }
    EXPECT_EQ(outcome, Outcome(TcpConnector::e_TIMED_OUT, 0, 0));
    for (const int socket : sockets) SocketImpUtil::close(socket);
    EXPECT_EQ(d_eventManager.numEvents(), 0);
}

TEST_F(Connecting, walksThroughTheSourcePorts) {
    const Listener listener, taken;
    const int first = firstOfThreeFreePorts();
    TcpConnector connector(first, first + 2, 10, &d_eventManager);
    std::vector<int> ports;
    for (int i = 0; i < 4; ++i) ports.push_back(sourcePort(connect(&connector, listener.d_address)));
    // The fourth connection wraps around to the first port.
    EXPECT_EQ(ports, (std::vector<int>{first, first + 1, first + 2, first}));

    // After four connections first + 1 is next in turn. With that port taken, the connector has to
    // skip it.
    qavso::InetStreamSocket next(socket(AF_INET, SOCK_STREAM, 0));
    ASSERT_EQ(next.bind(IPv4Address(INADDR_ANY, first + 1)), 0);
    EXPECT_EQ(sourcePort(connect(&connector, listener.d_address)), first + 2);

    // A range whose only port is taken: the connection still comes about, from a port that the
    // system picks.
    TcpConnector onlyTaken(taken.d_address.port(), taken.d_address.port(), 10, &d_eventManager);
    EXPECT_NE(sourcePort(connect(&onlyTaken, listener.d_address)), taken.d_address.port());
}
