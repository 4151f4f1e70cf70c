// Connects through a chain of SOCKS5 proxies, one of each level, and looks for a chain that works.
#pragma once

#include <memory>

#include "apiso_log.h"
#include "qavmt_tcptimereventmanager.h"
#include "qavs5_networkdescription.h"

namespace Tarnwell::apiso {

class NetworkConnector {
public:
    enum ConnectionStatus { e_SUCCESS = 0, e_TIMEOUT = 1, e_CANCELED = 3, e_ERROR = 4 };

    // Runs once for each attempt, on the event manager's thread. After e_SUCCESS the receiver owns the socket; else it
    // is 0.
    using AttemptCallback =
        qor::function<void(int status, int socketHandle, const qavs5::DetailedStatus& detailedStatus)>;

    class Attempt;
    using AttemptHandle = std::shared_ptr<Attempt>;

    // The description is well-formed, and the source ports are a range of ports or both 0. The event manager outlives
    // all attempts; the connector needn't.
    NetworkConnector(const qavs5::NetworkDescription& socks5Servers, qavmt::TcpTimerEventManager* eventManager,
                     int minSourcePort = 0, int maxSourcePort = 0);

    // The first time-out is for each connection to a proxy and for each step from there, the second for all. Zero:
    // none.
    AttemptHandle createAttempt(AttemptCallback callback, const qors::TimeInterval& proxyTimeout,
                                const qors::TimeInterval& totalTimeout, const qavso::Endpoint& destination) const;

    void startAttempt(const AttemptHandle& attempt, Log::Callback log = {});  // once
    void cancelAttempt(const AttemptHandle& attempt);  // an attempt that wasn't started calls back at once

private:
    struct Shared;  // by the attempts

    const std::shared_ptr<const Shared> d_shared;
};

}  // namespace Tarnwell::apiso
