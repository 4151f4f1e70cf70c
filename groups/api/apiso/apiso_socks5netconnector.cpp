#include "apiso_socks5netconnector.h"

#include "qutl_log.h"

namespace Tarnwell::apiso {

namespace {

ZRK_LOG_CATEGORY("SOCKS5 Connect Status");

}  // namespace

Socks5NetConnector::Socks5NetConnector(const qavs5::NetworkDescription& socks5Servers,
                                       qavmt::TcpTimerEventManager* eventManager,
                                       const ConnectorConfiguration& configuration)
    : d_connector(socks5Servers, eventManager, configuration.socks5.minSourcePort, configuration.socks5.maxSourcePort),
      d_proxyTimeout(configuration.socks5.proxyTimeoutSeconds, 0),
      d_totalTimeout(configuration.socks5.totalTimeoutSeconds, 0),
      d_lastFailure(std::make_shared<std::string>()) {}

void Socks5NetConnector::connect(ConnectCallback callback, const std::string& hostName, int port) {
    d_connector.startAttempt(d_connector.createAttempt(
        [callback = std::move(callback), lastFailure = d_lastFailure](int status, int socketHandle,
                                                                      const qavs5::DetailedStatus& detailedStatus) {
            if (status == NetworkConnector::e_SUCCESS) {
                ZRK_LOG(DEBUG) << "Connected through proxy";
                return callback(e_CONNECTED, 0, socketHandle);
            }
            lastFailure->clear();
            qutl::appendPrinted(lastFailure.get(), [&](std::ostream& stream) { stream << detailedStatus; });
            ZRK_LOG(DEBUG) << "connect error " << status << " (" << *lastFailure << ')';
            callback(status == NetworkConnector::e_TIMEOUT ? e_TIMED_OUT : e_FAILED, 0, 0);
        },
        d_proxyTimeout, d_totalTimeout, {hostName, port}));
}

const char* Socks5NetConnector::statusName(int) const { return d_lastFailure->c_str(); }

}  // namespace Tarnwell::apiso
