/*
 * Connects one socket to a server, with repeated attempts, and hands it to the owner. start()
 * moves the work to the manager's thread, where attempt() prepares a socket and connect() waits
 * for an event or the timer. Success goes to onConnected(), each failed attempt to
 * onConnectFailure(), with a flag that says whether it was the last. Pending jobs, timers and
 * events hold shared references that keep the connector alive.
 */
#include "qavmt_connector.h"

#include <cerrno>
#include <utility>

#include "qavso_hostresolver.h"
#include "qavso_inetstreamsocket.h"
#include "qors_systemtime.h"

namespace Tarnwell::qavmt {

using qavso::SocketEventType;

// A numAttempts of 0 becomes -1, which attempt() doesn't count down, so it never reaches 0 by
// counting. A socket supplied through the options is taken over here and serves the first attempt.
Connector::Connector(int sourceId, const ConnectOptions& options, const qavso::IPv4Address& serverAddress,
                     TcpTimerEventManager* manager, Owner* owner)
    : d_sourceId(sourceId),
      d_options(options),
      d_serverAddress(serverAddress),
      d_manager(manager),
      d_owner(owner),
      d_creationTime(qors::SystemTime::nowRealtimeClock()),
      d_attemptsLeft(options.numAttempts > 0 ? options.numAttempts : -1),
      d_nextAttemptTime(d_creationTime) {
    if (options.socketPtr) d_socket = std::move(*options.socketPtr);
    d_options.socketPtr = nullptr;
}

void Connector::start() {
    d_manager->execute([self = shared_from_this()] { self->attempt(); });
}

void Connector::cancel() {
    d_manager->execute([self = shared_from_this()] {
        self->d_manager->deregisterTimer(self->d_timer);
        self->releaseSocket();
    });
}

void Connector::attempt() {
    if (d_attemptsLeft > 0) --d_attemptsLeft;
    // Due times follow from the creation time, not from failures: with a timeout of 5 seconds,
    // attempts are due at 0, 5 and 10, even if the first fails after 1.
    d_nextAttemptTime += d_options.timeout;
    const auto* endpoint = std::get_if<qavso::Endpoint>(&d_options.serverEndpoint);
    if (endpoint && d_options.resolutionMode != ConnectOptions::RESOLVE_AT_CONNECT) {
        int error = 0;
        if (qavso::HostResolver::getAddress(&d_serverAddress, endpoint->hostname.c_str(), &error) != 0) {
            return fail(PoolEvents::ERROR_CONNECTING, error);
        }
    }
    if (!d_socket) d_socket = qavso::InetStreamSocketFactory().allocate();
    if (!d_socket || d_socket->setBlockingMode(qavso::BlockingMode::NON_BLOCKING) != 0) {
        return fail(PoolEvents::ERROR_CONNECTING, errno);
    }
    if (d_options.socketOptions && qavso::SocketOptions::apply(d_socket->handle(), *d_options.socketOptions) != 0) {
        // Ends the attempts: fail() then sets no timer and reports this failure as the last.
        d_attemptsLeft = 0;
        return fail(PoolEvents::ERROR_SETTING_SOCKET_OPTIONS, errno);
    }
    if (d_options.localAddress && d_socket->bind(*d_options.localAddress) != 0) {
        d_attemptsLeft = 0;
        return fail(PoolEvents::ERROR_BINDING_LOCAL_ADDRESS, errno);
    }
    connect();
}

void Connector::connect() {
    const int rc = d_socket->connect(d_serverAddress);
    if (rc == 0) return handleConnect();
    if (rc != qavso::SocketStatus::WOULD_BLOCK) return fail(PoolEvents::ERROR_CONNECTING, errno);
    const auto handler = [self = shared_from_this()] { self->handleConnect(); };
    if (d_manager->registerSocketEvent(d_socket->handle(), SocketEventType::CONNECT, handler) != 0) {
        return fail(PoolEvents::ERROR_CONNECTING, errno);
    }
    d_handle = d_socket->handle();
    // Due when the next attempt is, so the same timer limits this one.
    setTimer();
}

void Connector::handleConnect() {
    const auto self = shared_from_this();  // the registration may hold the last reference
    d_handle = -1;
    d_manager->deregisterSocket(d_socket->handle());
    d_manager->deregisterTimer(std::exchange(d_timer, 0));
    int error = 0;
    // The event only says that connecting is over; SO_ERROR tells how it ended.
    const bool isConnected = d_socket->socketOption(&error, SOL_SOCKET, SO_ERROR) == 0 && error == 0 &&
                             d_socket->connectionStatus() == qavso::SocketStatus::OK;
    if (!isConnected || !d_owner->onConnected(*this, &d_socket)) fail(PoolEvents::ERROR_CONNECTING, error);
}

// The next attempt is due, or the last one has had its time.
void Connector::handleTimer() {
    d_timer = 0;
    // Without a socket the previous attempt has already failed and been reported, so only the next
    // one is left to start. With one, the attempt is still pending and has run out of time.
    if (!d_socket) return attempt();
    releaseSocket();
    const bool isLast = d_attemptsLeft == 0;
    d_owner->onConnectFailure(*this, PoolEvents::ERROR_CONNECTING, 0, isLast);
    if (!isLast) attempt();
}

void Connector::setTimer() {
    d_timer = d_manager->registerTimer(d_nextAttemptTime, [self = shared_from_this()] { self->handleTimer(); });
}

void Connector::fail(int event, int errorCode) {
    releaseSocket();
    // Set before the owner is told, so a cancel() made from that call finds the timer.
    if (d_attemptsLeft != 0) setTimer();
    d_owner->onConnectFailure(*this, event, errorCode, d_attemptsLeft == 0);
}

void Connector::releaseSocket() {
    if (!d_socket) return;
    d_handle = -1;
    // Has to come before reset(), while the socket still has its handle.
    d_manager->deregisterSocket(d_socket->handle());
    d_socket.reset();
}

}  // namespace Tarnwell::qavmt
