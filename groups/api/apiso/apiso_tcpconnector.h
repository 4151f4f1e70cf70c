// Connects directly, without a proxy. Host names are resolved on the event manager's thread, which waits for that.
#pragma once

#include <memory>

#include "apiso_connector.h"
#include "qavmt_tcptimereventmanager.h"

namespace Tarnwell::apiso {

class TcpConnector : public Connector {
public:
    // The event manager outlives all connects; the connector needn't.
    TcpConnector(int minSourcePort, int maxSourcePort, int connectTimeoutSeconds,
                 qavmt::TcpTimerEventManager* eventManager);

    void connect(ConnectCallback callback, const qavso::IPv4Address& address) override;
    void connect(ConnectCallback callback, const std::string& hostName, int port) override;
    const char* statusName(int errorCode) const override;

private:
    struct Core;

    const std::shared_ptr<Core> d_core;
};

}  // namespace Tarnwell::apiso
