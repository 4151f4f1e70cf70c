// The network connector as a Connector.
#pragma once

#include "apiso_connector.h"
#include "apiso_networkconnector.h"

namespace Tarnwell::apiso {

class Socks5NetConnector : public Connector {
public:
    // The description is well-formed. The event manager outlives all connects; the connector needn't.
    Socks5NetConnector(const qavs5::NetworkDescription& socks5Servers, qavmt::TcpTimerEventManager* eventManager,
                       const ConnectorConfiguration& configuration);

    using Connector::connect;
    void connect(ConnectCallback callback, const std::string& hostName, int port) override {
        connect(std::move(callback), qavso::Endpoint{hostName, port});
    }
    void connect(ConnectCallback callback, const qavso::Endpoint& destination);

    // Has one text for all codes: what the last failure was. Valid until the next one.
    const char* statusName(int errorCode) const override;

private:
    NetworkConnector d_connector;
    const qors::TimeInterval d_proxyTimeout, d_totalTimeout;
    const std::shared_ptr<std::string> d_lastFailure;  // written on the event manager's thread
};

}  // namespace Tarnwell::apiso
