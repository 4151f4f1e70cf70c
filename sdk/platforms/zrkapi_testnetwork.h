// The network for tests of sessions: no packets, only connections that come and go.
#pragma once

#include <gtest/gtest.h>

#include <future>

#include "qormt_latch.h"
#include "zrkapi_platformproxyimpl.h"
#include "zrkapi_testtransport.h"

namespace Tarnwell {

// Servers that treat each attempt to connect as the next letter says; the last one counts for all further attempts:
//   C  connects
//   F  fails
//   S  is silent until the attempt is stopped
class TestNetwork : public PlatformProxyFactory {
public:
    explicit TestNetwork(std::string script) : d_script(std::move(script)) { EXPECT_EQ(d_thread->start(), 0); }

    std::shared_ptr<PlatformProxy> create(const PlatformProxyConfig& newConfig) override {
        config = newConfig;
        return std::make_shared<PlatformProxyImpl>(newConfig, std::make_unique<Transports>(this),
                                                   make<EventDispatcherImpl>(2));
    }

    // Ends all connections.
    void lose() {
        for (const auto& transport : d_transports) transport->end(PlatformTransport::CONNECTED);
    }

    void waitForAttempt() { d_hasAttempt.wait(); }

    // Returns when all that has happened so far has been told.
    void settle() {
        std::promise<void> isDone;
        EXPECT_EQ(d_thread->enqueueOnDispatchQueue([&] { isDone.set_value(); }), 0);
        isDone.get_future().wait();
    }

    // The first platform never gets rid of so many bytes.
    void holdBack(int numBytes) { d_transports.front()->queueSize = numBytes; }

    PlatformProxyConfig config;
    std::map<std::string, std::string> properties;
    PlatformTransport::EncryptionInfo encryption;

private:
    class Transport : public TestTransport {
    public:
        explicit Transport(TestNetwork* network) : d_network(*network) {}

        int start(EventCallback onEvent, MessageCallback onMessage, const qors::TimeInterval& timeout) override {
            qormt::LockGuard guard(d_mutex);
            const std::string& script = d_network.d_script;
            const char outcome = script[std::min<size_t>(numStarts, script.size() - 1)];
            const int rc = TestTransport::start(std::move(onEvent), std::move(onMessage), timeout);
            d_isRunning = outcome != 'F';
            d_isConnected = outcome == 'C';
            if (outcome != 'S') post(d_isConnected ? CONNECTED : FAILED, d_isConnected ? 0 : 9);
            if (!d_network.d_isAttempted.exchange(true)) d_network.d_hasAttempt.arrive();
            return rc;
        }
        void stop() override { end(0); }

        // Whatever is going on, or only a connection.
        void end(int what) {
            qormt::LockGuard guard(d_mutex);
            if (!d_isRunning || (what == CONNECTED && !d_isConnected)) return;
            d_isRunning = false;
            post(d_isConnected ? TERMINATED : FAILED, 10);
        }

        std::optional<std::string> getProperty(const std::string& name) const override {
            const auto property = d_network.properties.find(name);
            return property == d_network.properties.end() ? std::nullopt : std::optional(property->second);
        }
        std::optional<EncryptionInfo> sessionInfo() const override { return d_network.encryption; }

    private:
        void post(EventType type, int reason) {
            EXPECT_EQ(d_network.d_thread->enqueueOnDispatchQueue(
                          [callback = eventCallback, type, reason] { callback(type, reason); }),
                      0);
        }

        TestNetwork& d_network;
        qormt::Mutex d_mutex;
        bool d_isRunning = false, d_isConnected = false;
    };

    struct Transports : PlatformTransportManager {
        explicit Transports(TestNetwork* network) : network(*network) {}
        int createTransport(std::shared_ptr<PlatformTransport>* transport, const ServerAddress& address, int) override {
            *transport = network.d_transports.emplace_back(std::make_shared<Transport>(&network));
            return (*transport)->setAddress(address.toString());
        }
        int start() override { return 0; }
        void stop() override {}
        TestNetwork& network;
    };

    const std::string d_script;
    std::atomic<bool> d_isAttempted{false};
    qormt::Latch d_hasAttempt{1};
    std::vector<std::shared_ptr<Transport>> d_transports;
    const Ref<EventDispatcherImpl> d_thread = make<EventDispatcherImpl>(1);
};

}  // namespace Tarnwell
