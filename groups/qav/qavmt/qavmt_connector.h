// One outgoing connection of a channel pool: attempts at regular times until one succeeds or none is left.
#pragma once

#include <atomic>
#include <memory>

#include "qavmt_channelpoolconfiguration.h"
#include "qavmt_tcptimereventmanager.h"

namespace Tarnwell::qavmt {

struct PoolEvents {
    enum Enum {
        ACCEPT_TIMEOUT,
        ERROR_ACCEPTING,
        ERROR_CONNECTING,
        CHANNEL_LIMIT,
        CAPACITY_LIMIT,
        ERROR_BINDING_LOCAL_ADDRESS,
        ERROR_SETTING_SOCKET_OPTIONS
    };
};

// Works on its event manager's thread, which calls its owner with no lock held.
class Connector : public std::enable_shared_from_this<Connector> {
public:
    class Owner {
    public:
        // Takes the connected socket and ends the connector; or returns false when there is no room for it.
        virtual bool onConnected(Connector& connector, std::unique_ptr<qavso::StreamSocket>* socket) = 0;
        // An attempt has failed; after the last one the connector does nothing any more.
        virtual void onConnectFailure(Connector& connector, int event, int errorCode, bool isLast) = 0;

    protected:
        ~Owner() = default;
    };

    Connector(int sourceId, const ConnectOptions& options, const qavso::IPv4Address& serverAddress,
              TcpTimerEventManager* manager, Owner* owner);

    void start();
    void cancel();  // its owner hears no more of it, once this has reached the thread

    int sourceId() const { return d_sourceId; }
    const ConnectOptions& options() const { return d_options; }
    TcpTimerEventManager& manager() const { return *d_manager; }
    const qors::TimeInterval& creationTime() const { return d_creationTime; }
    int handle() const { return d_handle; }  // of the socket that is connecting, or -1; for any thread

private:
    void attempt();
    void connect();
    void handleConnect();
    void handleTimer();
    void setTimer();
    void fail(int event, int errorCode);
    void releaseSocket();

    const int d_sourceId;
    ConnectOptions d_options;
    qavso::IPv4Address d_serverAddress;
    TcpTimerEventManager* const d_manager;
    Owner* const d_owner;
    const qors::TimeInterval d_creationTime;
    std::atomic<int> d_handle{-1};
    int d_attemptsLeft;  // -1: no limit
    qors::TimeInterval d_nextAttemptTime;
    int d_timer = 0;
    std::unique_ptr<qavso::StreamSocket> d_socket;
};

}  // namespace Tarnwell::qavmt
