#include "apiso_networkconnector.h"

#include <algorithm>
#include <atomic>
#include <system_error>

#include "apiso_negotiator.h"
#include "apiso_socketopener.h"
#include "qors_assert.h"
#include "qors_systemtime.h"
#include "qutl_text.h"

namespace Tarnwell::apiso {

namespace {

using qavs5::DetailedStatus;
using qavs5::Exchange;

// The steps of SocketOpener.
constexpr const char* STEP_FAILURES[] = {"",
                                         "Unable to allocate a socket.",
                                         "Unable to set socket mode to non-blocking.",
                                         "Unable to set REUSEADDR option.",
                                         "Unable to set linger option.",
                                         "Unable to set KEEPALIVE option.",
                                         "Unable to set TCPNODELAY option.",
                                         "Unable to connect: "};

// Takes the next proxy of this level and the first of each level behind it. Where the level has no more, that of the
// level before, and so on; false where level 0 has no more.
bool chooseNextProxies(std::vector<size_t>* chosen, const qavs5::NetworkDescription& servers, size_t level) {
    while (++(*chosen)[level] == servers.numProxies(level)) {
        if (level-- == 0) return false;
    }
    std::fill(chosen->begin() + static_cast<std::ptrdiff_t>(level) + 1, chosen->end(), 0);
    return true;
}

}  // namespace

struct NetworkConnector::Shared {
    const qavs5::NetworkDescription servers;
    qavmt::TcpTimerEventManager* const eventManager;
    const int minSourcePort, maxSourcePort;
};

// All its work runs on the event manager's thread.
class NetworkConnector::Attempt : public std::enable_shared_from_this<Attempt> {
public:
    Attempt(std::shared_ptr<const Shared> shared, AttemptCallback callback, const qors::TimeInterval& proxyTimeout,
            const qors::TimeInterval& totalTimeout, const qavso::Endpoint& destination)
        : d_shared(std::move(shared)),
          d_callback(std::move(callback)),
          d_proxyTimeout(proxyTimeout),
          d_totalTimeout(totalTimeout),
          d_destination(destination),
          d_chosen(d_shared->servers.numLevels()) {}

    void start(Log::Callback log) {
        d_log = std::move(log);
        d_isStarted = true;
        d_shared->eventManager->execute([self = shared_from_this()] {
            if (self->d_hasEnded) return;
            self->d_totalTimer = self->startTimer(self->d_totalTimeout, [self] {
                self->finish(e_TIMEOUT, {"Connection attempt timed out.", {}});
            });
            self->connectToProximateProxy();
        });
    }

    void cancel() {
        if (!d_isStarted) return finish(e_CANCELED, {"Canceled", {}});
        d_shared->eventManager->execute([self = shared_from_this()] { self->finish(e_CANCELED, {"Canceled", {}}); });
    }

private:
    template <class... Parts>
    void log(Log::Severity severity, const Parts&... parts) const {
        if (!d_log) return;
        std::string text;
        (qutl::appendText(&text, parts), ...);
        d_log(severity, text);
    }

    const qavs5::ProxyDescription& chosenProxy(size_t level) const {
        return d_shared->servers.proxies(level)[d_chosen[level]];
    }

    // 0 where there is no time-out.
    int startTimer(const qors::TimeInterval& timeout, qavmt::TcpTimerEventManager::Callback callback) {
        if (timeout == qors::TimeInterval()) return 0;
        return d_shared->eventManager->registerTimer(qors::SystemTime::nowRealtimeClock() + timeout,
                                                     std::move(callback));
    }

    void connectToProximateProxy() {
        DetailedStatus failure{"TCP connect to first-level proxy.", {}};
        for (; d_chosen[0] < d_shared->servers.numProxies(0); ++d_chosen[0]) {
            log(Log::e_DEBUG, "Try TCP connect to proximate proxy (level 0) ", d_chosen[0], " at address ",
                chosenProxy(0).address);
            if (startToConnect(chosenProxy(0).address, &failure)) return;
        }
        finish(e_ERROR, failure);
    }

    bool startToConnect(const qavso::Endpoint& proxy, DetailedStatus* failure) {
        qavso::IPv4Address address(0, proxy.port);
        int result = 0;
        if (SocketOpener::resolve(&address, proxy.hostname, &result) != 0) {
            failure->description = "Unable to resolve " + proxy.hostname + ", error code " + std::to_string(result);
            return false;
        }
        const auto prepare = [this](int handle, bool hasNoDelay) {
            bindSourcePort(handle);
            return hasNoDelay;
        };
        const auto step = SocketOpener::open(&d_socket, address, prepare, &result);
        if (step != SocketOpener::e_OPENED) {
            failure->description = STEP_FAILURES[step];
            if (step != SocketOpener::e_CONNECT) return false;
            failure->description += std::to_string(result);
            failure->address = proxy;
            return false;
        }
        const auto self = shared_from_this();
        d_connectTimer = startTimer(d_proxyTimeout, [self] { self->onConnect(true); });
        if (d_shared->eventManager->registerSocketEvent(d_socket->handle(), qavso::SocketEventType::CONNECT,
                                                        [self] { self->onConnect(false); }) == 0) {
            return true;
        }
        takeSocket();
        failure->description = "Unable to wait for the connection.";
        return false;
    }

    // To the first one that is free.
    void bindSourcePort(int handle) const {
        const int minimum = d_shared->minSourcePort, maximum = d_shared->maxSourcePort;
        if (minimum == 0) return;
        for (int port = minimum; port <= maximum; ++port) {
            if (qavso::SocketImpUtil::bind(handle, qavso::IPv4Address(INADDR_ANY, port)) != 0) continue;
            return log(Log::e_DEBUG, "requested source range ", minimum, "..", maximum, ", bound source port ", port);
        }
        log(Log::e_WARN, "Unable to bind source address to a port between ", minimum, " and ", maximum,
            ", will use a system-assigned port");
    }

