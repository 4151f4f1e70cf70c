// Chooses the connector: directly, or through proxies.
#pragma once

#include <memory>

#include "apiso_connector.h"
#include "qavmt_tcptimereventmanager.h"
#include "qavs5_networkdescription.h"

namespace Tarnwell::apiso {

struct ConnectorUtil {
    // Without proxies the connection is direct. Else it goes through a chain of them; or, without the network
    // connector, through one of level 0, whose credentials aren't used. The event manager outlives all connects.
    static std::unique_ptr<Connector> createConnector(bool useNetworkConnector,
                                                      const ConnectorConfiguration& configuration,
                                                      const qavs5::NetworkDescription& socks5Servers,
                                                      qavmt::TcpTimerEventManager* eventManager);
};

}  // namespace Tarnwell::apiso
