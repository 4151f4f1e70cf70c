/*
 * Tries the proxies of a list in order until one of them reaches the destination. For each, a
 * TcpConnector makes the connection and a Negotiator then speaks SOCKS5 over it; a failure of
 * either leads to the next proxy. A request carries the callback, the destination and the place in
 * the list from step to step, shared by the callbacks of these steps. When the list is used up,
 * the caller gets the failure of the last proxy.
 */
#include "apiso_socks5connector.h"

#include <algorithm>

#include "apiso_negotiator.h"
#include "apiso_tcpconnector.h"
#include "qutl_log.h"

namespace Tarnwell::apiso {

namespace {

ZRK_LOG_CATEGORY("SOCKS5");

using qavs5::Exchange;

// Of the failures of an exchange.
constexpr const char* SOCKS_STATUS_NAMES[] = {nullptr,
                                              "FAIL_CONNECT_TO_SOCKS_SERVER",
                                              "FAIL_METHOD_REQUEST_WRITE",
                                              "FAIL_REGISTER_READ",
                                              "FAIL_METHOD_RESPONSE_READ",
                                              "FAIL_UNSUPPORTED_METHOD",
                                              "FAIL_CONNECT_REQUEST_WRITE",
                                              "FAIL_CONNECT_RESPONSE_READ",
                                              "FAIL_CONNECT_SOCKS_SERVER_FAILURE",
                                              "FAIL_CONNECT_CONNECTION_NOT_ALLOWED",
                                              "FAIL_CONNECT_NETWORK_UNREACHABLE",
                                              "FAIL_CONNECT_HOST_UNREACHABLE",
                                              "FAIL_CONNECT_CONNECTION_REFUSED",
                                              "FAIL_CONNECT_TTL_EXPIRED",
                                              "FAIL_CONNECT_COMMAND_NOT_SUPPORTED",
                                              "FAIL_CONNECT_ADDRESS_TYPE_NOT_SUPPORTED",
                                              "FAIL_CONNECT_OTHER"};
// A failure code is the index into the table. The check finds a missing name, but not names in the
// wrong order.
static_assert(std::size(SOCKS_STATUS_NAMES) == Exchange::e_CONNECT_OTHER + 1);

}  // namespace

// All its work runs on the event manager's thread.
struct Socks5Connector::Core : std::enable_shared_from_this<Core> {
    struct Request {
        ConnectCallback callback;
        qavso::Endpoint destination;
        size_t server = 0;  // the one that is tried
        // These two are what an empty list of proxies reports. After that they hold the failure of
        // the proxy tried last.
        int status = e_FAILED;
        int errorCode = Exchange::e_CONNECT_TO_SOCKS_SERVER;
    };

    // A negative time-out becomes zero for the negotiation only. The TcpConnector gets the number
    // unchanged and sets no timer for zero or less.
    Core(int minSourcePort, int maxSourcePort, int timeoutSeconds, const std::vector<qavso::Endpoint>& servers,
         qavmt::TcpTimerEventManager* manager)
        : tcpConnector(minSourcePort, maxSourcePort, timeoutSeconds, manager),
          timeout(std::max(timeoutSeconds, 0), 0),
          socks5Servers(servers),
          eventManager(manager) {}

    // SOCKS5 sends the length of a host name in a single byte, so a longer name fits in no
    // request. It is turned down before a proxy is contacted.
    void start(const std::shared_ptr<Request>& request) {
        if (request->destination.hostname.size() <= Exchange::MAX_TEXT) return tryServer(request);
        request->callback(e_FAILED, Exchange::e_CONNECT_REQUEST_WRITE, 0);
    }

    // With two proxies, request->server goes from 0 to 1 to 2, and at 2 the callback gets what was
    // stored for proxy 1.
    void tryServer(const std::shared_ptr<Request>& request) {
        if (request->server == socks5Servers.size()) return request->callback(request->status, request->errorCode, 0);
        const qavso::Endpoint& server = socks5Servers[request->server];
        ZRK_LOG(DEBUG) << "Attempting to connect to socks5 server at " << server;
        // The callback holds the core, and with it the list and the TcpConnector, so the attempt
        // goes on when the Socks5Connector is destroyed meanwhile.
        tcpConnector.connect([core = shared_from_this(), request](
                                 int status, int, int handle) { core->onTcpConnect(request, status, handle); },
                             server.hostname, server.port);
    }

