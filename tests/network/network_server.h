// A server of the simulated network on this machine. While it runs, it can be told how to treat its clients.
#pragma once

#include <map>

#include "network_connection.h"
#include "qavmt_listener.h"
#include "qormt_condition.h"

namespace Tarnwell::network {

// Any thread may call every function.
class Server : public qavmt::Listener::Owner {
public:
    // Ends the process when the port is taken, or the credentials are no good.
    explicit Server(Settings settings = {});
    ~Server();  // closes all connections

    int port() const { return d_listener->localAddress().port(); }

    // Connections have the numbers 1, 2, 3... in the order in which they come; 0 stands for all, also for those to
    // come. One that hasn't come yet can be told already.
    void behave(const Behaviour& behaviour, int connection = 0);

    // Waits until so many connections are open; false when that takes longer than half a minute.
    [[nodiscard]] bool waitForConnections(int count);

private:
    void onAccepted(qavmt::Listener& listener, std::unique_ptr<qavso::StreamSocket> socket) override;
    void onAcceptFailure(qavmt::Listener& listener, int event, int errorCode) override;
    void noteConnections();

    qavmt::TcpTimerEventManager d_eventManager;
    Connection::Services d_services;
    std::shared_ptr<qavmt::Listener> d_listener;

    // Of the event manager's thread.
    Behaviour d_behaviour;
    std::map<int, Behaviour> d_announced;  // of connections to come
    std::map<int, std::shared_ptr<Connection>> d_connections;
    int d_lastConnection = 0;

    qormt::Mutex d_mutex;
    qormt::Condition d_hasChanged{qors::SystemClockType::e_MONOTONIC};
    int d_numConnections GUARDED_BY(d_mutex) = 0;
};

}  // namespace Tarnwell::network