    void onConnect(bool hasTimedOut) {
        auto socket = takeSocket();
        if (!socket) return;
        int result = 0, error = 0;
        if (hasTimedOut) {
            result = -1;
            error = ETIMEDOUT;
        } else if (socket->connectionStatus() != 0) {
            result = -2;
            (void)socket->socketOption(&error, SOL_SOCKET, SO_ERROR);
        }
        log(Log::e_DEBUG, "TCP connect to proximate proxy (level 0) concluded with result ", result, " errno=", error);
        d_level = 0;
        if (result == 0) return negotiateNextLevel(std::move(socket));

        socket.reset();
        const qavso::Endpoint& proxy = chosenProxy(0).address;
        if (++d_chosen[0] < d_shared->servers.numProxies(0)) return connectToProximateProxy();
        finish(e_ERROR, {"Unable to connect to any proximate proxies, last error " + std::to_string(result) +
                             ", errno " + std::to_string(error) + ": " + std::generic_category().message(error),
                         proxy});
    }

    // The socket leads to the proxy of the current level.
    void negotiateNextLevel(Negotiator::Socket socket) {
        const bool isLast = d_level + 1 == d_chosen.size();
        const qavso::Endpoint& nextHop = isLast ? d_destination : chosenProxy(d_level + 1).address;
        log(Log::e_DEBUG, "negotiate with proxy ", d_chosen[d_level], " at level ", d_level, " to connect to ",
            nextHop);
        const auto negotiator = std::make_shared<Negotiator>(
            std::move(socket), Exchange(nextHop, chosenProxy(d_level).credentials), d_shared->eventManager,
            [self = shared_from_this()](const Exchange::Outcome& outcome, Negotiator::Socket tunnel) {
                self->onNegotiated(outcome, std::move(tunnel));
            });
        d_negotiator = negotiator;
        negotiator->negotiate(d_proxyTimeout, d_log);
    }

    void onNegotiated(const Exchange::Outcome& outcome, Negotiator::Socket socket) {
        log(Log::e_DEBUG, "negotiation with proxy at level ", d_level, " concluded with result ",
            outcome.failure == Exchange::e_NONE ? 0 : -2, ": ", DetailedStatus{outcome.description, {}});
        if (outcome.failure != Exchange::e_NONE) {
            const qavso::Endpoint& proxy = chosenProxy(d_level).address;
            if (chooseNextProxies(&d_chosen, d_shared->servers, d_level)) return connectToProximateProxy();
            return finish(e_ERROR, {outcome.description, proxy});
        }
        if (++d_level < d_chosen.size()) return negotiateNextLevel(std::move(socket));
        finish(e_SUCCESS, {"Success", {}}, socket->release());
    }

    void finish(int status, const DetailedStatus& detailedStatus, int socketHandle = 0) {
        if (std::exchange(d_hasEnded, true)) return;
        if (const auto negotiator = d_negotiator.lock()) negotiator->cancel();
        takeSocket();
        d_shared->eventManager->deregisterTimer(d_totalTimer);
        d_callback(status, socketHandle, detailedStatus);
    }

    Negotiator::Socket takeSocket() {
        if (!d_socket) return nullptr;
        d_shared->eventManager->deregisterTimer(std::exchange(d_connectTimer, 0));
        d_shared->eventManager->deregisterSocket(d_socket->handle());
        return std::move(d_socket);
    }

    const std::shared_ptr<const Shared> d_shared;
    const AttemptCallback d_callback;
    const qors::TimeInterval d_proxyTimeout, d_totalTimeout;
    const qavso::Endpoint d_destination;

    Log::Callback d_log;
    std::atomic<bool> d_isStarted{false};
    bool d_hasEnded = false;
    int d_totalTimer = 0, d_connectTimer = 0;
    std::vector<size_t> d_chosen;            // the proxy of each level
    size_t d_level = 0;                      // how far the connection has come
    Negotiator::Socket d_socket;             // while it connects to the first proxy; then the negotiator's
    std::weak_ptr<Negotiator> d_negotiator;  // lives by its registrations
};

NetworkConnector::NetworkConnector(const qavs5::NetworkDescription& socks5Servers,
                                   qavmt::TcpTimerEventManager* eventManager, int minSourcePort, int maxSourcePort)
    : d_shared(new Shared{socks5Servers, eventManager, minSourcePort, maxSourcePort}) {
    QORS_ASSERT_OPT((minSourcePort == 0 && maxSourcePort == 0) ||
                    (1 <= minSourcePort && minSourcePort <= maxSourcePort && maxSourcePort <= 65535));
    QORS_ASSERT_OPT(qavs5::NetworkDescriptionUtil::isWellFormed(socks5Servers));
}

NetworkConnector::AttemptHandle NetworkConnector::createAttempt(AttemptCallback callback,
                                                                const qors::TimeInterval& proxyTimeout,
                                                                const qors::TimeInterval& totalTimeout,
                                                                const qavso::Endpoint& destination) const {
    return std::make_shared<Attempt>(d_shared, std::move(callback), proxyTimeout, totalTimeout, destination);
}

void NetworkConnector::startAttempt(const AttemptHandle& attempt, Log::Callback log) { attempt->start(std::move(log)); }

void NetworkConnector::cancelAttempt(const AttemptHandle& attempt) { attempt->cancel(); }

}  // namespace Tarnwell::apiso
