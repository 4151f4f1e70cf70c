// A server of a channel pool: accepts connections until it is closed.
#pragma once

#include <atomic>
#include <memory>

#include "qavmt_channelpoolconfiguration.h"
#include "qavmt_tcptimereventmanager.h"

namespace Tarnwell::qavmt {

// Works on its event manager's thread, which calls its owner with no lock held.
class Listener : public std::enable_shared_from_this<Listener> {
public:
    class Owner {
    public:
        virtual void onAccepted(Listener& listener, std::unique_ptr<qavso::StreamSocket> socket) = 0;
        virtual void onAcceptFailure(Listener& listener, int event, int errorCode) = 0;

    protected:
        ~Owner() = default;
    };

    Listener(int serverId, const ListenOptions& options, TcpTimerEventManager* manager, Owner* owner);

    // 0 and it accepts. Or, with the errno: -2 no socket, -10 socket options refused, -4 not bound, -5 no local
    // address, -6 not listening, -7 not made non-blocking.
    [[nodiscard]] int open(int* errorCode);
    void close();

    bool isClosed() const { return d_isClosed; }
    int serverId() const { return d_serverId; }
    const ListenOptions& options() const { return d_options; }
    const qavso::IPv4Address& localAddress() const { return d_localAddress; }
    qavso::StreamSocket& socket() const { return *d_socket; }
    TcpTimerEventManager& manager() const { return *d_manager; }
    const qors::TimeInterval& creationTime() const { return d_creationTime; }

private:
    int openSocket();
    void watch();
    void accept();
    void setTimeout(const qors::TimeInterval& start);

    const int d_serverId;
    const ListenOptions d_options;
    TcpTimerEventManager* const d_manager;
    Owner* const d_owner;
    const qors::TimeInterval d_creationTime;
    std::unique_ptr<qavso::StreamSocket> d_socket;
    qavso::IPv4Address d_localAddress;
    std::atomic<bool> d_isClosed{false};

    // Of the manager's thread.
    int d_timeoutTimer = 0;
    int d_retryTimer = 0;
    int d_retrySeconds = 0;  // grows while accepting fails: most likely there are no descriptors left
};

}  // namespace Tarnwell::qavmt
