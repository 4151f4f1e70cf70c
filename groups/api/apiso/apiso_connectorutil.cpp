#include "apiso_connectorutil.h"

#include "apiso_socks5connector.h"
#include "apiso_socks5netconnector.h"
#include "apiso_tcpconnector.h"
#include "qors_assert.h"

namespace Tarnwell::apiso {

std::unique_ptr<Connector> ConnectorUtil::createConnector(bool useNetworkConnector,
                                                          const ConnectorConfiguration& configuration,
                                                          const qavs5::NetworkDescription& socks5Servers,
                                                          qavmt::TcpTimerEventManager* eventManager) {
    const int minSourcePort = configuration.socks5.minSourcePort, maxSourcePort = configuration.socks5.maxSourcePort;
    if (socks5Servers.numLevels() == 0) {
        return std::make_unique<TcpConnector>(minSourcePort, maxSourcePort, configuration.connectionTimeout,
                                              eventManager);
    }
    if (useNetworkConnector) return std::make_unique<Socks5NetConnector>(socks5Servers, eventManager, configuration);

    std::vector<qavso::Endpoint> servers;
    for (const auto& proxy : socks5Servers.proxies(0)) {
        const int port = proxy.address.port;
        QORS_ASSERT_OPT(0 <= port && port <= 65535);
        servers.push_back(proxy.address);
    }
    return std::make_unique<Socks5Connector>(minSourcePort, maxSourcePort, configuration.connectionTimeout, servers,
                                             eventManager);
}

}  // namespace Tarnwell::apiso
