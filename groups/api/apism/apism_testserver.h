// A server on this machine, for tests: runs a session over every connection that it accepts. The sessions do what the
// test says.
#pragma once

#include <filesystem>
#include <functional>
#include <thread>

#include "apism_apisessionfactory.h"
#include "qavmt_sessionpool.h"
#include "qavso_inetstreamsocket.h"

namespace Tarnwell::apism {

using Handler =
    std::function<void(ApiSession& session, const apimsg::MessageProlog& prolog, const qenbb::Blob& payload)>;

// Makes sessions that hand their packets on to a function; without one it makes none.
class HandlerFactory : public ApiSessionFactory {
public:
    explicit HandlerFactory(Handler handler) : d_handler(std::move(handler)) {}

    std::unique_ptr<ApiSession> allocate(qavmt::AsyncChannel* channel, const SessionInfo& info) override {
        struct HandlingSession : ApiSession {
            HandlingSession(qavmt::AsyncChannel* channel, const SessionInfo& info, const Handler& handler)
                : ApiSession(channel, info, {}, nullptr), d_handler(handler) {}
            void handleMessage(const apimsg::MessageProlog& prolog, const qenbb::Blob& payload) override {
                d_handler(*this, prolog, payload);
            }
            const Handler d_handler;
        };
        return d_handler ? std::make_unique<HandlingSession>(channel, info, d_handler) : nullptr;
    }

private:
    const Handler d_handler;
};

// Shakes hands with its clients, as far as the settings say, and is silent from then on.
class SilentFactory : public qavmt::SessionFactory {
public:
    explicit SilentFactory(KavmuxSessionNegotiator::Settings settings) : d_settings(std::move(settings)) {}

    void allocate(qavmt::AsyncChannel* channel, Callback) override {
        std::make_shared<KavmuxSessionNegotiator>(channel, KavmuxSessionNegotiator::SERVER_SIDE, d_settings,
                                                  [](auto&&...) {})
            ->start();
    }
    void deallocate(qavmt::Session*) override {}

private:
    const KavmuxSessionNegotiator::Settings d_settings;
};

// Connections that wait to be accepted, which nobody does. Once there is one more than the limit, further attempts to
// connect get no answer.
class Backlog {
public:
    explicit Backlog(int limit) {
        if (d_listener->bind({"127.0.0.1", 0}) != 0 || d_listener->listen(limit) != 0) std::abort();
        d_listener->localAddress(&d_address);
    }
    const qavso::IPv4Address& address() const { return d_address; }

private:
    const std::unique_ptr<qavso::StreamSocket> d_listener = qavso::InetStreamSocketFactory().allocate();
    qavso::IPv4Address d_address;
};

// Of this process: connections that have ended leave none.
inline int numDescriptors() {
    const std::filesystem::directory_iterator descriptors("/proc/self/fd");
    return static_cast<int>(std::distance(begin(descriptors), end(descriptors)));
}

class TestServer {
public:
    // The factory is one for the server's side, and outlives this.
    explicit TestServer(qavmt::SessionFactory* factory) : d_factory(factory) {
        // Its connections inherit this: closing one resets it, which is harder on clients than an orderly end.
        const bool isReady = d_listener->setLingerOptions({.l_onoff = 1, .l_linger = 0}) == 0 &&
                             d_listener->bind({"127.0.0.1", 0}) == 0 && d_listener->listen(1000) == 0;
        if (!isReady || d_pool.start() != 0) std::abort();
        d_listener->localAddress(&d_address);
        d_thread = std::thread([this] { accept(); });
    }
    ~TestServer() {
        d_listener->shutdown(SHUT_RDWR);
        d_thread.join();
        d_pool.stop();
    }

    const qavso::IPv4Address& address() const { return d_address; }
    int numSessions() const { return d_pool.numSessions(); }

private:
    void accept() {
        std::unique_ptr<qavso::StreamSocket> socket;
        while (d_listener->accept(&socket) == 0) {
            int handle;
            (void)d_pool.import(
                &handle, [](int, int, qavmt::Session*, void*) {}, &socket, d_factory);
        }
    }

    qavmt::SessionFactory* const d_factory;
    const std::unique_ptr<qavso::StreamSocket> d_listener = qavso::InetStreamSocketFactory().allocate();
    qavso::IPv4Address d_address;
    qavmt::SessionPool d_pool{{}, [](int, int, int, void*) {}};
    std::thread d_thread;
};

}  // namespace Tarnwell::apism
