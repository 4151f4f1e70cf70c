#include "apiso_negotiator.h"

#include "qors_systemtime.h"

namespace Tarnwell::apiso {

using qavs5::Exchange;
using qavso::SocketStatus;

Negotiator::Negotiator(Socket socket, const Exchange& exchange, qavmt::TcpTimerEventManager* eventManager,
                       Callback callback)
    : d_socket(std::move(socket)),
      d_exchange(exchange),
      d_eventManager(eventManager),
      d_callback(std::move(callback)) {}

void Negotiator::negotiate(const qors::TimeInterval& timeout, Log::Callback log) {
    d_log = std::move(log);
    const auto self = shared_from_this();
    if (timeout != qors::TimeInterval()) {
        d_timer = d_eventManager->registerTimer(qors::SystemTime::nowRealtimeClock() + timeout, [self] {
            self->finish({Exchange::e_TIMED_OUT, "timeout"});
        });
    }
    if (d_eventManager->registerSocketEvent(d_socket->handle(), qavso::SocketEventType::READ,
                                            [self] { self->onReadable(); }) != 0) {
        return finish({Exchange::e_REGISTER_READ, "Unable to negotiate."});
    }
    proceed();
}

void Negotiator::cancel() { takeSocket(); }

void Negotiator::onReadable() {
    if (!d_socket) return;
    char bytes[Exchange::MAX_ANSWER];
    const int result = d_socket->read(bytes, d_exchange.numWanted());
    if (result == SocketStatus::WOULD_BLOCK || result == SocketStatus::INTERRUPTED) return;
    if (result > 0) {
        d_exchange.receive({bytes, static_cast<size_t>(result)});
    } else {
        d_exchange.failToReceive(result == SocketStatus::END_OF_FILE ? 0 : result);
    }
    proceed();
}

void Negotiator::proceed() {
    // The socket has room: all that was sent before has been answered.
    if (const std::string request = d_exchange.takeRequest(); !request.empty()) {
        if (d_socket->write(request.data(), request.size()) != std::ssize(request)) {
            d_exchange.failToSend();
        } else if (d_log && !d_exchange.logText().empty()) {
            d_log(Log::e_DEBUG, d_exchange.logText());
        }
    }
    if (d_exchange.numWanted() == 0) finish(d_exchange.outcome());
}

void Negotiator::finish(const Exchange::Outcome& outcome) {
    Socket socket = takeSocket();
    if (!socket) return;
    if (outcome.failure != Exchange::e_NONE) socket.reset();
    d_callback(outcome, std::move(socket));
}

Negotiator::Socket Negotiator::takeSocket() {
    if (!d_socket) return nullptr;
    d_eventManager->deregisterTimer(d_timer);
    d_eventManager->deregisterSocket(d_socket->handle());
    return std::move(d_socket);
}

}  // namespace Tarnwell::apiso
