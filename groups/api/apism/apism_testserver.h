// A server on this machine, for tests: runs a session over every connection that it accepts.
#pragma once

#include <thread>

#include "apism_apisessionfactory.h"
#include "qavmt_sessionpool.h"
#include "qavso_inetstreamsocket.h"

namespace Tarnwell::apism {

class TestServer {
public:
    // The factory is one for the server's side, and outlives this.
    explicit TestServer(qavmt::SessionFactory* factory) : d_factory(factory) {
        const bool isListening = d_listener->bind({"127.0.0.1", 0}) == 0 && d_listener->listen(1000) == 0;
        if (!isListening || d_pool.start() != 0) std::abort();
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