    void onTcpConnect(const std::shared_ptr<Request>& request, int status, int handle) {
        const qavso::Endpoint& server = socks5Servers[request->server];
        if (status != e_CONNECTED) {
            ZRK_LOG(DEBUG) << "Failed to connect to socks5 server at " << server;
            // The error code of the TcpConnector was dropped, as its numbers have other names in
            // the table here. The status is kept, so a time-out is still reported as one.
            return tryNextServer(request, status, Exchange::e_CONNECT_TO_SOCKS_SERVER);
        }
        ZRK_LOG(DEBUG) << "Connected to socks5 server at " << server;
        // The handle that the TcpConnector gave away gets its new owner here. Each proxy needs a
        // fresh Exchange, and the time-out starts anew: with 10 seconds and two proxies, a connect
        // can take about 40 seconds, 20 for each.
        std::make_shared<Negotiator>(
            std::make_unique<qavso::InetStreamSocket>(handle), Exchange(request->destination, {}, false), eventManager,
            [core = shared_from_this(), request](const Exchange::Outcome& outcome, Negotiator::Socket socket) {
                core->onNegotiated(request, outcome.failure, std::move(socket));
            })
            ->negotiate(timeout);
    }

    void onNegotiated(const std::shared_ptr<Request>& request, int failure, Negotiator::Socket socket) {
        const qavso::Endpoint& destination = request->destination;
        if (failure == Exchange::e_NONE) {
            ZRK_LOG(DEBUG) << "Successfully connected to " << destination << " using proxy "
                           << socks5Servers[request->server];
            // Without release() the handle would be closed with the socket at the end of this
            // method. From here on the receiver of the callback has to close it.
            return request->callback(e_CONNECTED, 0, socket->release());
        }
        // Sorted out before the table is used below. The status alone tells of the time-out; the
        // code is 0.
        if (failure == Exchange::e_TIMED_OUT) {
            ZRK_LOG(DEBUG) << "Connection timeout while requesting proxy to connect to " << destination;
            return tryNextServer(request, e_TIMED_OUT, 0);
        }
        ZRK_LOG(DEBUG) << "Connection failure to " << destination << " with errorCode " << failure << ' '
                       << SOCKS_STATUS_NAMES[failure];
        tryNextServer(request, e_FAILED, failure);
    }

    // Stores the failure before going on, because tryServer() reports what is stored once no proxy
    // is left.
    void tryNextServer(const std::shared_ptr<Request>& request, int status, int errorCode) {
        ++request->server;
        request->status = status;
        request->errorCode = errorCode;
        tryServer(request);
    }

    TcpConnector tcpConnector;
    const qors::TimeInterval timeout;
    const std::vector<qavso::Endpoint> socks5Servers;
    qavmt::TcpTimerEventManager* const eventManager;
};

Socks5Connector::Socks5Connector(int minSourcePort, int maxSourcePort, int timeoutSeconds,
                                 const std::vector<qavso::Endpoint>& socks5Servers,
                                 qavmt::TcpTimerEventManager* eventManager)
    : d_core(std::make_shared<Core>(minSourcePort, maxSourcePort, timeoutSeconds, socks5Servers, eventManager)) {}

void Socks5Connector::connect(ConnectCallback callback, const std::string& hostName, int port) {
    const auto request = std::make_shared<Core::Request>(Core::Request{std::move(callback), {hostName, port}});
    d_core->eventManager->execute([core = d_core, request] { core->start(request); });
}

// The entry for 0 is null and must not be handed out, so 0 gets the same text as a code outside
// the table.
const char* Socks5Connector::statusName(int errorCode) const {
    return errorCode > 0 && errorCode < std::ssize(SOCKS_STATUS_NAMES) ? SOCKS_STATUS_NAMES[errorCode] : "(* NA *)";
}

}  // namespace Tarnwell::apiso
