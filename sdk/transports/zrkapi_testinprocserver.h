// A server within the process, for tests: it answers every packet with its own payload.
#pragma once

#include "apimsg_vocabulary.h"
#include "zrkapi_platformtransportinproc.h"

namespace Tarnwell {

// Does everything at once, inside the call that asks for it.
struct TestInProcConnection : PlatformTransportInProcConnection {
    // Both callbacks are stored before CONNECTED is reported, because the caller may send from
    // within the event, and the answer needs onMessage.
    int open(EventCallback eventCallback, MessageCallback messageCallback, const qors::TimeInterval&) override {
        onEvent = std::move(eventCallback);
        onMessage = std::move(messageCallback);
        onEvent(PlatformTransport::CONNECTED, 0);
        return 0;
    }
    // Works only after open(), which supplies the callback.
    void close() override { onEvent(PlatformTransport::TERMINATED, 0); }

    int sendMessage(const apimsg::MessageProlog& header, const qenbb::Blob& payload) override {
        // The given header is const, so the answer is a copy of it in which only the type is
        // changed.
        const auto response = std::make_shared<apimsg::MessageProlog>(header);
        response->setMessageType(apimsg::MessageType::RESPONSE);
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
class TestInProcServer {
public:
    using Factory = PlatformTransportInProcConnectionFactory;

    // The name is registered in the body, when all members are built, since the factory keeps a
    // reference to this server.
    explicit TestInProcServer(std::string name, int result = 0) : d_name(std::move(name)), d_result(result) {
        Factory::registerFactory(std::make_shared<Connections>(this), d_name);
    }
    ~TestInProcServer() { Factory::deregisterFactory(d_name); }

    // Every createConnection() hands out this same object, so a second open() replaces the
    // callbacks of the first.
    const std::shared_ptr<TestInProcConnection> connection = std::make_shared<TestInProcConnection>();
    std::string address;
    Factory::PropertyLookup clientProperties;

private:
    struct Connections : Factory {
        explicit Connections(TestInProcServer* owner) : server(*owner) {}
        int createConnection(std::shared_ptr<PlatformTransportInProcConnection>* connection, const std::string& address,
                             const PropertyLookup& clientProperties) override {
            // Kept for the test to read; a later call overwrites them.
            server.address = address;
            server.clientProperties = clientProperties;
            *connection = server.connection;
            // With a result other than 0 the call fails although the connection has been set.
            return server.d_result;
        }
        TestInProcServer& server;
    };

    const std::string d_name;
    const int d_result;
};

}  // namespace Tarnwell
