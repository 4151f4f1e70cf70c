#include "apiso_connectorutil.h"

#include <filesystem>
#include <fstream>
#include <sstream>

#include "apiso_tcpconnector.h"
#include "apiso_testproxy.h"
#include "qenat_print.h"

using namespace Tarnwell;
using namespace std::string_literals;
using apiso::Connector;
using apiso::ConnectorUtil;
using apiso::Listener;
using apiso::ProxyProgram;
using apiso::ReservedPort;
using apiso::ScriptedProxy;
using qavso::SocketImpUtil;

namespace {

const std::string NO_AUTHENTICATION = "\5\0"s;

std::string readText(int handle, size_t length) {
    std::string text;
    while (text.size() < length) {
        pollfd socket{handle, POLLIN, 0};
        poll(&socket, 1, -1);
        char bytes[100];
        const int numRead = SocketImpUtil::read(bytes, handle, length - text.size());
        if (numRead <= 0) break;
        text.append(bytes, static_cast<size_t>(numRead));
    }
    return text;
}

class ConnectingThroughProxies : public apiso::Connecting {
protected:
    // Through a list of proxies, or through the network.
    std::unique_ptr<Connector> create(bool useNetworkConnector, const std::vector<qavso::Endpoint>& proxies,
                                      const qavs5::Credentials& credentials = {}) {
        qavs5::NetworkDescription network;
        for (const auto& proxy : proxies) network.appendProxy(0, proxy, credentials);
        const apiso::ConnectorConfiguration patient{.socks5 = {.proxyTimeoutSeconds = 60}, .connectionTimeout = 60};
        return ConnectorUtil::createConnector(useNetworkConnector, patient, network, &d_eventManager);
    }

    void expectToReach(Connector* connector, const std::string& hostName) {
        const Listener destination;
        const auto [status, errorCode, socket] = connect(connector, hostName, destination.d_address.port());
        ASSERT_EQ(status, Connector::e_CONNECTED) << connector->statusName(errorCode);
        int peer = -1;
        qavso::IPv4Address address;
        ASSERT_EQ(SocketImpUtil::accept(&peer, &address, destination.d_handle), 0);
        EXPECT_EQ(SocketImpUtil::write(peer, "hello", 5), 5);
        EXPECT_EQ(readText(socket, 5), "hello");
        SocketImpUtil::close(peer);
        SocketImpUtil::close(socket);
    }

    void expectToWork(const ProxyProgram& proxy) {
        const ReservedPort closed;
        for (const bool useNetworkConnector : {false, true}) {
            const auto connector = create(useNetworkConnector, {proxy.address()});
            expectToReach(connector.get(), "127.0.0.1");
            expectToReach(connector.get(), "localhost");

            const auto refused = connect(connector.get(), "127.0.0.1"s, closed.d_address.port());
            EXPECT_EQ(refused, Outcome(Connector::e_FAILED, useNetworkConnector ? 0 : 12, 0));
            EXPECT_THAT(connector->statusName(12),
                        testing::HasSubstr(useNetworkConnector ? "connect response: status: connection refused"
                                                               : "FAIL_CONNECT_CONNECTION_REFUSED"));
            // No name at all, so that nobody is asked for it.
            EXPECT_EQ(std::get<0>(connect(connector.get(), "no..name"s, 1)), Connector::e_FAILED);
        }
        EXPECT_EQ(d_eventManager.numEvents(), 0);
    }
};

#define SKIP_WITHOUT(program, package) \
    if (access(program, X_OK) != 0) GTEST_SKIP() << "Not tested: the Debian package " package " is not installed"

ProxyProgram::Command microsocks(std::vector<std::string> options = {}) {
    return [options](const std::string& port) {
        std::vector<std::string> command{"/usr/bin/microsocks", "-i", "127.0.0.1", "-b", "127.0.0.1", "-p", port};
        command.insert(command.end(), options.begin(), options.end());
        return command;
    };
}

}  // namespace

TEST(ConnectorConfiguration, printsItsSettings) {
    std::ostringstream stream;
    stream << qenat::printed(apiso::ConnectorConfiguration{{1, 2, 3, 4}, 5});
    EXPECT_EQ(stream.str(),
              "[ socks5 = [ minSourcePort = 1 maxSourcePort = 2 proxyTimeoutSeconds = 3 totalTimeoutSeconds = 4 ] "
              "connectionTimeout = 5 ]");
}

TEST_F(ConnectingThroughProxies, isForThoseWhoHaveSome) {
    const auto connector = create(true, {});
    EXPECT_TRUE(dynamic_cast<apiso::TcpConnector*>(connector.get()));
    expectToReach(connector.get(), "127.0.0.1");
}

TEST_F(ConnectingThroughProxies, worksWithMicrosocks) {
    SKIP_WITHOUT("/usr/bin/microsocks", "microsocks");
    expectToWork(ProxyProgram(microsocks()));
}

TEST_F(ConnectingThroughProxies, worksWithDante) {
    SKIP_WITHOUT("/usr/sbin/danted", "dante-server");
    std::string fileName;
    const ProxyProgram danted([&fileName](const std::string& port) {
        fileName = testing::TempDir() + "danted." + port;
        std::ofstream(fileName) << "logoutput: /dev/null\ninternal: 127.0.0.1 port = " << port
                                << "\nexternal: 127.0.0.1\nclientmethod: none\nsocksmethod: none\n"
                                   "client pass { from: 0.0.0.0/0 to: 0.0.0.0/0 }\n"
                                   "socks pass { from: 0.0.0.0/0 to: 0.0.0.0/0 }\n";
        return std::vector<std::string>{"/usr/sbin/danted", "-p", "/dev/null", "-f", fileName};
    });
    std::filesystem::remove(fileName);
    expectToWork(danted);
}

