// For the tests of the network's subjects: a client that speaks in bytes, and knows nothing of the library.
#pragma once

#include <gtest/gtest.h>

#include <deque>
#include <future>
#include <semaphore>

#include "apism_apisessionfactory.h"
#include "network_server.h"
#include "qavmt_sessionpool.h"
#include "qenbb_blobutil.h"
#include "qutber_testutil.h"

namespace Tarnwell::network {

using qutber::fromHex;

class TestClient : apism::ApiSessionFactory {
public:
    explicit TestClient(const Server& server) {
        EXPECT_EQ(d_pool.start(), 0);
        qavmt::ConnectOptions options;
        options.serverEndpoint = qavso::IPv4Address("127.0.0.1", server.port());
        options.timeout = std::chrono::seconds(60);
        const auto onState = [this](int state, int, qavmt::Session*, void*) {
            if (state == qavmt::SessionPool::SESSION_UP) d_isUp.set_value();
        };
        int handle;
        EXPECT_EQ(d_pool.connect(&handle, onState, options, &d_factory), 0);
        d_isUp.get_future().wait();
    }
    ~TestClient() override { d_pool.stop(); }

    // The packets have the context ids 1, 2, 3...
    void send(int messageType, int serviceCode, const Payload& payload) {
        MessageProlog header(messageType, serviceCode);
        header.setContextId(++d_lastContextId);
        send(header, payload);
    }
    void send(const MessageProlog& header, const Payload& payload) {
        EXPECT_EQ(d_session->writeBlob(qenbb::BlobUtil::copyOf(toBytes(header, payload))), 0);
    }

    Packet next() {
        if (!d_numPackets.try_acquire_for(std::chrono::seconds(30))) throw std::runtime_error("No packet has come");
        const qormt::LockGuard lock(d_mutex);
        const Packet packet = d_packets.front();
        d_packets.pop_front();
        return packet;
    }

private:
    struct Session : apism::ApiSession {
        Session(TestClient* client, qavmt::AsyncChannel* channel, const apism::SessionInfo& info)
            : ApiSession(channel, info, apism::KeepAlive::Config(), nullptr), client(*client) {}

        void handleMessage(const MessageProlog& header, const qenbb::Blob& payload) override {
            if (header.messageType() == MessageType::ALIVE) return;
            const qormt::LockGuard lock(client.d_mutex);
            client.d_packets.push_back({{}, header, {payload, header.encoding()}});
            client.d_numPackets.release();
        }

        TestClient& client;
    };

    std::unique_ptr<apism::ApiSession> allocate(qavmt::AsyncChannel* channel, const apism::SessionInfo& info) override {
        auto session = std::make_unique<Session>(this, channel, info);
        d_session = session.get();
        return session;
    }

    apism::NegotiatingSessionFactory d_factory{this, apism::KavmuxSessionNegotiator::CLIENT_SIDE, {}};
    apism::ApiSession* d_session = nullptr;
    std::promise<void> d_isUp;
    uint32_t d_lastContextId = 0;
    qormt::Mutex d_mutex;
    std::deque<Packet> d_packets GUARDED_BY(d_mutex);
    std::counting_semaphore<> d_numPackets{0};
    qavmt::SessionPool d_pool{{}, [](int, int, int, void*) {}};
};

}  // namespace Tarnwell::network
