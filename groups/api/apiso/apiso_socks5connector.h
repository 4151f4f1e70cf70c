// Connects through one SOCKS5 proxy of a list: the first one that gets through to the destination.
#pragma once

#include <memory>
#include <vector>

#include "apiso_connector.h"
#include "qavmt_tcptimereventmanager.h"

namespace Tarnwell::apiso {

class Socks5Connector : public Connector {
public:
    // The time-out holds for the connection to each proxy, and again for what it is asked. The event manager outlives
    // all connects; the connector needn't.
    Socks5Connector(int minSourcePort, int maxSourcePort, int timeoutSeconds,
                    const std::vector<qavso::Endpoint>& socks5Servers, qavmt::TcpTimerEventManager* eventManager);

    using Connector::connect;
    void connect(ConnectCallback callback, const std::string& hostName, int port) override;
    const char* statusName(int errorCode) const override;

private:
    struct Core;

    const std::shared_ptr<Core> d_core;
};

}  // namespace Tarnwell::apiso