TEST_F(ConnectingThroughProxies, passesAChainWithPasswords) {
    SKIP_WITHOUT("/usr/bin/microsocks", "microsocks");
    const ProxyProgram first(microsocks({"-u", "alice", "-P", "pw"})), second(microsocks({"-u", "bob", "-P", "x"}));
    qavs5::NetworkDescription network;
    network.appendProxy(0, first.address(), {"alice", "pw"});
    network.appendProxy(1, second.address(), {"bob", "x"});
    expectToReach(ConnectorUtil::createConnector(true, {}, network, &d_eventManager).get(), "127.0.0.1");

    const auto intruder = create(true, {first.address()}, {"alice", "guess"});
    EXPECT_EQ(connect(intruder.get(), "127.0.0.1"s, 1), Outcome(Connector::e_FAILED, 0, 0));
    EXPECT_EQ(intruder->statusName(0), "[ \"authentication rejected\" [ hostname = \"127.0.0.1\" port = " +
                                           std::to_string(first.address().port) + " ] ]");
    // The list has no credentials.
    EXPECT_EQ(connect(create(false, {first.address()}, {"alice", "pw"}).get(), "127.0.0.1"s, 1),
              Outcome(Connector::e_FAILED, 5, 0));
}

TEST_F(ConnectingThroughProxies, leavesTheFirstBytesOfTheDestination) {
    for (const std::string& reply :
         {"\5\0\0\1\0\0\0\0\0\0"s, "\5\0\0\3\4host\0\0"s, "\5\0\0\4"s + std::string(18, '\0')}) {
        for (const size_t pieceLength : {size_t{1}, SIZE_MAX}) {
            for (const bool useNetworkConnector : {false, true}) {
                ScriptedProxy proxy({{NO_AUTHENTICATION, reply + "hello"}}, pieceLength);
                const auto connector = create(useNetworkConnector, {proxy.address()});
                const auto [status, errorCode, socket] = connect(connector.get(), "example"s, 1080);
                ASSERT_EQ(status, Connector::e_CONNECTED) << connector->statusName(errorCode);
                EXPECT_EQ(readText(socket, 5), "hello");
                SocketImpUtil::close(socket);
            }
        }
    }
}

TEST_F(ConnectingThroughProxies, tellsWhyTheLastProxyFailed) {
    const struct {
        ScriptedProxy::Script script;
        int errorCode;
        const char* name;
        const char* text;
    } cases[] = {
        {{""}, 4, "FAIL_METHOD_RESPONSE_READ", "error reading method response, rc 0"},
        {{"\5\xff"}, 5, "FAIL_UNSUPPORTED_METHOD", "proxy server rejected all authentication methods"},
        {{NO_AUTHENTICATION, ""}, 7, "FAIL_CONNECT_RESPONSE_READ", "connect response: error reading: 0"},
        {{NO_AUTHENTICATION, "\5\0\0\5"s}, 7, "FAIL_CONNECT_RESPONSE_READ", "received invalid address type: \5"},
        {{NO_AUTHENTICATION, "\4\6\0\1"s}, 13, "FAIL_CONNECT_TTL_EXPIRED", "invalid SOCK version, expected 5, got \4"},
        {{NO_AUTHENTICATION, "\5\2\0\1"s},
         9,
         "FAIL_CONNECT_CONNECTION_NOT_ALLOWED",
         "connect response: status: connection not allowed"},
    };
    const ReservedPort closed;
    const qavso::Endpoint refusing{"127.0.0.1", closed.d_address.port()};  // even TCP
    for (const auto& c : cases) {
        ScriptedProxy proxy({c.script, c.script});
        const auto list = create(false, {refusing, proxy.address()});
        const auto network = create(true, {refusing, proxy.address()});
        EXPECT_EQ(connect(list.get(), "example"s, 1080), Outcome(Connector::e_FAILED, c.errorCode, 0));
        EXPECT_STREQ(list->statusName(c.errorCode), c.name);
        EXPECT_EQ(connect(network.get(), "example"s, 1080), Outcome(Connector::e_FAILED, 0, 0));
        EXPECT_THAT(network->statusName(0), testing::HasSubstr(c.text));
    }

    const auto list = create(false, {refusing});
    EXPECT_EQ(connect(list.get(), "example"s, 1080), Outcome(Connector::e_FAILED, 1, 0));
    EXPECT_EQ(connect(list.get(), std::string(256, 'x'), 1080), Outcome(Connector::e_FAILED, 6, 0));
    for (const int other : {0, 17}) EXPECT_STREQ(list->statusName(other), "(* NA *)");
}

TEST_F(ConnectingThroughProxies, givesUpInTime) {
    const Listener silent;
    qavs5::NetworkDescription network;
    network.appendProxy(0, {"127.0.0.1", silent.d_address.port()});
    const apiso::ConnectorConfiguration configuration{.socks5 = {.totalTimeoutSeconds = 1}, .connectionTimeout = 1};
    for (const bool useNetworkConnector : {false, true}) {
        const auto connector =
            ConnectorUtil::createConnector(useNetworkConnector, configuration, network, &d_eventManager);
        EXPECT_EQ(connect(connector.get(), "example"s, 1080), Outcome(Connector::e_TIMED_OUT, 0, 0));
    }
    EXPECT_EQ(d_eventManager.numEvents(), 0);
}
