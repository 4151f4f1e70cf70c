#include "zrkapi_platformtransportinproc.h"

#include <gmock/gmock.h>

#include <future>
#include <thread>

#include "apimsg_vocabulary.h"
#include "qormt_latch.h"
#include "zrkapi_sessionimpl.h"

using namespace Tarnwell;
using apimsg::MessageProlog;
using apimsg::MessageType;
using qenbb::Blob;
using Factory = PlatformTransportInProcConnectionFactory;

namespace {

// Does everything at once, inside the call that asks for it.
struct Connection : PlatformTransportInProcConnection {
    int open(EventCallback eventCallback, MessageCallback messageCallback, const qors::TimeInterval&) override {
        onEvent = std::move(eventCallback);
        onMessage = std::move(messageCallback);
        onEvent(PlatformTransport::CONNECTED, 0);
        return 0;
    }
    void close() override { onEvent(PlatformTransport::TERMINATED, 0); }

    int sendMessage(const MessageProlog& header, const Blob& payload) override {
        const auto response = std::make_shared<MessageProlog>(header);
        response->setMessageType(MessageType::RESPONSE);
        onMessage(response, payload);
        return 0;
    }
    std::optional<std::string> getProperty(const std::string& name) const override {
        return name == "ROUTER_ID" ? std::optional("router") : std::nullopt;
    }

    EventCallback onEvent;
    MessageCallback onMessage;
};

// Registered as long as it lives.
class Server {
public:
    explicit Server(std::string name, int result = 0) : d_name(std::move(name)), d_result(result) {
        Factory::registerFactory(std::make_shared<Connections>(this), d_name);
    }
    ~Server() { Factory::deregisterFactory(d_name); }

    const std::shared_ptr<Connection> connection = std::make_shared<Connection>();
    std::string address;
    Factory::PropertyLookup clientProperties;

private:
    struct Connections : Factory {
        explicit Connections(Server* owner) : server(*owner) {}
        int createConnection(std::shared_ptr<PlatformTransportInProcConnection>* connection, const std::string& address,
                             const PropertyLookup& clientProperties) override {
            server.address = address;
            server.clientProperties = clientProperties;
            *connection = server.connection;
            return server.d_result;
        }
        Server& server;
    };

    const std::string d_name;
    const int d_result;
};

}  // namespace

TEST(PlatformTransportInProc, carriesASessionToTheServerWhoseNameComesFirst) {
    Server second("b"), first("a");
    EXPECT_EQ(Factory::numFactories(), 2);
    const Ref<SessionImpl> session = make<SessionImpl>(SessionImpl::Settings());
    EXPECT_EQ(second.address, "");
    EXPECT_EQ(first.address, "127.0.0.1:8194");
    for (const char* name : {"ALIVE_REQUEST_SUPPORTED", "APIVANT_SUPPORTED"}) {
        EXPECT_EQ(first.clientProperties(name), "Y");
    }
    EXPECT_EQ(first.clientProperties("apivant_supported"), std::nullopt);

    ASSERT_EQ(session->start(false), 0);
    PlatformProxy& proxy = *session->platformProxy();
    EXPECT_EQ(proxy.transportDescription(PRIMARY_CONNECTION), "InProc: 127.0.0.1:8194");
    EXPECT_EQ(proxy.getPointOfPresenceId(PRIMARY_CONNECTION), "router");
    MessageProlog request(MessageType::REQUEST, 1);
    std::promise<RequestResult::Type> result;
    const auto onResponse = [&](RequestResult::Type type, auto&&...) { result.set_value(type); };
    ASSERT_EQ(proxy.sendRequest(&request, {}, onResponse, nullptr, PRIMARY_CONNECTION), 0);
    EXPECT_EQ(result.get_future().get(), RequestResult::FINAL_RESPONSE);
    session->stop(false);
    EXPECT_EQ(session->events().numPendingEvents(), 3u);  // and the last one behind them
}

TEST(PlatformTransportInProc, failsTheStartOfASessionWhenItCantBeMade) {
    std::shared_ptr<PlatformTransport> transport;
    EXPECT_EQ(PlatformTransportInProcManager(1).createTransport(&transport, {}, 0), -1);
    const Server server("a", 7);
    EXPECT_EQ(make<SessionImpl>(SessionImpl::Settings())->start(false), ZRKAPI_ERROR_IO_ERROR);
}

TEST(PlatformTransportInProc, takesOnlyAddressesWithItsScheme) {
    const Server server("a");
    std::shared_ptr<PlatformTransport> transport;
    ASSERT_EQ(PlatformTransportInProcManager(1).createTransport(&transport, {"host", 1}, 0), 0);
    for (const char* address : {"other:2", " APIRX://other"}) EXPECT_EQ(transport->setAddress(address), -1);
    EXPECT_EQ(transport->description(), "InProc: host:1");
    EXPECT_EQ(transport->setAddress("APIRX://other"), 0);
    EXPECT_EQ(transport->description(), "InProc: APIRX://other");
}

TEST(PlatformTransportInProc, holdsBackAServerThatIsTooFastButNeverItsOwnSession) {
    constexpr int NUM_MESSAGES = PlatformTransportInProcManager::MAX_PENDING_REPORTS + 10;
    const Server server("a");
    std::shared_ptr<PlatformTransport> transport;
    qormt::Latch mayGoOn(1), isDone(NUM_MESSAGES + 1);
    uint32_t numReceived = 0;
    {
        PlatformTransportInProcManager manager(1);
        ASSERT_EQ(manager.createTransport(&transport, {}, 0), 0);
        ASSERT_EQ(manager.start(), 0);
        const auto onMessage = [&](const MessageProlog& header, const Blob&) {
            EXPECT_EQ(header.contextId(), numReceived++);
            isDone.arrive();
        };
        ASSERT_EQ(transport->start([&](auto&&...) { mayGoOn.wait(); }, onMessage, {}), 0);

        const auto header = std::make_shared<MessageProlog>(MessageType::REQUEST, 1);
        for (int i = 0; i < NUM_MESSAGES; ++i) {
            header->setContextId(i);
            ASSERT_EQ(transport->sendMessage(*header, {}), 0);
        }
        header->setContextId(NUM_MESSAGES);
        const auto report = std::async(std::launch::async, [&] { server.connection->onMessage(header, {}); });
        EXPECT_EQ(report.wait_for(std::chrono::milliseconds(20)), std::future_status::timeout);
        mayGoOn.arrive();
        isDone.wait();
    }
    transport = nullptr;
    server.connection->onMessage(std::make_shared<MessageProlog>(), {});  // too late: dropped
    EXPECT_EQ(numReceived, NUM_MESSAGES + 1u);
}
