/*
 * Makes TCP connections without waiting for the handshake, and reports the outcome to a callback.
 * connect() hands the work to the event manager, on whose thread a host name is resolved,
 * SocketOpener opens a socket with a source port of the range, and a timer and a connect event are
 * registered. Whichever of these two comes first ends the request in finish(). The request's
 * socket doubles as the sign that it is still open, so the one that comes later finds none and
 * does nothing.
 */
#include "apiso_tcpconnector.h"

#include <utility>

#include "apiso_socketopener.h"
#include "qors_systemtime.h"
#include "qutl_log.h"

namespace Tarnwell::apiso {

namespace {

ZRK_LOG_CATEGORY("TcpConnector");

using qavso::SocketEventType;
using qavso::SocketImpUtil;

// Behind the steps of SocketOpener.
enum { e_CONNECT_EVENT = SocketOpener::e_CONNECT + 1, e_RESOLVE_HOSTNAME };

// The index is a step of SocketOpener or one of the two codes behind them: e_CONNECT is 7, so
// e_CONNECT_EVENT is 8 and e_RESOLVE_HOSTNAME is 9. A new step has to get its name at the same
// place.
constexpr const char* STATUS_NAMES[] = {
    nullptr,         "SOCKET",    "SET_NONBLOCKING", "SET_REUSEADDR",        "SET_LINGER",
    "SET_KEEPALIVE", "BIND_PORT", "connect failed",  "connect event failed", "RESOLVE_HOSTNAME"};

// Walks through a range, one port for each connection. There is none where an end is 0, or the ends are swapped.
class SourcePorts {
public:
    SourcePorts(int minimum, int maximum) : d_minimum(minimum), d_maximum(maximum), d_next(minimum) {}

    // Goes on without a port of the range where none is free.
    void bind(int handle, const qavso::IPv4Address& destination) {
        if (d_minimum == 0 || d_maximum == 0 || d_maximum < d_minimum) return;
        const int first = d_next;
        // d_next moves on after a success too, so the next connection starts with the following
        // port. With 5000 to 5002 and 5001 taken, three connections get 5000, 5002 and 5000, if
        // that is free again. The test stands at the end because d_next equals first at the start;
        // each port is tried once at most.
        do {
            const int port = std::exchange(d_next, d_next == d_maximum ? d_minimum : d_next + 1);
            int errorCode = 0;
            if (SocketImpUtil::bind(handle, qavso::IPv4Address(INADDR_ANY, port), &errorCode) == 0) {
                ZRK_LOG(TRACE) << "Bound Source Port as " << port << " for " << destination;
                return;
            }
            ZRK_LOG(TRACE) << "Failed to Bind Source Port: " << port << " errCode = " << errorCode << " for "
                           << destination;
        } while (d_next != first);
        ZRK_LOG(WARN) << "Failed to bind source port in range: " << d_minimum << '-' << d_maximum
                      << ", connecting without bind!";
    }

private:
    const int d_minimum, d_maximum;
    int d_next;
};

}  // namespace

// All its work runs on the event manager's thread.
struct TcpConnector::Core : std::enable_shared_from_this<Core> {
    struct Request {
        std::unique_ptr<qavso::InetStreamSocket> socket;  // none when the request has ended
        ConnectCallback callback;
        int timer = 0;
    };

    Core(int minSourcePort, int maxSourcePort, int connectTimeoutSeconds, qavmt::TcpTimerEventManager* eventManager)
        : d_sourcePorts(minSourcePort, maxSourcePort),
          d_connectTimeoutSeconds(connectTimeoutSeconds),
          d_eventManager(eventManager) {}

    void resolveAndConnect(const ConnectCallback& callback, const std::string& hostName, int port) {
        // resolve() isn't told the port, so it is set beforehand.
        qavso::IPv4Address address(0, port);
        int errorCode = 0;
        if (SocketOpener::resolve(&address, hostName, &errorCode) != 0) {
            ZRK_LOG(WARN) << "Unable to resolve " << hostName << ", errorCode = " << errorCode;
            return callback(e_FAILED, e_RESOLVE_HOSTNAME, 0);
        }
        startConnect(callback, address);
    }

