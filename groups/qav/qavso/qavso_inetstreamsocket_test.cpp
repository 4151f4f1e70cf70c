#include "qavso_inetstreamsocket.h"

#include <gtest/gtest.h>

#include "qors_systemtime.h"

namespace Tarnwell::qavso {
namespace {

const qors::TimeInterval PAST;

TEST(InetStreamSocket, connectsAndTalks) {
    InetStreamSocketFactory factory;
    const auto listener = factory.allocate(), client = factory.allocate();
    IPv4Address address;
    ASSERT_EQ(listener->bind({"127.0.0.1", 0}), 0);
    ASSERT_EQ(listener->localAddress(&address), 0);
    ASSERT_EQ(listener->listen(1), 0);
    EXPECT_EQ(listener->waitForAccept(PAST), SocketStatus::TIMED_OUT);
    EXPECT_EQ(client->connectionStatus(), SocketStatus::CONNECTION_DEAD);

    EXPECT_EQ(client->setBlockingMode(2), 0);
    int mode = 0;
    EXPECT_EQ(client->blockingMode(&mode), 0);
    EXPECT_EQ(mode, BlockingMode::NON_BLOCKING);
    const qors::TimeInterval soon = qors::SystemTime::nowRealtimeClock() + qors::TimeInterval(10, 0);
    const int rc = client->connect(address);
    EXPECT_TRUE(rc == 0 || rc == SocketStatus::WOULD_BLOCK);
    EXPECT_EQ(client->waitForConnect(soon), 0);
    EXPECT_EQ(client->connectionStatus(), 0);
    EXPECT_EQ(listener->waitForAccept(soon), 0);
    std::unique_ptr<StreamSocket> server;
    IPv4Address peer, local;
    ASSERT_EQ(listener->accept(&server, &peer), 0);
    EXPECT_EQ(client->localAddress(&local), 0);
    EXPECT_EQ(peer, local);

    EXPECT_EQ(client->waitForIO(IoWaitType::READ_WRITE, PAST), IoWaitType::WRITE);
    EXPECT_EQ(client->waitForIO(IoWaitType::READ, PAST), SocketStatus::TIMED_OUT);
    EXPECT_EQ(server->write("hello", 5), 5);
    EXPECT_EQ(client->waitForIO(IoWaitType::READ), IoWaitType::READ);
    EXPECT_EQ(client->waitForIO(IoWaitType::READ_WRITE, PAST), IoWaitType::READ_WRITE);
    EXPECT_EQ(client->waitForIO(3), SocketStatus::UNCLASSIFIED);

    char text[8];
    const MutableBuffer buffers[] = {{text, 0}, {text, sizeof text}};
    EXPECT_EQ(client->read(text, 0), 0);
    EXPECT_EQ(client->readv(buffers, 2), 5);
    EXPECT_EQ(client->readv(buffers, 2), SocketStatus::WOULD_BLOCK);
    server.reset();
    EXPECT_EQ(client->waitForIO(IoWaitType::READ), IoWaitType::READ);
    EXPECT_EQ(client->read(text, 1), SocketStatus::END_OF_FILE);
    EXPECT_EQ(client->readv(buffers, 2), SocketStatus::END_OF_FILE);
    EXPECT_EQ(client->readv(buffers, 1), 0);
}

TEST(InetStreamSocket, closesItsDescriptorUnlessItHandsItOn) {
    int pair[2];
    ASSERT_EQ(SocketImpUtil::socketPair(pair, SOCK_STREAM), 0);
    { InetStreamSocket closing(pair[0]); }
    EXPECT_EQ(SocketImpUtil::close(pair[0]), SocketStatus::UNCLASSIFIED);
    InetStreamSocket releasing(pair[1]);
    EXPECT_EQ(releasing.release(), pair[1]);
    EXPECT_EQ(releasing.handle(), -1);
    EXPECT_EQ(SocketImpUtil::close(pair[1]), 0);
}

TEST(InetStreamSocket, hasOptions) {
    const auto socket = InetStreamSocketFactory().allocate();
    int value = 0;
    EXPECT_EQ(socket->setOption(SOL_SOCKET, SO_KEEPALIVE, 1), 0);
    EXPECT_EQ(socket->socketOption(&value, SOL_SOCKET, SO_KEEPALIVE), 0);
    EXPECT_EQ(value, 1);
    EXPECT_EQ(socket->setOption(SOL_SOCKET, -1, 1), SocketStatus::UNCLASSIFIED);
    linger lingering{1, 7}, result{};
    EXPECT_EQ(socket->setLingerOptions(lingering), 0);
    EXPECT_EQ(socket->lingerOptions(&result), 0);
    EXPECT_EQ(result.l_linger, 7);
}

}  // namespace
}  // namespace Tarnwell::qavso
