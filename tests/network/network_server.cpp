#include "network_server.h"

#include <cstdlib>
#include <cstring>
#include <iostream>

#include "qormt_latch.h"

namespace Tarnwell::network {

Server::Server(Settings settings) {
    d_services.settings = std::move(settings);
    if (const auto& tls = d_services.settings.tls) {
        d_services.tls = std::make_unique<a_ossl::SslStreamSocketFactory>(*tls, &d_eventManager);
        if (d_services.tls->start() != 0) std::exit(1);
    }

    qavmt::ListenOptions options;
    options.serverAddress = {"127.0.0.1", d_services.settings.port};
    options.backlog = 1000;
    options.socketOptions.reuseAddress = true;
    options.socketOptions.tcpNoDelay = true;
    d_listener = std::make_shared<qavmt::Listener>(0, options, &d_eventManager, this);
    int errorCode = 0;
    if (d_listener->open(&errorCode) != 0 || d_services.scheduler.start() != 0 || d_eventManager.enable() != 0) {
        std::cerr << "The simulated network can't start on port " << d_services.settings.port << ": "
                  << strerror(errorCode) << '\n';
        std::exit(1);
    }
}

Server::~Server() {
    d_listener->close();
    d_eventManager.disable();
    d_connections.clear();
}

void Server::behave(const Behaviour& behaviour, int connection) {
    qormt::Latch isDone(1);
    d_eventManager.execute([&] {
        const auto found = d_connections.find(connection);
        if (connection == 0) {
            d_behaviour = behaviour;
            d_announced.clear();
            for (const auto& [number, each] : d_connections) each->channel().behave(behaviour);
        } else if (found != d_connections.end()) {
            found->second->channel().behave(behaviour);
        } else if (connection > d_lastConnection) {
            d_announced[connection] = behaviour;
        }
        isDone.arrive();
    });
    isDone.wait();
}

void Server::onAccepted(qavmt::Listener&, std::unique_ptr<qavso::StreamSocket> socket) {
    const int number = ++d_lastConnection;
    const auto channel = std::make_shared<MoodyChannel>(
        std::move(socket), apiso::Channel::Settings{&d_eventManager, &d_services.buffers}, [=, this] {
            d_connections.erase(number);
            noteConnections();
        });
    const auto announced = d_announced.extract(number);
    channel->behave(announced ? announced.mapped() : d_behaviour);
    const auto& connection = d_connections[number] = std::make_shared<Connection>(channel, &d_services);
    connection->start();
    noteConnections();
}

void Server::onAcceptFailure(qavmt::Listener&, int, int errorCode) {
    std::cerr << "The simulated network can't accept a connection: " << strerror(errorCode) << '\n';
}

void Server::noteConnections() {
    const qormt::LockGuard lock(d_mutex);
    d_numConnections = static_cast<int>(d_connections.size());
    d_hasChanged.broadcast();
}

bool Server::waitForConnections(int count) {
    const qors::TimeInterval deadline = qors::SystemTime::nowMonotonicClock() + std::chrono::seconds(30);
    const qormt::LockGuard lock(d_mutex);
    while (d_numConnections != count) {
        if (d_hasChanged.timedWait(d_mutex, deadline) != 0) return d_numConnections == count;
    }
    return true;
}

}  // namespace Tarnwell::network