    void startConnect(const ConnectCallback& callback, const qavso::IPv4Address& destination) {
        const auto request = std::make_shared<Request>();
        request->callback = callback;
        // Capturing by reference works because open() calls this before it returns. Neither a
        // missing TCP_NODELAY nor a failed bind ends the attempt, so the result is true in each
        // case.
        const auto step = SocketOpener::open(&request->socket, destination, [&](int handle, bool hasNoDelay) {
            if (!hasNoDelay) ZRK_LOG(WARN) << "Unable to set TCPNODELAY";
            d_sourcePorts.bind(handle, destination);
            return true;
        });
        // There is no socket in the request yet, so finish() would return without a word; the
        // callback has to be called directly.
        if (step != SocketOpener::e_OPENED) return callback(e_FAILED, step, 0);

        // With zero or less there is no timer, and the attempt lasts until the system gives up.
        if (d_connectTimeoutSeconds > 0) {
            const auto deadline = qors::SystemTime::nowRealtimeClock() + qors::TimeInterval(d_connectTimeoutSeconds, 0);
            request->timer = d_eventManager->registerTimer(
                deadline, [core = shared_from_this(), request] { core->finish(request, e_TIMED_OUT, 0); });
        }
        // A result other than 0 means that no event will come. finish() then also removes the
        // timer, which would otherwise fire for nothing.
        if (d_eventManager->registerSocketEvent(request->socket->handle(), SocketEventType::CONNECT,
                                                [core = shared_from_this(), request] { core->onConnect(request); })) {
            finish(request, e_FAILED, e_CONNECT_EVENT);
        }
    }

    void onConnect(const std::shared_ptr<Request>& request) {
        if (!request->socket) return;
        const int handle = request->socket->handle();
        qavso::IPv4Address peer;
        int errorCode = 0;
        // The event comes for a refused connection as well. Only a connected socket has a peer, so
        // asking for its address tells the two apart.
        const int result = SocketImpUtil::getPeerAddress(&peer, handle, &errorCode);
        if (result == 0) return finish(request, e_CONNECTED, 0);
        ZRK_LOG(DEBUG) << "getPeerAddress failed, result=" << result << " errorCode=" << errorCode
                       << ", closing socket " << handle;
        finish(request, e_FAILED, e_CONNECT_EVENT);
    }

    // The order matters. The handle is deregistered while it is still open, as its number may
    // afterwards belong to another socket. release() comes before reset(), so that a connected
    // handle stays open and passes to the callback, while a failed one is closed. The callback
    // comes last, when the request has already ended, so whatever it does can't end it a second
    // time.
    void finish(const std::shared_ptr<Request>& request, int status, int errorCode) {
        if (!request->socket) return;
        d_eventManager->deregisterTimer(request->timer);
        d_eventManager->deregisterSocket(request->socket->handle());
        const int handle = status == e_CONNECTED ? request->socket->release() : 0;
        request->socket.reset();
        request->callback(status, errorCode, handle);
    }

    // Shared by all connects of this connector, without a lock, as only the event manager's thread
    // uses it.
    SourcePorts d_sourcePorts;
    const int d_connectTimeoutSeconds;
    qavmt::TcpTimerEventManager* const d_eventManager;
};

TcpConnector::TcpConnector(int minSourcePort, int maxSourcePort, int connectTimeoutSeconds,
                           qavmt::TcpTimerEventManager* eventManager)
    : d_core(std::make_shared<Core>(minSourcePort, maxSourcePort, connectTimeoutSeconds, eventManager)) {}

void TcpConnector::connect(ConnectCallback callback, const qavso::IPv4Address& address) {
    // Holds the core, not the connector, which may be destroyed before this runs.
    d_core->d_eventManager->execute(
        [core = d_core, callback = std::move(callback), address] { core->startConnect(callback, address); });
}

void TcpConnector::connect(ConnectCallback callback, const std::string& hostName, int port) {
    d_core->d_eventManager->execute([core = d_core, callback = std::move(callback), hostName, port] {
        core->resolveAndConnect(callback, hostName, port);
    });
}

// 0 is left out because its entry is null.
const char* TcpConnector::statusName(int errorCode) const {
    return errorCode > 0 && errorCode <= e_RESOLVE_HOSTNAME ? STATUS_NAMES[errorCode] : "(* NA *)";
}

}  // namespace Tarnwell::apiso
