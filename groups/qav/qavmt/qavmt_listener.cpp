/*
 * Opens a listening socket on the caller's thread, then hands it to the event manager, on whose
 * thread connections are accepted, failures retried and timeouts counted. Each handler and queued
 * job holds a shared pointer to the listener, so it stays alive while one of them is pending.
 * close() sets its flag at once but only queues the cleanup, which is why the handlers check the
 * flag first.
 */
#include "qavmt_listener.h"

#include <cerrno>

#include "qavmt_connector.h"
#include "qavso_inetstreamsocket.h"
#include "qors_systemtime.h"

namespace Tarnwell::qavmt {

using qavso::SocketEventType;

Listener::Listener(int serverId, const ListenOptions& options, TcpTimerEventManager* manager, Owner* owner)
    : d_serverId(serverId),
      d_options(options),
      d_manager(manager),
      d_owner(owner),
      d_creationTime(qors::SystemTime::nowRealtimeClock()) {}

int Listener::open(int* errorCode) {
    const int rc = openSocket();
    if (rc != 0) {
        if (errorCode) *errorCode = errno;
        return rc;
    }
    d_manager->execute([self = shared_from_this()] {
        self->watch();
        self->setTimeout(qors::SystemTime::nowRealtimeClock());
    });
    return 0;
}

int Listener::openSocket() {
    d_socket = qavso::InetStreamSocketFactory().allocate();
    if (!d_socket) return -2;
    if (qavso::SocketOptions::apply(d_socket->handle(), d_options.socketOptions) != 0) return -10;
    if (d_socket->bind(d_options.serverAddress) != 0) return -4;
    if (d_socket->localAddress(&d_localAddress) != 0) return -5;
    if (d_socket->listen(d_options.backlog) != 0) return -6;
    // Non-blocking, so that accept() gets WOULD_BLOCK instead of holding up the manager's thread
    // when a reported connection has already gone.
    return d_socket->setBlockingMode(qavso::BlockingMode::NON_BLOCKING) == 0 ? 0 : -7;
}

void Listener::close() {
    if (d_isClosed.exchange(true)) return;
    d_manager->execute([self = shared_from_this()] {
        self->d_manager->deregisterSocket(self->d_socket->handle());
        self->d_manager->deregisterTimer(self->d_timeoutTimer);
        self->d_manager->deregisterTimer(self->d_retryTimer);
    });
}

void Listener::watch() {
    if (d_isClosed) return;
    const auto handler = [self = shared_from_this()] { self->accept(); };
    if (d_manager->registerSocketEvent(d_socket->handle(), SocketEventType::ACCEPT, handler) == 0) return;
    const int error = errno;
    // Closed before the owner hears of it, so isClosed() is already true in that callback.
    close();
    d_owner->onAcceptFailure(*this, PoolEvents::ERROR_ACCEPTING, error);
}

void Listener::accept() {
    if (d_isClosed) return;
    std::unique_ptr<qavso::StreamSocket> socket;
    const int rc = d_socket->accept(&socket);
    if (rc == 0) {
        d_retrySeconds = 0;
        setTimeout(qors::SystemTime::nowRealtimeClock());
        return d_owner->onAccepted(*this, std::move(socket));
    }
    if (rc == qavso::SocketStatus::WOULD_BLOCK || rc == qavso::SocketStatus::INTERRUPTED) {
        d_retrySeconds = 0;
        return;
    }
    const int error = errno;
    // Stops watching until the retry, as the connection still waiting would otherwise wake the
    // thread again and again.
    d_manager->deregisterSocketEvent(d_socket->handle(), SocketEventType::ACCEPT);
    // Waits 1, 3, 7, 15, 31, 63 and then 127 seconds, until an accept succeeds or finds nothing to
    // take.
    if (d_retrySeconds <= 63) d_retrySeconds = 2 * d_retrySeconds + 1;
    d_retryTimer =
        d_manager->registerTimer(qors::SystemTime::nowRealtimeClock() + qors::TimeInterval(d_retrySeconds, 0),
                                 [self = shared_from_this()] { self->watch(); });
    d_owner->onAcceptFailure(*this, PoolEvents::ERROR_ACCEPTING, error);
}

// Counts from the last connection, or from the last time that there was none.
void Listener::setTimeout(const qors::TimeInterval& start) {
    if (!d_options.timeout || d_isClosed) return;
    const qors::TimeInterval end = start + *d_options.timeout;
    d_manager->deregisterTimer(d_timeoutTimer);
    d_timeoutTimer = d_manager->registerTimer(end, [self = shared_from_this(), end] {
        if (self->d_isClosed) return;
        // Counts on from the planned end, not from now, so lateness doesn't add up: with a timeout
        // of 10, a start at 100 gives 110, 120, 130.
        self->setTimeout(end);
        self->d_owner->onAcceptFailure(*self, PoolEvents::ACCEPT_TIMEOUT, 0);
    });
}

}  // namespace Tarnwell::qavmt
